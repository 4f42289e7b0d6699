/**
 * Finds which paragraph of an agent's plain text takes the place of which old one, so that each keeps its type. Examples are
 * written as in `rich-text-landmarks.page.ts`.
 */
import type { Node } from '@tiptap/pm/model'
import { pairsOfEqual } from '../../lib/text-difference'
import { keyOf, type Lines } from './rich-text-changes.page'
import { KEPT, type Landmark, type Place } from './rich-text-landmarks.page'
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
  /** Where there are no old ones: the picture's paragraph or divider before or behind which the new ones are written. */
  beside?: { kept: Old; isBefore: boolean }
}

interface Run {
  from: number
  text: string
  feeds: number
  before: string | undefined
  after: string | undefined
}

/** The paragraphs that stand in a run, and how many line feeds are left without them. */
type Places = Map<Run, { feeds: number; kept: Paragraph[] }>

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
      if (hasOwnLine && isLineEmpty) lines.splice(side, 1)
      oldLineCount--
    }
  }

  drop(-1, 'start')
  drop(0, 'end')
  return { blocks, text: lines.join('\n') }
}

export function paragraphsOf(doc: Node, blocks: Block[]): Paragraph[] {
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
 * Paragraphs of pictures alone and dividers stay where they are. Returns the other paragraphs and their new text, with
 * `KEPT` in both where a picture's line feeds are still there, or nothing if it can't be told.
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

  // So the first paragraph has a line feed before it, and the last one a line feed behind it, like all others.
  const whole = `\n${text}\n`
  const runs = runsIn(whole)
  // Empty paragraphs beside them stay with them, unless new ones part them.
  const groups = groupsOfBlank(paragraphs).filter(group => group.some(isKept))
  const single = groups.flat().map(one => [one])
  // Other line feeds in a row, such as those of empty paragraphs or source text, could be taken for them.
  const oldRuns = runsIn(`\n${paragraphs.map(({ text }) => text).join('\n')}\n`)
  const otherRooms = oldRuns.filter(hasRoom).length - groups.length
  const places =
    (otherRooms ? undefined : (placeInOrder(groups, runs) ?? placeInOrder(single, runs))) ??
    placeByWord(groups, paragraphs, runs, otherRooms)
  if (!places) return
  const found = new Set([...places.values()].flatMap(({ kept }) => kept))
  const leftOut = new Set(groups.flat().filter(one => !found.has(one)))
  const rest = paragraphs
    .filter(one => !leftOut.has(one))
    .map(one =>
      found.has(one) ? { ...one, text: KEPT, isSource: false, pieces: [], links: [] } : one,
    )
  return rest.length
    ? { paragraphs: rest, text: withMarks(whole, runs, places, others) }
    : undefined
}

/** Returns the text with `KEPT` where pictures' paragraphs stand, and without the line feeds at its edges. */
function withMarks(whole: string, runs: Run[], places: Places, others: Paragraph[]): string {
  const beginWithObject = others.filter(({ text }) => /^\s*\n\s*\S/.test(text))
  let at = 0
  const parts = runs.map(run => {
    const { feeds, kept } = places.get(run) ?? { feeds: run.feeds, kept: [] }
    let own = '\n'.repeat(feeds)
    if (kept.length) {
      // What is left belongs to notes at the end of the paragraph before, or to an object that begins the next one.
      const next = beginWithObject.find(({ text }) => edgeWord(text, 0) === run.after)?.text ?? ''
      const behind = Math.min(feeds, 1 + countFeeds(/^\s*/.exec(next)![0]))
      const marks = kept.map(() => KEPT).join('\n')
      own = '\n'.repeat(feeds + 1 - behind) + marks + '\n'.repeat(behind)
    }
    const before = whole.slice(at, run.from)
    at = run.from + run.text.length
    return before + run.text.replace(/\n(.*\n)?/s, () => own)
  })
  return (parts.join('') + whole.slice(at)).slice(1, -1)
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

const sizeOf = (group: Paragraph[]) =>
  group.reduce((sum, { text }) => sum + countFeeds(text) + 1, 0)

/** Whether a picture's paragraph can stand there. */
const hasRoom = ({ feeds }: Run) => feeds > 2

/**
 * Nothing if some don't find room, or a run with room for a picture is left over. Groups go whole where they can:
 * `Rent is due.*¶Costs fell.¶¶*¶Sales rose.` → `Rent is due.*¶Costs fell.¶¶*¶Sales rose.¶All agreed.`
 * New paragraphs may part them, and then each picture is placed alone:
 * `Terms¶*¶*¶The rent is due.` → `Terms¶*¶Sales rose.¶*¶The rent is due.`
 */
function placeInOrder(groups: Paragraph[][], runs: Run[]): Places | undefined {
  const places: Places = new Map()
  let at = 0
  const feedsAt = () => places.get(runs[at]!)?.feeds ?? runs[at]!.feeds
  for (const group of groups) {
    while (at < runs.length && feedsAt() <= sizeOf(group)) at++
    const run = runs[at]
    if (!run) return
    const kept = [...(places.get(run)?.kept ?? []), ...group]
    places.set(run, { feeds: run.feeds - sizeOf(kept), kept })
  }
  return runs.some(run => hasRoom(run) && !places.has(run)) ? undefined : places
}

/** For a text in which some line feeds were left out: `Terms¶*¶The rent is due.` → `Terms¶The rent is due.` */
function placeByWord(
  groups: Paragraph[][],
  paragraphs: Paragraph[],
  runs: Run[],
  otherRooms: number,
): Places | undefined {
  const places: Places = new Map()
  const left: Paragraph[][] = []
  for (const group of groups) {
    const previous = paragraphs[group[0]!.index - 1]?.text ?? ''
    const following = paragraphs[group.at(-1)!.index + 1]?.text ?? ''
    const bare = 1 + countFeeds(/\s*$/.exec(previous)![0] + /^\s*/.exec(following)![0])
    const [before, after] = [edgeWord(previous, -1), edgeWord(following, 0)]
    const alike = runs.filter(
      run => !places.has(run) && (run.before === before || run.after === after),
    )
    const whole = alike.find(({ feeds }) => feeds >= bare + sizeOf(group))
    if (whole) places.set(whole, { feeds: whole.feeds - sizeOf(group), kept: group })
    else if (alike[0]) places.set(alike[0], { feeds: Math.min(alike[0].feeds, bare), kept: [] })
    else left.push(group)
  }
  const free = runs.filter(run => hasRoom(run) && !places.has(run))
  const others = free.length > otherRooms ? placeInOrder(left, free) : []
  return others && new Map([...places, ...others])
}

const countFeeds = (text: string) => text.split('\n').length - 1

function runsIn(text: string): Run[] {
  return Array.from(text.matchAll(/\s*\n\s*/g), ({ 0: run, index: from }) => {
    const line = text.slice(text.lastIndexOf('\n', from - 1) + 1, from)
    const behind = from + run.length
    const end = text.indexOf('\n', behind)
    const next = text.slice(behind, end < 0 ? undefined : end)
    const [before, after] = [edgeWord(line, -1), edgeWord(next, 0)]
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
 * Leaves out the paragraphs at the start and the end that the agent hasn't changed, so that no line feed in them is taken
 * for something else. Of `Terms¶Costs fell.¶Rents rose.` and `Terms¶Costs rose.¶Rents rose.` the middle ones are left. If
 * the agent has only removed whole paragraphs, these are `deleted`.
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

/**
 * Whether the line feed beside an unchanged paragraph can still be where it ends or begins. In `Terms¶In 2024.*` → `Terms*`
 * it is the note's, though the text begins as before.
 */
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

/** What stands between pictures' paragraphs stays between them. Nothing if these weren't found again. */
export function groupsBetweenKept<Old extends { lines: Lines }>(
  old: Old[],
  next: Lines[],
  canGo: (one: Old) => boolean,
): Group<Old>[] | undefined {
  const isKept = ({ text }: Lines) => text === KEPT
  const kept = old.filter(({ lines }) => isKept(lines))
  const places = next.filter(isKept)
  if (kept.length !== places.length) return
  let [at, place] = [0, 0]
  return [...kept, undefined].flatMap((one, index) => {
    const end = one ? old.indexOf(one) : old.length
    const newEnd = one ? next.indexOf(places[index]!) : next.length
    const own = { old: old.slice(at, end), next: next.slice(place, newEnd) }
    ;[at, place] = [end + 1, newEnd + 1]
    if (own.old.length || !own.next.length) return groupsOf(own.old, own.next, canGo)
    return { ...own, beside: { kept: one ?? kept.at(-1)!, isBefore: !!one } }
  })
}

/**
 * As many paragraphs as before go one by one. Otherwise those that stayed as they were are left out, and what lies
 * between them is a group of its own. `canGo` says whether an old one can be deleted whole.
 */
function groupsOf<Old extends { lines: Lines }>(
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
