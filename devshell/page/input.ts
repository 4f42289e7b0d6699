/** Keyboard, mouse and drops for a page. As in Electron, the client hears of each key first and may keep it back. */
import type { EventEmitter } from 'node:events'
import type {
  Input,
  KeyboardInputEvent,
  MouseInputEvent,
  MouseWheelInputEvent,
  Point,
} from 'electron'
import { gap, tell } from '../shell-object.ts'
import { createFrameHover } from './frame-hover.ts'
import type { Frame, Frames } from './frames.ts'
import type { Page } from './page.ts'

type AnyMouseEvent = MouseInputEvent | MouseWheelInputEvent

/** With what the system's menu does for the key where the page leaves it alone. */
export type KeyEvent = KeyboardInputEvent & { commands?: string[] }

/** Parameters of the protocol's `Input` commands. */
type ProtocolInput = Partial<{ type: string; key: string; code: string; modifiers: number }>

interface InputOptions {
  page: Page
  frames: Frames
  events: EventEmitter
  getZoomFactor: () => number
}

const MOUSE_TYPES: Record<string, string> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseWheel: 'mouseWheel',
}

const MODIFIERS: Record<string, number> = {
  alt: 1,
  control: 2,
  ctrl: 2,
  meta: 4,
  command: 4,
  cmd: 4,
  shift: 8,
}

const DRAG_COPY = 1

/** The number is Windows' virtual key code, which Chromium uses on every system. */
type Key = [key: string, code: string, number: number]

/** By Electron's names. Letters, digits and function keys are computed. */
const KEYS: Record<string, Key> = {
  backspace: ['Backspace', 'Backspace', 8],
  tab: ['Tab', 'Tab', 9],
  enter: ['Enter', 'Enter', 13],
  escape: ['Escape', 'Escape', 27],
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
  '-': ['-', 'Minus', 189],
}

export function createInput({ page, frames, events, getZoomFactor }: InputOptions) {
  const inPage = ({ x, y }: Point) => ({ x: x / getZoomFactor(), y: y / getZoomFactor() })
  const hoverFrame = createFrameHover(page)
  /** The client has kept the last key back. As in Electron, its character and its release then reach nobody either. */
  let isKeyKept = false

  return {
    /** For a mouse event this resolves when the page has handled it. */
    send: (event: KeyEvent | AnyMouseEvent) =>
      'keyCode' in event ? sendKey(event) : sendMouse(event),

    /** Tells of a click or key that the client's debugger is about to send: its listeners can't tell it from the user's. */
    mayCommand(method: string, params: ProtocolInput = {}): boolean {
      const { type, key = '', code = '', modifiers = 0 } = params
      if (method === 'Input.dispatchMouseEvent') {
        const [name] = Object.entries(MOUSE_TYPES).find(([, known]) => known === type) ?? []
        const event = { x: 0, y: 0, ...params, type: name }
        return !name || mayPass('before-mouse-event', event, () => reportMouse(event, event))
      }
      // Electron reports neither "char" nor the debugger's own "keyDown".
      const isReported = type === 'rawKeyDown' || type === 'keyUp'
      if (method !== 'Input.dispatchKeyEvent' || !isReported) return true
      return mayPass('before-input-event', describeKey(type, key, code, modifiers))
    },

    async dropFiles(point: Point, files: string[]) {
      const data = { items: [], files, dragOperationsMask: DRAG_COPY }
      for (const type of ['dragEnter', 'dragOver', 'drop'])
        await page.send('Input.dispatchDragEvent', { type, ...inPage(point), data })
      // Chromium replies while the page's drop listener may still be paused in `getPathForFile`; timers wait for it.
      const expression = 'new Promise(resolve => setTimeout(resolve))'
      await page.send('Runtime.evaluate', { expression, awaitPromise: true })
    },
  }

  /** Returns whether the page may have the input. */
  function mayPass(name: string, input: object, report = () => reportInput(input)): boolean {
    if (!tell(events, name, input)) return false
    report()
    return true
  }

  function reportInput(event: object) {
    tell(events, 'input-event', event)
  }

  /**
   * Electron reports only what goes to the top frame's process, and there frames of other sites have processes of their own.
   * The focus is not followed into child frames, so all keys are reported.
   */
  function reportMouse(event: object, { x, y }: Point) {
    const isForeign = (frame?: Frame) => !!frame && siteOf(frame) !== siteOf(frames.main)
    if (![...frames.main.children].some(isForeign)) return reportInput(event)
    page.send('DOM.getNodeForLocation', { x: Math.round(x), y: Math.round(y) }).then(
      ({ frameId }) => isForeign(frames.byId(frameId)) || reportInput(event),
      () => reportInput(event), // there is no element
    )
  }

  function sendKey(event: KeyEvent) {
    const { type, keyCode, commands } = event
    const modifiers = maskOf(event)
    if (type === 'keyDown' || type === 'rawKeyDown') isKeyKept = false
    if (isKeyKept) return
    if (type === 'char')
      return page.order('Input.dispatchKeyEvent', { type, text: keyCode, modifiers })
    const [key, code, number] = readKey(keyCode, (modifiers & MODIFIERS.shift!) !== 0)
    const input = describeKey(type, key, code, modifiers)
    if (!mayPass('before-input-event', input, () => reportInput(event))) {
      isKeyKept = type !== 'keyUp'
      return
    }
    return page.order('Input.dispatchKeyEvent', {
      type: type === 'keyUp' ? 'keyUp' : 'rawKeyDown',
      key,
      code,
      windowsVirtualKeyCode: number,
      modifiers,
      commands,
    })
  }

  async function sendMouse(event: AnyMouseEvent) {
    const { type, button, clickCount = 1, deltaX = 0, deltaY = 0 } = event as MouseWheelInputEvent
    if (!MOUSE_TYPES[type]) throw gap(`sendInputEvent ${type}`)
    if (!mayPass('before-mouse-event', event, () => reportMouse(event, inPage(event)))) return
    const isClick = /Down|Up/.test(type)
    const sent = page
      .send('Input.dispatchMouseEvent', {
        type: MOUSE_TYPES[type],
        ...inPage(event),
        modifiers: maskOf(event),
        ...(isClick ? { button: button ?? 'left', clickCount } : { button }),
        // Electron's deltas point the other way than those of a page's wheel event.
        ...(type === 'mouseWheel' && { deltaX: -deltaX, deltaY: -deltaY }),
      })
      .catch(() => {}) // the click may have closed the page
    // A frame may have been replaced under the resting mouse, which a press finds out.
    if (event.type === 'mouseMove' || event.type === 'mouseDown') await hoverFrame(inPage(event))
    await sent
  }
}

function siteOf({ document }: Frame): string | undefined {
  return URL.parse(document.origin)?.hostname.split('.').slice(-2).join('.')
}

function describeKey(type = '', key: string, code: string, mask: number): Input {
  const has = (name: string) => (mask & MODIFIERS[name]!) !== 0
  return {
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
    modifiers: (['alt', 'control', 'meta', 'shift'] as const).filter(has),
  }
}

function maskOf({ modifiers = [] }: { modifiers?: string[] }): number {
  return modifiers.reduce((mask, name) => mask | (MODIFIERS[name] ?? 0), 0)
}

function readKey(name: string, isShifted: boolean): Key {
  const known = KEYS[name.toLowerCase()]
  if (known) return known
  const upper = name.toUpperCase()
  if (/^F\d\d?$/.test(upper)) return [upper, upper, 111 + Number(upper.slice(1))]
  if (name.length > 1) throw gap(`sendInputEvent with the key ${name}`)
  if (!/^[A-Z\d]$/.test(upper)) return [name, '', 0]
  const code = /\d/.test(name) ? `Digit${name}` : `Key${upper}`
  return [isShifted ? upper : name.toLowerCase(), code, upper.charCodeAt(0)]
}
