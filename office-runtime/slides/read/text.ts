/** The text of a shape or a table cell, with the styles that it inherits level by level. */
import { colorOf, schemeColor, themeFont } from '../../package/theme'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Paragraph, Run, TextBody } from '../model'
import { createBullets } from './bullets'
import type { ReadContext } from './context'
import { readOwnLook } from './own-look'
import { FILLS, plainColorOf } from './paint'
import {
  childOfEach,
  inheritedAttribute,
  inheritedChild,
  isOn,
  type Lineage,
  lookUp,
  numberOf,
  points,
  share,
} from './values'

/**
 * In hundredths of a point, like the attribute `sz`: 18 points.
 */
const USUAL_SIZE = 1800
/**
 * The height of a line at single spacing, as a multiple of the font size. It turns relative gaps
 * between paragraphs into points.
 */
const SINGLE_SPACING = 1.2
export const INLINES = ['a:r', 'a:br', 'a:fld']
/**
 * Tested against the last name in a font list, to end the list with `serif` or `sans-serif`.
 */
const SERIF = /Times|Georgia|Cambria|Garamond|Serif$|SimSun|Song|Kai|宋|楷/i
const ANCHORS: Record<string, TextBody['anchor']> = { ctr: 'middle', b: 'bottom' }
const CAPITALS: Record<string, Run['capitals']> = { all: 'all', small: 'small' }
const ALIGNMENTS: Record<string, Paragraph['align']> = {
  ctr: 'center',
  r: 'right',
  just: 'justify',
  justLow: 'justify',
  dist: 'justify',
}
const DIRECTIONS: Record<string, TextBody['direction']> = {
  vert: 'down',
  vert270: 'up',
  eaVert: 'stacked',
  mongolianVert: 'stacked',
  wordArtVert: 'stacked',
  wordArtVertRtl: 'stacked',
}

interface TextSources {
  /** `a:bodyPr` elements. */
  frames: Lineage
  /** List styles from the layout and the master. */
  inherited: Lineage
  /** The style of the shape or table. It is stronger than the inherited styles, and weaker than the text's own. */
  style: { color?: string; font?: string; bold?: boolean; italic?: boolean }
}

/** The elements with a run's properties. `TextSources.style` ranks between the two. */
type RunLineage = { own: Lineage; inherited: Lineage }

export function readText(body: XmlNode | undefined, sources: TextSources, context: ReadContext) {
  // Takes the value from the nearest frame that has the attribute. The insets fall back to 7.2 and
  // 3.6 points, a tenth and a twentieth of an inch.
  const value = (name: string) => inheritedAttribute(sources.frames, name)
  return {
    insets: {
      left: points(value('lIns'), 7.2),
      top: points(value('tIns'), 3.6),
      right: points(value('rIns'), 7.2),
      bottom: points(value('bIns'), 3.6),
    },
    anchor: lookUp(ANCHORS, value('anchor')) ?? 'top',
    isCentred: isOn(value('anchorCtr')),
    wraps: value('wrap') !== 'none',
    direction: lookUp(DIRECTIONS, value('vert')) ?? 'across',
    columns: Math.max(numberOf(value('numCol')), 1),
    columnGap: points(value('spcCol')),
    paragraphs: readParagraphs(body, sources, context),
  } satisfies Omit<TextBody, 'box'>
}

/** A paragraph's runs, line breaks and fields, with the text that each of them shows. */
export function inlinesOf(paragraph: XmlNode | undefined, slideNumber: number | undefined) {
  return (paragraph?.children ?? [])
    .filter(node => INLINES.includes(node.name))
    .map(node => {
      const isSlideNumber = node.attributes.type === 'slidenum'
      const written = node.name === 'a:br' ? '\n' : (child(node, 'a:t')?.text ?? '')
      // The number stored in the file may be out of date, so it is shown only where the slide's
      // number is unknown.
      const text = isSlideNumber ? `${slideNumber ?? written}` : written
      // Line breaks inside a text get the same sign as an `a:br`, and readRuns can split at that
      // one sign.
      return { node, text: text.replaceAll('\n', '\v'), isSlideNumber }
    })
}

/** Whether the writer knows everything in the text. A formula, for example, is unknown to it. */
export function isPlainText(body: XmlNode): boolean {
  const known = ['a:pPr', ...INLINES, 'a:endParaRPr']
  const paragraphs = childrenNamed(body, 'a:p')
  // A body without any paragraph is not plain either, so readShape does not offer its text for
  // editing.
  return !!paragraphs[0] && paragraphs.every(p => p.children.every(one => known.includes(one.name)))
}

function readParagraphs(body: XmlNode | undefined, sources: TextSources, context: ReadContext) {
  const fit = inheritedChild(sources.frames, 'a:normAutofit', 'a:noAutofit', 'a:spAutoFit')
  const fontScale = share(fit?.attributes.fontScale, 1)
  const tightening = share(fit?.attributes.lnSpcReduction)
  // One counter serves the whole text and keeps its state between calls, so paragraphs must be
  // read in order, each exactly once.
  const nextBullet = createBullets()
  const nodes: Lineage = childrenNamed(body, 'a:p')
  // An empty body still gives one paragraph with one empty run, which holds the style for typing.
  return (nodes.length ? nodes : [undefined]).map(readParagraph)

  function readParagraph(node: XmlNode | undefined): Paragraph {
    const properties = child(node, 'a:pPr')
    // Levels run from 0 to 8, for the elements `a:lvl1pPr` to `a:lvl9pPr`.
    const level = Math.min(Math.max(Math.round(numberOf(properties?.attributes.lvl)), 0), 8)
    const atLevel = (lists: Lineage) =>
      lists.flatMap(list => [child(list, `a:lvl${level + 1}pPr`), child(list, 'a:defPPr')])
    // Own and inherited properties stay apart for the runs, because the style of the shape or
    // table ranks between them. For the paragraph's own properties they form one lineage.
    const own = [properties, ...atLevel([child(body, 'a:lstStyle')])]
    const inherited = atLevel([...sources.inherited, context.defaultTextStyle])
    const lineage = [...own, ...inherited]
    // Read before gaps and bullet, which need the size and look of the first run. There is always
    // one, as readRuns never returns an empty list.
    const runs = readRuns(node, {
      own: childOfEach(own, 'a:defRPr'),
      inherited: childOfEach(inherited, 'a:defRPr'),
    })
    const spacing = (name: string) => readSpacing(inheritedChild(lineage, name))
    const gap = (name: string) => {
      const found = spacing(name) ?? { points: 0 }
      // A gap of 20% before a text of 18 points is 0.2 * 18 * 1.2 = 4.32 points.
      return 'points' in found ? found.points : found.multiple * runs[0]!.size * SINGLE_SPACING
    }
    const line = spacing('a:lnSpc') ?? { multiple: 1 }
    // Autofit takes its reduction off the line spacing but multiplies the gaps: at 10%, a spacing
    // of 0.9 becomes 0.8 and a gap of 10 points becomes 9. A line spacing in points stays as it
    // is.
    return {
      align: lookUp(ALIGNMENTS, inheritedAttribute(lineage, 'algn')) ?? 'left',
      isRightToLeft: isOn(inheritedAttribute(lineage, 'rtl')),
      level,
      marginLeft: points(inheritedAttribute(lineage, 'marL')),
      indent: points(inheritedAttribute(lineage, 'indent')),
      spaceBefore: gap('a:spcBef') * (1 - tightening),
      spaceAfter: gap('a:spcAft') * (1 - tightening),
      lineSpacing: 'points' in line ? line : { multiple: line.multiple - tightening },
      bullet: readBullet(lineage, level, runs[0]!),
      runs,
    }
  }

  function readRuns(paragraph: XmlNode | undefined, { own, inherited }: RunLineage): Run[] {
    const styleOf = (properties: XmlNode | undefined) => {
      const style = readRunStyle({ own: [properties, ...own], inherited }, sources, context)
      // Autofit shrinks the size only after it is resolved: 20 points at 90% become 18.
      return { ...style, size: style.size * fontScale }
    }
    const inlines = inlinesOf(paragraph, context.slideNumber)
    const runs = inlines.flatMap(({ node, text, isSlideNumber }): Run[] => {
      const properties = child(node, 'a:rPr')
      const own = readOwnLook(properties, context)
      const style = {
        ...styleOf(properties),
        ...(own && { own }),
        ...(isSlideNumber && { isSlideNumber }),
      }
      // Each break becomes a run of its own: "a\vb" gives "a", "\v" and "b". An empty text gives
      // no run.
      return (text.match(/\v|[^\v]+/g) ?? []).map(piece => ({ text: piece, ...style }))
    })
    // The look of an otherwise empty paragraph comes from its first inline element, even one
    // without text, and then from the properties of the paragraph's end.
    const typing = child(inlines[0]?.node, 'a:rPr') ?? child(paragraph, 'a:endParaRPr')
    if (!runs.length) runs.push({ text: '', ...styleOf(typing) })
    return runs
  }

  function readBullet(lineage: Lineage, level: number, first: Run): Paragraph['bullet'] {
    const node = inheritedChild(lineage, 'a:buNone', 'a:buChar', 'a:buAutoNum', 'a:buBlip')
    const font = inheritedChild(lineage, 'a:buFont', 'a:buFontTx')?.attributes.typeface
    // Must come before the early return: paragraphs without a bullet also have to reach the
    // counter.
    const text = nextBullet(node, level, font ?? '', !first.text)
    if (!text) return undefined
    const size = inheritedChild(lineage, 'a:buSzPct', 'a:buSzPts', 'a:buSzTx')
    const { val } = size?.attributes ?? {}
    // A size in points stands alone, so 1400 is 14. Otherwise it is a share of the first run: 75%
    // of 18 is 13.5. The bullet's font is used only if the character is shown as written; any
    // other text takes the first run's font.
    return {
      text,
      color: colorOf(inheritedChild(lineage, 'a:buClr', 'a:buClrTx'), context) ?? first.color,
      size: size?.name === 'a:buSzPts' ? numberOf(val) / 100 : first.size * share(val, 1),
      font: font && node?.attributes.char === text ? families([font], context) : first.font,
      ...(node?.name === 'a:buAutoNum' && { numbering: node.attributes.type }),
    }
  }
}

function readSpacing(node: XmlNode | undefined): Paragraph['lineSpacing'] | undefined {
  // The first child decides the unit: `a:spcPts` with 600 is 6 points, anything else is a share.
  // Without a child, the result is the same as for a missing element.
  const [found] = node?.children ?? []
  const value = found?.attributes.val
  if (found?.name === 'a:spcPts') return { points: numberOf(value) / 100 }
  return found && { multiple: share(value) }
}

function readRunStyle(
  { own, inherited }: RunLineage,
  { style }: TextSources,
  context: ReadContext,
) {
  const lineage = [...own, ...inherited]
  const value = (name: string) => inheritedAttribute(lineage, name)
  // A mark set by the style holds unless the text's own properties mention it. Inherited styles
  // cannot switch it off, as they rank below.
  const flag = (name: string, styled?: boolean) =>
    styled && inheritedAttribute(own, name) === undefined ? true : isOn(value(name))
  const colorIn = (some: Lineage) => plainColorOf(inheritedChild(some, ...FILLS), context)
  const fontIn = (some: Lineage, name: string) => inheritedChild(some, name)?.attributes.typeface
  // The style names only the theme's major or minor font, so it is written as a theme reference
  // such as `+mj-lt`. Without any font, the minor one is used.
  const font = (name: string, script: string) =>
    fontIn(own, name) ||
    (style.font ? `+${style.font === 'major' ? 'mj' : 'mn'}-${script}` : fontIn(inherited, name)) ||
    `+mn-${script}`
  const link = child(own[0], 'a:hlinkClick')
  const extensions = childrenNamed(child(link, 'a:extLst'), 'a:ext')
  const linkColor = inheritedChild(extensions, 'ahyp:hlinkClr')
  // A link has the theme's link colour, whatever its run says, unless the extension's value `tx`
  // asks for the text's colour.
  const hasOwnColor = !link || linkColor?.attributes.val === 'tx'
  const color = hasOwnColor ? (colorIn(own) ?? style.color) : schemeColor('hlink', context)
  // A positive baseline raises the text and a negative one lowers it. 0 is dropped with the other
  // unset marks below.
  const baseline = share(value('baseline'))
  const marks = {
    bold: flag('b', style.bold),
    italic: flag('i', style.italic),
    underline: !!link || (value('u') ?? 'none') !== 'none',
    strike: (value('strike') ?? 'noStrike') !== 'noStrike',
    capitals: lookUp(CAPITALS, value('cap')),
    shift: baseline && (baseline > 0 ? 'super' : 'sub'),
    letterSpacing: numberOf(value('spc')) / 100,
    highlight: colorOf(inheritedChild(lineage, 'a:highlight'), context),
  }
  // Marks that are off are left out entirely, so a missing key means off.
  return {
    font: families([font('a:latin', 'lt'), font('a:ea', 'ea')], context),
    size: numberOf(value('sz'), USUAL_SIZE) / 100,
    color: color ?? colorIn(inherited) ?? schemeColor('tx1', context) ?? 'black',
    ...Object.fromEntries(Object.entries(marks).filter(([, mark]) => mark)),
  } satisfies Omit<Run, 'text'>
}

function families(typefaces: string[], { theme }: ReadContext): string {
  // Both scripts often resolve to the same font, which is then listed once. Arial and SimSun give
  // `"Arial", "SimSun", serif`.
  const names = [...new Set(typefaces.flatMap(one => themeFont(theme, one) ?? []))]
  // Quotes, backslashes and line ends would break out of the quoted name, so they are removed.
  const quoted = names.map(name => `"${name.replace(/["\\\n\r\f]/g, '')}"`)
  return [...quoted, SERIF.test(names.at(-1) ?? '') ? 'serif' : 'sans-serif'].join(', ')
}
