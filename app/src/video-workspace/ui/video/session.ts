/** What every part of a video session may use: its state, its elements, and the operations of all the others. */
import { createRef } from 'react'
import type {
  VideoDesignPatch,
  VideoDomTarget,
  VideoExport,
  VideoPrepared,
  VideoProject,
  VideoState,
  VideoSubmission,
  VideoWriteCapabilities,
  VideoWriteTarget,
} from '../../shared/videoEdit'
import type {
  VideoPreviewReport,
  VideoPreviewRequest,
  VideoUserAct,
} from '../../shared/videoPreviewMessages'
import type { VideoTextEntry } from '../../shared/videoTextIndex'
import type { VideoHost, VideoRequests } from './host'
import type {
  DesignKey,
  DesignValue,
  DesignValues,
  LocalTask,
  Region,
  Selection,
  VideoAnnotationPoint,
  VideoTask,
  WorkspaceState,
} from './state'
import type { Store } from './store'

export interface SessionOptions {
  sessionId: string
  /** In the standalone host, requirements for the agent are copied, not sent. */
  transferMode?: 'copy'
  host: VideoHost
  /** Missing when the page was opened outside its hosts. */
  requests?: VideoRequests
}

/** Values that several modules share and that no component shows. */
export interface Cells {
  /** A seek that the preview has not confirmed yet. */
  requestedFrame?: number
  /** The id of the newest request to pause, until the preview has confirmed it. */
  pauseRequest?: string
  directDrag?: DirectDrag
  /** Where a rectangle is being drawn from, in client pixels. */
  gesture?: VideoAnnotationPoint
  /** Notes that the host has prepared, for the next attempt to hand them over. */
  batch?: PreparedBatch
}

/** Elements of the page that operations measure or reach into. */
export const createElements = () => ({
  root: createRef<HTMLElement>(),
  stage: createRef<HTMLDivElement>(),
  canvas: createRef<HTMLDivElement>(),
  frame: createRef<HTMLIFrameElement>(),
  indexFrame: createRef<HTMLIFrameElement>(),
  annotationCursor: createRef<HTMLSpanElement>(),
  selectionBox: createRef<HTMLDivElement>(),
  marker: createRef<HTMLSpanElement>(),
})
export type Elements = ReturnType<typeof createElements>

export interface Context extends Store<WorkspaceState>, SessionOptions {
  cells: Cells
  elements: Elements
  /** False once the session has ended; what a late answer brings is dropped then. */
  isOpen(): boolean
}

export interface PreparedBatch {
  /** The notes as they were prepared. */
  key: string
  id: string
  results?: VideoPrepared[]
}

export interface DirectDrag {
  requestId: string
  /** In the page's client pixels, as `point`. */
  start: VideoAnnotationPoint
  point: VideoAnnotationPoint
  revision: string
  isReleased: boolean
  /** Set once the text is known to be movable. */
  isReady: boolean
  /** The text as it was selected, before it moved. */
  selection?: Selection
}

/** The fields of the open text. */
export interface TextFields {
  /** The text can be changed: the host has said how. */
  isReady(): boolean
  can(key: DesignKey): boolean
  /** The value as typed, as changed, or else as the picture shows it. */
  shown(key: DesignKey): DesignValue | undefined
  /** The changed value, or else the one in the project. */
  chosen(key: DesignKey): DesignValue | undefined
  typed(key: string): string | undefined
  fontSize(): number
  isChanged(key: DesignKey): boolean
  change(key: DesignKey, input: DesignValue, isPreviewed?: boolean): void
  /**
   * Changes several values at once, or none of them. Changes of the `replaced` keys are dropped first. With `isSparse`,
   * values that the text has anyway are left out.
   */
  composite(values: DesignValues, isSparse?: boolean, replaced?: readonly DesignKey[]): void
  canReset(keys: readonly DesignKey[]): boolean
  /** Brings back the project's values. */
  reset(keys: readonly DesignKey[]): void
  /** Undoes or redoes one step of this text. Returns false if there is none. */
  step(direction: 'undo' | 'redo', isPreviewed?: boolean): boolean
  preview(): void
  /** Takes over what an older editor has stored of the text. */
  open(): void

  /** An entry's name is its property, or the property and a part of it, as "translate:x". */
  keepInvalid(entry: string, message: string, input?: string): void
  dropInvalid(entry: string): void
  isInvalid(entry: string): boolean
  isValid(): boolean
  message(): string
}

export type InlineReport = VideoPreviewReport<'inline-text' | 'inline-end' | 'inline-unavailable'>

/** What the modules offer each other and the components. */
export interface Operations {
  // workspace.ts
  notifyReadOnly(): void
  showTextSettings(isExpanded: boolean): void

  // refresh.ts
  refresh(): Promise<void>
  action(operation: () => Promise<unknown>): Promise<void>
  runAlone(operation: () => Promise<unknown>): Promise<void>
  startPolling(): void
  watchSuspension(): void

  // preview-requests.ts
  post(message: VideoPreviewRequest): void
  showFrame(frame: number): void

  // preview.ts
  seek(frame: number): void
  forgetTransport(): void
  previewLoaded(): void
  previewFailed(): void
  stopFilm(error: string): void
  watchPreview(): void

  // selection.ts
  takeSelection(message: VideoPreviewReport<'select'>): void
  loseTarget(): void
  clearSelection(project?: VideoProject): void
  changeSelection(changes: Partial<Selection>): void
  leaveSelection(): void
  selectNote(selection: Selection): void
  askWhenReady(frame: number): void
  retryCapabilities(): void
  selectDrawnRegion(region: Region): void

  // inline-text.ts
  takeInlineMessage(message: InlineReport): void
  takeTypingTold(requestId: unknown): void
  pictureHasTold(): Promise<void>
  typedTextsTaken(): Promise<boolean>
  suspend(isSuspended: boolean): void
  watchInlineText(): void

  // direct-drag.ts
  takeTextDrag(message: VideoPreviewReport<'text-drag'>): void
  takeDraggedSelection(): void
  takeDragCapabilities(requestId: unknown, capabilities: VideoWriteCapabilities): void
  dropDirectDrag(requestId: unknown): void
  cancelDirectDrag(): void
  finishDirectDrag(): void
  watchDirectDrag(): void

  // picture-guard.ts
  guardPicture(): void
  hasActed(act: VideoUserAct): boolean
  hasPutIn(fits: (text: string) => boolean): boolean
  isOpeningText(): boolean
  mayBeTyping(): boolean
  watchPicture(): void

  // typed-inputs.ts
  typedInput(key: string): string | undefined
  rememberTypedInput(key: string, text: string): void
  removeTypedInput(key: string): void
  moveTypedInputs(revision: string, frameOf: (sceneId: string, frame: number) => number): void

  // queue.ts
  storeQueue(queue: VideoTask[], failure?: string): boolean
  writeQueue(queue: VideoTask[]): void
  insertTask(task: VideoTask, index: number): boolean
  closeEmptyQueue(): void
  removeResolvedNotes(ids: string[]): void
  watchQueue(): void

  // notes.ts
  annotate(): void
  changeNote(note: string): void
  removeLocalTask(task: VideoTask, field?: string): void
  restoreRemovedTask(): void
  requestMigration(): void
  moveNotes(film: VideoState): void

  // evidence.ts
  remember(draftId: string, point: VideoAnnotationPoint, number: number): void
  watchEvidence(): void

  // local-edit-commands.ts
  openText(): LocalTask | undefined
  findText(revision: string, target: VideoWriteTarget): LocalTask | undefined
  isChangeOf(older: LocalTask, selected: SelectedText): boolean
  putText(text: LocalTask, patch: VideoDesignPatch): void
  changeText(text: LocalTask, patch: VideoDesignPatch, index?: number): void
  changeOpenText(patch: VideoDesignPatch): void
  hasDirectInput(): boolean
  commitLocalText(only?: LocalTask): Promise<VideoState>
  followUnheardWrite(state: VideoState): Promise<void>
  saveOpenText(): Promise<void>
  rebindLocalEdit(task: VideoTask, selected: SelectedText): VideoTask | undefined
  adoptOlderEdit(selected: SelectedText): void
  postLocalDesigns(): void
  watchLocalEdits(): void

  // text-history.ts
  followWrite(
    from: string,
    to: string,
    holds: (task: LocalTask) => VideoDesignPatch | undefined,
  ): void
  keepUndone(): void
  stepOpenText(direction: 'undo' | 'redo'): boolean
  addTextStep(text: LocalTask, before: VideoDesignPatch, after: VideoDesignPatch): void
  joinTextSteps(isJoined: boolean): void
  stepsToWrite(text: LocalTask): VideoDesignPatch[]
  changeHistory(direction: 'undo' | 'redo'): Promise<void>

  // text-draft.ts
  text: TextFields

  // generation.ts
  submit(): Promise<void>
  takeJob(job: VideoExport): void
  takeSubmission(submission: VideoSubmission): void
  cancelDirectGeneration(): Promise<void>
  saveVideo(): Promise<void>
  watchGeneration(): void

  // contents.ts
  locate(task: VideoTask, isEdit: boolean, field?: string): void
  chooseTextContent(entry: VideoTextEntry): void
  selectedContentId(): string | undefined
  typeContent(entry: VideoTextEntry, text: string): void
  contentTextsTaken(): Promise<boolean>
  loseContentSelection(): void
  retryContents(): void
  indexLoaded(): void
  watchContents(): void
}

/** What a module is given: the session, and those operations of the other modules that it names. */
export type Using<Name extends keyof Operations> = Context & Pick<Operations, Name>

/** A text as the preview shows it at the open revision. */
export interface SelectedText {
  writeTarget: VideoWriteTarget
  target: VideoDomTarget
  region: Region
  initial: VideoDesignPatch
  /** Whether no other text of the picture has the same words in the project. */
  isOnlyText?: boolean
}

export interface Workspace extends Context, Operations {
  /** Begins with the first refresh; returns how to end the session. */
  start(): () => void
}
