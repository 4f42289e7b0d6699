/**
 * Edits a text box in place. Chromium only moves the caret and shows an input method's composition: every input is
 * turned into a replacement, which is drawn at once and sent to the model.
 */
import { difference } from '../../../app/src/lib/text-difference'
import { withoutNumbers } from '../../page/copied-numbers.page'
import { watchForPauses } from '../../page/typing-pause'
import { type Operation, type Paragraph, textOfBody } from '../model'
import { selectedSpan, selectSpan, spanOf } from './caret.page'
import type { Cause, DeckCopy } from './deck.page'
import { drawParagraphs } from './draw/text.page'
import { LABELS } from './labels.page'
import { editableText, findShape } from './shapes'
import {
  carry,
  carryOver,
  plainText,
  replaceIn,
  type Span,
  withoutLastEnd,
  withoutSpareEnd,
} from './text-changes'

const QUOTED_LENGTH = 200
/** Beside the plain text, the clipboard holds the name by which the model knows the copy. */
const COPY_NAME = 'application/x-slides-copy'
/** For another deck, or the same one after it was loaded again, it also holds the text with its levels and looks. */
export const CARRIED = 'application/x-slides-text'

/** What each kind of input inserts. Deletions insert nothing. Kinds that are missing, such as bold, are ignored. */
const INSERTED: Record<string, (event: InputEvent) => string> = {
  insertParagraph: () => '\n',
  insertLineBreak: () => '\v',
  insertText: textOfInput,
  insertReplacementText: textOfInput,
  insertFromPaste: textOfPaste,
  insertFromYank: textOfInput,
}

/** Up to where these delete, on a Mac. Chromium's own ranges for them end within the next paragraph. */
const LINE_ENDS: Record<string, string> = {
  deleteHardLineForward: 'paragraphboundary',
  deleteSoftLineForward: 'lineboundary',
}

type Copied = Pick<Extract<Operation, { op: 'replaceText' }>, 'copied' | 'carried'>

/** The text after an undo step, and what an undo and a redo of it select. */
export interface TypedStep {
  text: string
  undo: Span
  redo: Span
}

interface TypingOptions {
  deck: DeckCopy
  slideId: string
  shapeId: string
  /** The user's undo steps in this text, also those of earlier visits, by the text before each. */
  steps: Map<string, TypedStep>
  /** Finds the drawn text box, which is another element each time its shape is drawn again. */
  findBox(): HTMLElement | null
  notify(text: string): void
  /** Called when an edit is sent, and when a composition begins or ends. */
  onActivity(): void
}

export type Typing = ReturnType<typeof startTyping>

export function startTyping({
  deck,
  slideId,
  shapeId,
  steps,
  findBox,
  notify,
  onActivity,
}: TypingOptions) {
  const inModel = () => editableText(findShape(deck.slide(slideId)?.shapes ?? [], shapeId))
  const target = () => ({ slide: deck.positionOf(slideId), el: shapeId })
  const text = () => textOfBody({ paragraphs })
  let { paragraphs } = inModel()!
  let selection: Span = { from: text().length, to: text().length }
  /** The span that the current composition will replace, and the text that will replace it. */
  let composition: (Span & { text?: string }) | undefined
  /** Names the undo step. It goes on while each edit begins, or a deletion ends, where the last one has ended. */
  let burst = ''
  let lastEnd: number | undefined
  let step: TypedStep = { text: '', undo: selection, redo: selection }
  const pauses = watchForPauses()
  /** What was just cut. Pasted back there, it keeps its line end. */
  let cut: { from: number; text: string } | undefined
  let unanswered = 0
  let box: HTMLElement
  let listening = new AbortController()
  attach(findBox()!)

  return {
    shapeId,
    isComposing: () => !!composition,
    hasUnsent,
    exists: () => !!inModel(),
    /** Who presses Tab with several lines selected wants them a level lower, not gone. */
    insertTab() {
      const span = selectedSpan(box) ?? selection
      if (!text().slice(span.from, span.to).includes('\n')) insert(span, '\t')
    },
    focus,
    sync,

    /** For a page that is loaded again. */
    caret: () => ({ ...selection, text: text() }),
    returnTo({ text: before, ...span }: Span & { text: string }) {
      selection = carryOver(span, before, text())
      focus()
    },

    /** After an undo or redo that has changed this text while the user typed in another. */
    returnFrom(before: Paragraph[], cause: Cause) {
      paragraphs = before
      sync(cause)
      focus()
    },

    /** Sends what is being composed, for a save. The composition goes on, and its final text replaces what was sent. */
    sendComposed() {
      if (!composition || !hasUnsent()) return
      const [before, { from, to, text: composed = '' }] = [text(), composition]
      paragraphs = replaceIn(paragraphs, { from, to, text: composed })
      composition.to = from + composed.length
      void send(before, { from, to }, composed)
    },

    end() {
      box.blur()
      listening.abort()
      box.removeAttribute('contenteditable')
      if (selectedSpan(box)) getSelection()?.empty()
    },
  }

  function attach(element: HTMLElement) {
    listening.abort()
    listening = new AbortController()
    const { signal } = listening
    box = Object.assign(element, { contentEditable: 'true', spellcheck: false })
    box.addEventListener('beforeinput', takeInput, { signal })
    box.addEventListener('compositionstart', beginComposition, { signal })
    box.addEventListener('compositionend', endComposition, { signal })
    box.addEventListener('copy', copy, { signal })
    box.addEventListener('cut', copy, { signal })
    box.addEventListener('focus', returnFromNotice, { signal })
    document.addEventListener('selectionchange', noteSelection, { signal })
  }

  /** Whether the input method holds text that the model doesn't have. */
  function hasUnsent(): boolean {
    if (composition?.text === undefined) return false
    return composition.text !== text().slice(composition.from, composition.to)
  }

  function focus() {
    box.focus({ preventScroll: true })
    selectSpan(box, selection)
  }

  /** A notice that has had the keyboard has emptied the selection, and Chromium would set the caret before the first letter. */
  function returnFromNotice({ relatedTarget }: FocusEvent) {
    if (relatedTarget instanceof Element && relatedTarget.matches('.notice'))
      selectSpan(box, selection)
  }

  function noteSelection() {
    if (!composition) selection = selectedSpan(box) ?? selection
  }

  function takeInput(event: InputEvent) {
    const { inputType } = event
    const selected = selectedSpan(box)
    const span = spanOf(box, event.getTargetRanges()[0]) ?? selected
    if (composition) {
      // An input method may take up text that is there already, which only its first input tells.
      if (composition.text === undefined && composition.from === composition.to)
        Object.assign(composition, span)
      composition.text = plainText(event.data ?? '')
      return onActivity()
    }
    event.preventDefault()
    if (selected && selected.from < selected.to) lastEnd = undefined
    if (inputType === 'insertFromPaste' && pauses.isAfterPause()) lastEnd = undefined
    if (inputType === 'insertParagraph') lastEnd = undefined
    if (inputType === 'historyUndo') return void deck.history.undo()
    if (inputType === 'historyRedo') return void deck.history.redo()
    if (inputType in LINE_ENDS && selected?.from === selected?.to)
      return deleteToEnd(LINE_ENDS[inputType]!)
    if (span && inputType.startsWith('delete')) return replace(span, '')
    const inserted = plainText(INSERTED[inputType]?.(event) ?? '')
    const copied = {
      copied: event.dataTransfer?.getData(COPY_NAME) || undefined,
      carried: event.dataTransfer?.getData(CARRIED) || undefined,
    }
    const isBack = span?.from === cut?.from && span?.to === cut?.from && inserted === cut?.text
    const hasSpareEnd = inputType === 'insertFromPaste' && !isBack
    if (span && inserted)
      insert(span, hasSpareEnd ? withoutSpareEnd(inserted, text(), span) : inserted, copied)
  }

  /** At the end of a line its end goes. */
  function deleteToEnd(boundary: string) {
    getSelection()?.modify('extend', 'forward', boundary)
    const { from, to } = selectedSpan(box) ?? selection
    const isAtEnd = from === to && /[\n\v]/.test(text()[to] ?? '')
    replace({ from, to: isAtEnd ? to + 1 : to }, '')
  }

  /** Copies the text itself: Chromium would add an empty line after each paragraph, which a paste would keep. */
  function copy(event: ClipboardEvent) {
    const span = selectedSpan(box)
    if (composition || !span || span.from === span.to) return
    event.preventDefault()
    const copied = text().slice(span.from, span.to)
    const plain = copied.replaceAll('\v', '\n')
    event.clipboardData?.setData('text/plain', plain)
    const [before, name] = [text(), crypto.randomUUID()]
    event.clipboardData?.setData(COPY_NAME, name)
    event.clipboardData?.setData(CARRIED, JSON.stringify(carry(paragraphs, span)))
    void deck.keepCopy(() => {
      const { from } = carryOver(span, before, textOfBody(inModel()!))
      return { type: 'copy', name, target: target(), from, text: copied }
    })
    if (event.type !== 'cut') return
    lastEnd = undefined
    replace(span, '')
    cut = { from: span.from, text: plain }
  }

  function beginComposition() {
    composition = withoutLastEnd(text(), selectedSpan(box) ?? selection)
    if (composition.from < composition.to) lastEnd = undefined
    onActivity()
  }

  function endComposition({ data }: CompositionEvent) {
    const ended = composition
    composition = undefined
    if (ended?.text !== undefined) replace(ended, plainText(data))
    onActivity()
  }

  function insert(span: Span, inserted: string, copied?: Copied) {
    const place = withoutLastEnd(text(), span)
    // The paragraph end that stays is the one that Enter or pasted paragraphs bring.
    const content = place.to < span.to ? inserted.replace(/\n$/, '') : inserted
    replace(place, content, copied)
  }

  function replace({ from, to }: Span, inserted: string, copied?: Copied) {
    cut = undefined
    const before = text()
    const selected = inserted ? { from, to } : (selectedSpan(box) ?? { from: to, to })
    const caret = from + inserted.length
    show(replaceIn(paragraphs, { from, to, text: inserted }), { from: caret, to: caret })
    if (from < to || inserted) void send(before, { from, to }, inserted, copied, selected)
  }

  /** If an agent has changed the box since the user saw `before`, the typed text is inserted beside that change. */
  async function send(
    before: string,
    span: Span,
    inserted: string,
    copied?: Copied,
    selected = span,
  ) {
    const build = (): Operation[] => {
      const body = inModel()
      if (!body) return []
      const { from, to } = carryOver(span, before, textOfBody(body))
      if (from === to && !inserted) return []
      return [{ op: 'replaceText', target: target(), from, to, text: inserted, ...copied }]
    }
    if (inserted) pauses.noteTyping()
    else if (pauses.isAfterPause()) lastEnd = undefined
    if (span.from !== lastEnd && span.to !== lastEnd) {
      burst = `typing:${crypto.randomUUID()}`
      step = { text: '', undo: selected, redo: selection }
      steps.set(before, step)
    }
    Object.assign(step, { text: text(), redo: selection })
    lastEnd = span.from + inserted.length
    unanswered++
    const answer = deck.edit(build, { burst, canAdapt: true })
    onActivity()
    const refusal = await answer
    unanswered--
    if (inserted.trim() && (refusal || !inModel()))
      notify(LABELS.lostTyping(inserted.slice(0, QUOTED_LENGTH)))
    else if (refusal) notify(LABELS.refused[refusal])
    sync('edit')
  }

  /** Shows the model's text, unless the page has edits that the model doesn't have yet. */
  function sync(cause: Cause) {
    const [body, drawn] = [inModel(), findBox()]
    const hasEnded = listening.signal.aborted
    // After this typing has ended, a later one may use the box.
    if (composition || !body || !drawn || (hasEnded && box.isContentEditable)) return
    const isReplaced = drawn !== box && !hasEnded
    if (isReplaced) attach(drawn)
    else noteSelection()
    if (unanswered) show(paragraphs, selection)
    else show(body.paragraphs, selectionIn(textOfBody(body), cause))
    if (isReplaced && document.activeElement === document.body) focus()
  }

  function selectionIn(after: string, cause: Cause): Span {
    const before = text()
    const isHistory = cause === 'undo' || cause === 'redo'
    const change = isHistory && difference({ from: 0, text: before }, after)
    if (!change) return carryOver(selection, before, after)
    const caret = change.from + change.text.length
    const [first, last] = cause === 'undo' ? [after, before] : [before, after]
    const typed = steps.get(first)
    return typed?.text === last ? typed[cause] : { from: caret, to: caret }
  }

  function show(next: Paragraph[], span: Span) {
    paragraphs = next
    selection = span
    drawParagraphs(box, paragraphs)
    // Only set if needed, since a selection that is set again loses its direction.
    const now = selectedSpan(box)
    const isInPlace = now?.from === span.from && now.to === span.to && span.from < span.to
    if (!isInPlace && document.activeElement === box) selectSpan(box, span)
  }
}

function textOfInput({ data, dataTransfer }: InputEvent): string {
  return data ?? dataTransfer?.getData('text/plain') ?? ''
}

/** Beside HTML, the plain text of most programs has an empty line between paragraphs. */
function textOfPaste(event: InputEvent): string {
  const html = event.dataTransfer?.getData('text/html')
  const text = withoutNumbers(plainText(textOfInput(event)), html)
  return html ? withRaisedDigits(text, html).replace(/^\n+/gm, '') : text
}

const RAISED: Record<string, string> = { SUP: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻', SUB: '₀₁₂₃₄₅₆₇₈₉₊₋' }

/** In the plain text of 10⁶ it would be 106. Its letters are those of the page, but for the blanks. */
function withRaisedDigits(text: string, html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const letters = Array.from(text.matchAll(/\S/g), ({ index }) => index)
  // The signs of a list may stand only in the plain text, where "12 m2" would become "1² m2".
  if (body.textContent.replace(/\s/g, '').length !== letters.length) return text
  const range = new Range()
  range.setStart(body, 0)
  let before = 0
  for (const element of body.querySelectorAll('sup, sub')) {
    const digits = element.textContent.trim()
    if (!/^[-+]?\d+$/.test(digits)) continue
    range.setEndBefore(element)
    before += range.toString().replace(/\s/g, '').length
    range.setStartBefore(element)
    const at = letters[before]!
    if (!text.startsWith(digits, at)) continue
    const raised = digits.replace(
      /./g,
      one => RAISED[element.tagName]!['0123456789+-'.indexOf(one)]!,
    )
    text = text.slice(0, at) + raised + text.slice(at + digits.length)
  }
  return text
}
