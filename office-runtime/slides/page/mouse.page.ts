/** What the mouse does on the stage: a press on text puts the caret there, a press elsewhere on a shape takes the shape. */
import { WORDS as SEGMENTER } from '../../../app/src/lib/text-difference'
import type { Frame, Shape } from '../model'
import { offsetOf, selectedSpan, selectSpan, spanOf } from './caret.page'
import { followDrag } from './drag.page'
import { handleAt } from './handles.page'
import { findShape, moved, type Point, resized, textOfShape } from './shapes'
import type { Stage } from './stage.page'
import type { Span } from './text-changes'

const WHEEL_PAUSE_MS = 200
const DOUBLE_CLICK_MS = 500
/** Further away, the next press is meant for something else, such as a handle. */
const DOUBLE_CLICK_REACH = 5
/** A click on the frame that is no further from a letter's edge was meant for the text. */
const LETTER_REACH = 6
/** What an empty text box must leave free of the card behind it, so that both can be clicked. */
const LEAST_FREE = 8
/** A paragraph over its whole width, or a table's cells. A shape without words has none, though it has a paragraph. */
const WORDS = '.text:has(> :not(.empty)) > p, table'
/** An unfilled placeholder, and a handle of a selected shape. */
const ABOVE_WORDS = '.placeholder:not(:has(> :not(.empty))), .handle'
/** What these don't cover: letters, and the whole lines of the text that is being typed. */
const REACHED = 'p > span, [contenteditable] > p'

export function followMouse(stage: Stage) {
  let lastWheel = -Infinity
  let lastPress: PointerEvent | undefined
  /** Whether the last press began to select text, which Chromium itself does. */
  let isSelecting = false
  /** Whether Chromium selects whole words since a double click, and the word that was clicked. */
  let selectsWords = false
  let word: Span | undefined
  stage.element.addEventListener('pointerover', reachWords)
  stage.element.addEventListener('pointermove', reachWords)
  stage.element.addEventListener('pointerdown', event => event.button === 0 && press(event))
  const endSelecting = () => {
    isSelecting = false
  }
  addEventListener('pointerdown', endSelecting, true)
  addEventListener('dragstart', endSelecting) // selected words are dragged
  addEventListener('mousedown', event => {
    const box = isSelecting && stage.element.querySelector('[contenteditable]')
    word = box && event.detail === 2 && !event.shiftKey ? endedWord(box) : undefined
    selectsWords = event.detail > 1 && !word
    if (!box || !word) return
    event.preventDefault()
    selectSpan(box, word)
  })
  addEventListener('mousemove', selectNearest)
  stage.element.ondragstart = event => event.preventDefault()
  // A touch pad sends many more events after a stroke has ended.
  stage.element.onwheel = ({ deltaY, timeStamp, ctrlKey }) => {
    if (timeStamp - lastWheel > WHEEL_PAUSE_MS && !ctrlKey && !stage.typing())
      stage.step(Math.sign(deltaY))
    lastWheel = timeStamp
  }

  /**
   * Generated decks often have their unfilled placeholders above all words, and handles may lie on a small text or on the
   * one beside it. With a press it would be too late to look below, since Chromium then knows already where it sets the
   * caret.
   */
  function reachWords(event: PointerEvent) {
    const { target, buttons, pointerType, clientX, clientY } = event
    if (buttons && pointerType !== 'touch') return
    // The first click of a double click brings the frame, which may cross the word.
    const isDoubleClick = isNearLastPress(event)
    const above = isDoubleClick ? `${ABOVE_WORDS}, .edge` : ABOVE_WORDS
    const { classList } = stage.view.element
    if (!classList.contains('is-on-words') && !(target as Element).closest(above)) return
    classList.remove('is-on-words') // or a handle wouldn't be found
    const found = document.elementsFromPoint(clientX, clientY)
    const below = found.find(one => !one.closest(above))
    const handle = found.find(one => one.matches('.handle'))
    const { shape } = handle?.closest<HTMLElement>('[data-shape]')?.dataset ?? {}
    // A text that has outgrown its box leaves the box its handles.
    if (!isDoubleClick && shape && below?.closest(`[data-shape="${CSS.escape(shape)}"]`)) return
    classList.toggle('is-on-words', !!below?.matches(REACHED))
  }

  function isNearLastPress({ timeStamp, clientX, clientY }: PointerEvent) {
    if (!lastPress || timeStamp - lastPress.timeStamp >= DOUBLE_CLICK_MS) return false
    const distance = Math.hypot(clientX - lastPress.clientX, clientY - lastPress.clientY)
    return distance <= DOUBLE_CLICK_REACH
  }

  function press(event: PointerEvent) {
    lastPress = event
    // Not the event's own target: that of a touch was found before `reachWords` was called.
    const target = document.elementFromPoint(event.clientX, event.clientY)!
    isSelecting = !!target.closest('[contenteditable]')
    if (isSelecting) return
    const id = target.closest<HTMLElement>('[data-shape]')?.dataset.shape ?? ''
    const outer = stage.shapes().find(shape => findShape([shape], id))
    if (!outer) return stage.select([])
    const before = stage.selected().map(shape => shape.id)
    const wasSelected = before.includes(outer.id)
    const handle = handleAt(target)
    if (!stage.isEditable) return stage.select([outer.id])
    if (!handle && (event.shiftKey || event.ctrlKey || event.metaKey))
      return stage.select(
        wasSelected ? before.filter(one => one !== outer.id) : [...before, outer.id],
      )
    const isAmongOthers = wasSelected && before.length > 1
    // Chromium itself then sets the caret where the user has pressed.
    const isOnWords = !isAmongOthers && !!target.closest(WORDS)
    isSelecting = isOnWords && !!stage.beginTyping(id)
    if (isSelecting) return

    const returnToText = target.closest('.selection') && besideLetter(event)
    stage.select(wasSelected ? before : [outer.id], { isOnWords })
    if (isOnWords && target.closest('table')) return // who marks its cells would drag it away
    const isEmptyPlaceholder = outer.placeholder && !textOfShape(outer).trim()
    drag(event, handle, () => {
      if (isAmongOthers) return stage.select([outer.id])
      if (returnToText) return returnToText()
      if (handle || target.matches('.edge')) return
      const emptyBox = !isOnWords && !isEmptyPlaceholder && emptyBoxOn(target, event)
      if (emptyBox) stage.beginTyping(emptyBox)?.focus()
      else if (wasSelected || isEmptyPlaceholder || target.closest('.text-box'))
        stage.beginTyping(id)?.focus()
    })
  }

  /**
   * Finds a text box that was emptied, such as the price on a card. The mouse itself finds the card, which can still be
   * dragged there. If the box covered all of it, it couldn't be selected any more, so the click is meant for the card.
   */
  function emptyBoxOn(target: Element, { clientX, clientY }: PointerEvent) {
    const card = target.getBoundingClientRect()
    const found = document.elementsFromPoint(clientX, clientY).find(one => {
      const isAbove = target.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING
      if (!isAbove || !one.matches('.text-box')) return false
      const { left, top, right, bottom } = one.getBoundingClientRect()
      const free = [left - card.left, top - card.top, card.right - right, card.bottom - bottom]
      return Math.max(...free) > LEAST_FREE
    })
    return found?.closest<HTMLElement>('[data-shape]')?.dataset.shape
  }

  /**
   * On the second half of a word's last letter, the place nearest to the mouse is the word's end, and Chromium would select
   * the blank, sign or line break that follows.
   */
  function endedWord(box: Element): Span | undefined {
    if (!lastPress) return
    const { clientX: x, clientY: y } = lastPress // a mouse event has whole pixels only
    const place = placeNear(box, { x, y })
    if (!place) return
    const [node, offset] = place
    const end = offsetOf(box, node, offset)
    const lastWord = lastWordOfLine(end)
    if (lastWord) return lastWord
    const { from, to, isWordLike } = wordAt(end - 1)
    if (!isWordLike || to !== end) return
    const letters = new Range()
    letters.setStart(node, Math.max(offset - (to - from), 0))
    letters.setEnd(node, offset)
    const isOnLetters = [...letters.getClientRects()].some(
      ({ left, right, top, bottom }) => left <= x && x <= right && top <= y && y <= bottom,
    )
    if (isOnLetters) return { from, to }
  }

  /** For a press behind a line. On a line without words it is the place itself. */
  function lastWordOfLine(end: number): Span | undefined {
    const text = stage.typing()?.caret().text ?? ''
    if (/[^\n\v]/.test(text.charAt(end))) return
    const [signs] = /[^\p{L}\p{N}\n\v]*$/u.exec(text.slice(0, end))!
    const { from, to, isWordLike } = wordAt(end - signs.length - 1)
    return isWordLike ? { from, to } : { from: end, to: end }
  }

  /** The word, blank or sign at a place of the text that is being typed. */
  function wordAt(at: number) {
    const found = SEGMENTER.segment(stage.typing()?.caret().text ?? '').containing(at)
    if (!found) return { from: at, to: at }
    const { index, segment, isWordLike } = found
    return { from: index, to: index + segment.length, isWordLike }
  }

  /**
   * Beside the text's box, Chromium leaves out the transforms that place it, and selects other words. The selection then
   * goes to the nearest place instead. After a double click it goes on word by word.
   */
  function selectNearest({ buttons, target, clientX, clientY }: MouseEvent) {
    const box = isSelecting && buttons && stage.element.querySelector('[contenteditable]')
    const selection = getSelection()
    if (!box || !selection?.anchorNode) return
    if (selectsWords) word ??= selectedSpan(box)
    if (box.contains(target as Node) && (selectsWords || !word)) return
    selectsWords = false // from here on Chromium would select letters, also when the mouse comes back
    const { anchorNode, anchorOffset } = selection
    requestAnimationFrame(() => {
      const place = isSelecting && placeNear(box, { x: clientX, y: clientY })
      if (!place) return
      if (!word) return selection.setBaseAndExtent(anchorNode, anchorOffset, ...place)
      const { from, to } = word
      const at = offsetOf(box, ...place)
      if (at < from) selectSpan(box, { from: to, to: wordAt(at).from })
      else selectSpan(box, { from, to: at > to ? wordAt(at - 1).to : to })
    })
  }

  /** If the user has pressed just beside a letter of the text that he types, returns how to put the caret there. */
  function besideLetter({ clientX, clientY }: PointerEvent) {
    const typing = stage.typing()
    const box = typing && stage.view.textBoxOf(typing.shapeId)
    const place = box && placeNear(box, { x: clientX, y: clientY })
    if (!place) return
    const caret = new Range()
    caret.setStart(...place)
    const { left, top, bottom } = caret.getBoundingClientRect()
    const isNear = Math.abs(left - clientX) <= LETTER_REACH && top <= clientY && clientY <= bottom
    const { shapeId } = typing
    const where = { ...typing.caret(), ...spanOf(box, caret) }
    if (isNear) return () => stage.beginTyping(shapeId)?.returnTo(where)
  }

  function placeNear(box: Element, { x, y }: Point): [Node, number] | undefined {
    const text = new Range()
    text.selectNodeContents(box) // it may have outgrown the box
    const { left, right, top, bottom } = text.getBoundingClientRect()
    const { classList } = stage.view.element
    classList.add('is-selecting') // what lies on the text would be found instead
    const found = document.caretPositionFromPoint(
      Math.min(Math.max(x, left + 1), right - 1),
      Math.min(Math.max(y, top + 1), bottom - 1),
    )
    classList.remove('is-selecting')
    if (found && box.contains(found.offsetNode)) return [found.offsetNode, found.offset]
  }

  function drag(event: PointerEvent, handle: Point | undefined, click: () => void) {
    const shapes = stage.selected().filter(({ can }) => (handle ? can.resize : can.move))
    let frames = new Map<string, Frame>()
    followDrag(event, {
      click,
      cancel: () => stage.preview(),

      move(distance, { shiftKey }) {
        const { x, y } = handle ? distance : withinPane(distance, event)
        const by = { x: x / stage.view.scale(), y: y / stage.view.scale() }
        frames = new Map(shapes.map(shape => [shape.id, dragged(shape, handle, by, shiftKey)]))
        stage.preview(frames)
      },

      async drop() {
        await stage.editShapes(({ id }, target) => {
          if (!frames.has(id)) return false
          const { x, y, width, height } = frames.get(id)!
          return { op: 'setFrame', target, x, y, ...(handle && { width, height }) }
        })
        stage.preview()
      },
    })
  }

  /** The point that the user holds stays in sight. */
  function withinPane({ x, y }: Point, { clientX, clientY }: PointerEvent): Point {
    const { left, right, top, bottom } = stage.element.getBoundingClientRect()
    return {
      x: Math.min(Math.max(x, left - clientX), right - 1 - clientX),
      y: Math.min(Math.max(y, top - clientY), bottom - 1 - clientY),
    }
  }
}

/** With Shift a move stays level or upright, and a shape keeps its proportions; a picture does so without Shift. */
function dragged({ frame, kind }: Shape, handle: Point | undefined, by: Point, isShifted: boolean) {
  if (handle) return resized(frame, handle, by, isShifted !== (kind === 'picture'))
  if (!isShifted) return moved(frame, by)
  return moved(frame, Math.abs(by.x) > Math.abs(by.y) ? { ...by, y: 0 } : { ...by, x: 0 })
}
