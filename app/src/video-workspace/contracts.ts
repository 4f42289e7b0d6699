/** What the video editor's host and whoever opens it expect of each other. */
import type {
  HostHooks,
  OfficeViewHost,
  VideoPreviewStatus,
} from '../documents/office-preview/contracts'
import type { Fields } from '../lib/values'
import type { VideoOpenDiagnostic } from './engine/open-failure'
import type { VideoPrepared, VideoSubmission } from './shared/videoEdit'

/** The steps of an opening, in order. */
export type VideoOpenStage = 'view' | 'runtime' | 'project-validation' | 'binding' | 'preview'

export interface VideoPreviewHost extends OfficeViewHost {
  readonly taskId: string
  /** The task's work folder, which holds the project's. */
  readonly workspace: string
  readonly active: boolean
  previewStatus(revision: string): Promise<VideoPreviewStatus>
  /** Writes the user's changes to the film, once he has stopped typing. */
  writeForAgent(): Promise<void>
}

/** Any hook may be missing. What it is for, such as writing or generating, is then not allowed. */
export interface VideoHostHooks extends HostHooks {
  /** The task whose page has opened the editor. */
  taskId?: string
  onStage?(stage: VideoOpenStage): void
  onError?(error: unknown): void
  isOwnerActive?(): boolean
  canWrite?(workspace: string): Promise<boolean>
  bindAgentEdit?(project: { sessionId: string; filePath: string }): Promise<unknown>
  videoAgentEdit?(action: string, input: Fields, context?: object): Promise<unknown>
  requestRepair?(diagnostic: VideoOpenDiagnostic): Promise<{ filled: boolean; sent: false }>
  appendDraft?(
    taskId: string,
    items: VideoPrepared[],
    batchId: string,
    generation: unknown,
  ): Promise<VideoSubmission>
}
