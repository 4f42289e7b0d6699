/** Follows what the user does while an editor's page is loaded again: neither the old document nor the new one gets it. */
import type { Input, MouseInputEvent, WebContents } from 'electron'

const KEYS_WITHOUT_TEXT = /^(Shift|Control|Alt|Meta|Escape|Home|End|Arrow\w+|Page\w+)$/

export function followMissedInput(page: WebContents) {
  let hasTyped = false
  let click: MouseInputEvent | undefined
  const onKey = (_event: unknown, { type, key }: Input) => {
    hasTyped ||= type === 'keyDown' && !KEYS_WITHOUT_TEXT.test(key)
  }
  const onMouse = (_event: unknown, mouse: MouseInputEvent) => {
    if (mouse.type === 'mouseDown' && mouse.button === 'left') click = mouse
  }
  page.on('before-input-event', onKey).on('before-mouse-event', onMouse)

  return {
    hasTyped: () => hasTyped,
    stop: () => void page.off('before-input-event', onKey).off('before-mouse-event', onMouse),

    /** Without it, the user would go on typing at the old caret and not where he has clicked. */
    repeatClick() {
      if (!click) return
      for (const type of ['mouseDown', 'mouseUp'] as const) page.sendInputEvent({ ...click, type })
    },
  }
}
