/**
 * Word's properties as CSS. Each layer (defaults, table style, paragraph style, direct format) is converted alone,
 * and a later one overrides an earlier one. Custom properties carry what CSS would not inherit or combine.
 */
import { schemeColor, type Theme, themeFont } from '../../package/theme'
import { child, type XmlNode } from '../../package/xml'
import { RUN } from '../format/properties'
import { flag, half, hexColor, isOn, numberOf, points, val } from '../format/values'

export type Css = Record<string, string | undefined>

const SINGLE_LINE = 240
const AUTOMATIC_SPACING = '14pt'
const ALIGNMENTS: Css = {
  left: 'start',
  start: 'start',
  center: 'center',
  right: 'end',
  end: 'end',
  both: 'justify',
  distribute: 'justify',
}
const LINE_STYLES: Css = {
  double: 'double',
  dotted: 'dotted',
  dashed: 'dashed',
  dash: 'dashed',
  dashSmallGap: 'dashed',
}
/** What stands in for a font on a system that lacks it. */
const SUBSTITUTES: [RegExp, string][] = [
  [/仿宋|FangSong/i, 'FangSong, STFangsong, "Noto Serif CJK SC"'],
  [/楷|Kai/, 'KaiTi, "Kaiti SC", STKaiti, "Noto Serif CJK SC"'],
  [/宋|Sun|Song|Ming|Mincho/, 'SimSun, "Songti SC", "Noto Serif CJK SC"'],
  [/黑|等线|Hei|DengXian/, '"Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC"'],
  [/Times|Cambria|Georgia|Garamond|Liberation Serif/, '"Times New Roman", serif'],
  [/Courier|Consolas|Mono/, '"Courier New", monospace'],
  [/Calibri|Aptos|Arial|Segoe|Verdana|Tahoma|Liberation Sans/, 'Arial, sans-serif'],
]

export function cssText(...layers: Css[]): string {
  return Object.entries(merge(layers))
    .map(([name, value]) => `${name}:${value}`)
    .join(';')
}

export function merge(layers: Css[]): Css {
  const entries = layers.flatMap(Object.entries)
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined))
}

export function runCss(run: XmlNode | undefined, theme: Theme): Css {
  if (!run) return {}
  const { bold, italic, underline, strike, script, size, highlight } = RUN.read(run)
  const fonts = child(run, 'w:rFonts')?.attributes ?? {}
  const font = (name: string) => fontList(themeFont(theme, fonts[`${name}Theme`]) ?? fonts[name])
  const color = child(run, 'w:color')
  const raised = pt(half(numberOf(val(run, 'w:position'))))
  const isShifted = script ? script !== 'baseline' : undefined
  return {
    '--latin': font('w:ascii'),
    '--east': font('w:eastAsia'),
    '--size': pt(size),
    '--scale': choose(isShifted, '0.65', '1'),
    '--shift': isShifted
      ? script === 'subscript'
        ? 'sub'
        : 'super'
      : (raised ?? (script ? 'baseline' : undefined)),
    '--underline': choose(underline, 'underline', 'initial'),
    '--underline-style': val(run, 'w:u') === 'wave' ? 'wavy' : lineStyle(val(run, 'w:u')),
    '--strike': choose(flag(run, 'w:dstrike') || strike, 'line-through', 'initial'),
    '--highlight': highlight ?? undefined,
    '--hidden': choose(flag(run, 'w:vanish'), '0.35', '1'),
    'font-weight': choose(bold, 'bold', 'normal'),
    'font-style': choose(italic, 'italic', 'normal'),
    'font-variant-caps': choose(flag(run, 'w:smallCaps'), 'small-caps', 'normal'),
    'text-transform': choose(flag(run, 'w:caps'), 'uppercase', 'none'),
    'letter-spacing': pt(points(child(run, 'w:spacing'), 'w:val')),
    color: color && (colorIn(color, 'w:val', 'w:themeColor', theme) ?? 'var(--automatic)'),
  }
}

export function paragraphCss(paragraph: XmlNode | undefined, theme: Theme): Css {
  if (!paragraph) return {}
  const spacing = child(paragraph, 'w:spacing')
  const space = (side: string) =>
    isOn(spacing?.attributes[`${side}Autospacing`]) ? AUTOMATIC_SPACING : pt(points(spacing, side))
  const indent = child(paragraph, 'w:ind')
  const length = (...names: string[]) => {
    const characters = names.map(name => numberOf(indent?.attributes[`${name}Chars`])).find(Boolean)
    return characters ? `${characters / 100}em` : pt(points(indent, ...names))
  }
  const [hanging, firstLine] = [length('w:hanging'), length('w:firstLine')]
  const align = val(paragraph, 'w:jc')
  const css: Css = {
    '--before': space('w:before'),
    '--after': space('w:after'),
    '--line': lineHeight(spacing),
    '--start': pt(points(indent, 'w:left', 'w:start')) ?? length('w:left', 'w:start'),
    '--end': length('w:right', 'w:end'),
    '--hanging': hanging ?? (firstLine && '0pt'),
    '--indent': hanging ? `calc(-1 * ${hanging})` : firstLine,
    'text-align': ALIGNMENTS[align ?? ''],
    'text-align-last': align && (align === 'distribute' ? 'justify' : 'auto'),
    direction: choose(flag(paragraph, 'w:bidi'), 'rtl', 'ltr'),
    ...(flag(paragraph, 'w:snapToGrid') === false && { '--pitch': '1.2em', '--snapped': '0pt' }),
    ...shadingCss(paragraph, theme),
  }
  for (const side of ['top', 'bottom', 'left', 'right']) {
    const border = child(paragraph, 'w:pBdr', `w:${side}`)
    css[`border-${side}`] = borderCss(border, theme)
    css[`padding-${side}`] = pt(numberOf(border?.attributes['w:space']))
  }
  return css
}

/** Text without a colour of its own is white on a dark shading. */
export function shadingCss(properties: XmlNode | undefined, theme: Theme): Css {
  const shading = child(properties, 'w:shd')
  if (!shading) return {}
  const fill = colorIn(shading, 'w:fill', 'w:themeFill', theme)
  const share = val(shading) === 'solid' ? 100 : numberOf(val(shading)?.match(/^pct(\d+)$/)?.[1])
  const ink = colorIn(shading, 'w:color', 'w:themeColor', theme) ?? '#000000'
  const main = (share ?? 0) > 50 ? ink : fill
  const [red = 255, green = 255, blue = 255] =
    main?.match(/\w\w/g)?.map(hex => Number.parseInt(hex, 16)) ?? []
  const isDark = red * 0.3 + green * 0.59 + blue * 0.11 < 90
  return {
    background: share
      ? `color-mix(in srgb, ${ink} ${share}%, ${fill ?? '#fff'})`
      : (fill ?? 'none'),
    ...(isDark && { '--automatic': '#fff', '--ink': '#fff' }),
  }
}

export function borderCss(border: XmlNode | undefined, theme: Theme): string | undefined {
  if (!border) return
  const kind = val(border) ?? 'nil'
  if (kind === 'nil' || kind === 'none') return 'none'
  const eighths = Math.min(numberOf(border.attributes['w:sz']) ?? 4, 48)
  const width = Math.max(eighths / 8, kind === 'double' ? 2.25 : 0.5)
  return `${width}pt ${lineStyle(kind)} ${colorIn(border, 'w:color', 'w:themeColor', theme) ?? '#000'}`
}

export const pt = (size: number | null | undefined) => (size == null ? undefined : `${size}pt`)

/** `--pitch` is a single line, and `--snapped` the least height on a page with a grid of lines. */
function lineHeight(spacing: XmlNode | undefined): string | undefined {
  const height = points(spacing, 'w:line')
  if (height === undefined) return
  const rule = spacing!.attributes['w:lineRule']
  if (rule === 'exact') return pt(Math.abs(height))
  if (rule === 'atLeast') return `max(${height}pt, 1.2em, var(--snapped))`
  return `max(${(height * 20) / SINGLE_LINE || 1} * var(--pitch), var(--snapped))`
}

/** Word writes the resulting colour beside a theme's, with its tint applied. */
function colorIn({ attributes }: XmlNode, name: string, themeName: string, theme: Theme) {
  return hexColor(attributes[name]) ?? schemeColor(attributes[themeName] ?? '', { theme })
}

function fontList(name: string | undefined): string | undefined {
  if (!name) return
  const substitutes = SUBSTITUTES.find(([pattern]) => pattern.test(name))?.[1]
  return [`"${name.replace(/["\\\p{C}]/gu, '')}"`, substitutes].filter(Boolean).join(',')
}

const lineStyle = (kind: string | undefined) =>
  kind && (Object.hasOwn(LINE_STYLES, kind) ? LINE_STYLES[kind] : 'solid')
const choose = (isOn: boolean | null | undefined, on: string, off: string) =>
  isOn == null ? undefined : isOn ? on : off
