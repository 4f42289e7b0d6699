/** What the editor's page can ask of the engine about its project. */
import type {
  VideoAnnotation,
  VideoDesign,
  VideoExport,
  VideoMove,
  VideoPatch,
  VideoPrepared,
  VideoPreview,
  VideoState,
  VideoWriteCapabilities,
  VideoWriteTarget,
} from './videoRecords'

interface Session {
  sessionId: string
}
interface AtRevision extends Session {
  revision: string
}

export interface VideoEditApi {
  enabled(): Promise<boolean>
  discardLegacy(input: AtRevision): Promise<unknown>
  /** With a design made at the revision `since`, the result says whether the project already has it. */
  inspect(
    input: AtRevision &
      (
        | (VideoWriteTarget & Pick<VideoDesign, 'original' | 'replaces'>)
        | (VideoDesign & { since: string })
      ),
  ): Promise<VideoWriteCapabilities>
  open(input: Session): Promise<VideoState>
  preview(input: Session): Promise<VideoPreview>
  edit(
    input: AtRevision & { sceneId: string; elementId: string; patch: VideoPatch },
  ): Promise<unknown>
  move(input: AtRevision & VideoMove): Promise<unknown>
  design(input: AtRevision & VideoDesign): Promise<unknown>
  applyDesigns(
    input: AtRevision & { designs: VideoDesign[]; recordSteps?: boolean },
  ): Promise<VideoState>
  thumbnail(
    input: AtRevision & { frame: number; purpose?: 'annotation'; designs?: VideoDesign[] },
  ): Promise<{ image: string }>
  history(input: AtRevision & { direction: 'undo' | 'redo' }): Promise<unknown>
  annotate(input: VideoAnnotation): Promise<VideoPrepared>
  /** Fails if the film would lack any of the changes, which are in the project already. */
  generate(input: AtRevision & { changes?: VideoWriteTarget[] }): Promise<VideoExport>
  saveOutput(input: AtRevision & { outputId: string }): Promise<{ saved: boolean }>
  export(input: AtRevision): Promise<VideoExport>
  exportStatus(input: Session): Promise<VideoExport>
  cancelExport(input: Session): Promise<unknown>
  close(input: Session): Promise<unknown>
}

export const VIDEO_EDIT_CHANNELS = {
  enabled: 'videoEdit:enabled',
  discardLegacy: 'videoEdit:discardLegacy',
  inspect: 'videoEdit:inspect',
  open: 'videoEdit:open',
  preview: 'videoEdit:preview',
  edit: 'videoEdit:edit',
  move: 'videoEdit:move',
  design: 'videoEdit:design',
  applyDesigns: 'videoEdit:applyDesigns',
  thumbnail: 'videoEdit:thumbnail',
  history: 'videoEdit:history',
  annotate: 'videoEdit:annotate',
  generate: 'videoEdit:generate',
  saveOutput: 'videoEdit:saveOutput',
  export: 'videoEdit:export',
  exportStatus: 'videoEdit:exportStatus',
  cancelExport: 'videoEdit:cancelExport',
  close: 'videoEdit:close',
} as const satisfies Record<keyof VideoEditApi, string>
