/**
 * Shows the client on a display. Chromium's own windows have a tab strip and cannot be transparent or hold views, so
 * the client's pages are always drawn off screen. One window of a second Chromium plays the desktop: it shows their
 * frames where they lie, and the played user (user.ts) repeats what the real one does in it.
 */
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import type { KeyboardInputEvent, Point, WebContents } from 'electron'
import { app } from '../app/app.ts'
import { getPath } from '../app/app-paths.ts'
import { beforeClose, freeProfile } from '../chromium/browser.ts'
import { type Chromium, startChromium } from '../chromium/chromium.ts'
import { screen } from '../desktop/screen.ts'
import { controlOf, webContents } from '../page/web-contents.ts'
import { tell } from '../shell-object.ts'
import { user } from '../user.ts'
import { WALLPAPER } from '../window/picture.ts'
import { areaOf, visiblePages } from '../window/view.ts'
import { stackedWindows, windows } from '../window/window-list.ts'
import { type Layer, viewerPage } from './viewer-page.ts'

type Viewer = Awaited<ReturnType<typeof openWindow>>

const LOOK_EVERY_MS = 40
/** No event says that a window manager has finished, or that there is none. A later resize is followed too. */
const RESIZE_MS = 300

/** Resolves when the client's display has the size of the viewer's window. Closing that window quits the client. */
export async function openViewer(): Promise<void> {
  const profileFolder = path.join(getPath('sessionData'), 'Viewer')
  await freeProfile(profileFolder)
  // "--test-type" hides Chromium's warning about the other switches.
  const switches = ['--app=data:text/html,', '--test-type']
  const chromium = startChromium({ profileFolder, headless: false, switches })
  beforeClose.push(() => chromium.close())
  const viewer = await openWindow(chromium)
  chromium.process.once('exit', () => app.quit())
  followUser(chromium, viewer)
  followWindows(viewer)
  resizeDisplay(...((await viewer.evaluate('[innerWidth, innerHeight]')) as [number, number]))
}

/** The window fills the screen, with or without a window manager. */
async function openWindow(chromium: Chromium) {
  const attached = new Promise<string>(resolve =>
    chromium.listen(({ method, params }) => {
      if (method === 'Target.attachedToTarget') resolve(params.sessionId)
    }),
  )
  const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
  await chromium.send('Target.setAutoAttach', { ...attach, filter: [{ type: 'page' }] })
  const sessionId = await attached
  const send = (method: string, params?: object) => chromium.send(method, params, sessionId)
  const evaluate = async (expression: string) => {
    const how = { awaitPromise: true, returnByValue: true, userGesture: true }
    return (await send('Runtime.evaluate', { expression, ...how })).result.value
  }

  await send('Page.navigate', { url: 'about:blank' }) // waits until the window has a settled document
  await send('Runtime.enable')
  await send('Runtime.addBinding', { name: 'viewerTell' })
  await evaluate(`void (self.viewer = (${viewerPage})('${WALLPAPER}'))`)
  const { windowId } = await send('Browser.getWindowForTarget')
  const size = await evaluate('({ width: screen.availWidth, height: screen.availHeight })')
  await send('Browser.setWindowBounds', { windowId, bounds: { left: 0, top: 0, ...size } })
  await send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } })
  await setTimeout(RESIZE_MS)

  /** A function of viewer-page.ts. */
  async function call(name: string, ...args: unknown[]) {
    // It fails only when the window has been closed, which quits the client.
    return evaluate(`viewer.${name}(...${JSON.stringify(args)})`).catch(() => {})
  }

  async function pathOfFile(index: number): Promise<string> {
    const { result } = await send('Runtime.evaluate', { expression: `viewer.file(${index})` })
    return (await send('DOM.getFileInfo', { objectId: result.objectId })).path
  }

  const paths = (length: number) => Promise.all(Array.from({ length }, (_, at) => pathOfFile(at)))
  return { evaluate, call, paths }
}

/** Keeps the viewer's layers as the windows lie, and streams the frames of the visible pages. */
function followWindows(viewer: Viewer) {
  const streams = new Map<WebContents, () => void>()
  let shown = ''

  setInterval(() => {
    const pages = stackedWindows().flatMap(window =>
      visiblePages(areaOf(window.contentView)).map(page => ({ ...page, window })),
    )
    const layers = pages.map(({ contents, place, window }): Layer => {
      return { id: contents.id, place, clip: window.getBounds(), opacity: window.getOpacity() }
    })
    if (JSON.stringify(layers) === shown) return
    shown = JSON.stringify(layers)
    void viewer.call('arrange', app.getName(), layers)
    for (const [contents, stop] of streams)
      if (!pages.some(page => page.contents === contents) && streams.delete(contents)) stop()
    for (const { contents } of pages) if (!streams.has(contents)) stream(contents)
  }, LOOK_EVERY_MS)

  function stream(contents: WebContents) {
    const { surface, elements } = controlOf(contents)
    streams.set(
      contents,
      surface.stream(png => viewer.call('draw', contents.id, png)),
    )
    void elements.answerChoosers(async isMultiple =>
      viewer.paths(await viewer.call('choose', isMultiple)),
    )
  }
}

function followUser(chromium: Chromium, viewer: Viewer) {
  // biome-ignore lint/suspicious/noExplicitAny: each kind of message has its own arguments
  const receivers: Record<string, (...args: any[]) => unknown> = {
    resize: resizeDisplay,
    move: user.moveTo,
    press: (point: Point, options) => user.press(point, options).catch(bringBackWindows),
    release: user.release,
    scroll: user.scroll,
    drop: async (point: Point, count: number) => user.dropFiles(point, await viewer.paths(count)),
    key(event: KeyboardInputEvent) {
      const contents = webContents.getFocusedWebContents()
      contents?.sendInputEvent(event)
      if (event.type === 'keyDown' && event.keyCode === 'Enter')
        contents?.sendInputEvent({ ...event, type: 'char', keyCode: '\r' })
    },
    text: (text: string) => webContents.getFocusedWebContents()?.insertText(text),
  }
  let done: Promise<unknown> = Promise.resolve()

  chromium.listen(({ method, params }) => {
    if (method !== 'Runtime.bindingCalled') return
    const [kind, ...args] = JSON.parse(params.payload)
    // A key that devshell does not know, or a drop beside the windows, has no effect.
    done = done.then(() => receivers[kind]!(...args)).catch(() => {})
  })
}

/** A click on the wallpaper stands for one on the taskbar or Dock. */
function bringBackWindows() {
  for (const window of windows.keys()) if (window.isMinimized()) window.restore()
  tell(app, 'activate', stackedWindows().length > 0)
}

function resizeDisplay(width: number, height: number) {
  screen.setDisplays([{ id: 1, bounds: { x: 0, y: 0, width, height } }])
  for (const window of stackedWindows()) window.setBounds({}) // a maximized one follows the display
}
