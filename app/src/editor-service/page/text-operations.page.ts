/**
 * Reading, finding, replacing and undoing, alike for rich and plain text. An operation runs from its checks to its
 * write without waiting, so the user's typing cannot come between them.
 */
import { wasLoadedAgain } from '../../lib/page-load.page'
import type { ToldPlaces } from '../../lib/told-places.page'
import type { TextAnchor, TextEdit, TextInput, TextRefusal, TextResult } from '../page-calls'

export interface Span {
  from: number
  to: number
}

export interface Change extends Span {
  text: string
}

/** `index` is its place in the request. */
export interface PlacedEdit extends Change {
  index: number
  expected: string
}

/** An editor as the operations see it. `Content` is its document at one moment. */
export interface TextSurface<Content> {
  anchorFields: [string, string]
  /** How many positions surely hold one character of context. */
  positionsPerChar: number
  isEditable: boolean
  isComposing: boolean
  content(): Content
  isEqual(one: Content, other: Content): boolean
  size(): number
  textOf(span: Span): string
  /** The number and the text of the paragraph or line where an empty span is, and the offset in it. */
  describePlace(at: number): [number: number, text: string, offset: number]
  /** The places that agents were told of. */
  places: Pick<ToldPlaces<Span, Content>, 'tell' | 'hasLeft' | 'findLast'>
  find(query: string, limit: number, from: number): Span[]
  /** One undo step for all edits, which come sorted. Returns the span of each new text under the edit's `index`. */
  write(edits: PlacedEdit[]): Span[] | TextRefusal
  /** Whether there was a step to undo. `changes` is what that should do, in document order. */
  undo(changes: Change[]): boolean
  redo(): void
}

interface LastEdit {
  token: string
  before: unknown
  after: unknown
  /** The changes that undo the edit. */
  changes: Change[]
}

/** On either side of an empty place. A whole file can be one line, and what is hashed travels with each edit. */
const HASHED_LETTERS = 100
const OUTDATED_FROM = '其他程序修改了文件，from 已失效，请不带 from 从头查找'

const page = globalThis as { __orvoAgentLastEdit?: LastEdit }

export function operate<Content>(
  surface: TextSurface<Content>,
  input: TextInput,
): TextResult | TextRefusal {
  switch (input.op) {
    case 'read': {
      if (!('anchor' in input)) return readSlice(surface, input.offset, input.maxChars)
      const span = spanOf(surface, input.anchor)
      return span ? passageAt(surface, span, input.contextChars) : { error: 'ANCHOR_OUT_OF_RANGE' }
    }
    case 'compare': {
      const span = spanOf(surface, input.anchor)
      return span ? { hashed: hashedAt(surface, span) } : { error: 'ANCHOR_OUT_OF_RANGE' }
    }
    case 'find': {
      const { query, limit, from, contextChars } = input
      const start = from && presentEnd(surface, from)
      if (start === undefined) return { error: 'INVALID_ARGUMENT', detail: OUTDATED_FROM }
      const spans = surface.find(query, limit + 1, start)
      const matches = spans.slice(0, limit).map(span => passageAt(surface, span, contextChars))
      return { matches, truncated: spans.length > limit }
    }
    case 'replace':
      return replace(surface, input.token, input.edits)
    case 'undo':
      return undo(surface, input.token)
    default:
      return { error: 'INVALID_ARGUMENT' }
  }
}

/** Where the query begins in the text. Hits never overlap. */
export function findAll(
  text: string,
  query: string,
  { limit = Infinity, from = 0, isHit = (_at: number): boolean => true } = {},
): number[] {
  const hits: number[] = []
  for (let at = text.indexOf(query, from); at >= 0 && hits.length < limit; ) {
    const isOne = isHit(at)
    if (isOne) hits.push(at)
    at = text.indexOf(query, at + (isOne ? query.length : 1))
  }
  return hits
}

export function isSpanWithin({ from, to }: { from?: unknown; to?: unknown }, size: number) {
  if (!Number.isInteger(from) || !Number.isInteger(to)) return false
  return 0 <= Number(from) && Number(from) <= Number(to) && Number(to) <= size
}

function spanOf<Content>(surface: TextSurface<Content>, anchor: TextAnchor): Span | undefined {
  const [from, to] = surface.anchorFields.map(field => anchor[field])
  if (isSpanWithin({ from, to }, surface.size())) return { from: from!, to: to! }
}

/**
 * An agent searches on from the end of the last place that he was told of, which the user's changes have moved. Nothing if
 * he can have been told of it only before the page was loaded again.
 */
function presentEnd<Content>({ places }: TextSurface<Content>, end: number): number | undefined {
  return places.findLast(({ to }) => to === end)?.to ?? (wasLoadedAgain() ? undefined : end)
}

function anchorOf<Content>({ anchorFields: [first, second] }: TextSurface<Content>, span: Span) {
  return { [first]: span.from, [second]: span.to }
}

function readSlice<Content>(surface: TextSurface<Content>, offset: number, maxChars: number) {
  const whole = surface.textOf({ from: 0, to: surface.size() })
  const text = whole.slice(offset, offset + maxChars)
  return { length: whole.length, offset, text, truncated: offset + maxChars < whole.length }
}

/** For an agent, who may write there later. */
function passageAt<Content>(surface: TextSurface<Content>, span: Span, contextChars: number) {
  surface.places.tell(span)
  const reach = contextChars * surface.positionsPerChar
  const before = surface.textOf({ from: Math.max(0, span.from - reach), to: span.from })
  const after = surface.textOf({ from: span.to, to: span.to + reach })
  return {
    anchor: anchorOf(surface, span),
    text: surface.textOf(span),
    hashed: hashedAt(surface, span),
    before: before.slice(Math.max(0, before.length - contextChars)),
    after: after.slice(0, contextChars),
  }
}

/**
 * What a hash is made of: the text. Of an empty place it's where it is, since no text is found anywhere, also after other
 * changes have moved the place.
 */
function hashedAt<Content>(surface: TextSurface<Content>, span: Span): string {
  const text = surface.textOf(span)
  if (text) return text
  const [number, line, offset] = surface.describePlace(span.from)
  const near = line.slice(Math.max(0, offset - HASHED_LETTERS), offset + HASHED_LETTERS)
  return JSON.stringify([number, near, offset, span.to - span.from])
}

function replace<Content>(surface: TextSurface<Content>, token: string, edits: TextEdit[]) {
  if (!surface.isEditable) return { error: 'READ_ONLY_VIEW' }
  if (surface.isComposing) return { error: 'EDITOR_BUSY' }
  const placed: PlacedEdit[] = []
  for (const [index, { anchor, hashed, text }] of edits.entries()) {
    const span = spanOf(surface, anchor)
    if (!span) return { error: 'ANCHOR_OUT_OF_RANGE', index }
    if (surface.places.hasLeft(span) || hashedAt(surface, span) !== hashed)
      return { error: 'STALE_SELECTION', index }
    if (isInCharacter(surface, span.from) || isInCharacter(surface, span.to))
      return { error: 'INVALID_ARGUMENT', index, detail: '位置在一个字符中间' }
    // A text area never holds a carriage return, and in a paragraph it would be a stray character.
    const expected = surface.textOf(span)
    placed.push({ ...span, index, expected, text: text.replace(/\r\n?/g, '\n') })
  }
  placed.sort((one, other) => one.from - other.from)
  const overlapping = placed.find((edit, at) => edit.from < (placed[at - 1]?.to ?? 0))
  if (overlapping) return { error: 'OVERLAPPING_EDITS', index: overlapping.index }

  const before = surface.content()
  const spans = surface.write(placed)
  if ('error' in spans) return spans
  const changes = placed.map(({ index, expected }) => ({ ...spans[index]!, text: expected }))
  page.__orvoAgentLastEdit = { token, before, after: surface.content(), changes }
  for (const span of spans) surface.places.tell(span)
  return {
    anchors: spans.map(span => anchorOf(surface, span)),
    hashed: spans.map(span => hashedAt(surface, span)),
  }
}

/** Whether an edit there would cut a character of two units, such as an emoji. No file can hold half of one. */
function isInCharacter<Content>(surface: TextSurface<Content>, at: number): boolean {
  const around = { from: Math.max(0, at - 1), to: at + 1 }
  return /^[\ud800-\udbff][\udc00-\udfff]$/.test(surface.textOf(around))
}

function undo<Content>(surface: TextSurface<Content>, token: string) {
  const last = page.__orvoAgentLastEdit
  if (!last || last.token !== token) return { error: 'UNDO_NOT_AVAILABLE' }
  if (surface.content() !== last.after) return { error: 'CHANGED_AFTER_EDIT' }
  if (surface.isComposing) return { error: 'EDITOR_BUSY' }
  page.__orvoAgentLastEdit = undefined
  const isUndone = takeBack(surface, last)
  return isUndone ? { undone: true as const } : { error: 'UNDO_NOT_AVAILABLE' }
}

/** Runs the editor's undo. When that removes more than was wanted, such as the user's typing, it is redone. */
function takeBack<Content>(surface: TextSurface<Content>, { before, changes }: LastEdit) {
  const present = surface.content()
  if (present === before) return true // the new text was the old one
  if (surface.undo(changes) && surface.isEqual(surface.content(), before as Content)) return true
  if (surface.content() !== present) surface.redo()
  return false
}
