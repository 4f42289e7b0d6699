/** The state of a video session, and what follows from it. Only the store that `workspace.ts` makes changes it. */

import type {
  VideoAnnotation,
  VideoDesignPatch,
  VideoDomTarget,
  VideoElementRecord,
  VideoExport,
  VideoPreview,
  VideoProject,
  VideoRegion,
  VideoReplacedEdit,
  VideoState,
  VideoSubmission,
  VideoWriteCapabilities,
  VideoWriteTarget,
} from '../../shared/videoEdit'
import type { VideoMoveBasis, VideoTranslation } from '../../shared/videoMoveGeometry'
import type { VideoPreviewRequest } from '../../shared/videoPreviewMessages'
import type { VideoTextEntry } from '../../shared/videoTextIndex'

/** A rectangle of the canvas, in fractions of its width and height. */
export type Region = VideoRegion

export interface VideoAnnotationPoint {
  x: number
  y: number
}

/** What the preview says of the element under the pointer. */
export interface ElementInfo {
  tag: string
  width: number
  height: number
  color: string
  font: string
}

/** The pending changes of one text, see local-edits.ts. */
export interface VideoLocalEdit {
  writeTarget: VideoWriteTarget
  initial: VideoDesignPatch
  patch: VideoDesignPatch
  start: number
  end: number
  /** No other text of the picture had the same words in the project when it was selected. */
  isOnlyText?: boolean
  /** What the text was made of when the picture last showed the change. While this stays, it surely is the same text. */
  madeOf?: string
  applied?: true
  committedPatch?: VideoDesignPatch
  /** An earlier change of the text, which the project still has but can't show. */
  replaces?: VideoReplacedEdit
}

/** One entry of the list "待提交修改": a note for the agent, or a text's pending changes. */
export interface VideoTask extends VideoAnnotation {
  draftId: string
  deliveryId?: string
  localEdit?: VideoLocalEdit
}

export type LocalTask = VideoTask & { localEdit: VideoLocalEdit }

/** What the list and the canvas show of a note: its picture, its marker and its number. */
export interface VideoAnnotationPreview {
  revision: string
  frame: number
  image?: string
  imageVersion?: number
  point: VideoAnnotationPoint
  number?: number
}

export interface VideoRefreshIssue {
  since: number
  message: string
}

export type SelectionMode = 'point' | 'region' | 'screenshot'

export type DesignKey = keyof VideoDesignPatch
export type DesignValue = string | number
export type DesignValues = Partial<Record<DesignKey, DesignValue>>

/** What was typed into the fields of the open text. */
export interface TypedFields {
  /** By property. A valid entry stays here too, although the record has its value. */
  raw: Record<string, string>
  /** The messages about invalid entries, by property, or by property and part, such as "translate:x". */
  invalid: Record<string, string>
  error: string
}

/** A place for a note: drawn by the user, or taken from a note of the list. */
interface NotePlace {
  region: Region
  /** The box before it was cut to the canvas. */
  wholeRegion: Region
  /** Where the user has clicked. The marker stands there, or else in the middle. */
  point?: VideoAnnotationPoint
  note: string
  /** The note in the list. A new one is there from its first letter. */
  editingTask?: VideoTask
  /** What that was when the user opened it in the list. */
  original?: VideoTask
  includeScreenshot?: boolean
}

/** An object of the picture, as the preview reports it. It is a place for a note too. */
interface SelectedObject extends NotePlace {
  context?: Pick<VideoAnnotation, 'sourceId' | 'instance' | 'media' | 'selection'>
  target?: VideoDomTarget
  element?: VideoElementRecord
  isText: boolean
  /** Whether no other text of the picture has the same words in the project. */
  isOnlyText?: boolean
  moveBasis?: VideoMoveBasis
  renderedTranslate?: VideoTranslation
  fontAvailability?: Record<string, boolean>
  unavailableFont?: string
  autoLineHeightPixels?: number
  renderedLineHeightPixels?: number
  /** Its entry of the content list, if the user has chosen it there. */
  entryId?: string
  /** What of it can be changed, as far as this is known. */
  writeCapabilities?: VideoWriteCapabilities
}

/** A text that can be changed in place, if the host allows it. */
interface EditableText extends SelectedObject {
  /** Names its record, which is in the list once the text is changed. */
  draftId: string
  target: VideoDomTarget
  writeTarget: VideoWriteTarget
  /** Why the host couldn't say what may be changed. */
  writeCapabilityError?: string
  /** The text's values in the project. Changes are in its record, see local-edit-commands.ts. */
  initial: VideoDesignPatch
  typed?: TypedFields
  /** The edit that the user has begun in the picture, by its name there. */
  inlineText?: string
  /** The property at which the settings are to open. */
  fieldRequest?: string
}

export interface ReadyText extends EditableText {
  writeCapabilities: VideoWriteCapabilities
}

/** The host is still looking what may be changed. */
interface AwaitedText extends EditableText {
  writeCapabilities?: undefined
  writeCapabilityError?: undefined
}

interface RefusedText extends EditableText {
  writeCapabilities?: undefined
  writeCapabilityError: string
}

type KeyOf<Kinds> = Kinds extends unknown ? keyof Kinds : never
/** Any property can be read of any kind. Those that a kind doesn't have are undefined, which tells the kinds apart. */
type OneOf<Kinds, All = Kinds> = Kinds extends unknown
  ? Kinds & { [Key in Exclude<KeyOf<All>, keyof Kinds>]?: undefined }
  : never

/** What is selected. */
export type Selection = OneOf<ReadyText | AwaitedText | RefusedText | SelectedObject | NotePlace>
export type TextSelection = Extract<Selection, EditableText>

/** What the preview is to find and select: a text chosen in the content list, or the place of a text's change. */
export interface Sought {
  /** Missing once the preview hasn't found the change's text: the next text that the user picks gets the change. */
  id?: string
  frame: number
  /** Posted once the preview shows the frame. */
  question?: VideoPreviewRequest
  entryId?: string
  task?: LocalTask
  isEdit?: boolean
  field?: string
}

export interface WorkspaceState {
  // The project and its preview.
  state?: VideoState
  /** What each scene of the shown version is made of, by its id. */
  madeOf: VideoPreview['madeOf']
  url: string
  error: string
  previewFrameReady: boolean
  frame: number
  playing: boolean
  refreshIssue?: VideoRefreshIssue
  refreshing: boolean
  actionBusy: boolean
  suspended: boolean
  fitWidth: number

  // Whether editing is allowed, and the generation under way.
  taskEditable: boolean
  taskAccessError?: string
  job: VideoExport
  submission?: VideoSubmission
  operationOpen: boolean
  operationKind: 'submission' | 'export'

  // What the user points at, selects and draws on the canvas.
  selectionMode: SelectionMode
  selection?: Selection
  sought?: Sought
  draftRegion?: Region
  hover?: Region
  hoverText: boolean
  hoverInfo?: ElementInfo
  textHint: boolean
  selectionVersion: number
  draggingText: boolean
  textSettings: boolean

  // Notes and the list of modifications.
  queue: VideoTask[]
  queueOpen: boolean
  removed?: { task: VideoTask; index: number; field?: string; after?: unknown }
  previews: Record<string, VideoAnnotationPreview>
  capture?: { revision: string; frame: number; image?: string; error?: string }
  legacyOpen: boolean
  notice: string

  // The content list.
  contentsOpen: boolean
  contents: VideoTextEntry[]
  contentsLoading: boolean
  contentsFailure: string
  contentsRevision?: string
  contentsRetry: number
  /** What was typed into entries of the content list whose texts aren't selected yet, by entry. */
  typedContents: Record<string, string>
}

export const CONFIRMING_ACCESS = '正在确认任务状态，请稍后重试。'

export const initialState = (): WorkspaceState => ({
  madeOf: {},
  url: '',
  error: '',
  previewFrameReady: false,
  frame: 0,
  playing: false,
  refreshing: false,
  actionBusy: false,
  suspended: false,
  fitWidth: 0,
  taskEditable: false,
  taskAccessError: CONFIRMING_ACCESS,
  job: { status: 'idle', progress: 0 },
  operationOpen: false,
  operationKind: 'submission',
  selectionMode: 'point',
  hoverText: false,
  textHint: false,
  selectionVersion: 0,
  draggingText: false,
  textSettings: false,
  queue: [],
  queueOpen: false,
  previews: {},
  legacyOpen: false,
  notice: '',
  contentsOpen: false,
  contents: [],
  contentsLoading: false,
  contentsFailure: '',
  contentsRetry: 0,
  typedContents: {},
})

const WORKING = new Set([
  'preparing',
  'submitting',
  'submitted',
  'editing',
  'rendering',
  'reviewing',
])

/** Whether this state of a render or of the agent locks the editor. */
export const isWorking = (generation?: { status: string }) =>
  generation !== undefined && WORKING.has(generation.status)

export const isGenerating = ({ job, submission }: WorkspaceState) =>
  isWorking(job) || isWorking(submission)

export const isHistoryReadOnly = ({ state }: WorkspaceState) => Boolean(state?.readOnlyReason)

export const isEditingLocked = (now: WorkspaceState) =>
  isGenerating(now) || !now.taskEditable || isHistoryReadOnly(now)

export const isBusy = (now: WorkspaceState) =>
  now.actionBusy || now.refreshIssue !== undefined || isEditingLocked(now)

/** Whether the user draws a rectangle on the picture. While he can, the picture itself selects nothing. */
export const isDrawing = (now: WorkspaceState) =>
  now.selectionMode !== 'point' && !now.selection && !now.sought && !isEditingLocked(now)

/** Whether Escape has something to end in the picture, or would lose words that wait for their text. */
export const hasUseForEscape = (now: WorkspaceState) =>
  Boolean(isDrawing(now) || now.selection || now.sought || now.textSettings) ||
  Object.keys(now.typedContents).length > 0

/** Whether the preview may start selections and drags. */
export const isAnnotating = (now: WorkspaceState) =>
  !isDrawing(now) && !now.suspended && !isBusy(now)

export const hasAnnotationCursor = (now: WorkspaceState) =>
  isAnnotating(now) && !now.playing && !now.selection

export const isTextSelected = ({ selection }: WorkspaceState) =>
  Boolean(selection?.isText && selection.target)

/** The selected text, if it can be changed in place. */
export const openTextOf = ({ selection }: WorkspaceState): TextSelection | undefined =>
  selection?.writeTarget && selection

/** The selected text, once the host has said what of it can be changed. */
export function readyTextOf({ selection }: WorkspaceState): ReadyText | undefined {
  if (selection?.writeTarget && selection.writeCapabilities) return selection
}

/** Whether nothing invalid is left in the fields of the selected text. */
export const isTypedValid = ({ selection }: WorkspaceState) =>
  !selection?.typed?.error && !Object.keys(selection?.typed?.invalid ?? {}).length

/**
 * Undefined until the host has said what may be changed. The user may go on typing while the film can't be read: his
 * words only go into the list.
 */
export function mayType(now: WorkspaceState): boolean | undefined {
  const text = openTextOf(now)
  if (!text || text.writeCapabilityError) return false
  if (now.actionBusy || isEditingLocked(now) || now.suspended) return false
  return text.writeCapabilities?.fields.text
}

/** Whether the picture has to wait until the editor allows or refuses typing. */
export const isAnswerDue = (now: WorkspaceState) =>
  now.selection?.inlineText !== undefined && mayType(now) === undefined

/** Why the words of a text can't be changed. */
export const whyNotText = (capabilities?: VideoWriteCapabilities) =>
  capabilities?.fieldReasons?.text ??
  capabilities?.reason ??
  '此文字暂不支持直接编辑，请通过批注修改'

/** Whether the note field is open. A text that was chosen in the list gets none, even if it can't be changed. */
export const isNoteOpen = ({ selection }: WorkspaceState) =>
  selection !== undefined && !selection.writeTarget && selection.entryId === undefined

/** Whether the open note is another wording for a text of the picture. */
export const isReplacingText = ({ selection }: WorkspaceState) =>
  selection?.editingTask?.kind === 'replace-text'

export const NOT_SAVABLE = '请先完成当前修改的生成，再保存视频'

export const totalFrames = (project?: VideoProject) =>
  project?.scenes.reduce((sum, { durationFrames }) => sum + durationFrames, 0) ?? 0

export const annotationTasks = (queue: VideoTask[]) => queue.filter(task => !task.localEdit)

/** The scenes with the frames at which they start. */
export function scenesWithStarts(project?: VideoProject) {
  let start = 0
  return (project?.scenes ?? []).map(scene => {
    const from = start
    start += scene.durationFrames
    return { scene, start: from }
  })
}

/** The scene that holds the frame; the first one when none does. */
export function sceneAt(project: VideoProject | undefined, frame: number) {
  const scenes = scenesWithStarts(project)
  const found = scenes.find(
    ({ scene, start }) => frame >= start && frame < start + scene.durationFrames,
  )
  return (found ?? scenes[0])?.scene
}
