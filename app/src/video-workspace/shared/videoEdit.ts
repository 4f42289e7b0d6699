/**
 * The checks of the records that the video editor, its host and the preview exchange about a project. A parser returns
 * the record in its one canonical form or throws a message meant for the user.
 */
import { parseVideoTranslation } from './videoMoveGeometry'
import {
  VIDEO_MAX_FRAMES,
  VIDEO_SELECTION_STYLES,
  type VideoAnnotation,
  type VideoAnnotationMedia,
  type VideoAnnotationSelection,
  type VideoContentTarget,
  type VideoDesignPatch,
  type VideoDomTarget,
  type VideoMove,
  type VideoPatch,
  type VideoRegion,
  type VideoReplacedEdit,
  type VideoSourceInstance,
  type VideoWriteTarget,
} from './videoRecords'
import { parseVideoTypography, VIDEO_TYPOGRAPHY_KEYS } from './videoTypography'

/** Modules that check a record mostly need its type too. */
export * from './videoRecords'

const IDENTIFIER = /^[a-zA-Z0-9_-]{1,128}$/
const SOURCE_ID = /^n[a-f0-9]{24}$/
const TAG = /^[a-z][a-z0-9-]{0,31}$/
const HEX_COLOR = /^#[a-fA-F0-9]{6}$/
const SHA256 = /^[a-f0-9]{64}$/
const CONTENT_KINDS = ['text', 'shape', 'media', 'group']

export const VIDEO_DESIGN_KEYS: readonly string[] = [
  'text',
  'fontSize',
  'color',
  'opacity',
  ...VIDEO_TYPOGRAPHY_KEYS,
]
const PATCH_KEYS: readonly string[] = ['x', 'y', ...VIDEO_DESIGN_KEYS]

export function parseVideoTarget(value: unknown): VideoDomTarget {
  if (
    !isRecord(value) ||
    !isList(value.path, 1, 64) ||
    ![...value.path].every(index => isWhole(index, 0, 9999)) ||
    !isMatch(TAG, value.tag) ||
    !isText(value.signature, 512, 1) ||
    !isText(value.label, 200)
  )
    throw new Error('视频画面目标无效')
  const { path, tag, signature, label } = value
  return { path: [...(path as number[])], tag, signature, label }
}

export function parseVideoSourceInstance(value: unknown): VideoSourceInstance {
  if (isRecord(value) && hasOnly(value, ['path']) && isList(value.path, 1, 64)) {
    const entries = [...value.path]
    if (entries.every(isInstanceEntry)) {
      const path = entries.map(({ sourceId, key }) =>
        key === undefined ? { sourceId } : { sourceId, key },
      )
      if (JSON.stringify({ path }).length <= 8192) return { path }
    }
  }
  throw new Error('视频实例标识无效，请重新选择')
}

function isInstanceEntry(entry: unknown): entry is VideoSourceInstance['path'][number] {
  return (
    isRecord(entry) &&
    hasOnly(entry, ['sourceId', 'key']) &&
    isMatch(SOURCE_ID, entry.sourceId) &&
    isAbsentOr(entry.key, key => isText(key, 512))
  )
}

export function parseVideoReplacedEdit(value: unknown): VideoReplacedEdit {
  if (!isRecord(value) || !isAbsentOr(value.text, text => isText(text, 2000)))
    throw new Error('视频实例标识无效，请重新选择')
  const instance = parseVideoSourceInstance(value.instance)
  return present({
    instance,
    patch: parseVideoDesignPatch(value.patch),
    text: value.text,
  }) as VideoReplacedEdit
}

/** The text under which an instance's change is looked up while it is drawn. */
export function videoSourceInstanceKey({ path }: VideoSourceInstance): string {
  return JSON.stringify(
    path.map(({ sourceId, key }) => (key === undefined ? [sourceId] : [sourceId, key])),
  )
}

export function parseVideoWriteTarget(value: unknown): VideoWriteTarget {
  if (
    !isRecord(value) ||
    !isMatch(IDENTIFIER, value.sceneId) ||
    !isWhole(value.frame, 0, VIDEO_MAX_FRAMES) ||
    !isAbsentOr(value.sourceId, id => isMatch(SOURCE_ID, id)) ||
    !isAbsentOr(value.elementId, id => isMatch(IDENTIFIER, id)) ||
    (value.sourceId === undefined && value.elementId === undefined) ||
    !isAbsentOr(value.localFrame, frame => isWhole(frame, -VIDEO_MAX_FRAMES, VIDEO_MAX_FRAMES)) ||
    !isAbsentOr(value.localDurationFrames, frames => isWhole(frames, 1, VIDEO_MAX_FRAMES))
  )
    throw new Error('无法确定视频源码目标或帧，请重新选择或使用批注')
  const instance = optional(value.instance, parseVideoSourceInstance)
  if (instance && (value.elementId !== undefined || !isInstanceOf(instance, value.sourceId)))
    throw new Error('视频实例与源码目标不匹配')
  return present({
    sceneId: value.sceneId,
    frame: value.frame,
    instance,
    sourceId: value.sourceId,
    elementId: value.elementId,
    localFrame: value.localFrame,
    localDurationFrames: value.localDurationFrames,
  }) as VideoWriteTarget
}

export function parseVideoMove(value: unknown): VideoMove {
  const renderedTranslate = isRecord(value)
    ? parseVideoTranslation(value.renderedTranslate)
    : undefined
  if (
    !isRecord(value) ||
    !isMatch(IDENTIFIER, value.sceneId) ||
    !isNumber(value.dx, -8192, 8192) ||
    !isNumber(value.dy, -8192, 8192) ||
    (value.renderedTranslate !== undefined && !renderedTranslate)
  )
    throw new Error('视频移动参数无效')
  return present({
    ...parseVideoWriteTarget(value),
    target: parseVideoTarget(value.target),
    dx: value.dx,
    dy: value.dy,
    renderedTranslate,
  })
}

export function parseVideoPatch(value: unknown): VideoPatch {
  if (!isRecord(value) || Object.keys(value).length === 0 || !hasOnly(value, PATCH_KEYS))
    throw new Error('视频属性无效')
  const check = (key: string, isValid: (value: unknown) => boolean, message: string) => {
    if (Object.hasOwn(value, key) && !isValid(value[key])) throw new Error(message)
  }
  check('text', text => isText(text, 2000), '视频文字无效')
  check('x', x => isNumber(x, -8192, 8192), '视频位置无效')
  check('y', y => isNumber(y, -8192, 8192), '视频位置无效')
  check('fontSize', size => isNumber(size, 6, 500), '视频字号无效')
  check('color', color => isMatch(HEX_COLOR, color), '视频颜色无效，请使用六位十六进制颜色')
  check('opacity', opacity => isNumber(opacity, 0, 1), '视频不透明度无效')
  parseVideoTypography(value)
  return value
}

export function parseVideoDesignPatch(value: unknown): VideoDesignPatch {
  if (
    !isRecord(value) ||
    Object.keys(value).length === 0 ||
    !hasOnly(value, VIDEO_DESIGN_KEYS) ||
    Object.values(value).some(field => field === undefined || field === null)
  )
    throw new Error('视频设计属性无效')
  const { opacity, ...rest } = value
  if (Object.keys(rest).length > 0) parseVideoPatch(rest)
  if (opacity !== undefined) parseVideoPatch({ opacity })
  return value
}

export function parseVideoAnnotation(value: unknown): VideoAnnotation {
  if (
    !isRecord(value) ||
    !isMatch(IDENTIFIER, value.sessionId) ||
    !isText(value.revision, 128) ||
    !isMatch(IDENTIFIER, value.sceneId) ||
    !isWhole(value.frame, 0, VIDEO_MAX_FRAMES) ||
    !isText(value.note, 2000) ||
    !value.note.trim() ||
    !isAbsentOr(value.elementId, id => isMatch(IDENTIFIER, id))
  )
    throw new Error('视频批注无效')
  const { sourceId, kind, before, replacement, includeScreenshot, legacyMigration } = value
  const isReplacement = kind === 'replace-text'
  if (
    !isAbsentOr(legacyMigration, isBoolean) ||
    (legacyMigration && (includeScreenshot === true || namesTarget(value) || isReplacement))
  )
    throw new Error('旧设计迁移请求无效')
  if (!isAbsentOr(value.draftId, id => isMatch(IDENTIFIER, id))) throw new Error('视频批注标识无效')
  if (!isAbsentOr(kind, name => name === 'replace-text' || name === 'instruction'))
    throw new Error('视频批注类型无效')
  if (
    isReplacement &&
    (!isText(before, 2000) ||
      !isText(replacement, 2000) ||
      !replacement.trim() ||
      before === replacement)
  )
    throw new Error('视频替换文字无效')
  if (!isReplacement && (before !== undefined || replacement !== undefined))
    throw new Error('视频替换文字类型无效')
  if (!isAbsentOr(sourceId, id => isMatch(SOURCE_ID, id))) throw new Error('视频源码目标无效')
  const instance = optional(value.instance, parseVideoSourceInstance)
  if (instance && !isInstanceOf(instance, sourceId))
    throw new Error('批注实例与源码目标不匹配，请重新选择')
  const media = optional(value.media, parseMedia)
  const selection = optional(value.selection, parseSelection)
  const target = optional(value.target, parseVideoTarget)
  const region = optional(value.region, parseRegion)
  if (
    !isAbsentOr(includeScreenshot, isBoolean) ||
    (includeScreenshot && !(region && region.width > 0 && region.height > 0))
  )
    throw new Error('视频截图请求无效，请先框选截图区域')
  return present({
    sessionId: value.sessionId,
    revision: value.revision,
    sceneId: value.sceneId,
    frame: value.frame,
    note: value.note,
    legacyMigration,
    draftId: value.draftId,
    kind,
    before,
    replacement,
    includeScreenshot,
    elementId: value.elementId,
    sourceId,
    instance,
    media,
    target,
    selection,
    region,
  }) as VideoAnnotation
}

const namesTarget = ({ target, elementId, sourceId }: Record<string, unknown>) =>
  [target, elementId, sourceId].some(field => field !== undefined)

function parseMedia(value: unknown): VideoAnnotationMedia {
  if (
    !isRecord(value) ||
    (value.kind !== 'image' && value.kind !== 'video') ||
    (value.path === undefined && value.sha256 === undefined) ||
    !isAbsentOr(value.path, path => isText(path, 2048, 1)) ||
    !isAbsentOr(value.sha256, hash => isMatch(SHA256, hash)) ||
    (value.kind === 'video' && !isNumber(value.sourceTimeSeconds, 0, Number.MAX_VALUE))
  )
    throw new Error('批注素材无效，请重新选择')
  const { kind, path, sha256, sourceTimeSeconds } = value
  return present({
    kind,
    path,
    sha256,
    sourceTimeSeconds: kind === 'video' ? sourceTimeSeconds : undefined,
  }) as VideoAnnotationMedia
}

function parseSelection(value: unknown): VideoAnnotationSelection {
  if (
    !isRecord(value) ||
    !isText(value.text, 2000) ||
    !isText(value.tag, 32) ||
    !isAbsentOr(value.name, name => isText(name, 200)) ||
    !isRecord(value.styles) ||
    !hasOnly(value.styles, VIDEO_SELECTION_STYLES) ||
    !Object.values(value.styles).every(style => isText(style, 300))
  )
    throw new Error('视频选中上下文无效')
  const { text, tag, name, styles } = value
  return present({ text, tag, name, styles: { ...styles } }) as VideoAnnotationSelection
}

function parseRegion(value: unknown): VideoRegion {
  if (
    !isRecord(value) ||
    !isNumber(value.x, 0, 1) ||
    !isNumber(value.y, 0, 1) ||
    !isNumber(value.width, 0, 1) ||
    !isNumber(value.height, 0, 1) ||
    value.x + value.width > 1.001 ||
    value.y + value.height > 1.001
  )
    throw new Error('视频批注区域无效')
  const { x, y, width, height } = value
  return { x, y, width, height }
}

export function parseVideoContents(value: unknown): VideoContentTarget[] {
  if (!isList(value, 0, 10_000)) throw new Error('视频内容清单无效')
  return [...value].map(parseContent)
}

function parseContent(value: unknown): VideoContentTarget {
  if (
    !isRecord(value) ||
    !CONTENT_KINDS.includes(value.kind as string) ||
    !isText(value.text, 2000) ||
    !isText(value.label, 200) ||
    !isAbsentOr(value.parentPath, path => isText(path, 512)) ||
    !isAbsentOr(value.elementId, id => isMatch(IDENTIFIER, id)) ||
    !isAbsentOr(value.sourceId, id => isMatch(SOURCE_ID, id))
  )
    throw new Error('视频内容目标无效')
  const { kind, text, label, parentPath, elementId, sourceId } = value
  const target = parseVideoTarget(value.target)
  return present({
    target,
    kind,
    text,
    label,
    parentPath,
    elementId,
    sourceId,
  }) as VideoContentTarget
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function isList(value: unknown, least: number, most: number): value is unknown[] {
  return Array.isArray(value) && value.length >= least && value.length <= most
}

function isNumber(value: unknown, least: number, most: number): value is number {
  return typeof value === 'number' && value >= least && value <= most
}

function isWhole(value: unknown, least: number, most: number): value is number {
  return Number.isInteger(value) && isNumber(value, least, most)
}

function isText(value: unknown, most: number, least = 0): value is string {
  return typeof value === 'string' && value.length >= least && value.length <= most
}

function isMatch(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value)
}

/** Whether the texts differ in nothing but white space and capitals, which styles may change. */
export function isSameVideoText(a: string, b: string): boolean {
  const [first, second] = [a, b].map(text => text.replace(/\s+/g, '').toUpperCase())
  return first === second
}

/** Inline elements ignore these properties unless they become inline blocks. */
export const needsVideoBox = ({ translate, rotate, width }: VideoDesignPatch) =>
  translate !== undefined || rotate !== undefined || width !== undefined

/** Whether the tag is an inline element by default. */
export const isInlineVideoTag = (tag: string) =>
  /^(a|abbr|b|bdi|bdo|cite|code|data|dfn|em|i|kbd|label|mark|q|s|samp|small|span|strong|su[bp]|time|u|var)$/.test(
    tag,
  )

/** Whether the tag holds words in SVG. Their colour is the fill. */
export const isSvgTextTag = (tag: string) => /^(text|tspan|textPath)$/.test(tag)

const isBoolean = (value: unknown) => typeof value === 'boolean'

/** Null counts as a value, and is never a valid one. */
function isAbsentOr(value: unknown, isValid: (value: unknown) => boolean): boolean {
  return value === undefined || isValid(value)
}

function optional<T>(value: unknown, parse: (value: unknown) => T): T | undefined {
  return value === undefined ? undefined : parse(value)
}

function hasOnly(record: object, names: readonly string[]): boolean {
  return Object.keys(record).every(name => names.includes(name))
}

function isInstanceOf({ path }: VideoSourceInstance, sourceId: unknown): boolean {
  return path.at(-1)!.sourceId === sourceId
}

/** Leaves out the fields without a value. */
function present<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T
}
