/** Draws a text body. The elements hold exactly the model's characters, so a place in them is an offset in the model. */
import { html } from '../../../page/dom.page'
import type { Paragraph, Run, TextBody } from '../../model'

const SINGLE_SPACING = 1.2
/** CSS spreads added line spacing above and below a line; on a slide most of it goes above. */
const SPACING_SHIFT = 0.35
const SCRIPT_SIZE = 0.66
const ANCHORS = { top: 'start', middle: 'center', bottom: 'end' }
const WRITING_MODES = { across: '', stacked: 'vertical-rl', down: 'sideways-rl', up: 'sideways-lr' }

/** How far before and behind its lines a paragraph still takes a click. */
const MAX_REACH = 6

export interface TextSetting {
  /** The number that slide-number fields of a backdrop show. */
  number?: number
}

export function drawText(body: Omit<TextBody, 'box'>, setting: TextSetting): HTMLElement {
  const { insets, anchor, isCentred, wraps, direction, columns, columnGap, paragraphs } = body
  const box = styled(html('div', { className: wraps ? 'text' : 'text unwrapped' }), {
    padding: `${insets.top}px ${insets.right}px ${insets.bottom}px ${insets.left}px`,
    alignContent: `unsafe ${ANCHORS[anchor]}`,
    writingMode: WRITING_MODES[direction],
    columnCount: columns > 1 && String(columns),
    columnGap: `${columnGap}px`,
    display: isCentred && 'grid',
  })
  // Only within the box: the last letter of one beside it must stay within the mouse's reach.
  const [before, after] =
    direction === 'across' ? [insets.left, insets.right] : [insets.top, insets.bottom]
  box.style.setProperty('--reach', `${Math.max(Math.min(MAX_REACH, before, after), 0)}px`)
  drawParagraphs(box, paragraphs, setting)
  return box
}

/** Paragraphs that haven't changed keep their elements, and so the selection in them. */
export function drawParagraphs(box: Element, paragraphs: Paragraph[], setting: TextSetting = {}) {
  const old = [...box.childNodes]
  paragraphs.forEach((paragraph, index) => {
    const element = drawParagraph(paragraph, setting)
    if (!old[index]) box.append(element)
    else if (!old[index].isEqualNode(element)) old[index].replaceWith(element)
  })
  for (const rest of old.slice(paragraphs.length)) rest.remove()
}

function drawParagraph(paragraph: Paragraph, { number }: TextSetting) {
  const { align, marginLeft, indent, spaceBefore, spaceAfter, lineSpacing, bullet, runs } =
    paragraph
  const spans = runs.map(run =>
    drawRun(run.isSlideNumber && number !== undefined ? { ...run, text: String(number) } : run),
  )
  const text = runs.map(run => run.text).join('')
  if (!text || text.endsWith('\v')) spans.at(-1)!.append(html('br'))

  const size = Math.min(...runs.map(run => run.size))
  const height =
    'points' in lineSpacing ? lineSpacing.points : lineSpacing.multiple * SINGLE_SPACING * size
  const element = html('p', { className: text ? '' : 'empty' }, ...spans)
  if (paragraph.isRightToLeft) element.dir = 'rtl'
  if (bullet) element.dataset.bullet = bullet.text
  const variables = {
    align: align === 'justify' ? 'left' : align,
    before: `${spaceBefore}px`,
    after: `${spaceAfter}px`,
    shift: `${(height - SINGLE_SPACING * size) * SPACING_SHIFT}px`,
    // The first line never starts left of the box.
    start: `${Math.max(marginLeft, bullet ? -indent : 0)}px`,
    ...(bullet && {
      'bullet-color': bullet.color,
      'bullet-font': `${bullet.size}px / 0 ${bullet.font}`,
      'bullet-width': `${Math.abs(indent)}px`,
    }),
  }
  for (const [name, value] of Object.entries(variables))
    element.style.setProperty(`--${name}`, value)
  return styled(element, {
    fontFamily: runs[0]!.font,
    fontSize: `${size}px`,
    lineHeight: 'points' in lineSpacing ? `${height}px` : String(height / size),
    textAlign: align,
    textIndent: `${bullet ? Math.min(indent, 0) : Math.max(indent, -marginLeft)}px`,
  })
}

function drawRun(run: Run) {
  const lines = [run.underline && 'underline', run.strike && 'line-through'].filter(Boolean)
  return styled(html('span', {}, ...(run.text ? [run.text.replaceAll('\v', '\n')] : [])), {
    fontFamily: run.font,
    fontSize: `${run.size * (run.shift ? SCRIPT_SIZE : 1)}px`,
    color: run.color,
    fontWeight: run.bold && 'bold',
    fontStyle: run.italic && 'italic',
    textDecoration: lines.join(' '),
    textTransform: run.capitals === 'all' && 'uppercase',
    fontVariant: run.capitals === 'small' && 'small-caps',
    verticalAlign: run.shift,
    lineHeight: run.shift && '0',
    letterSpacing: !!run.letterSpacing && `${run.letterSpacing}px`,
    backgroundColor: run.highlight,
  })
}

/** Sets each property separately, so that a font name from a file can't add other properties. */
function styled<Box extends HTMLElement>(
  element: Box,
  look: { [Name in keyof CSSStyleDeclaration]?: string | false },
) {
  Object.assign(
    element.style,
    Object.fromEntries(Object.entries(look).filter(([, value]) => value)),
  )
  return element
}
