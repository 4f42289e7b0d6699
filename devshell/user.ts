/**
 * The person in front of the screen, played by a test. Points are screen coordinates, and the mouse reaches only what
 * is visible and on top there, so a hidden or covered view gets nothing.
 */
import type {
  MouseInputEvent,
  Point,
  BrowserWindow as ShellWindow,
  WebContents,
  WebFrameMain,
} from 'electron'
import { shortcuts } from './desktop/desktop.ts'
import { dialogAnswers, shownDialogs } from './desktop/dialog.ts'
import type { Answer } from './desktop/person.ts'
import { cursor } from './desktop/screen.ts'
import { controlOf, webContents } from './page/web-contents.ts'
import { typeIntoForemostWindow } from './platform/other-windows.ts'
import { shutdownBlockers } from './platform/win32/libraries/user32.windows.ts'
import { createEvent, emit } from './shell-object.ts'
import { areaOf, visiblePages } from './window/view.ts'
import { activate, BrowserWindow } from './window/window.ts'
import { stackedWindows, windows } from './window/window-list.ts'

interface Target {
  window: ShellWindow
  contents: WebContents
}

type MouseOptions = Pick<MouseInputEvent, 'button' | 'clickCount' | 'modifiers'>

/** While a button is down, the page that got the press gets every mouse event. */
let pressed: (Target & MouseOptions) | undefined

export const user = {
  /** Where the middle of an element is on the screen. */
  async find(frame: WebFrameMain, selector: string): Promise<Point> {
    const { elements, surface } = controlOf(webContents.fromFrame(frame)!)
    return surface.toScreen(await elements.middleOf(frame, selector))
  },

  async click(point: Point, options?: MouseOptions) {
    await user.press(point, options)
    await user.release()
  },

  async press(point: Point, options: MouseOptions = {}) {
    await user.moveTo(point)
    const target = requireTarget(point)
    pressed = { button: 'left', ...options, ...target }
    if (!target.window.isFocused()) target.window.focus()
    if (target.window.isFocused()) target.contents.focus()
    await sendMouse('mouseDown', pressed)
  },

  /** Also moves what `screen.getCursorScreenPoint` returns. */
  async moveTo(point: Point) {
    Object.assign(cursor, point)
    await sendMouse('mouseMove', pressed ?? targetAt(point))
  },

  async release() {
    const target = pressed
    pressed = undefined
    await sendMouse('mouseUp', target)
  },

  /** Turns the wheel where the cursor is; positive distances scroll right and down. */
  async scroll({ x, y }: Point) {
    const { input, surface } = controlOf(requireTarget(cursor).contents)
    await input.send({ type: 'mouseWheel', ...surface.fromScreen(cursor), deltaX: -x, deltaY: -y })
  },

  /** Drags files in from the file manager. As on a desktop, the page must cancel `dragover` to get them. */
  async dropFiles(point: Point, files: string[]) {
    Object.assign(cursor, point)
    const { input, surface } = controlOf(requireTarget(point).contents)
    await input.dropFiles(surface.fromScreen(point), files)
  },

  /** Clicks an element that opens the page's file chooser, and chooses these files in it. */
  pickFiles(frame: WebFrameMain, selector: string, files: string[]) {
    return controlOf(webContents.fromFrame(frame)!).elements.pickFiles(frame, selector, files)
  },

  /** Types letters, digits and spaces, wherever that goes now: into a page, into another program, or nowhere. */
  async type(text: string) {
    for (const character of text) {
      const contents = webContents.getFocusedWebContents()
      if (contents) await typeInto(contents, character)
      else if (!BrowserWindow.getFocusedWindow()) typeIntoForemostWindow(character)
    }
  },

  /** Clicks into another program, which has the keyboard from then on. */
  turnToOtherProgram: () => activate(null),

  /** A key combination as the client has registered it with `globalShortcut`. */
  pressShortcut(accelerator: string) {
    shortcuts.get(accelerator)?.()
  },

  /**
   * Logs off from Windows. Every window is asked, and unless one refuses, the client ends without a moment more. A refusal
   * counts only while a window is visible or has given a reason.
   */
  logOff() {
    const open = [...windows.keys()]
    const refusing = (name: string) =>
      open.filter(window => {
        const event = createEvent({ reasons: ['logoff'] })
        emit(window, name, event)
        return event.defaultPrevented
      })
    const isHeard = open.some(window => window.isVisible())
    if (refusing('query-session-end').some(window => isHeard || shutdownBlockers.has(window)))
      return
    refusing('session-end')
    process.kill(process.pid, 'SIGKILL')
  },

  /** Every dialog shown so far. */
  dialogs: shownDialogs,

  /** Queues the answer to the next dialog; a dialog without one is cancelled. */
  answerDialog(answer: Answer | Promise<Answer>) {
    dialogAnswers.push(answer)
  },
}

async function typeInto(contents: WebContents, character: string) {
  const { input } = controlOf(contents)
  const keyCode = character === ' ' ? 'Space' : character
  await input.send({ type: 'keyDown', keyCode })
  await input.send({ type: 'char', keyCode: character })
  await input.send({ type: 'keyUp', keyCode })
}

async function sendMouse(type: MouseInputEvent['type'], target?: Target & MouseOptions) {
  if (!target || target.contents.isDestroyed()) return
  const { window: _window, contents, ...options } = target
  const { input, surface } = controlOf(contents)
  const global = { globalX: cursor.x, globalY: cursor.y }
  await input.send({ type, ...surface.fromScreen(cursor), ...global, ...options })
}

function requireTarget(point: Point): Target {
  const target = targetAt(point)
  if (!target) throw new Error(`No visible window takes the mouse at ${point.x},${point.y}`)
  return target
}

function targetAt({ x, y }: Point): Target | undefined {
  for (const window of stackedWindows().toReversed()) {
    if (!takesMouseAt(window, { x, y })) continue
    const pages = visiblePages(areaOf(window.contentView)).map(({ contents, place }) => {
      const holds = x >= place.x && x < place.x + place.width
      return holds && y >= place.y && y < place.y + place.height ? contents : undefined
    })
    // The first page is the window's own, and views are cut off at its edges.
    if (pages[0]) return { window, contents: pages.findLast(Boolean)! }
  }
  return undefined
}

function takesMouseAt(window: Target['window'], point: Point): boolean {
  const { ignoresMouse, outline } = windows.get(window)!
  const x = point.x - window.getBounds().x
  const y = point.y - window.getBounds().y
  const holds = (part: Electron.Rectangle) =>
    x >= part.x && x < part.x + part.width && y >= part.y && y < part.y + part.height
  return !ignoresMouse && (outline.length === 0 || outline.some(holds))
}
