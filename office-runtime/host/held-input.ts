/** Keeps back what the user types and clicks while an editor's page reloads, and repeats it once the document shows. */
import type { Event, Input, KeyboardInputEvent, MouseInputEvent, WebContents } from 'electron'

const MOUSE = /^mouse(Down|Move|Up)$/
/** Electron would repeat the others as the left one. */
const BUTTONS = ['left', 'middle', 'right']
/** Pressed alone they do nothing. */
const MODIFIERS = /^(Alt|AltGraph|CapsLock|Control|Meta|Shift)$/
/** Of an input method, or of an accent that waits for its letter. */
const COMPOSING = /^(Dead|Process|Unidentified)$/

/** `onEscape`, for a preview, which that key closes also while its document is slow to open or can't be opened. */
export function holdInput(page: WebContents, onEscape?: () => void) {
  const held: (KeyboardInputEvent | MouseInputEvent)[] = []
  /** From a tap until the next click. What is typed could reach the wrong place. */
  let isPlaceUnknown = false
  let isTextLost = false

  const onKey = (event: Event, input: Input) => {
    if (input.type !== 'keyDown' || event.defaultPrevented || MODIFIERS.test(input.key)) return
    const isRepeatable = !COMPOSING.test(input.key) && !isForSystem(input)
    if (isRepeatable) event.preventDefault()
    if (onEscape && input.key === 'Escape') return onEscape()
    if (!isRepeatable || isPlaceUnknown) isTextLost = true
    else held.push(...strokesOf(input))
  }
  const onMouse = (event: Event, mouse: MouseInputEvent) => {
    const { type, button } = mouse
    const isPressed = !!button && BUTTONS.includes(button)
    if (!MOUSE.test(type) || !(isPressed || type === 'mouseMove')) return
    event.preventDefault()
    if (type === 'mouseDown') isPlaceUnknown = false
    if (type === 'mouseMove' && held.at(-1)?.type === type) held.pop()
    const isDown = isPressed && type !== 'mouseUp'
    held.push(isDown ? { ...mouse, modifiers: [`${button}buttondown`] } : mouse)
  }
  /** A touchscreen sends no mouse events, and Electron doesn't tell where the tap was. */
  const onTap = (_event: unknown, { type }: { type: string }) => {
    if (type === 'gestureTap') isPlaceUnknown = true
  }
  page.on('before-input-event', onKey).on('before-mouse-event', onMouse).on('input-event', onTap)

  return {
    /** Whether the user has pressed anything. */
    isAny: () => isTextLost || isPlaceUnknown || held.some(({ type }) => /Down$/.test(type)),

    /** For a document in which it could reach the wrong place. */
    drop() {
      held.length = 0
      isTextLost = false
    },

    /** Returns whether something that the user has typed is lost. */
    release({ isReady }: { isReady: boolean }): boolean {
      page.off('before-input-event', onKey).off('before-mouse-event', onMouse)
      page.off('input-event', onTap)
      if (isReady) for (const input of held) page.sendInputEvent(input)
      return isTextLost || (!isReady && held.some(input => 'keyCode' in input))
    },
  }
}

/** Whether the key may be for the client's menu or the system, as to close the window. */
function isForSystem({ alt, control, meta }: Input): boolean {
  return process.platform === 'darwin' ? meta : alt && !control
}

function strokesOf({ key, alt, control, meta, ...input }: Input): KeyboardInputEvent[] {
  const modifiers = input.modifiers as KeyboardInputEvent['modifiers']
  const keyCode = key === ' ' ? 'Space' : key.replace('Arrow', '')
  const text = key === 'Enter' ? '\r' : key
  // Windows reports the AltGr key as Control and Alt.
  const isText = text.length === 1 && !meta && (alt || !control)
  return [
    { type: 'keyDown', keyCode, modifiers },
    ...(isText ? [{ type: 'char' as const, keyCode: text, modifiers }] : []),
    { type: 'keyUp', keyCode, modifiers },
  ]
}
