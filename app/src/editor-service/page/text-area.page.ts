/** The text tools in the plain-text editor. They write with editing commands, which enter the text area's history. */
import { difference } from '../../lib/text-difference'
import { createToldPlaces, type ToldPlaces } from '../../lib/told-places.page'
import type { TextPageInput } from '../page-calls'
import {
  type Change,
  findAll,
  operate,
  type PlacedEdit,
  type Span,
  type TextSurface,
} from './text-operations.page'

interface PageState {
  composing: boolean
  /** Why the file could not be read: its text area is empty. */
  unreadable: string | null
}

interface Follower {
  /** Where agents were told of something. */
  places: ToldPlaces<Span, string>
  /** Moves the places along to the new value. The changes come in the order of the text. */
  goTo(value: string, changes?: Change[]): void
}

const page = window as { orvoTextEditorState?(): PageState }
const WRITE_FAILED = { error: 'WRITE_FAILED' }
const MAX_TYPED_LINES = 20
/** In the earlier texts that are kept so that an undo brings places back. */
const MAX_KEPT_LETTERS = 20_000_000

export function textAreaPage(input: TextPageInput) {
  const area = document.getElementById('editor')
  if (!(area instanceof HTMLTextAreaElement)) return { error: 'EDITOR_NOT_READY' }
  const detail = page.orvoTextEditorState?.().unreadable
  if (detail) return { error: 'INVALID_ARGUMENT', detail }
  const focused = document.activeElement
  const answer = operate(surfaceOf(area), input)
  // The editing commands need the focus. The user may be typing elsewhere, as in the selection toolbar's field.
  if (document.activeElement !== focused) {
    area.blur()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
  return answer
}

function surfaceOf(area: HTMLTextAreaElement): TextSurface<string> {
  const { selectionStart, selectionEnd, selectionDirection } = area
  const follower = followerOf(area)

  return {
    anchorFields: ['start', 'end'],
    positionsPerChar: 1,
    isEditable: !area.readOnly && !area.disabled,
    isComposing: !!page.orvoTextEditorState?.().composing,
    content: () => area.value,
    isEqual: (one, other) => one === other,
    size: () => area.value.length,
    places: follower.places,
    textOf: ({ from, to }) => area.value.slice(from, to),
    describePlace(at) {
      const lines = area.value.slice(0, at).split('\n')
      const start = at - lines.at(-1)!.length
      return [lines.length, area.value.slice(start).split('\n', 1)[0]!, at - start]
    },
    find: (query, limit, start) =>
      findAll(area.value, query, { limit, from: start }).map(from => ({
        from,
        to: from + query.length,
      })),
    write,
    undo(changes) {
      forgetOtherTyping()
      const isDone = run('undo')
      placeCaret(changes)
      return isDone
    },
    redo() {
      run('redo')
      placeCaret([])
    },
  }

  /** The region from the first edit to the last is written at once, which makes the batch one undo step. */
  function write(edits: PlacedEdit[]) {
    const before = area.value
    const { from, to, text, spans } = joinEdits(before, edits)
    if (from === to && !text) return WRITE_FAILED
    const after = before.slice(0, from) + text + before.slice(to)
    // Between the edits, other places stay as they are. The text area's event would tell of one large change.
    follower.goTo(after, edits)
    const isDone = overwrite(from, to, text)
    if (isDone && area.value === after) {
      placeCaret(edits)
      return spans
    }
    // The agent will try again, and must not find half of its text there.
    if (area.value !== before) run('undo')
    placeCaret([])
    return WRITE_FAILED
  }

  /**
   * Chromium's undo and redo lose text once the last line feed has been written over. So it stays, or is deleted
   * afterwards, which joins the undo step of typed text.
   */
  function overwrite(from: number, to: number, text: string): boolean {
    const old = area.value.slice(from, to)
    const hasEnd = text !== '' && to === area.value.length && old.endsWith('\n')
    const isEndKept = hasEnd && text !== old && text.endsWith('\n')
    const isEndDeleted = hasEnd && !isEndKept && isTypeable(text)
    const written = isEndKept ? text.slice(0, -1) : text
    area.focus()
    area.setSelectionRange(from, isEndKept || isEndDeleted ? to - 1 : to)
    const isWritten = written ? insert(written) : run('delete')
    return isWritten && (!isEndDeleted || run('forwardDelete'))
  }

  /** Puts the caret back where the user had it: the editing commands leave it behind the text that they write. */
  function placeCaret(changes: Change[]) {
    const [start, end] = [selectionStart, selectionEnd].map(at => follow(at, changes))
    area.setSelectionRange(start!, end!, selectionDirection)
  }

  function insert(text: string): boolean {
    if (isTypeable(text)) return run('insertText', text)
    return run('insertHTML', text.replaceAll('&', '&amp;').replaceAll('<', '&lt;'))
  }

  function run(command: string, text?: string): boolean {
    area.focus()
    return document.execCommand(command, false, text)
  }
}

/** The text area itself keeps it, since this script comes anew with each call. */
export function followerOf(area: HTMLTextAreaElement & { orvoFollower?: Follower }): Follower {
  const follower = area.orvoFollower ?? createFollower(area)
  area.orvoFollower = follower
  follower.goTo(area.value) // no event tells of a text that was read anew from the file
  return follower
}

function createFollower(area: HTMLTextAreaElement): Follower {
  let present = area.value
  const maxStates = () => Math.min(100, Math.ceil(MAX_KEPT_LETTERS / (present.length + 1)))
  const places = createToldPlaces<Span, string>((one, other) => one === other, maxStates)
  area.addEventListener('input', () => goTo(area.value))
  return { places, goTo }

  function goTo(value: string, changes = changeBetween(present, value, area.selectionEnd)) {
    if (value === present) return
    const move = ({ from, to }: Span) => {
      const place = { from: follow(from, changes), to: follow(to, changes, true) }
      return { place, isGone: place.to - place.from !== to - from }
    }
    places.follow(present, move, changes.length > 1)
    present = value
    places.returnTo(value)
  }
}

/** The caret is where an edit ends. Among equal lines, nothing else shows which one is new. */
function changeBetween(old: string, value: string, caret: number): Change[] {
  const rest = value.slice(caret)
  const end = old.endsWith(rest) ? rest.length : 0
  const text = old.slice(0, old.length - end)
  const change = difference({ from: 0, text }, value.slice(0, value.length - end))
  return change ? [change] : []
}

/** A page's fields share one history. Chromium forgets what was typed in a field that leaves the page, if only briefly. */
function forgetOtherTyping() {
  for (const field of document.querySelectorAll('textarea:not(#editor)')) field.before(field)
}

/** Chromium's insertText lays the page out after every line, which takes many seconds for a few thousand lines. */
const isTypeable = (text: string) => text.split('\n').length <= MAX_TYPED_LINES

/**
 * Where a position is after the changes. One inside a replaced text goes behind the new text, and so does one where a text
 * was inserted, unless it is the end of a place.
 */
function follow(position: number, changes: Change[], isEnd = false): number {
  let moved = position
  for (const { from, to, text } of changes) {
    if (position < from || (position === from && (isEnd || from < to))) break
    moved += text.length - (Math.min(position, to) - from)
  }
  return moved
}

function joinEdits(value: string, edits: PlacedEdit[]) {
  const { from } = edits[0]!
  const spans: Span[] = []
  let to = from
  let text = ''
  for (const edit of edits) {
    text += value.slice(to, edit.from) + edit.text
    const end = from + text.length
    spans[edit.index] = { from: end - edit.text.length, to: end }
    to = edit.to
  }
  return { from, to, text, spans }
}
