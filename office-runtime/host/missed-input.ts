/** Watches clicks and keys while an editor's page reloads. The new document receives only the last of them. */
import type { Input, MouseInputEvent, WebContents } from 'electron'
import type { ReceivedInput } from './channels'

const KEYS_WITHOUT_TEXT = /^(Shift|Control|Alt|Meta|Escape|Home|End|Arrow\w+|Page\w+)$/

export function followMissedInput(page: WebContents) {
  const keys: string[] = []
  let click: MouseInputEvent | undefined
  const onKey = (_event: unknown, { type, key }: Input) => {
    if (type === 'keyDown') keys.push(key)
  }
  const onMouse = (_event: unknown, mouse: MouseInputEvent) => {
    if (mouse.type === 'mouseDown' && mouse.button === 'left') click = mouse
  }
  page.on('before-input-event', onKey).on('before-mouse-event', onMouse)

  return {
    isAny: () => keys.length > 0 || click !== undefined,
    isTextLost: ({ keydown }: ReceivedInput) =>
      keys.slice(0, Math.max(0, keys.length - keydown)).some(key => !KEYS_WITHOUT_TEXT.test(key)),
    stop: () => void page.off('before-input-event', onKey).off('before-mouse-event', onMouse),

    /** Repeats a click that the new document has missed, or the user would go on typing at the old caret. */
    repeatLostClick({ pointerdown }: ReceivedInput) {
      if (!click || pointerdown) return
      for (const type of ['mouseDown', 'mouseUp'] as const) page.sendInputEvent({ ...click, type })
    },
  }
}
