/** The text styles of a video beyond size, colour and opacity: their rules, and what the editor offers of them. */

/** One valid value for each style. If several styles are invalid, the error names the first in this order. */
export const VIDEO_TYPOGRAPHY_SAMPLE = {
  fontFamily: 'sans-serif',
  fontWeight: 'bold',
  fontStyle: 'italic',
  textDecorationLine: 'underline',
  textAlign: 'center',
  letterSpacing: 0,
  lineHeight: '24px',
  WebkitTextStrokeWidth: 0,
  WebkitTextStrokeColor: '#000000',
  paintOrder: 'stroke fill',
  backgroundColor: '#00000000',
  borderRadius: 0,
  textShadow: 'none',
  rotate: '0deg',
  translate: '0px 0px',
  width: 600,
  whiteSpace: 'pre-wrap',
} as const satisfies VideoTypography

/** Each is the CSS property of its name; numbers are pixels, but for a line height in multiples of the font size. */
export interface VideoTypography {
  fontFamily?: string
  fontWeight?: string
  fontStyle?: 'normal' | 'italic'
  textDecorationLine?: 'none' | 'underline' | 'line-through'
  textAlign?: 'left' | 'center' | 'right'
  letterSpacing?: number
  lineHeight?: number | string
  WebkitTextStrokeWidth?: number
  WebkitTextStrokeColor?: string
  paintOrder?: 'normal' | 'stroke fill'
  backgroundColor?: string
  borderRadius?: number
  textShadow?: string
  rotate?: string
  translate?: string
  width?: number
  whiteSpace?: 'pre-wrap' | 'normal' | 'nowrap'
}

export type VideoTypographyKey = keyof typeof VIDEO_TYPOGRAPHY_SAMPLE

export const VIDEO_TYPOGRAPHY_KEYS = Object.keys(VIDEO_TYPOGRAPHY_SAMPLE) as VideoTypographyKey[]

const NUMBER = String.raw`\d+(?:\.\d+)?`
const PIXELS = new RegExp(`^(${NUMBER})px$`)
const DEGREES = new RegExp(`^(-?${NUMBER})deg$`)
const TWO_LENGTHS = new RegExp(`^(-?${NUMBER})px (-?${NUMBER})px$`)
const SHADOW = new RegExp(
  `^(-?${NUMBER})px (-?${NUMBER})px (${NUMBER})px #(?:[\\da-fA-F]{6}|[\\da-fA-F]{8})$`,
)

const RULES: Record<VideoTypographyKey, (value: unknown) => boolean> = {
  fontFamily: value =>
    typeof value === 'string' &&
    value.length <= 160 &&
    /^(?:(?![\r\n])[\p{L}\p{N}\s,'"._-])+$/u.test(value),
  fontWeight: matches(/^(?:normal|bold|[1-9]00)$/),
  fontStyle: oneOf('normal', 'italic'),
  textDecorationLine: oneOf('none', 'underline', 'line-through'),
  textAlign: oneOf('left', 'center', 'right'),
  letterSpacing: between(-250, 1000),
  lineHeight: value =>
    value === 'normal' || between(0.5, 5)(value) || numbersOf(PIXELS, value, [0.1, 2500]),
  WebkitTextStrokeWidth: between(0, 100),
  WebkitTextStrokeColor: matches(/^#[\da-fA-F]{6}$/),
  paintOrder: oneOf('normal', 'stroke fill'),
  backgroundColor: matches(/^#(?:[\da-fA-F]{6}|[\da-fA-F]{8})$/),
  borderRadius: between(0, 800),
  textShadow: value =>
    value === 'none' ||
    (String(value).length <= 100 && numbersOf(SHADOW, value, [-100, 100], [-100, 100], [0, 100])),
  rotate: value => numbersOf(DEGREES, value, [-360, 360]),
  translate: value => numbersOf(TWO_LENGTHS, value, [-8192, 8192], [-8192, 8192]),
  width: between(8, 3840),
  whiteSpace: oneOf('pre-wrap', 'normal', 'nowrap'),
}

/** Returns only the record's text styles. Throws for an invalid one. */
export function parseVideoTypography(record: object): VideoTypography {
  const values = record as Record<string, unknown>
  const result: Record<string, unknown> = {}
  for (const key of VIDEO_TYPOGRAPHY_KEYS) {
    if (!Object.hasOwn(values, key)) continue
    if (!RULES[key](values[key])) throw new Error(`视频文字属性无效：${key}`)
    result[key] = values[key]
  }
  return result
}

/** Reads the computed styles of a selected text. Values that would not be valid here are left out. */
export function videoObservedTypography(
  styles: Readonly<Record<string, string | undefined>>,
): VideoTypography {
  const result: Record<string, unknown> = {}
  for (const key of VIDEO_TYPOGRAPHY_KEYS) {
    const style = styles[key]
    if (style === undefined) continue
    const value = (OBSERVED[key] ?? String)(style)
    if (RULES[key](value)) result[key] = value
  }
  return result
}

const OBSERVED: Partial<Record<VideoTypographyKey, (style: string) => unknown>> = {
  letterSpacing: style => (style === 'normal' ? 0 : Number.parseFloat(style)),
  WebkitTextStrokeWidth: Number.parseFloat,
  borderRadius: Number.parseFloat,
  width: Number.parseFloat,
  rotate: style => (style === 'none' ? '0deg' : style),
  translate: style => (style === 'none' ? '0px 0px' : style),
  fontWeight: style =>
    /^[1-9]00$/.test(style) ? (Number(style) >= 600 ? 'bold' : 'normal') : style,
  paintOrder: style => (style === 'stroke' ? 'stroke fill' : style),
  backgroundColor: videoHexColor,
  WebkitTextStrokeColor: videoHexColor,
  textShadow(style) {
    const parts = /^(rgba?\([^)]*\)|#[\da-fA-F]{6,8}) (-?[\d.]+px) (-?[\d.]+px) ([\d.]+px)$/.exec(
      style,
    )
    const color = parts && videoHexColor(parts[1]!)
    return color ? `${parts[2]} ${parts[3]} ${parts[4]} ${color}` : style
  },
}

/** Returns a computed colour with its transparency, if it has any. */
export function videoHexColor(style: string): string | undefined {
  if (/^#(?:[\da-fA-F]{6}|[\da-fA-F]{8})$/.test(style)) return style
  const parts = /^rgba?\(\s*(\d+),\s*(\d+),\s*(\d+)(?:,\s*([\d.]+))?\s*\)$/.exec(style)
  if (!parts) return undefined
  const channels = parts.slice(1, 4).map(Number)
  if (parts[4] !== undefined) channels.push(Math.round(Number(parts[4]) * 255))
  if (!channels.every(channel => channel <= 255)) return undefined
  return `#${channels.map(channel => channel.toString(16).padStart(2, '0')).join('')}`
}

/** Returns the styles as CSS declarations, by property name. */
export function videoTypographyCss(patch: VideoTypography): Record<string, string> {
  const css: Record<string, string> = {}
  for (const key of VIDEO_TYPOGRAPHY_KEYS) {
    const value = patch[key]
    if (value === undefined) continue
    const name = key.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)
    css[name] = typeof value === 'number' && key !== 'lineHeight' ? `${value}px` : String(value)
  }
  return css
}

export const VIDEO_TEXT_COLORS = {
  white: '#ffffff',
  black: '#000000',
  transparent: '#00000000',
  backdrop: '#000000cc',
} as const

/** The font menu's entries: a label, and a CSS font family list. The first font comes with the preview. */
export const VIDEO_FONT_OPTIONS: readonly (readonly [label: string, family: string])[] = [
  ['内置黑体', 'OrvoVideoSans'],
  ['系统黑体', '"PingFang SC", "Microsoft YaHei", sans-serif'],
  ['宋体', '"Songti SC", SimSun, serif'],
  ['等宽', 'monospace'],
]

export const BUILT_IN_FONT = 'orvovideosans'
export const primaryFont = (family: string) => family.split(',')[0]!.replace(/["']/g, '').trim()

/** The name shown to the user. Drafts and the project keep the font family itself. */
export const videoFontLabel = (family: string) =>
  primaryFont(family).toLowerCase() === BUILT_IN_FONT ? '内置黑体' : family

export interface VideoTextPreset {
  label: string
  color: string
  strokeColor?: string
  backgroundColor?: string
}

export const VIDEO_TEXT_PRESETS: readonly VideoTextPreset[] = [
  { label: '无样式', color: '#000000' },
  { label: '白字黑边', color: '#ffffff', strokeColor: '#000000' },
  { label: '黑字白边', color: '#000000', strokeColor: '#ffffff' },
  { label: '黄字黑边', color: '#f9df4b', strokeColor: '#000000' },
  { label: '浅蓝黑边', color: '#bedaf3', strokeColor: '#000000' },
  { label: '白字黑底', color: '#ffffff', backgroundColor: '#000000' },
  { label: '黑字白底', color: '#000000', backgroundColor: '#ffffff' },
  { label: '黑字黄底', color: '#000000', backgroundColor: '#f9df4b' },
]

/** Ten families of five shades, light to dark. */
export const VIDEO_TEXT_PALETTE: readonly string[] = [
  ...['#ffffff', '#cccccc', '#999999', '#666666', '#000000'],
  ...['#f6cec4', '#e89d8f', '#d35053', '#ad2f39', '#b02424'],
  ...['#fdf4cc', '#fae87c', '#efb05e', '#ed793a', '#e93323'],
  ...['#fcf0f1', '#f9dfe3', '#f09cb5', '#eb5098', '#e93373'],
  ...['#e6d2e5', '#d39ed4', '#b957aa', '#a42189', '#671187'],
  ...['#9dd0f7', '#85a8e7', '#335aa6', '#1d1b85', '#23027e'],
  ...['#a8e7f5', '#83e3fb', '#50b0cf', '#3c89be', '#173e7b'],
  ...['#deefe9', '#b3d1c6', '#51b29f', '#3e8b7e', '#2d6951'],
  ...['#d1e9ab', '#a9d38e', '#a1b548', '#6b8736', '#366437'],
  ...['#e3dac1', '#d4c595', '#a1815c', '#70442f', '#3d3129'],
]

function matches(pattern: RegExp) {
  return (value: unknown) => typeof value === 'string' && pattern.test(value)
}

function oneOf(...values: string[]) {
  return (value: unknown) => values.includes(value as string)
}

function between(least: number, most: number) {
  return (value: unknown) => typeof value === 'number' && value >= least && value <= most
}

/** Whether the text has the form, and each number in it lies in its range. */
function numbersOf(form: RegExp, value: unknown, ...ranges: [number, number][]): boolean {
  const found = typeof value === 'string' && form.exec(value)
  return !!found && ranges.every(([least, most], at) => between(least, most)(Number(found[at + 1])))
}
