/**
 * The record of one text's changes: what it may hold, what it writes to the project, and how it is listed.
 *
 * A change is in one of four states. What moves it on stands in `local-edit-commands.ts`.
 *
 *     pending   in the list and in the picture, but not in the project.
 *               Writing the project makes it written. When others change what its scene is made of, it is waiting.
 *     written   also in the project, for whoever works on that. It leaves the list with the next film.
 *               It is pending again once the user changes it, waiting when others have put its old words back,
 *               and missing when its text has left its place.
 *     waiting   only in the list, since its text may be another one now. A new film is made without it once the
 *               user knows. A click on its text makes it pending, unless the host refuses it there.
 *     missing   in the project, but not in the picture, for the same reason. The list shows it too.
 *               A click on its text makes it pending. It leaves the list once the picture shows it again.
 */
import {
  parseVideoDesignPatch,
  parseVideoReplacedEdit,
  parseVideoWriteTarget,
  VIDEO_MAX_FRAMES,
  type VideoDesignPatch,
  type VideoProject,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { videoFontLabel } from '../../shared/videoTypography'
import type { LocalTask, VideoLocalEdit, VideoTask, WorkspaceState } from './state'

export const isLocalTask = (task: VideoTask): task is LocalTask => task.localEdit !== undefined

const LONGEST_NAME = 20
const MOST_NAMED = 3
export const NO_ORIGINAL = '此属性的原值无法直接恢复，请通过工程历史恢复'

/** The list shows the properties in this order. */
export const FIELD_LABELS: Record<string, string> = {
  text: '文字',
  fontFamily: '字体',
  fontSize: '字号',
  color: '颜色',
  opacity: '不透明度',
  fontWeight: '字重',
  fontStyle: '斜体',
  textDecorationLine: '下划线',
  textAlign: '文字对齐',
  letterSpacing: '字间距',
  lineHeight: '行高',
  WebkitTextStrokeWidth: '描边粗细',
  WebkitTextStrokeColor: '描边颜色',
  paintOrder: '绘制顺序',
  backgroundColor: '背景颜色',
  borderRadius: '圆角半径',
  textShadow: '投影',
  translate: '位置',
  rotate: '旋转',
  width: '宽度',
}
const ORDER = Object.keys(FIELD_LABELS)

type Values = Record<string, unknown>

export const isEmpty = (value: object) => Object.keys(value).length === 0

export function without<T extends object>(value: T, key: string): T {
  const { [key]: _, ...rest } = value as Values
  return rest as T
}

/** Names a text: the same for every selection of it within one clip, whatever the frame. */
export function localEditIdentity(target: VideoWriteTarget): string {
  const { sceneId, elementId = '', sourceId = '', instance, frame } = target
  const { localFrame = 0, localDurationFrames } = target
  const clip = localDurationFrames ? [frame - localFrame, localDurationFrames] : null
  const path = instance ? videoSourceInstanceKey(instance) : null
  return JSON.stringify([sceneId, elementId, sourceId, path, clip])
}

/** Whether the record belongs to this text at this revision. */
export const isSameText = (
  { revision, localEdit }: VideoTask,
  at: string,
  target: VideoWriteTarget,
) =>
  revision === at &&
  localEdit !== undefined &&
  localEditIdentity(localEdit.writeTarget) === localEditIdentity(target)

/** All words that the text may show: those in the project, and the changed ones. */
export const wordsOf = ({ initial, committedPatch, patch, replaces }: VideoLocalEdit) =>
  [{ ...initial, ...committedPatch }, patch, replaces?.patch].flatMap(values => values?.text ?? [])

export const nameOf = ({ localEdit, target }: LocalTask) =>
  quoted(localEdit.initial.text || target?.label || '文字')

export const quoted = (text: string) => `“${text.slice(0, LONGEST_NAME)}”`

/** Lists the first few names, and how many there are in all. */
export function listNames(names: string[]): string {
  const count = names.length > MOST_NAMED ? `等 ${names.length} 处` : ''
  return names.slice(0, MOST_NAMED).join('、') + count
}

/** The change of this instance that the project keeps beside the source. */
export const savedEditOf = ({ scenes }: VideoProject, { sceneId, instance }: VideoWriteTarget) =>
  scenes
    .find(({ id }) => id === sceneId)
    ?.instanceEdits?.find(
      edit =>
        instance && videoSourceInstanceKey(edit.instance) === videoSourceInstanceKey(instance),
    )

export const isSamePatch = (a: VideoDesignPatch, b: VideoDesignPatch) =>
  changedKeys(a, b).length === 0

export const changedKeys = (before: VideoDesignPatch, after: VideoDesignPatch) =>
  (Object.keys({ ...before, ...after }) as (keyof VideoDesignPatch)[]).filter(
    key => before[key] !== after[key],
  )

export const changedLabels = (before: VideoDesignPatch, after: VideoDesignPatch) =>
  changedKeys(before, after).map(key => FIELD_LABELS[key] ?? key)

/** Returns undefined for a record that can't be used. */
export function readLocalEdit(value: unknown): VideoLocalEdit | undefined {
  try {
    const stored = value as Values
    if (!isObject(stored)) return
    const writeTarget = parseVideoWriteTarget(stored.writeTarget)
    const { start, end, applied, isOnlyText, madeOf } = stored
    const areFrames = Number.isInteger(start) && Number.isInteger(end)
    if (!areFrames || Number(start) < 0 || Number(end) <= Number(start)) return
    if (Number(end) > VIDEO_MAX_FRAMES || (applied !== undefined && typeof applied !== 'boolean'))
      return
    const committedPatch =
      isObject(stored.committedPatch) && !isEmpty(stored.committedPatch)
        ? parseVideoDesignPatch(stored.committedPatch)
        : undefined
    if (stored.committedPatch && !isObject(stored.committedPatch)) return
    const isReturn =
      applied === true && committedPatch && isObject(stored.patch) && isEmpty(stored.patch)
    const edit: VideoLocalEdit = {
      writeTarget,
      initial: readInitial(stored.initial),
      patch: isReturn ? {} : parseVideoDesignPatch(stored.patch),
      start: start as number,
      end: end as number,
      ...(typeof isOnlyText === 'boolean' && { isOnlyText }),
      ...(typeof madeOf === 'string' && { madeOf }),
      ...(applied === true && { applied }),
      ...(committedPatch && { committedPatch }),
      ...(stored.replaces !== undefined && { replaces: parseVideoReplacedEdit(stored.replaces) }),
    }
    if (edit.applied) localEditCommitPatch(edit)
    return edit
  } catch {
    return
  }
}

const isObject = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * Values read from the picture may be ones that nobody could enter: a countdown's digits can be 600 px high, and a
 * moving text can stand at 7e-7 px. A value that can't be parsed is left out.
 */
function readInitial(value: unknown): VideoDesignPatch {
  if (!isObject(value)) throw new Error('The original values are missing')
  const { fontSize, ...rest } = value
  const known = Object.entries(rest).flatMap(([key, original]) => {
    try {
      return Object.entries(parseVideoDesignPatch({ [key]: withoutExponents(original) }))
    } catch {
      return []
    }
  })
  const isSize = Number.isFinite(fontSize) && Number(fontSize) > 0
  return Object.fromEntries(isSize ? [...known, ['fontSize', fontSize]] : known)
}

const withoutExponents = (value: unknown) =>
  typeof value === 'string' ? value.replace(/-?[\d.]+e-\d+(?=px|deg)/g, '0') : value

/** The values to write so that the project has what the record says. */
export const localEditCommitPatch = (edit: Omit<VideoLocalEdit, 'writeTarget'>) =>
  parseVideoDesignPatch(withOutline(withReturns(edit), edit.initial))

/** Adds the original values of properties that are changed in the project but no longer in the record. */
export function withReturns({
  patch,
  committedPatch = {},
  initial,
}: Omit<VideoLocalEdit, 'writeTarget'>): VideoDesignPatch {
  const next: Values = { ...patch }
  for (const key of Object.keys(committedPatch)) {
    if (key in next) continue
    const original = (initial as Values)[key]
    if (original === undefined) throw new Error(NO_ORIGINAL)
    next[key] = original
  }
  return next
}

/**
 * The patch as it is drawn. An outline without a colour of its own has the text's colour. If the text gets another one,
 * this adds the colour that the outline had.
 */
export function withOutline(patch: VideoDesignPatch, initial: VideoDesignPatch): VideoDesignPatch {
  const { WebkitTextStrokeColor: outline, color: before = outline } = initial
  const original = outline ?? '#000000'
  const isOwn = outline === undefined || original === before
  const isLost =
    Number(patch.WebkitTextStrokeWidth) > 0 &&
    patch.WebkitTextStrokeColor === undefined &&
    isOwn &&
    (patch.color ?? before) !== original
  return isLost ? { ...patch, WebkitTextStrokeColor: original } : { ...patch }
}

/** Stands for the unknown version of the film that a missing change was made for. */
export const BEFORE = 'before'

/** `shown` is the revision of the version that the picture shows. */
export function stateOf(task: LocalTask, shown?: string) {
  if (isMissing(task)) return 'missing'
  if (!isUnwritten(task.localEdit)) return 'written'
  return task.revision === shown ? 'pending' : 'waiting'
}

/** Whether the list has it, but not the picture. */
export const isHidden = (task: LocalTask, shown?: string) =>
  ['waiting', 'missing'].includes(stateOf(task, shown))

export const hiddenIn = ({ queue, state }: Pick<WorkspaceState, 'queue' | 'state'>) =>
  queue.filter(isLocalTask).filter(task => isHidden(task, state?.revision))

/**
 * A new version is made without such a change, as an agent may have removed its text on purpose. The user may have removed a
 * part of it from the list.
 */
export const isMissing = ({ revision, localEdit }: VideoTask) =>
  revision === BEFORE &&
  localEdit?.replaces !== undefined &&
  isSamePatch(localEdit.replaces.patch, { ...localEdit.replaces.patch, ...localEdit.patch })

/** Whether the project lacks any of the changes. */
export const isUnwritten = ({ applied, patch, committedPatch, replaces }: VideoLocalEdit) =>
  !applied || replaces !== undefined || !isSamePatch(patch, committedPatch ?? {})

/** The task with that record, which is `applied` as long as the project has any of its changes. */
export function localEditTask(
  task: VideoTask,
  { applied: _, committedPatch, ...edit }: VideoLocalEdit,
): LocalTask {
  const isWritten = committedPatch !== undefined && !isEmpty(committedPatch)
  return { ...task, localEdit: isWritten ? { ...edit, applied: true, committedPatch } : edit }
}

/** The same changes, marked as missing in the project. */
export const unwritten = ({ applied: _, committedPatch: __, ...edit }: VideoLocalEdit) => edit

export interface ReviewRow {
  key: string
  label: string
  before?: unknown
  after: unknown
}

export function localEditRows(before: VideoDesignPatch, after: VideoDesignPatch): ReviewRow[] {
  return Object.entries(after)
    .filter(([key, value]) => value !== (before as Values)[key])
    .sort(([a], [b]) => ORDER.indexOf(a) - ORDER.indexOf(b))
    .map(([key, value]) => ({
      key,
      label: FIELD_LABELS[key] ?? key,
      before: (before as Values)[key],
      after: value,
    }))
}

export function localEditReviewRows(edit: VideoLocalEdit): ReviewRow[] {
  const before: Values = { ...edit.initial }
  for (const [key, value] of Object.entries(edit.committedPatch ?? {}))
    if (!(key in edit.patch)) before[key] = value
  return localEditRows(before, withReturns(edit))
}

/** The number of cards in the list. */
export const localEditRecordCount = (tasks: VideoTask[]) =>
  tasks.reduce(
    (sum, { localEdit }) => sum + (localEdit ? localEditReviewRows(localEdit).length : 1),
    0,
  )

const VALUE_TEXTS: Record<string, (value: unknown) => string> = {
  lineHeight: value =>
    typeof value === 'number' ? `${value} 倍` : String(value).replace(/px$/, ' px'),
  letterSpacing: value => `${value} px`,
  fontFamily: value => videoFontLabel(String(value)),
  fontWeight(value) {
    if (value === 'bold' || Number(value) >= 600) return '粗体'
    return value === 'normal' ? '常规' : String(value)
  },
  fontStyle: value => (value === 'italic' ? '斜体' : '常规'),
  textDecorationLine: value => (value === 'underline' ? '开启' : '关闭'),
  textAlign: value =>
    ({ left: '左对齐', center: '居中', right: '右对齐' })[String(value)] ?? String(value),
  opacity: value => `${Math.round(Number(value) * 100)}%`,
}

export function localEditValue(key: string, value: unknown): string {
  if (key === 'lineHeight' && (value === undefined || value === 'normal')) return '自动'
  if (value === undefined) return '原值'
  return (VALUE_TEXTS[key] ?? String)(value)
}

/** The storage key of a text's draft. Each revision and frame has a key of its own. */
export function videoDesignDraftKey(
  sessionId: string,
  revision: string,
  { sceneId, frame, elementId = '', sourceId = '', instance }: VideoWriteTarget,
): string {
  const parts = [sessionId, revision, sceneId, frame, elementId, sourceId]
  return `video-design-draft:${JSON.stringify(instance ? [...parts, instance] : parts)}`
}

export interface VideoDesignValues {
  text: string
  fontSize: string
  color: string
  opacity: string
  patch?: VideoDesignPatch
  raw?: Record<string, string>
}

/** Reads a draft that an older editor has stored. Undefined if any part of it is invalid. */
export function readVideoDesignDraft(key: string): VideoDesignValues | undefined {
  const text = localStorage.getItem(key)
  if (!text || text.length > 15_000) return
  try {
    const stored: unknown = JSON.parse(text)
    if (!isObject(stored)) return
    const { patch, raw } = stored
    const values = {
      text: readText(stored.text, 2000),
      fontSize: readText(stored.fontSize, 32),
      color: readText(stored.color, 32),
      opacity: readText(stored.opacity, 32),
    }
    if (patch !== undefined && !isObject(patch)) return
    if (raw !== undefined && !isObject(raw)) return
    for (const [name, typed] of Object.entries(raw ?? {})) {
      readText(name, 40)
      readText(typed, 2000)
    }
    return {
      ...values,
      ...(patch && { patch: isEmpty(patch) ? {} : parseVideoDesignPatch(patch) }),
      ...(raw && { raw: raw as Record<string, string> }),
    }
  } catch {
    return
  }
}

function readText(value: unknown, longest: number): string {
  if (typeof value !== 'string' || value.length > longest) throw new Error('No valid text')
  return value
}
