/** Follows the mouse from a press to its release. */
import type { Point } from './shapes'

const SLACK = 3

interface Drag {
  /** How far the mouse may slip before it drags. */
  slack?: number
  move(by: Point, event: PointerEvent): void
  drop(): void
  /** Called instead of `drop` if the mouse hasn't moved. */
  click?(): void
  /** Escape was pressed, or the window lost the mouse. */
  cancel(): void
}

export function followDrag(press: PointerEvent, drag: Drag) {
  const listening = new AbortController()
  const options = { signal: listening.signal, capture: true }
  let hasMoved = false
  const endWith = (last: () => void) => () => {
    listening.abort()
    last()
  }
  const cancel = endWith(drag.cancel)
  const release = endWith(() => (hasMoved ? drag.drop() : drag.click?.()))
  addEventListener('pointermove', move, options)
  addEventListener('pointerup', release, options)
  addEventListener('pointercancel', cancel, options)
  addEventListener('keydown', holdKey, options)
  addEventListener('blur', cancel, { signal: listening.signal })

  function move(event: PointerEvent) {
    const by = { x: event.clientX - press.clientX, y: event.clientY - press.clientY }
    hasMoved ||= Math.hypot(by.x, by.y) > (drag.slack ?? SLACK)
    if (hasMoved) drag.move(by, event)
  }

  function holdKey(event: KeyboardEvent) {
    event.stopPropagation()
    if (event.key === 'Escape') cancel()
  }
}
