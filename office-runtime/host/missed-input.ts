/** Watches clicks and keys while an editor's page reloads. The new document receives only the last of them. */
import type { Input, KeyboardInputEvent, MouseInputEvent, WebContents } from 'electron'
import type { ReceivedInput } from './channels'

const MOVES = /^(Home|End|Arrow\w+|Page\w+)$/
const KEYS_WITHOUT_TEXT = RegExp(`^(Shift|Control|Alt|Meta|Escape)$|${MOVES.source}`)

export function followMissedInput(page: WebContents) {
  const keys: string[] = []
  let click: MouseInputEvent | undefined
  /** Since the click. */
  let moves: KeyboardInputEvent[] = []
  const onKey = (_event: unknown, { type, key, modifiers }: Input) => {
    if (type !== 'keyDown') return
    keys.push(key)
    if (!MOVES.test(key)) return
    const keyCode = key.replace('Arrow', '')
    moves.push({ type, keyCode, modifiers: modifiers as KeyboardInputEvent['modifiers'] })
  }
  const onMouse = (_event: unknown, mouse: MouseInputEvent) => {
    if (mouse.type !== 'mouseDown' || mouse.button !== 'left') return
    click = mouse
    moves = []
  }
  page.on('before-input-event', onKey).on('before-mouse-event', onMouse)

  return {
    isAny: () => keys.length > 0 || click !== undefined,
    /** Whether typed words are missing, or stand at the old caret since only the way to the new one was missed. */
    isTextAstray({ keydown, pointerdown }: ReceivedInput): boolean {
      const isText = (key: string) => !KEYS_WITHOUT_TEXT.test(key)
      const lost = keys.slice(0, Math.max(0, keys.length - keydown))
      const isWayLost = lost.some(key => MOVES.test(key)) || (click !== undefined && !pointerdown)
      return lost.some(isText) || (isWayLost && keys.some(isText))
    },
    stop: () => void page.off('before-input-event', onKey).off('before-mouse-event', onMouse),

    /** Repeats what the new document has missed of the user's way, or he would go on typing at the old caret. */
    repeatLostMoves({ keydown, pointerdown }: ReceivedInput) {
      const lostMoves = keydown ? [] : moves.splice(0) // the repeated ones are heard here too
      if (click && !pointerdown)
        for (const type of ['mouseDown', 'mouseUp'] as const)
          page.sendInputEvent({ ...click, type })
      for (const move of lostMoves)
        for (const type of ['keyDown', 'keyUp'] as const) page.sendInputEvent({ ...move, type })
    },
  }
}
