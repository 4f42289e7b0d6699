/*
 * Drives real client windows through the calls an app makes and compares the events, bounds and
 * focus that come back. Each test starts a client with SCRIPT, then runs its steps inside that
 * client through `evaluate` and checks the plain data returned. SCRIPT's `watch` wraps a window's
 * `emit`, so `told` holds event names in the order they were emitted, from the moment of watching
 * on.
 */
import { expect, test } from 'vitest'
import { startScript, startServer } from '../fixture.ts'

/** Records the events of a window. */
const SCRIPT = `
  globalThis.told = []
  globalThis.watch = window => {
    const { emit } = window
    window.emit = (name, ...args) => {
      told.push(name)
      return emit.call(window, name, ...args)
    }
  }`
/**
 * Types only: SCRIPT creates both as globals in the client, where the `evaluate` callbacks run.
 */
declare const told: string[]
declare function watch(window: Electron.BrowserWindow): void

test('a window keeps its size, place and state, and tells what changes', async () => {
  const client = startScript(SCRIPT)
  const seen = await client.evaluate(async ({ BrowserWindow, screen }) => {
    const window = new BrowserWindow({ show: false, x: 10, y: 20, width: 500, minWidth: 400 })
    const { workArea } = screen.getPrimaryDisplay()
    watch(window)
    const steps: Record<string, () => void> = {
      show: () => window.show(),
      // The width of 100 is raised to `minWidth`, 400, while the height of 300 is taken as it is.
      // The corner stays put, so no `move` is told.
      squeeze: () => window.setSize(100, 300),
      maximize: () => window.maximize(),
      minimize: () => window.minimize(),
      restore: () => window.restore(),
      'other display': () =>
        screen.setDisplays([{ id: 2, bounds: { x: 0, y: 0, width: 1000, height: 640 } }]),
      unmaximize: () => window.unmaximize(),
      hide: () => window.hide(),
    }
    const seen: unknown[] = []
    for (const [name, step] of Object.entries(steps)) {
      // Emptied in place, because `watch` keeps pushing to this same array; hence the copy taken
      // for `seen`.
      told.length = 0
      step()
      await new Promise(setImmediate) // as in Electron, the focus is told a little later
      const { x, y, width, height } = window.getBounds()
      // `workArea` was read before the display changed, so the maximized window then shows its new
      // numbers, 1000 by 600, instead of 'largest'.
      const isLargest = width === workArea.width && height === workArea.height
      const place = isLargest ? 'largest' : [x, y, width, height]
      seen.push([name, [...told], place, window.isFocused()])
    }
    return seen
  })
  expect(seen).toEqual([
    ['show', ['show', 'focus'], [10, 20, 500, 600], true],
    ['squeeze', ['resize'], [10, 20, 400, 300], true],
    ['maximize', ['maximize', 'move', 'resize'], 'largest', true],
    ['minimize', ['minimize', 'blur'], 'largest', false],
    ['restore', ['restore'], 'largest', false],
    ['other display', ['resize'], [0, 0, 1000, 600], false],
    ['unmaximize', ['unmaximize', 'move', 'resize'], [10, 20, 400, 300], false],
    ['hide', ['hide'], [10, 20, 400, 300], false],
  ])
})

// On win32 every call tells its event, even on a window already shown or hidden, and the late
// focus follows all three shows. On darwin repeats are silent, and focus and blur come first.
test.each([
  ['win32', ['show', 'show', 'show', 'focus', 'hide', 'hide']],
  ['darwin', ['focus', 'show', 'blur', 'hide']],
] as const)('on %s, Electron tells of showing and hiding: %j', async (platform, events) => {
  const client = startScript(SCRIPT, { platform })
  const seen = await client.evaluate(async ({ BrowserWindow }) => {
    const window = new BrowserWindow({ show: false })
    watch(window)
    const pause = async () => {
      for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate)
    }
    window.show()
    window.show()
    window.showInactive()
    await pause()
    window.hide()
    window.hide()
    await pause()
    return told
  })
  expect(seen).toEqual(events)
})

test('a window closes unless the client or its page refuses', async () => {
  const { switches } = await startServer((_request, response) => response.end('<p>'))
  // Without a listener for `window-all-closed`, Electron quits after the last window, before the
  // results could be returned.
  const client = startScript(`app.on('window-all-closed', () => {}); ${SCRIPT}`, { args: switches })
  const seen = await client.evaluate(async ({ BrowserWindow }) => {
    const window = new BrowserWindow({ show: false })
    const page = window.webContents
    await page.loadURL('https://a.example/')
    watch(window)
    // Refuses only the first close, which therefore never reaches the page.
    window.once('close', event => event.preventDefault())
    window.close()

    // As in Electron, a page that nobody has touched cannot refuse.
    await page.executeJavaScript('onbeforeunload = () => false; 0', true)
    const refusal = new Promise(resolve => page.once('will-prevent-unload', resolve))
    window.close()
    await refusal
    const isThere = !window.isDestroyed() && (await page.executeJavaScript('"still there"'))
    // A reload also asks the page, but adds no `close` to `told`.
    const reload = new Promise(resolve => page.once('will-prevent-unload', resolve))
    page.reload()
    await reload
    await page.executeJavaScript('0')

    // Here `preventDefault` overrules the page's refusal, so the third close succeeds.
    page.once('will-prevent-unload', event => event.preventDefault())
    const closed = new Promise<void>(resolve => window.once('closed', resolve))
    window.close()
    await closed
    let complaint = ''
    try {
      window.getBounds()
    } catch (error) {
      complaint = String(error)
    }
    return { told, isThere, left: BrowserWindow.getAllWindows().length, complaint }
  })
  expect(seen).toEqual({
    told: ['close', 'close', 'close', 'closed'],
    isThere: 'still there',
    left: 0,
    complaint: 'TypeError: Object has been destroyed',
  })
})
