/** Shows what is kept but not edited: pictures, charts, text boxes, fields, references to notes. */
import { readChart } from '../../package/chart'
import { colorOf, type Theme } from '../../package/theme'
import { child, descendants, type XmlNode } from '../../package/xml'
import { drawChart } from '../../page/chart.page'
import { html } from '../../page/dom.page'
import { replaceSymbols } from '../format/number-formats'
import { flag, isOn, numberOf, textIn } from '../format/values'
import { type Css, cssText, pt } from '../look/css'
import { formulaText } from '../look/formula'
import type { KeptObject, Story } from '../model'
import { readFieldResult, readStory } from '../read/blocks'
import { LABELS } from './labels.page'
import type { Part } from './parts.page'

const EMU_PER_POINT = 12_700
const PIXELS_PER_POINT = 4 / 3
const MAX_CHART_POINTS = 2000
const CROP_UNITS = 1000
const UNITS_PER_DEGREE = 60_000

interface Context {
  theme: Theme
  part: Part
  draw(story: Story): Node[]
}

type Size = { width?: number; height?: number }

/** A picture that the file turns or mirrors. */
interface Turned {
  /** The room that it takes. */
  size: Size
  css: Css
  /** For another file, which reads it as `ForeignPicture.turn`. */
  copied: string
}

const span = (className: string, ...content: (Node | string)[]) =>
  html('span', { className }, ...content)
/**
 * The style sheet draws the number. Chromium loses what an input method composes behind an element without text. To
 * Ctrl+Backspace and Ctrl+Delete a figure space is a word of its own: a letter, a digit or an invisible character would
 * join the words around it, and a sign the full stop. A common blank would also become wide in justified text.
 */
const noteReference = (kind: string) => (node: XmlNode) => {
  const isInText = node.name.endsWith('Reference')
  const element = span(`note-reference ${kind}`, isInText ? span('word-end', '\u2007') : '')
  if (node.attributes['w:id']) element.dataset.note = `${kind} ${node.attributes['w:id']}`
  element.classList.toggle('custom', isOn(node.attributes['w:customMarkFollows']))
  return element
}

const KINDS = new Map<string, (node: XmlNode, context: Context) => HTMLElement>(
  Object.entries({
    'w:drawing': drawDrawing,
    'w:pict': drawLegacy,
    'w:object': drawLegacy,
    'w:footnoteReference': noteReference('footnote'),
    'w:footnoteRef': noteReference('footnote'),
    'w:endnoteReference': noteReference('endnote'),
    'w:endnoteRef': noteReference('endnote'),
    'w:br': ({ attributes }) =>
      attributes['w:type'] === 'page' ? labelled(span('break'), LABELS.pageBreak) : span('clear'),
    'w:ptab': ({ attributes }) => {
      const tab = span('tab', '\t')
      const [align, leader] = [attributes['w:alignment'], attributes['w:leader']]
      tab.dataset.stops = JSON.stringify([{ align, leader, share: align === 'center' ? 0.5 : 1 }])
      return tab
    },
    'w:sym': ({ attributes }) =>
      span(
        '',
        replaceSymbols(
          String.fromCharCode(Number.parseInt(attributes['w:char'] ?? '', 16) || 0x25a1),
        ),
      ),
    'w:ruby': node => {
      const [word, reading] = ['w:rubyBase', 'w:rt'].map(name =>
        descendants(node, name).map(textIn).join(''),
      )
      // Seen only where the reading can't stand above its word, such as in plain text.
      const sign = (bracket: string) => html('rp', {}, reading ? bracket : '')
      // The style sheet draws the reading. If Chromium found text there, End would lead behind the last such word only.
      const above = html('rt', {}, span('', reading!))
      above.dataset.reading = reading
      return html('ruby', {}, span('', word!), sign('('), above, sign(')'))
    },
    'm:oMath': formula,
    'm:oMathPara': formula,
  } satisfies Record<string, (node: XmlNode, context: Context) => HTMLElement>),
)

export function drawObject({ node, field }: KeptObject, context: Context): HTMLElement {
  if (field) return drawField(node, field, context)
  // The first choice is the newest form, and the fallback what older programs get.
  const choices =
    node.name === 'mc:AlternateContent' ? node.children.flatMap(one => one.children) : [node]
  const known = choices.find(one => KINDS.has(one.name))
  return known ? KINDS.get(known.name)!(known, context) : frame(LABELS.object)
}

const NAMES: [pattern: RegExp, name: string][] = [
  [/^<w:footnoteReference/, LABELS.footnote],
  [/^<w:endnoteReference/, LABELS.endnote],
  [/^<w:br/, LABELS.pageBreak],
  [/^<m:/, LABELS.formula],
  [/<c:chart/, LABELS.chart],
  [/<pic:pic|<v:imagedata/, LABELS.picture],
  [/^<(w:drawing|w:pict|mc:AlternateContent)/, LABELS.drawing],
]

export const nameOf = ({ xml }: KeptObject) =>
  NAMES.find(([pattern]) => pattern.test(xml))?.[1] ?? LABELS.object

function drawField(
  node: XmlNode,
  { instruction, result }: NonNullable<KeptObject['field']>,
  context: Context,
) {
  const box = child(node, 'w:ffData', 'w:checkBox')
  if (box) return span('field', (flag(box, 'w:checked') ?? flag(box, 'w:default')) ? '☒' : '☐')
  const name = instruction.trim().split(/\s/)[0]!.toUpperCase()
  if (result.length === 0)
    return name === 'PAGE' ? span('field', '1') : frame(name || LABELS.object)
  return span('field', ...context.draw(readFieldResult(result))[0]!.childNodes)
}

function drawDrawing(node: XmlNode, context: Context): HTMLElement {
  const [holder] = node.children
  const length = (name: string) => emu(child(holder, 'wp:extent')?.attributes[name])
  const size = { width: length('cx'), height: length('cy') }
  const graphic = child(holder, 'a:graphic', 'a:graphicData')?.children[0]
  const element = span('drawing')
  if (holder?.name === 'wp:anchor') element.style.cssText = cssText(placeOf(holder))
  element.title = child(holder, 'wp:docPr')?.attributes.descr ?? ''

  if (graphic?.name === 'pic:pic') {
    const fill = child(graphic, 'pic:blipFill')
    const id = child(fill, 'a:blip')?.attributes['r:embed']
    const turned = turn(graphic, holder!, size)
    const room = turned?.size ?? size
    return showLater(
      element,
      room,
      LABELS.picture,
      drawPicture(id, room, context, child(fill, 'a:srcRect'), turned),
    )
  }
  if (graphic?.name === 'c:chart')
    return showLater(element, size, LABELS.chart, chartOf(graphic, size, context))
  element.append(
    graphic?.name === 'wps:wsp' ? drawShape(graphic, size, context) : frame(LABELS.drawing, size),
  )
  return element
}

/** Text boxes, rectangles and straight lines. */
function drawShape(shape: XmlNode, size: Size, context: Context): HTMLElement {
  const properties = child(shape, 'wps:spPr')
  const paint = (holder: XmlNode | undefined, reference: string) =>
    child(holder, 'a:noFill')
      ? undefined
      : colorOf(child(holder, 'a:solidFill') ?? child(shape, 'wps:style', reference), context)
  const outline = child(properties, 'a:ln')
  const color = paint(outline, 'a:lnRef')
  const border = color && `${emu(outline?.attributes.w) || 0.75}pt solid ${color}`
  const text = child(shape, 'wps:txbx', 'w:txbxContent')
  const geometry = child(properties, 'a:prstGeom')?.attributes.prst ?? ''
  if (/^(line|straightConnector1)$/.test(geometry) && (size.height ?? 0) < 4) {
    return html('span', {
      className: 'rule',
      style: cssText({ width: pt(size.width), 'border-top': border }),
    })
  }
  if (!text && geometry !== 'rect') return frame(LABELS.drawing, size)
  return textBox(text, size, context, { border, background: paint(properties, 'a:fillRef') })
}

/** The older kind of drawing, which embedded objects use too. */
function drawLegacy(node: XmlNode, context: Context): HTMLElement {
  const shape = node.children.find(one => one.name !== 'v:shapetype' && one.attributes.style)
  const length = (name: string) =>
    numberOf(shape?.attributes.style?.match(`(?:^|;)\\s*${name}:([\\d.]+)pt`)?.[1])
  const size = { width: length('width'), height: length('height') }
  const picture = child(shape, 'v:imagedata')?.attributes['r:id']
  const text = child(shape, 'v:textbox', 'w:txbxContent')
  const watermark = child(shape, 'v:textpath')?.attributes.string
  if (picture) {
    const label = node.name === 'w:object' ? LABELS.object : LABELS.picture
    return showLater(span('drawing'), size, label, drawPicture(picture, size, context))
  }
  if (text)
    return textBox(text, size, context, {
      border: shape?.attributes.stroked === 'f' ? 'none' : '1px solid',
    })
  if (isOn(shape?.attributes['o:hr']?.replace(/^t$/, '1'))) return span('rule')
  return watermark ? span('kept-frame', watermark) : frame(LABELS.drawing, size)
}

function textBox(text: XmlNode | undefined, { width, height }: Size, context: Context, css: Css) {
  const style = cssText(
    { width: pt(width), 'min-height': pt(height), padding: text && '3.6pt 7.2pt' },
    css,
  )
  return html(
    'span',
    { className: 'text-box', style },
    ...(text ? context.draw(readStory(text)) : []),
  )
}

async function drawPicture(
  id: string | undefined,
  { width, height }: Size,
  { part }: Context,
  crop?: XmlNode,
  turned?: Turned,
) {
  const src = await part.picture(id)
  const inset = ['t', 'r', 'b', 'l'].map(
    side => `${(numberOf(crop?.attributes[side]) ?? 0) / CROP_UNITS}%`,
  )
  const style = cssText(
    {
      width: pt(width),
      'aspect-ratio': width && height ? `${width}/${height}` : undefined,
      'object-view-box': crop && `inset(${inset.join(' ')})`,
    },
    turned?.css ?? {},
  )
  if (!src) return
  const picture = html('img', { src, style })
  if (turned) picture.dataset.turn = turned.copied
  return picture
}

/**
 * The file has the size of the picture before it is turned. Here the picture is laid out in the room that it takes when
 * turned, so that it shrinks with a narrow cell like any other, and then gets its own shape back.
 */
function turn(picture: XmlNode, holder: XmlNode, { width, height }: Size): Turned | undefined {
  const { rot, flipH, flipV } = child(picture, 'pic:spPr', 'a:xfrm')?.attributes ?? {}
  const angle = numberOf(rot) ?? 0
  const flips = [flipH, flipV].map(flip => Number(isOn(flip)))
  if (!width || !height || !(angle || flips.some(Boolean))) return

  const degrees = angle / UNITS_PER_DEGREE
  // The place of what lies over or behind the text is that of a straight picture: a slanted one's corners stand out.
  const isFree = placeOf(holder).position === 'absolute'
  const measured = ((isFree ? Math.round(degrees / 90) * 90 : degrees) * Math.PI) / 180
  const [cos, sin] = [Math.abs(Math.cos(measured)), Math.abs(Math.sin(measured))]
  const size = { width: width * cos + height * sin, height: width * sin + height * cos }
  const [x, y] = [width / size.width, height / size.height]
  const { l, t, r, b } = child(holder, 'wp:effectExtent')?.attributes ?? {}
  const added = [l, t, r, b].map(side => ((emu(side) ?? 0) / width) * 100 * CROP_UNITS)
  return {
    size,
    css: {
      transform: `rotate(${degrees}deg) scale(${flips[0] ? -x : x}, ${flips[1] ? -y : y})`,
      // Word has taken the camera's own mark for upright photos into the angle.
      'image-orientation': 'none',
    },
    copied: [angle, ...flips, ...added].map(Math.round).join(' '),
  }
}

async function chartOf({ attributes }: XmlNode, { width, height }: Size, context: Context) {
  const root = await context.part.xml(attributes['r:id'])
  const data = root && readChart(root, context)
  if (!data || !width || !height || Math.max(width, height) > MAX_CHART_POINTS) return
  return drawChart(data, width * PIXELS_PER_POINT, height * PIXELS_PER_POINT)
}

/** Shows a labelled frame until the content is there, and for good when there is none. */
function showLater(
  element: HTMLElement,
  size: Size,
  label: string,
  content: Promise<HTMLElement | undefined>,
) {
  element.append(frame(label, size))
  content.then(
    shown => shown && element.replaceChildren(shown),
    error => console.warn('An object could not be shown:', error),
  )
  return element
}

/** A place on a printed page has no counterpart here, so such a drawing stays in the flow of the text. */
function placeOf(anchor: XmlNode): Css {
  const [across, down] = [child(anchor, 'wp:positionH'), child(anchor, 'wp:positionV')]
  const align = child(across, 'wp:align')?.text
  const offset = (axis?: XmlNode) => emu(child(axis, 'wp:posOffset')?.text) ?? 0
  const margin = across?.attributes.relativeFrom === 'page' ? 'var(--margin-left)' : '0pt'
  const isBehind = isOn(anchor.attributes.behindDoc)
  const followsText = /^(paragraph|line)$/.test(down?.attributes.relativeFrom ?? '')
  if (child(anchor, 'wp:wrapNone') && (followsText || isBehind)) {
    return {
      position: 'absolute',
      top: pt(followsText ? offset(down) : 0),
      'max-width': 'none',
      'z-index': isBehind ? '-1' : '1',
      ...(align === 'right'
        ? { right: '0' }
        : {
            left:
              align === 'center' ? '50%' : `calc(${offset(across)}pt - ${margin} - var(--start))`,
          }),
      translate: align === 'center' ? '-50%' : undefined,
    }
  }
  const isRight = align ? align === 'right' : offset(across) > 200
  const isWrapped = anchor.children.some(one => /^wp:wrap(Square|Tight|Through)$/.test(one.name))
  if (isWrapped && align !== 'center') {
    return { float: isRight ? 'right' : 'left', margin: isRight ? '0 0 4pt 9pt' : '0 9pt 4pt 0' }
  }
  return { display: 'block', 'text-align': align === 'center' ? align : isRight ? 'right' : 'left' }
}

function formula(node: XmlNode): HTMLElement {
  const text = formulaText(node)
  const element = text ? span('kept-frame', text) : frame(LABELS.formula)
  return Object.assign(element, { title: LABELS.formula })
}

/** The label is no text, or it would be copied into other documents. */
function labelled(element: HTMLElement, label: string) {
  element.dataset.label = label
  return element
}

function frame(label: string, { width, height }: Size = {}): HTMLElement {
  const style = cssText({ width: pt(width || undefined), height: pt(height || undefined) })
  return labelled(html('span', { className: 'kept-frame', style }), label)
}

function emu(text: string | undefined): number | undefined {
  const number = numberOf(text)
  return number && number / EMU_PER_POINT
}
