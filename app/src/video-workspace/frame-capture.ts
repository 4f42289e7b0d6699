/** Draws one frame of a film's preview in a hidden window and returns it as a PNG file. */
import { randomUUID } from 'node:crypto'
import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  NativeImage,
  Rectangle,
  Session,
} from 'electron'
import { withTimeLimit } from '../lib/time-limit'
import { textOf } from '../lib/values'
import { closeNetwork, refuseRequests } from './closed-network'
import { pixelsOf } from './picture-crop'

export const CAPTURE_LIMIT_MS = 15_000
const CAPTURE_TIMED_OUT = '视频截图超时，请修复预览后重试'
const CLEANUP_LIMIT_MS = 5000
const ERROR_LIMIT_MS = 1000
const MAX_ERROR_LENGTH = 500
const READY_POLL_MS = 20
const LOAD_ABORTED = -3
/** Any number but 0, the film's world, and 999, Electron's own. */
const OWN_WORLD = 1

export interface VideoFrameCaptureInput {
  /** An address of the scheme `orvo-video`. */
  url: string
  /** The size of the picture, and of the window in which it is drawn. */
  width: number
  height: number
  frame: number
  /** In fractions of the picture's width and height. */
  region?: Rectangle
  /** Brings a whole picture to exactly its size, whatever the display's scale. */
  normalizeScale?: boolean
  /** Ends the window at once, whatever the film is doing in it. */
  signal?: AbortSignal
}

/** Serves the preview's files. */
export interface PreviewSource {
  resource(url: string, range: string | null): Response | Promise<Response>
}

export type CaptureVideoFrame = ReturnType<typeof createFrameCapture>

/**
 * Electron keeps every browsing session until the client ends, so those of finished captures are used again. Each
 * serves one window at a time, and is emptied in between.
 */
interface CaptureSession {
  partition: string
  session?: Session
  /** What the present capture shows. */
  source?: PreviewSource
}

export function createFrameCapture(
  createWindow: (options: BrowserWindowConstructorOptions) => BrowserWindow,
  /** Electron takes pictures in the display's scale. A film drawn at another one would come out blurred. */
  getScaleFactor: () => number,
) {
  /** The sessions of finished captures. Each promise resolves once the session is empty, or to nothing if it fails. */
  const idle: Promise<CaptureSession | undefined>[] = []

  return async function captureVideoFrame(
    input: VideoFrameCaptureInput,
    source: PreviewSource,
  ): Promise<Buffer> {
    const held = (await idle.pop()) ?? { partition: `orvo-video-capture-${randomUUID()}` }
    held.source = source
    const window = openWindow(held, input)
    const end = () => {
      if (!window.isDestroyed()) window.destroy()
    }
    input.signal?.addEventListener('abort', end)
    try {
      return await withTimeLimit(draw(window, input), CAPTURE_LIMIT_MS, async () => {
        const cause = await errorOf(window)
        throw new Error(CAPTURE_TIMED_OUT + (cause && `：${cause}`), { cause })
      })
    } finally {
      input.signal?.removeEventListener('abort', end)
      end()
      held.source = undefined
      idle.push(emptied(held))
    }
  }

  function openWindow(held: CaptureSession, { url, width, height }: VideoFrameCaptureInput) {
    const window = createWindow({
      show: false,
      width,
      height,
      useContentSize: true,
      // A film may be larger than the screen. macOS allows that on request, Windows up to a window's own limit.
      frame: false,
      enableLargerThanScreen: true,
      maxWidth: width,
      maxHeight: height,
      webPreferences: {
        partition: held.partition,
        offscreen: { deviceScaleFactor: getScaleFactor() },
        backgroundThrottling: false,
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
      },
    })
    window.setContentSize(width, height) // a new window is cut to the display's free area
    const page = window.webContents
    if (!held.session) {
      held.session = page.session
      confineSession(held.session, held)
    }
    page.setWindowOpenHandler(() => ({ action: 'deny' }))
    page.on('will-navigate', event => {
      if (!isPreviewPage(event.url, url)) event.preventDefault()
    })
    return window
  }
}

/** A project is foreign code: it gets its own files and nothing else. */
function confineSession(session: Session, held: CaptureSession) {
  session.setPermissionCheckHandler(() => false)
  session.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  refuseRequests(session)
  session.on('will-download', event => event.preventDefault())
  session.protocol.handle(
    'orvo-video',
    ({ url, headers }) =>
      held.source?.resource(url, headers.get('range')) ?? new Response(null, { status: 404 }),
  )
}

async function emptied(held: CaptureSession): Promise<CaptureSession | undefined> {
  try {
    const cleared = held.session!.clearStorageData().then(() => held)
    return await withTimeLimit(cleared, CLEANUP_LIMIT_MS, () => undefined)
  } catch {
    return // the next capture takes a new session
  }
}

function isPreviewPage(url: string, previewUrl: string): boolean {
  const [target, preview] = [URL.parse(url), new URL(previewUrl)]
  return (
    target?.protocol === preview.protocol &&
    target.host === preview.host &&
    target.pathname === '/index.html'
  )
}

async function draw(window: BrowserWindow, input: VideoFrameCaptureInput): Promise<Buffer> {
  const { width, height, frame, region, normalizeScale } = input
  await closeNetwork(window.webContents)
  const url = new URL(input.url)
  url.searchParams.set('captureFrame', String(frame))
  url.searchParams.set('captureSize', `${width}x${height}`)
  await window.loadURL(url.href).catch(error => {
    if (error.errno !== LOAD_ABORTED) throw error // the film tried to leave its page and was kept there
  })
  await runApart(window, untilDrawn({ width, height }))

  const area = region && pixelsOf(region, width, height)
  const whole = { x: 0, y: 0, width, height }
  const picture = await window.webContents.capturePage(area ?? whole)
  if (picture.isEmpty()) throw new Error('视频截图失败，请重试')
  // A display with a finer scale gives more pixels than the film has.
  const size = area ?? (normalizeScale ? { width, height } : undefined)
  return (size ? resized(picture, size) : picture).toPNG()
}

/**
 * Runs in the page. The window's size is checked too: a system may at first give a large window less, and in the end a
 * pixel more. `document.fonts.ready` would never resolve where a film has tried to leave its page.
 */
function untilDrawn({ width, height }: { width: number; height: number }): string {
  return `(async () => {
    const isDrawn = () => innerWidth >= ${width} && innerHeight >= ${height} &&
      document.querySelector('[data-video-frame-ready="true"]') && document.fonts.status === 'loaded'
    while (!isDrawn()) await new Promise(resolve => setTimeout(resolve, ${READY_POLL_MS}))
    await Promise.all(Array.from(document.images, image => image.decode()))
    for (let frames = 0; frames < 2; frames++) await new Promise(requestAnimationFrame)
  })()`
}

/** What the film's own code has thrown: mostly the reason why a frame never comes. */
async function errorOf(window: BrowserWindow): Promise<string> {
  if (window.isDestroyed()) return ''
  const code = `document.documentElement.dataset.videoError?.slice(0, ${MAX_ERROR_LENGTH})`
  const read = runApart(window, code).catch(() => '')
  return textOf(await withTimeLimit(read, ERROR_LIMIT_MS, () => ''))
}

/** The film can replace what its own world has, and let it throw a text that fills the memory. */
const runApart = ({ webContents }: BrowserWindow, code: string) =>
  webContents.executeJavaScriptInIsolatedWorld(OWN_WORLD, [{ code }])

function resized(picture: NativeImage, { width, height }: { width: number; height: number }) {
  const size = picture.getSize()
  if (size.width === width && size.height === height) return picture
  return picture.resize({ width, height, quality: 'best' })
}
