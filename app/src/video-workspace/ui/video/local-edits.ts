/** The record of one text's pending changes: what it may hold, what it writes to the project, and how it is listed. */
import {
  parseVideoDesignPatch,
  parseVideoWriteTarget,
  type VideoDesignPatch,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { VIDEO_FONT_OPTIONS } from '../../shared/videoTypography'
import type { VideoLocalEdit, VideoTask } from './state'

const MOST_FRAMES = 36_000
export const NO_ORIGINAL = '此属性的原值无法直接恢复，请通过工程历史恢复'

/** In the order of the list's rows. */
const LABELS: Record<string, string> = {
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
const ORDER = Object.keys(LABELS)

type Values = Record<string, unknown>

export const isEmpty = (value: object) => Object.keys(value).length === 0

export function without<T extends object>(value: T, key: string): T {
  const { [key]: _, ...rest } = value as Values
  return rest as T
}

/** Selections of one text within one clip have one identity, whatever frame they were made on. */
export function localEditIdentity(target: VideoWriteTarget): string {
  const { sceneId, elementId = '', sourceId = '', instance, frame } = target
  const { localFrame = 0, localDurationFrames } = target
  const clip = localDurationFrames ? [frame - localFrame, localDurationFrames] : null
  const path = instance ? videoSourceInstanceKey(instance) : null
  return JSON.stringify([sceneId, elementId, sourceId, path, clip])
}

/** Undefined for anything that later steps couldn't work with. */
export function readLocalEdit(value: unknown): VideoLocalEdit | undefined {
  try {
    const stored = value as Values
    if (!isRecord(stored)) return
    const writeTarget = parseVideoWriteTarget(stored.writeTarget)
    const { start, end, applied } = stored
    const areFrames = Number.isInteger(start) && Number.isInteger(end)
    if (!areFrames || Number(start) < 0 || Number(end) <= Number(start)) return
    if (Number(end) > MOST_FRAMES || (applied !== undefined && typeof applied !== 'boolean')) return
    const committedPatch =
      isRecord(stored.committedPatch) && !isEmpty(stored.committedPatch)
        ? parseVideoDesignPatch(stored.committedPatch)
        : undefined
    if (stored.committedPatch && !isRecord(stored.committedPatch)) return
    const isReturn =
      applied === true && committedPatch && isRecord(stored.patch) && isEmpty(stored.patch)
    const edit: VideoLocalEdit = {
      writeTarget,
      initial: readInitial(stored.initial),
      patch: isReturn ? {} : parseVideoDesignPatch(stored.patch),
      start: start as number,
      end: end as number,
      ...(applied === true && { applied }),
      ...(committedPatch && { committedPatch }),
    }
    if (edit.applied) localEditCommitPatch(edit)
    return edit
  } catch {
    return
  }
}

const isRecord = (value: unknown): value is Values =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Observed values may lie outside what can be entered: a countdown's digits can be 600 px high. */
function readInitial(value: unknown): VideoDesignPatch {
  if (!isRecord(value)) throw new Error('The original values are missing')
  const { fontSize, ...rest } = value
  const isSize = Number.isFinite(fontSize) && Number(fontSize) > 0
  if (fontSize !== undefined && !isSize) throw new Error('The original font size is invalid')
  const others = isEmpty(rest) ? {} : parseVideoDesignPatch(rest)
  return fontSize === undefined ? others : { ...others, fontSize: fontSize as number }
}

/** What written to the source brings it to the record's state; `isUndo` takes back all that was written. */
export function localEditCommitPatch(
  { patch, committedPatch = {}, initial }: VideoLocalEdit,
  isUndo = false,
): VideoDesignPatch {
  const next: Values = isUndo ? {} : { ...patch }
  for (const key of Object.keys(committedPatch)) {
    if (key in next) continue
    const original = (initial as Values)[key]
    if (original === undefined) throw new Error(NO_ORIGINAL)
    next[key] = original
  }
  return parseVideoDesignPatch(next)
}

/** Whether the project lacks something of the record. */
export const isUncommitted = ({ applied, patch, committedPatch }: VideoLocalEdit) =>
  !applied || JSON.stringify(patch) !== JSON.stringify(committedPatch)

/** The task with that record; "applied" lasts as long as something of it is in the project. */
export function localEditTask(task: VideoTask, edit: VideoLocalEdit): VideoTask {
  const { applied, committedPatch, ...rest } = edit
  const isWritten = applied && committedPatch && !isEmpty(committedPatch)
  return { ...task, localEdit: isWritten ? { ...rest, applied, committedPatch } : rest }
}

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
      label: LABELS[key] ?? key,
      before: (before as Values)[key],
      after: value,
    }))
}

export function localEditReviewRows(edit: VideoLocalEdit): ReviewRow[] {
  const before: Values = { ...edit.initial }
  for (const [key, value] of Object.entries(edit.committedPatch ?? {}))
    if (!(key in edit.patch)) before[key] = value
  return localEditRows(before, localEditCommitPatch(edit))
}

/** As many as the list has cards. */
export const localEditRecordCount = (tasks: VideoTask[]) =>
  tasks.reduce(
    (sum, { localEdit }) => sum + (localEdit ? localEditReviewRows(localEdit).length : 1),
    0,
  )

const VALUE_TEXTS: Record<string, (value: unknown) => string> = {
  lineHeight: value =>
    typeof value === 'number' ? `${value} 倍` : String(value).replace(/px$/, ' px'),
  letterSpacing: value => `${value} px`,
  fontFamily: value => (value === VIDEO_FONT_OPTIONS[0]![1] ? '内置黑体' : String(value)),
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

/** Names a text's draft; another revision or frame has another one. */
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

/** A draft of the older editor, which kept one entry a text. Undefined for anything that isn't whole. */
export function readVideoDesignDraft(key: string): VideoDesignValues | undefined {
  const text = localStorage.getItem(key)
  if (!text || text.length > 15_000) return
  try {
    const stored: unknown = JSON.parse(text)
    if (!isRecord(stored)) return
    const { patch, raw } = stored
    const values = {
      text: readText(stored.text, 2000),
      fontSize: readText(stored.fontSize, 32),
      color: readText(stored.color, 32),
      opacity: readText(stored.opacity, 32),
    }
    if (patch !== undefined && !isRecord(patch)) return
    if (raw !== undefined && !isRecord(raw)) return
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
