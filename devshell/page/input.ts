/** A test plays the user's keyboard and mouse: the client hears of each key first and may keep it from the page. */
import type { EventEmitter } from 'node:events'
import type { Input, KeyboardInputEvent, MouseInputEvent, MouseWheelInputEvent } from 'electron'
import { gap, tell } from '../shell-object.ts'
import type { Page } from './page.ts'

type AnyMouseEvent = MouseInputEvent | MouseWheelInputEvent

interface InputOptions {
  page: Page
  events: EventEmitter
  getZoomFactor: () => number
}

const MOUSE_TYPES: Record<string, string> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
}

const MODIFIERS: Record<string, number> = { alt: 1, control: 2, ctrl: 2, meta: 4, shift: 8 }

type Key = [key: string, code: string, number: number]

/** What the page gets for the client's names. The number is Windows' own, which Chromium uses. */
const KEYS: Record<string, Key> = {
  tab: ['Tab', 'Tab', 9],
  enter: ['Enter', 'Enter', 13],
  escape: ['Escape', 'Escape', 27],
  space: [' ', 'Space', 32],
  '=': ['=', 'Equal', 187],
  '+': ['+', 'Equal', 187],
  '-': ['-', 'Minus', 189],
}

export function createInput({ page, events, getZoomFactor }: InputOptions) {
  function sendKey(event: KeyboardInputEvent) {
    const { type, keyCode } = event
    const modifiers = maskOf(event)
    const has = (name: string) => (modifiers & MODIFIERS[name]!) !== 0
    if (type === 'char')
      return page.order('Input.dispatchKeyEvent', { type, text: keyCode, modifiers })
    const [key, code, number] = readKey(keyCode, has('shift'))
    const input: Input = {
      type: type === 'keyUp' ? 'keyUp' : 'keyDown',
      key,
      code,
      isAutoRepeat: false,
      isComposing: false,
      shift: has('shift'),
      control: has('control'),
      alt: has('alt'),
      meta: has('meta'),
      location: 0,
      modifiers: event.modifiers ?? [],
    }
    if (!tell(events, 'before-input-event', input)) return
    tell(events, 'input-event', event)
    page.order('Input.dispatchKeyEvent', {
      type: type === 'keyUp' ? 'keyUp' : 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: number,
      modifiers,
    })
  }

  function sendMouse(event: AnyMouseEvent) {
    const { type, x, y, button = 'left', clickCount = 1 } = event
    if (!MOUSE_TYPES[type]) throw gap(`sendInputEvent ${type}`)
    tell(events, 'input-event', event)
    page.order('Input.dispatchMouseEvent', {
      type: MOUSE_TYPES[type],
      x: x / getZoomFactor(),
      y: y / getZoomFactor(),
      modifiers: maskOf(event),
      ...(type !== 'mouseMove' && { button, clickCount }),
    })
  }

  return (event: KeyboardInputEvent | AnyMouseEvent) =>
    'keyCode' in event ? sendKey(event) : sendMouse(event)
}

function maskOf({ modifiers = [] }: { modifiers?: string[] }): number {
  return modifiers.reduce((mask, name) => mask | (MODIFIERS[name] ?? 0), 0)
}

function readKey(name: string, isShifted: boolean): Key {
  const known = KEYS[name.toLowerCase()]
  if (known) return known
  if (!/^[a-z\d]$/i.test(name)) throw gap(`sendInputEvent with the key ${name}`)
  const upper = name.toUpperCase()
  const code = /\d/.test(name) ? `Digit${name}` : `Key${upper}`
  return [isShifted ? upper : name.toLowerCase(), code, upper.charCodeAt(0)]
}
