/**
 * Shows the client to a person. Chromium's own windows have a tab strip and cannot be transparent or hold views, so
 * the client's pages are always drawn off screen. A page in any browser plays the desktop: it shows their frames where
 * they lie, and the played user (user.ts) repeats what the real one does there.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import type { Socket } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { BrowserWindow, KeyboardInputEvent, WebContents } from 'electron'
import type { WebSocket } from 'ws'
import { app } from '../app/app.ts'
import { getPath } from '../app/app-paths.ts'
import { beforeClose, freeProfile } from '../chromium/browser.ts'
import { type Chromium, startChromium } from '../chromium/chromium.ts'
import { type Answer, person } from '../desktop/person.ts'
import { screen } from '../desktop/screen.ts'
import { controlOf, webContents } from '../page/web-contents.ts'
import { user } from '../user.ts'
import { areaOf, visiblePages } from '../window/view.ts'
import { stackedWindows, windows } from '../window/window-list.ts'
import { type DesktopButton, type Gesture, readButtons } from './buttons.ts'
import type { Question } from './dialogs.page.ts'
import { isTaken, releaseKeys, turnKey } from './keyboard.ts'
import { serveViewer } from './server.ts'
import type { Desktop } from './viewer.page.ts'

const LOOK_EVERY_MS = 40
/** A large screenshot takes some seconds. */
const LONGEST_COPY_MS = 20_000
const LONGEST_COPY_WHILE_LOADING_MS = 1000
const NOTHING = Buffer.alloc(0)
/** A script world of the viewer's own, in which no page has changed anything. */
const OWN_WORLD = 1990

/** What the person has copied outside the client. */
interface Copy {
  text: string
  html: string
  /** The path of a PNG file. */
  picture?: string
}

/** The browsers that show the page, each with what to call when it has drawn its oldest frame. */
const viewers = new Map<WebSocket, (() => void)[]>()
const questions = new Map<number, { question: Question; answer(given: Answer): void }>()
const streams = new Map<WebContents, () => void>()
/** Where this computer has a display: opens a window that shows the page, unless there is one. */
let showWindow: (() => void) | undefined
const sized = Promise.withResolvers<void>()
/** The desktop as the viewers know it. */
let shown = ''
let buttons: DesktopButton[] = []
let lastQuestion = 0

/** What the Edit menu of a Mac does for keys that no page handles. Copies go through the browser's own clipboard. */
const MENU_COMMANDS: Record<string, string> = {
  'meta z': 'undo',
  'shift,meta z': 'redo',
  'meta a': 'selectAll',
}

/** `DEVSHELL_VIEWER` is the page's address, with its token; port 0 takes a free one. */
export async function serveClient(): Promise<string> {
  const token = randomBytes(16).toString('hex')
  const wanted = process.env.DEVSHELL_VIEWER ?? `http://127.0.0.1:0/?token=${token}`
  const address = await serveViewer(new URL(wanted), greet)
  // Not with the console, which the client may have replaced by a log that hides tokens.
  process.stdout.write(`\nOpen ${address} in a browser to use the client.\n\n`)
  // No business of the programs that the client starts, but a restart keeps the address.
  delete process.env.DEVSHELL_VIEWER
  process.once('exit', () => Object.assign(process.env, { DEVSHELL_VIEWER: address }))
  setInterval(followWindows, LOOK_EVERY_MS)
  // A test answers its dialogs by itself, also when somebody watches it.
  if (!process.send) Object.assign(person, { ask, askSync })
  return address
}

/** Resolves when the client's display has the size of the window. */
export async function openViewer(): Promise<void> {
  const address = await serveClient()
  let window: Promise<Chromium> | undefined
  beforeClose.push(async () => (await window)?.close())
  showWindow = () => {
    window ??= openWindow(address, () => {
      window = undefined
      app.quit()
    })
  }
  showWindow()
  app.on('second-instance', showWindow)
  await sized.promise
}

/** Closing it quits the client, unless that has a question first, for which the window comes back. */
async function openWindow(address: string, onClose: () => void): Promise<Chromium> {
  const profileFolder = path.join(getPath('sessionData'), 'Viewer')
  await freeProfile(profileFolder)
  // "--test-type" hides Chromium's warning about the other switches.
  const switches = [`--app=${address}`, '--test-type', '--start-maximized']
  const chromium = startChromium({ profileFolder, headless: false, switches })
  chromium.process.once('exit', onClose)
  return chromium
}

function greet(socket: WebSocket) {
  viewers.set(socket, [])
  socket.on('error', () => {}) // it closes
  socket.on('close', () => {
    for (const drawn of viewers.get(socket)!) drawn()
    viewers.delete(socket)
  })
  followUser(socket)
  // A page that does not change sends no frame, unless its stream begins anew.
  for (const [contents, stop] of streams) if (streams.delete(contents)) stop()
  shown = ''
  for (const [id, { question }] of questions) socket.send(JSON.stringify(['ask', id, question]))
}

function broadcast(...message: unknown[]) {
  for (const socket of viewers.keys()) socket.send(JSON.stringify(message))
}

/** Resolves when every viewer has drawn the frame, which sets the pace. */
async function draw({ id }: WebContents, picture: Buffer) {
  const head = Buffer.alloc(4)
  head.writeUInt32BE(id)
  const frame = Buffer.concat([head, picture])
  const drawn = Array.from(viewers, ([socket, waiting]) => {
    socket.send(frame)
    return new Promise<void>(resolve => waiting.push(resolve))
  })
  await Promise.all(drawn)
}

function ask(question: Question, signal?: AbortSignal): Promise<Answer> {
  const id = ++lastQuestion
  signal?.addEventListener('abort', () => takeAnswer(id, {}))
  showWindow?.()
  if (question.kind !== 'menu')
    console.log('[dialog] waits for an answer on the page that shows the client')
  broadcast('ask', id, question)
  return new Promise(answer => questions.set(id, { question, answer }))
}

/** The main process stands still, so the viewers' messages are read from their sockets by hand. */
function askSync(question: Question): Answer {
  const id = ++lastQuestion
  let given: Answer | undefined
  questions.set(id, {
    question,
    answer(answer) {
      given = answer
    },
  })
  broadcast('ask', id, question)
  const pause = new Int32Array(new SharedArrayBuffer(4))
  const chunk = Buffer.alloc(65_536)
  // What could not be sent at once stays behind until the main process goes on.
  const open = new Set([...viewers.keys()].map(connectionOf).filter(it => !it.writableLength))
  while (!given && open.size > 0) {
    Atomics.wait(pause, 0, 0, LOOK_EVERY_MS)
    for (const connection of open) {
      const length = readNow(connection, chunk)
      if (length === 0) open.delete(connection)
      if (length) connection.emit('data', Buffer.from(chunk.subarray(0, length)))
    }
  }
  questions.delete(id)
  return given ?? {} // nobody is left to answer
}

/** Undefined while nothing has come, and 0 once the other side has closed the connection. */
function readNow(connection: Connection, chunk: Buffer): number | undefined {
  try {
    return fs.readSync(connection._handle.fd, chunk)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EAGAIN' ? undefined : 0
  }
}

type Connection = Socket & { _handle: { fd: number } }
const connectionOf = (socket: WebSocket) => (socket as unknown as { _socket: Connection })._socket

function takeAnswer(id: number, given: Answer) {
  questions.get(id)?.answer(given)
  if (questions.delete(id)) broadcast('answered', id)
}

/** Keeps the page's desktop like the client's, and streams the frames of the visible pages. */
function followWindows() {
  if (viewers.size === 0) {
    for (const [contents, stop] of streams) if (streams.delete(contents)) stop()
    return
  }
  const pages = stackedWindows().flatMap(window =>
    visiblePages(areaOf(window.contentView)).map(page => ({ ...page, window })),
  )
  const layers = pages.map(({ contents, place, window }) => {
    return { id: contents.id, place, clip: window.getBounds(), opacity: window.getOpacity() }
  })
  buttons = readButtons()
  const isMac = process.platform === 'darwin'
  const desktop: Desktop = { title: app.getName(), isMac, layers, buttons }
  if (JSON.stringify(desktop) === shown) return
  shown = JSON.stringify(desktop)
  broadcast('arrange', desktop)
  for (const [contents, stop] of streams)
    if (!pages.some(page => page.contents === contents) && streams.delete(contents)) stop()
  for (const { contents } of pages) if (!streams.has(contents)) stream(contents)
}

function stream(contents: WebContents) {
  const { surface } = controlOf(contents)
  streams.set(
    contents,
    surface.stream(picture => draw(contents, picture)),
  )
}

function followUser(socket: WebSocket) {
  // biome-ignore lint/suspicious/noExplicitAny: each kind of message has its own arguments
  const receivers: Record<string, (...args: any[]) => unknown> = {
    resize: resizeDisplay,
    move: user.moveTo,
    press: user.press,
    release: user.release,
    scroll: user.scroll,
    drop: user.dropFiles,
    turnKey,
    releaseKeys,
    key(event: KeyboardInputEvent, code: string) {
      if (isTaken(code)) return
      const contents = webContents.getFocusedWebContents()
      const isKeyDown = event.type === 'keyDown'
      const command =
        isKeyDown && MENU_COMMANDS[`${event.modifiers} ${event.keyCode.toLowerCase()}`]
      if (contents && command)
        return controlOf(contents).input.send({ ...event, commands: [command] })
      contents?.sendInputEvent(event)
      if (event.type === 'keyDown' && event.keyCode === 'Enter')
        contents?.sendInputEvent({ ...event, type: 'char', keyCode: '\r' })
    },
    paste: pasteCopy,
    edit: (command: 'copy' | 'cut' | 'paste') => webContents.getFocusedWebContents()?.[command](),
    click: (id: number, gesture: Gesture) => buttons.find(one => one.id === id)?.click(gesture),
    /** A letter goes where the focus is, and a word of an input method to the caret. */
    text(text: string) {
      const contents = webContents.getFocusedWebContents()
      if (text.length > 1) return contents?.insertText(text)
      contents?.sendInputEvent({ type: 'char', keyCode: text })
    },
  }
  let done: Promise<unknown> = Promise.resolve()
  let last: unknown[] = []

  socket.on('message', data => {
    const message = JSON.parse(data.toString())
    const [kind, ...args] = message
    // These two never wait for a page, which may itself wait for the answer.
    if (kind === 'drawn') return viewers.get(socket)?.shift()?.()
    if (kind === 'answer') return takeAnswer(args[0], args[1])
    // A slow page gets only the last of several moves in a row. What follows them needs the mouse to be there.
    if (kind === 'move' && last[0] === 'move') last.length = 0
    last = message
    done = done.then(() => message.length && receivers[kind]!(...args)).catch(() => {}) // a key that devshell does not know, or a drop beside the windows, has no effect
  })
  // A slow page may still keep keys waiting that went down before.
  socket.on('close', () => void done.then(releaseKeys))
}

/** What the person has copied elsewhere goes onto the client's clipboard first, which only a page can fill. */
async function pasteCopy({ text, html, picture }: Copy) {
  const contents = webContents.getFocusedWebContents()
  if (!contents) return
  const parts = Object.entries({
    'text/plain': Buffer.from(text),
    'text/html': Buffer.from(html),
    'image/png': picture ? fs.readFileSync(picture) : NOTHING,
  }).filter(([, part]) => part.length > 0)
  const texts = parts.map(([type, part]) => [type, part.toString('base64')])
  const code = `navigator.clipboard.write([new ClipboardItem(Object.fromEntries(
    ${JSON.stringify(texts)}.map(([type, part]) => [type, new Blob([Uint8Array.fromBase64(part)], { type })])))])`
  const written = contents.executeJavaScriptInIsolatedWorld(OWN_WORLD, [{ code }], true).then(
    () => true,
    () => false, // an insecure page has no clipboard
  )
  // A page that is loading runs no script yet, and the person's next key must not wait for that.
  const limit = contents.isLoadingMainFrame() ? LONGEST_COPY_WHILE_LOADING_MS : LONGEST_COPY_MS
  if (await Promise.race([written, wait(limit, false)])) contents.paste()
  else await contents.insertText(text)
}

function resizeDisplay(width: number, height: number) {
  screen.setDisplays([{ id: 1, bounds: { x: 0, y: 0, width, height } }])
  for (const [window, { skipsTaskbar }] of windows) if (!skipsTaskbar) moveIntoSight(window)
  sized.resolve()
}

/** In a smaller browser, a window from a larger one could otherwise have its buttons out of sight. */
function moveIntoSight(window: BrowserWindow) {
  const { workAreaSize } = screen.getPrimaryDisplay()
  const { x, y, ...size } = window.getNormalBounds()
  const width = Math.min(size.width, workAreaSize.width)
  const height = Math.min(size.height, workAreaSize.height)
  const left = Math.max(0, Math.min(x, workAreaSize.width - width))
  const top = Math.max(0, Math.min(y, workAreaSize.height - height))
  window.setBounds({ x: left, y: top, width, height })
}
