/** A document's theme, and the colours that refer to it. A colour is "#RRGGBB", or "#RRGGBBAA" when it is translucent. */
import { changeColor, toColor } from './color'
import type { OfficePackage } from './package'
import { child, childrenNamed, type XmlNode } from './xml'

export const OFFICE_COLORS = {
  dk1: '#000000',
  lt1: '#FFFFFF',
  dk2: '#44546A',
  lt2: '#E7E6E6',
  accent1: '#4472C4',
  accent2: '#ED7D31',
  accent3: '#A5A5A5',
  accent4: '#FFC000',
  accent5: '#5B9BD5',
  accent6: '#70AD47',
  hlink: '#0563C1',
  folHlink: '#954F72',
}
const USUAL_COLOR_MAP: ColorMap = { bg1: 'lt1', tx1: 'dk1', bg2: 'lt2', tx2: 'dk2' }
/** Word's names for the theme's colours. */
const WORD_NAMES: ColorMap = {
  dark1: 'dk1',
  light1: 'lt1',
  dark2: 'dk2',
  light2: 'lt2',
  text1: 'tx1',
  background1: 'bg1',
  text2: 'tx2',
  background2: 'bg2',
  hyperlink: 'hlink',
  followedHyperlink: 'folHlink',
}
/** The order in which a workbook numbers the colours: light before dark. */
const WORKBOOK_ORDER = ['lt1', 'dk1', 'lt2', 'dk2', ...Object.keys(OFFICE_COLORS).slice(4)]
const STYLE_LISTS: Record<string, string> = {
  'a:lnRef': 'a:lnStyleLst',
  'a:effectRef': 'a:effectStyleLst',
}
const FIRST_BACKGROUND_STYLE = 1001
/** Limits what thousands of runs may each have to go through when they inherit one colour and one font. */
const MAX_COLOR_PARTS = 50
const MAX_FONT_NAME = 100

/** The attributes of a `p:clrMap`. */
type ColorMap = Record<string, string | undefined>

interface ThemeFont {
  latin?: string
  eastAsian?: string
  complex?: string
}

export interface Theme {
  /** The keys are dk1, lt1, dk2, lt2, accent1 to accent6, hlink and folHlink. */
  colors: Record<string, string | undefined>
  fonts: { major: ThemeFont; minor: ThemeFont }
  /** The theme's `a:fmtScheme` element. */
  formats?: XmlNode
}

export interface ColorContext {
  theme: Theme
  colorMap?: ColorMap
  /** What `phClr` stands for in a style of the format scheme. */
  placeholder?: string
}

/** The theme of a document, workbook or slide master. */
export async function loadTheme(file: OfficePackage, from: string): Promise<Theme> {
  const name = await file.related(from, 'theme')
  return readTheme(name ? await file.xml(name) : undefined)
}

/** Office's default colours replace missing ones. */
export function readTheme(root?: XmlNode): Theme {
  const elements = child(root, 'a:themeElements')
  const font = (name: string) => readFont(child(elements, 'a:fontScheme', name))
  const theme: Theme = {
    colors: { ...OFFICE_COLORS },
    fonts: { major: font('a:majorFont'), minor: font('a:minorFont') },
    formats: child(elements, 'a:fmtScheme'),
  }
  for (const [name, usual] of Object.entries(OFFICE_COLORS)) {
    theme.colors[name] = colorOf(child(elements, 'a:clrScheme', `a:${name}`), { theme }) ?? usual
  }
  return theme
}

/** The colour of a colour element, or of one that contains it, such as `a:solidFill`, `a:gs` or `a:buClr`. */
export function colorOf(node: XmlNode | undefined, context: ColorContext): string | undefined {
  for (const one of node ? [node, ...node.children.slice(0, MAX_COLOR_PARTS)] : []) {
    const { val = '' } = one.attributes
    const base = one.name === 'a:schemeClr' ? schemeColor(val, context) : toColor(one)
    if (!base) continue
    const changes = one.children
      .slice(0, MAX_COLOR_PARTS)
      .map(({ name, attributes }) => [name.slice('a:'.length), attributes.val] as const)
    return changeColor(base, changes)
  }
  return undefined
}

/** Finds a theme colour by DrawingML's name ("tx1") or Word's ("text1"). */
export function schemeColor(name: string, { theme, colorMap, placeholder }: ColorContext) {
  if (name === 'phClr') return placeholder
  const role = WORD_NAMES[name] ?? name
  const slot = colorMap?.[role] ?? USUAL_COLOR_MAP[role] ?? role
  return Object.hasOwn(theme.colors, slot) ? theme.colors[slot] : undefined
}

/** The theme colour with this number in a workbook. */
export const workbookColor = (theme: Theme, index: number) =>
  theme.colors[WORKBOOK_ORDER[index] ?? '']

/** A workbook's `tint`, from -1 (black) to 1 (white). */
export function applyTint(color: string, tint: number): string {
  const lumMod = `${(1 - Math.abs(tint)) * 100}%`
  const lumOff = `${Math.max(tint, 0) * 100}%`
  return changeColor(color, Object.entries({ lumMod, lumOff }))
}

/** Resolves a reference such as "+mn-ea", or Word's "minorEastAsia". Any other typeface comes back as it is. */
export function themeFont(theme: Theme, typeface: string | undefined): string | undefined {
  const name = fontBehind(theme, typeface)
  return name && name.length <= MAX_FONT_NAME ? name : undefined
}

function fontBehind({ fonts }: Theme, typeface: string | undefined): string | undefined {
  const reference = /^(?:\+(mj|mn)-(lt|ea|cs)|(major|minor)(Ascii|HAnsi|EastAsia|Bidi))$/
  const [kind, script] = typeface?.match(reference)?.slice(1).filter(Boolean) ?? []
  if (!kind) return typeface
  const font = kind === 'mj' || kind === 'major' ? fonts.major : fonts.minor
  if (script === 'ea' || script === 'EastAsia') return font.eastAsian
  return script === 'cs' || script === 'Bidi' ? font.complex : font.latin
}

/** The fill, line or effect that an `a:fillRef`, `p:bgRef`, `a:lnRef` or `a:effectRef` counts to. */
export function formatStyle({ formats }: Theme, reference?: XmlNode): XmlNode | undefined {
  const index = Number(reference?.attributes.idx)
  if (index >= FIRST_BACKGROUND_STYLE) {
    return child(formats, 'a:bgFillStyleLst')?.children[index - FIRST_BACKGROUND_STYLE]
  }
  const list = STYLE_LISTS[reference?.name ?? ''] ?? 'a:fillStyleLst'
  return child(formats, list)?.children[index - 1]
}

/** Office leaves `a:ea` empty, and names the font for simplified Chinese in the list of scripts. */
function readFont(node: XmlNode | undefined): ThemeFont {
  const typeface = (name: string) => child(node, name)?.attributes.typeface || undefined
  const chinese = childrenNamed(node, 'a:font').find(one => one.attributes.script === 'Hans')
  return {
    latin: typeface('a:latin'),
    eastAsian: typeface('a:ea') ?? chinese?.attributes.typeface,
    complex: typeface('a:cs'),
  }
}
