/** What the keys do outside the slide show. */

import { shortcutKey } from '../../../app/src/lib/shortcut-key.page'
import type { DeckCopy } from './deck.page'
import { isCommand } from './key-command.page'
import { moved, type Point, resized, turned } from './shapes'
import type { Stage } from './stage.page'

const STEP = 4
const FINE_STEP = 1
const ARROWS: Record<string, Point> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
}
const SLIDE_STEPS: Record<string, number> = {
  ArrowLeft: -1,
  ArrowUp: -1,
  PageUp: -1,
  ArrowRight: 1,
  ArrowDown: 1,
  PageDown: 1,
  Home: -Infinity,
  End: Infinity,
}

type Action = (() => unknown) | false | undefined

interface KeyOptions {
  deck: DeckCopy
  stage: Stage
  play(fromId?: string): void
  moveSlideBy(steps: number): void
}

export function followKeys({ deck, stage, play, moveSlideBy }: KeyOptions) {
  addEventListener('keydown', event => {
    // The selection toolbar's field has keys of its own, and a notice that has the keyboard closes by Escape.
    if (event.isComposing || (event.target as Element).closest('[data-keep-edit], .notice')) return
    const action = anywhere(event) || (stage.typing() ? inText(event) : onSlide(event))
    if (!action) return
    event.preventDefault()
    action()
  })
  addEventListener('copy', copyShapes)
  addEventListener('cut', copyShapes)

  function copyShapes(event: ClipboardEvent) {
    const areWords = stage.typing() || !getSelection()?.isCollapsed
    if (areWords || !isOnStage() || !stage.selected().length) return
    event.preventDefault()
    stage.copySelected(event.clipboardData!)
  }

  const isOnStage = () =>
    document.activeElement === stage.element || document.activeElement === document.body

  function anywhere(event: KeyboardEvent): Action {
    const key = shortcutKey(event)
    if (key === 'f5') return () => play(event.shiftKey ? stage.slideId() : undefined)
    if (!deck.isEditable || !isCommand(event)) return
    if (key === 'z') return event.shiftKey ? deck.history.redo : deck.history.undo
    if (key === 'y') return deck.history.redo
  }

  function inText({ key, shiftKey, target }: KeyboardEvent): Action {
    const typing = stage.typing()!
    if (key === 'Escape') return stage.leaveText
    if (target === document.body) typing.focus()
    const isInText = (target as HTMLElement).isContentEditable
    // Shift+Tab does nothing. Otherwise it would leave the text, and what the user types next would be lost.
    return key === 'Tab' && isInText && (() => shiftKey || typing.insertTab())
  }

  function onSlide(event: KeyboardEvent): Action {
    const steps = SLIDE_STEPS[event.key]
    const onSelection = deck.isEditable && isOnStage() && onShapes(event)
    if (onSelection || !steps) return onSelection
    // On the stage he may mean the next word of a text.
    const movesSlide = deck.isEditable && !isOnStage() && isCommand(event) && event.key in ARROWS
    return movesSlide ? () => moveSlideBy(steps) : () => stage.step(steps)
  }

  function onShapes(event: KeyboardEvent): Action {
    const { key, shiftKey } = event
    const ids = stage.shapes().map(shape => shape.id)
    const [first] = stage.selected()
    const { isOnWords, isLeftGroup } = stage.selection()
    if (shortcutKey(event) === 'a' && isCommand(event)) return () => stage.select(ids)
    if (key === 'Tab') {
      // After the last shape the focus moves on as usual.
      const next = isLeftGroup ? first?.id : ids[ids.indexOf(first?.id ?? '') + (shiftKey ? -1 : 1)]
      return next === undefined ? void stage.select([]) : () => stage.select([next])
    }
    if (!first) return
    if (key === 'Escape') return () => stage.select([])
    if (key === 'Delete' || key === 'Backspace')
      return !isOnWords && !isLeftGroup && stage.deleteSelected
    if (key === 'Enter' || key === 'F2') return () => stage.beginTyping(first.id)?.focus()
    const arrow = ARROWS[key]
    return arrow && (() => nudge(arrow, event))
  }

  /** Moves the selected shapes, or with Shift only their lower right corners. */
  function nudge({ x, y }: Point, event: KeyboardEvent) {
    const step = event.altKey || isCommand(event) ? FINE_STEP : STEP
    const by = { x: x * step, y: y * step }
    const burst = `nudge:${stage.slideId()}:${stage.selected().map(shape => shape.id)}`
    return stage.editShapes(({ frame, can }, target) => {
      if (!event.shiftKey) {
        const { x, y } = moved(frame, by)
        return can.move && { op: 'setFrame', target, x, y }
      }
      const { x, y, width, height } = resized(frame, { x: 1, y: 1 }, turned(by, frame.rotation))
      return can.resize && { op: 'setFrame', target, x, y, width, height }
    }, burst)
  }
}
