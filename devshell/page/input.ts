/**
 * Keyboard and mouse reach the page as a user's would: the client hears of them first and may keep
 * them from it.
 */
import type { Input, KeyboardInputEvent, MouseInputEvent, MouseWheelInputEvent } from 'electron'
import { createAppEvent } from '../app/app-event.ts'
import { gap } from '../unavailable.ts'
import type { Page } from './page.ts'

type AnyMouseEvent = MouseInputEvent | MouseWheelInputEvent

interface InputOptions {
  page: Page
  tell: (name: string, ...args: unknown[]) => void
  getZoomFactor: () => number
}

const MOUSE_TYPES: Record<string, string> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseWheel: 'mouseWheel',
}
const MODIFIERS: Record<string, number> = { alt: 1, control: 2, meta: 4, shift: 8 }
const OTHER_NAMES: Record<string, string> = { ctrl: 'control', cmd: 'meta', command: 'meta' }

/**
 * The client's names of keys, and what the page gets for them. The number is Windows' own, which
 * Chromium uses.
 */
const KEYS: Record<string, [key: string, code: string, number: number]> = {
  backspace: ['Backspace', 'Backspace', 8],
  tab: ['Tab', 'Tab', 9],
  enter: ['Enter', 'Enter', 13],
  return: ['Enter', 'Enter', 13],
  escape: ['Escape', 'Escape', 27],
  esc: ['Escape', 'Escape', 27],
  space: [' ', 'Space', 32],
  pageup: ['PageUp', 'PageUp', 33],
  pagedown: ['PageDown', 'PageDown', 34],
  end: ['End', 'End', 35],
  home: ['Home', 'Home', 36],
  left: ['ArrowLeft', 'ArrowLeft', 37],
  up: ['ArrowUp', 'ArrowUp', 38],
  right: ['ArrowRight', 'ArrowRight', 39],
  down: ['ArrowDown', 'ArrowDown', 40],
  delete: ['Delete', 'Delete', 46],
  '=': ['=', 'Equal', 187],
  '+': ['+', 'Equal', 187],
  ',': [',', 'Comma', 188],
  '-': ['-', 'Minus', 189],
}

export function createInput({ page, tell, getZoomFactor }: InputOptions) {
  function mayPass(name: string, input: unknown): boolean {
    const event = createAppEvent()
    tell(name, event, input)
    return !event.defaultPrevented
  }

  const dispatch = (kind: string, params: object) =>
    page.order(`Input.dispatch${kind}Event`, params)

  function sendKey(event: KeyboardInputEvent) {
    const { type, keyCode } = event
    const modifiers = readModifiers(event)
    if (type === 'char') {
      const text = /^(enter|return)$/i.test(keyCode) ? '\r' : keyCode
      return dispatch('Key', { type, text, modifiers: maskOf(modifiers) })
    }
    const has = (name: string) => modifiers.includes(name)
    const [key, code, number] = readKey(keyCode, has('shift'))
    const input: Input = {
      type: type === 'keyUp' ? 'keyUp' : 'keyDown',
      key,
      code,
      isAutoRepeat: has('isautorepeat'),
      isComposing: false,
      shift: has('shift'),
      control: has('control'),
      alt: has('alt'),
      meta: has('meta'),
      location: 0,
      modifiers,
    }
    if (!mayPass('before-input-event', input)) return
    tell('input-event', createAppEvent(), event)
    dispatch('Key', {
      type: type === 'keyUp' ? 'keyUp' : 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: number,
      autoRepeat: input.isAutoRepeat,
      modifiers: maskOf(modifiers),
    })
  }

  function sendMouse(event: AnyMouseEvent) {
    const { type, x, y, button = 'left', clickCount = 1 } = event
    if (!MOUSE_TYPES[type]) throw gap(`sendInputEvent ${type}`)
    if (!mayPass('before-mouse-event', event)) return
    tell('input-event', createAppEvent(), event)
    const { deltaX = 0, deltaY = 0 } = event as MouseWheelInputEvent
    const isClick = type === 'mouseDown' || type === 'mouseUp'
    dispatch('Mouse', {
      type: MOUSE_TYPES[type],
      x: x / getZoomFactor(),
      y: y / getZoomFactor(),
      modifiers: maskOf(readModifiers(event)),
      ...(isClick && { button, clickCount }),
      // The shell counts upwards, pages downwards.
      ...(type === 'mouseWheel' && { deltaX: -deltaX, deltaY: -deltaY }),
    })
  }

  return (event: KeyboardInputEvent | AnyMouseEvent) =>
    'keyCode' in event ? sendKey(event) : sendMouse(event)
}

const readModifiers = ({ modifiers = [] }: { modifiers?: string[] }) =>
  modifiers.map(name => OTHER_NAMES[name.toLowerCase()] ?? name.toLowerCase())

const maskOf = (modifiers: string[]) =>
  modifiers.reduce((mask, name) => mask | (MODIFIERS[name] ?? 0), 0)

function readKey(name: string, isShifted: boolean): [key: string, code: string, number: number] {
  const known = KEYS[name.toLowerCase()]
  if (known) return known
  const upper = name.toUpperCase()
  const [, functionKey] = /^F(\d+)$/.exec(upper) ?? []
  if (functionKey) return [upper, upper, 111 + Number(functionKey)]
  const code = /^\d$/.test(name) ? `Digit${name}` : `Key${upper}`
  return [isShifted ? upper : name.toLowerCase(), code, upper.charCodeAt(0)]
}
