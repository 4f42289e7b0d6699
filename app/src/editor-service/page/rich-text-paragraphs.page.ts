/** Finds which paragraph of an agent's plain text takes the place of which old one, so that each keeps its type. */
import type { Node } from '@tiptap/pm/model'
import { keyOf, type Lines, pairsOfEqual } from './rich-text-changes.page'
import type { Landmark, Place } from './rich-text-landmarks.page'
import {
  endOf,
  hasWords,
  isBreak,
  isObject,
  type LinkWords,
  linksIn,
  type Piece,
  piecesOf,
} from './rich-text-pieces.page'
import { findAll, type Span } from './text-operations.page'

/** What an edit covers of a text block, whose content runs from `start` to `end`, or a divider. */
export interface Block extends Span {
  start: number
  end: number
  isDivider: boolean
}

/** What an edit covers of a block, as agents read it. */
export interface Paragraph {
  block: Block
  /** Its place among all that the edit covers. */
  index: number
  text: string
  /** Code, a formula or the like. */
  isSource: boolean
  pieces: Piece[]
  links: LinkWords[]
}

/** Old paragraphs, and the new ones that take their place. */
export interface Group<Old> {
  old: Old[]
  next: Lines[]
}

interface Run {
  from: number
  text: string
  feeds: number
  before: string | undefined
  after: string | undefined
}

const SEGMENTER = new Intl.Segmenter(undefined, { granularity: 'word' })

export function blocksOf(doc: Node, { from, to }: Span): Block[] {
  const blocks: Block[] = []
  doc.nodesBetween(from, to, (node, position) => {
    const isDivider = node.isBlock && node.isLeaf && !node.isTextblock
    const start = isDivider ? position : position + 1
    const end = isDivider ? position + node.nodeSize : start + node.content.size
    if (isDivider || node.isTextblock)
      blocks.push({ start, end, from: Math.max(from, start), to: Math.min(to, end), isDivider })
    return !node.isTextblock
  })
  return blocks
}

/**
 * A selection dragged to the start of the next paragraph, or begun at the end of the previous one, holds a separator
 * too many. Replacing that as well would merge the neighbour, often a heading, into this paragraph.
 */
export function withoutEdgeBlocks(all: Block[], expected: string, text: string) {
  const blocks = [...all]
  const lines = text.split('\n')
  let oldLineCount = expected.split('\n').length

  function drop(side: 0 | -1, edge: 'start' | 'end') {
    while (blocks.length > 1) {
      const block = blocks.at(side)!
      if (block.from !== block.to || block.from !== block[edge]) return
      const isLineEmpty = lines.at(side) === ''
      const hasOwnLine = lines.length >= oldLineCount
      if (block.start === block.end && hasOwnLine && !isLineEmpty) return // the edit fills an empty paragraph
      blocks.splice(side, 1)
      if (lines.length > 1 && hasOwnLine && isLineEmpty) lines.splice(side, 1)
      oldLineCount--
    }
  }

  drop(-1, 'start')
  drop(0, 'end')
  return { blocks, text: lines.join('\n') }
}

export function describe(doc: Node, blocks: Block[]): Paragraph[] {
  return blocks.map((block, index) => {
    const isSource = !!doc.resolve(block.start).parent.type.spec.code
    if (block.isDivider) return { block, index, text: '\n', isSource, pieces: [], links: [] }
    const pieces = piecesOf(doc, block)
    const text = pieces.map(piece => piece.text).join('')
    return { block, index, text, isSource, pieces, links: linksIn(doc, block, pieces) }
  })
}

/** In the order of the text, whose paragraphs are a line feed apart. */
export function landmarksOf(paragraphs: Paragraph[]): Landmark[] {
  let start = 0
  const landmarks = paragraphs.flatMap(one => {
    const own = one.isSource ? landmarksOfSource(one) : landmarksIn(one)
    const end: Landmark = { kind: 'end', from: one.text.length, text: '\n', nodes: [] }
    const moved = [...own, end].map(landmark => ({ ...landmark, from: start + landmark.from }))
    start += one.text.length + 1
    return moved
  })
  landmarks.pop()
  return landmarks.sort((one, other) => one.from - other.from)
}

function landmarksIn({ text, pieces, links }: Paragraph): Landmark[] {
  const own = pieces
    .filter(({ node }) => !node.isText)
    .map((piece): Landmark => {
      const kind = isBreak(piece) ? 'break' : piece.node.isLeaf ? 'object' : 'field'
      return { kind, from: piece.from, text: piece.text, nodes: [piece.node] }
    })
  const isWhole = (link: LinkWords) =>
    !link.isOpen &&
    link.nodes.every(node => node.isText) &&
    hasWords({ text: text.slice(0, link.from) + text.slice(endOf(link)) })
  const whole = links
    .filter(isWhole)
    .map(({ from, text, nodes }): Landmark => ({ kind: 'link', from, text, nodes }))
  return [...own, ...whole]
}

/** Its lines are no paragraphs. */
function landmarksOfSource({ text, pieces }: Paragraph): Landmark[] {
  const nodes = pieces.map(({ node }) => node)
  const breaks = findAll(text, '\n').map((from): Landmark => {
    const { node } = pieces.findLast(piece => piece.from <= from)!
    return { kind: 'break', from, text: '\n', nodes: [node.type.schema.text('\n', node.marks)] }
  })
  return text ? [{ kind: 'source', from: 0, text, nodes }, ...breaks] : []
}

/**
 * Paragraphs of pictures alone and dividers stay where they are, also when their line feeds were left out. Returns the
 * other paragraphs and their new text, or nothing if it can't be told.
 */
export function withoutKept(paragraphs: Paragraph[], text: string) {
  const isKept = ({ block, text, pieces }: Paragraph) =>
    block.isDivider || (!text.trim() && pieces.some(isObject))
  const others = paragraphs.filter(one => !isKept(one))
  if (!others.length || others.length === paragraphs.length) return { paragraphs, text }

  const lines = text.split('\n')
  let next = 0
  const own = paragraphs.map(one => {
    const start = next
    next += one.text.split('\n').length
    return { one, lines: lines.slice(start, next) }
  })
  const isBlank = (line: string) => !line.trim()
  if (
    next === lines.length &&
    own.every(({ one, lines }) => !isKept(one) || lines.every(isBlank))
  ) {
    const kept = own.filter(({ one }) => !isKept(one)).flatMap(({ lines }) => lines)
    return { paragraphs: others, text: kept.join('\n') }
  }

  // Empty paragraphs beside them stay with them.
  const groups = groupsOfBlank(paragraphs).filter(group => group.some(isKept))
  const rest = paragraphs.filter(one => !groups.some(group => group.includes(one)))
  const shortened = withoutFeedsOf(groups, paragraphs, text)
  return shortened === undefined || !rest.length ? undefined : { paragraphs: rest, text: shortened }
}

function groupsOfBlank(paragraphs: Paragraph[]): Paragraph[][] {
  const groups: Paragraph[][] = []
  for (const one of paragraphs) {
    if (one.text.trim()) continue
    const last = groups.at(-1)
    if (last?.at(-1)?.index === one.index - 1) last.push(one)
    else groups.push([one])
  }
  return groups
}

function withoutFeedsOf(groups: Paragraph[][], paragraphs: Paragraph[], text: string) {
  const runs = runsIn(text)
  const shorter = new Map<Run, number>()
  const left = groups.flatMap(group => {
    const previous = paragraphs[group[0]!.index - 1]?.text ?? ''
    const following = paragraphs[group.at(-1)!.index + 1]?.text ?? ''
    const isBetween = group[0]!.index > 0 && group.at(-1)!.index < paragraphs.length - 1
    const around = /\s*$/.exec(previous)![0] + /^\s*/.exec(following)![0]
    const bare = countFeeds(around) + Number(isBetween)
    const whole = bare + group.reduce((sum, one) => sum + countFeeds(one.text) + 1, 0)
    const [before, after] = [edgeWord(previous, -1), edgeWord(following, 0)]
    const alike = runs.filter(
      run =>
        !shorter.has(run) && ((before && run.before === before) || (after && run.after === after)),
    )
    const run = alike.find(({ feeds }) => feeds > bare) ?? alike[0]
    if (!run) return { bare, whole }
    shorter.set(run, run.feeds > bare ? bare + Math.max(0, run.feeds - whole) : run.feeds)
    return []
  })
  const free = runs.filter(
    run => !shorter.has(run) && left.some(({ whole }) => whole === run.feeds),
  )
  if (free.length && free.length !== left.length) return
  for (const [index, run] of free.entries()) shorter.set(run, left[index]!.bare)
  return runs.reduceRight((text, run) => {
    const feeds = '\n'.repeat(shorter.get(run) ?? run.feeds)
    const kept = run.text.replace(/\n(.*\n)?/s, () => feeds)
    return text.slice(0, run.from) + kept + text.slice(run.from + run.text.length)
  }, text)
}

const countFeeds = (text: string) => text.split('\n').length - 1

function runsIn(text: string): Run[] {
  return Array.from(text.matchAll(/\s*\n\s*/g), ({ 0: run, index: from }) => {
    const line = text.slice(text.lastIndexOf('\n', from - 1) + 1, from)
    const next = text.slice(from + run.length).split('\n', 1)[0]!
    const [before, after] = [edgeWord(from ? line : '', -1), edgeWord(next, 0)]
    return { from, text: run, feeds: countFeeds(run), before, after }
  })
}

function edgeWord(text: string, side: 0 | -1): string | undefined {
  const words = Array.from(SEGMENTER.segment(text)).filter(({ segment }) =>
    hasWords({ text: segment }),
  )
  return words.at(side)?.segment.toLowerCase()
}

/**
 * Paragraphs at the start and the end that stay as they were are what they were, whatever stands in them. If no new text
 * is left, the old paragraphs between them are deleted.
 */
export function withoutEqualEnds(paragraphs: Paragraph[], newText: string) {
  let text = newText
  let [first, last] = [0, paragraphs.length - 1]
  for (; first < last; last--) {
    const own = `\n${paragraphs[last]!.text}`
    const rest = text.slice(0, -own.length)
    if (!text.endsWith(own) || !endsAlike(paragraphs[last - 1]!.text, rest)) break
    text = rest
  }
  for (; first < last; first++) {
    const own = `${paragraphs[first]!.text}\n`
    const rest = text.slice(own.length)
    if (!text.startsWith(own) || !beginsAlike(paragraphs[first + 1]!.text, rest)) break
    text = rest
  }
  const left = paragraphs.slice(first, last + 1)
  const same = left.length > 1 ? [left[0]!, left.at(-1)!].find(one => one.text === text) : undefined
  return { paragraphs: left, text, deleted: same && left.filter(one => one !== same) }
}

/** Otherwise the line feed there may have become a picture's or a note's. */
const endsAlike = (old: string, next: string) =>
  old.at(-1) === next.at(-1) || (/[^\s\p{L}\p{N}]$/u.test(next) && old !== '')
const beginsAlike = (old: string, next: string) =>
  old[0] === next[0] || (/^[\p{L}\p{N}]/u.test(next) && old !== '')

/** Splits a text where its paragraphs end. */
export function splitLines({ text, places }: Lines): Lines[] {
  const lines: Lines[] = []
  let start = 0
  let own: Place[] = []
  for (const place of [...places, { from: text.length, to: text.length }]) {
    if ('landmark' in place && place.landmark) own.push(move(place, -start))
    else {
      lines.push({ text: text.slice(start, place.from), places: own })
      start = place.to
      own = []
    }
  }
  return lines
}

/** What `splitLines` undoes. Without ends all becomes one paragraph, in which no word goes across the seams. */
export function joinLines(all: Lines[], hasEnds: boolean): Lines {
  const places: Place[] = []
  let length = 0
  for (const lines of all) {
    if (lines !== all[0]) {
      places.push({ from: length, to: length + Number(hasEnds) })
      length += Number(hasEnds)
    }
    places.push(...lines.places.map(place => move(place, length)))
    length += lines.text.length
  }
  return { text: all.map(({ text }) => text).join(hasEnds ? '\n' : ''), places }
}

const move = ({ from, to, landmark }: Place, by: number): Place => ({
  from: from + by,
  to: to + by,
  landmark,
})

/**
 * As many paragraphs as before go one by one. Otherwise those that stayed as they were are left out, and what lies
 * between them is a group of its own. `canGo` says whether an old one can be deleted whole.
 */
export function groupsOf<Old extends { lines: Lines }>(
  old: Old[],
  next: Lines[],
  canGo: (one: Old) => boolean,
): Group<Old>[] {
  const groups: Group<Old>[] = []
  /** Without a paragraph to stand for it, it is compared together with its neighbour. */
  const isIncomplete = ({ old, next }: Group<Old>) =>
    !old.length || (!next.length && !old.every(canGo))

  function add(group: Group<Old>) {
    const last = groups.at(-1)
    if (group.old.length === group.next.length && group.old.length !== 1)
      for (const [index, one] of group.old.entries())
        add({ old: [one], next: [group.next[index]!] })
    else if (last && (isIncomplete(last) || isIncomplete(group))) {
      last.old = [...last.old, ...group.old]
      last.next = [...last.next, ...group.next]
    } else groups.push(group)
  }

  if (old.length === next.length) add({ old, next })
  else {
    const keys = [old.map(({ lines }) => keyOfLines(lines)), next.map(keyOfLines)] as const
    let [at, place] = [0, 0]
    for (const [one, other] of [...pairsOfEqual(...keys), [old.length, next.length] as const]) {
      add({ old: old.slice(at, one), next: next.slice(place, other) })
      add({ old: old.slice(one, one + 1), next: next.slice(other, other + 1) })
      ;[at, place] = [one + 1, other + 1]
    }
  }
  return groups
}

function keyOfLines({ text, places }: Lines): string {
  let [key, at] = ['', 0]
  for (const { from, to, landmark } of places) {
    key += text.slice(at, from) + keyOf({ text: '\n', landmark })
    at = Math.max(at, to)
  }
  return key + text.slice(at)
}
