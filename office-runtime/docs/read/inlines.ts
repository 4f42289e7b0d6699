/** Reads what a paragraph holds: text, objects, and the markers between them. */
import type { JSONContent } from '@tiptap/core'
import { child, outerXml, type XmlNode } from '../../package/xml'
import { order, RUN } from '../format/properties'
import { textIn } from '../format/values'
import type { KeptObject, Piece } from '../model'
import { fieldStep, hasLooseEnd, type Reader } from './reader'

export const CHARACTERS = new Map([
  ['w:tab', '\t'],
  ['w:noBreakHyphen', '\u2011'],
  ['w:softHyphen', '\u00ad'],
])
const MARKERS = new Set(
  order('del moveFrom fldChar instrText delInstrText delText commentReference'),
)
/** These only mark a place, for an index or a table of contents. */
const INVISIBLE_FIELDS = /^\s*(XE|TC|TA|RD|SET)\b/i

export function piecesOf(nodes: XmlNode[]): Piece[] {
  return nodes.flatMap((node): Piece[] => {
    if (node.name !== 'w:r') return [{ node }]
    // Where Word last broke the page is out of date in a changed paragraph.
    const isContent = ({ name }: XmlNode) => name !== 'w:rPr' && name !== 'w:lastRenderedPageBreak'
    return node.children.filter(isContent).map(one => ({ node: one, run: node }))
  })
}

export function readInlines(reader: Reader, all: Piece[]): JSONContent[] {
  const { story } = reader
  const inlines: JSONContent[] = []
  read(all, null)
  return inlines

  function read(pieces: Piece[], wrapper: number | null) {
    for (let at = 0; at < pieces.length; at++) {
      const piece = pieces[at]!
      if (piece.run) reader.noteNamespaces(piece.run)
      const found = findField(pieces, at)
      if (found) {
        const { own, field } = found
        const xml = own.map(xmlOf).join('')
        addObject({ node: piece.node, xml, level: 'inline', field }, wrapper, own)
        at += own.length - 1
      } else if (MARKERS.has(piece.node.name)) {
        reader.addMarker(piece.node, 'inline', wrapper, sideOf(piece.node), xmlOf(piece))
      } else if (piece.run) readInRun(piece, wrapper)
      else readBesideRuns(piece, wrapper)
    }
  }

  function readInRun(piece: Piece, wrapper: number | null) {
    const { node } = piece
    const text = node.name === 'w:t' ? textOf(node) : CHARACTERS.get(node.name)
    if (text !== undefined) {
      if (text) inlines.push({ type: 'text', text, marks: marksOf(wrapper, piece.run) })
      reader.addText(text)
    } else if (isLineBreak(node)) {
      inlines.push({ type: 'hardBreak', marks: marksOf(wrapper, piece.run) })
      reader.position++
    } else addObject({ node, xml: outerXml(node), level: 'run' }, wrapper, [piece])
  }

  function readBesideRuns(piece: Piece, wrapper: number | null) {
    const { node } = piece
    const readWrapped = (nodes: XmlNode[], inner: number) => read(piecesOf(nodes), inner)
    if (reader.readCommon(node, 'inline', wrapper, readWrapped)) return
    const field =
      node.name === 'w:fldSimple'
        ? { instruction: node.attributes['w:instr'] ?? '', result: piecesOf(node.children) }
        : undefined
    addObject({ node, xml: outerXml(node), level: 'inline', field }, wrapper, [piece])
  }

  function addObject(
    object: Omit<KeptObject, 'isUnique' | 'isPinned'>,
    wrapper: number | null,
    pieces: Piece[],
  ) {
    const id = reader.addObject(
      object,
      pieces.map(({ node }) => node),
    )
    const run = object.level === 'run' ? pieces[0]!.run : undefined
    const [text, marks] = [fieldText(object), marksOf(wrapper, run)]
    if (!text) return void inlines.push({ type: 'object', attrs: { id }, marks })
    inlines.push({ type: 'field', attrs: { id }, content: [{ type: 'text', text }], marks })
    reader.addText(text)
    reader.position++
  }

  function marksOf(id: number | null, run: XmlNode | undefined) {
    const marks: JSONContent['marks'] = []
    if (id !== null) {
      const { node, isLocked } = story.wrappers[id]!
      marks.push({
        type: node.name === 'w:sdt' && !isLocked ? 'control' : 'wrapper',
        attrs: { id },
      })
    }
    if (run) {
      const properties = reader.intern(story.runProperties, child(run, 'w:rPr'))
      const formats = RUN.read(story.runProperties[properties ?? -1])
      marks.push({ type: 'run', attrs: { properties, ...formats } })
    }
    return marks
  }
}

/**
 * The field that begins here, if it can be one object. One that ends in another paragraph, or that a range reaches
 * into, is read piece by piece instead: its code becomes markers and its result text.
 */
function findField(pieces: Piece[], start: number) {
  if (fieldStep(pieces[start]!.node) !== 1) return
  let depth = 0
  let instruction = ''
  let resultStart: number | undefined
  for (let at = start; at < pieces.length; at++) {
    const { node } = pieces[at]!
    depth += fieldStep(node)
    if (node.name === 'w:instrText') instruction += node.text
    if (depth === 1 && node.attributes['w:fldCharType'] === 'separate') resultStart = at + 1
    if (depth > 0) continue
    const own = pieces.slice(start, at + 1)
    if (INVISIBLE_FIELDS.test(instruction) || hasLooseEnd(own.map(one => one.node))) return
    return { own, field: { instruction, result: pieces.slice(resultStart ?? at, at) } }
  }
}

/** The words that a field shows. Empty for other objects. */
export function fieldText({ field }: Pick<KeptObject, 'field'>): string {
  const shown = field?.result.filter(({ node }) => !/^w:(del|moveFrom)$/.test(node.name)) ?? []
  return shown.map(({ node }) => textIn(node).replace(/[\r\n]/g, ' ')).join('')
}

/** Text typed at the edge of a field stays outside it. */
function sideOf(node: XmlNode): 1 | -1 {
  const opensField =
    node.name === 'w:instrText' || (node.name === 'w:fldChar' && fieldStep(node) >= 0)
  return opensField ? 1 : -1
}

function xmlOf({ node, run }: Piece): string {
  const properties = child(run, 'w:rPr')
  return run
    ? `<w:r>${properties ? outerXml(properties) : ''}${outerXml(node)}</w:r>`
    : outerXml(node)
}

function textOf({ text, attributes }: XmlNode): string {
  const kept =
    attributes['xml:space'] === 'preserve' ? text : text.replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, '')
  return kept.replace(/[\r\n]/g, ' ')
}

function isLineBreak({ name, attributes }: XmlNode): boolean {
  const { 'w:type': type = 'textWrapping', 'w:clear': clear = 'none' } = attributes
  return name === 'w:cr' || (name === 'w:br' && type === 'textWrapping' && clear === 'none')
}
