/** The hidden, sandboxed window whose page decodes the images that Electron's `nativeImage` can't. */
import path from 'node:path'
import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import { codedError } from '../../lib/coded-error'

const WINDOW_OPTIONS: BrowserWindowConstructorOptions = {
  show: false,
  focusable: false,
  width: 1,
  height: 1,
  webPreferences: {
    sandbox: true,
    contextIsolation: true,
    nodeIntegration: false,
    partition: 'pet-image-decoder',
    backgroundThrottling: false,
  },
}

export type DecoderWindow = ReturnType<typeof openDecoderWindow>

export function openDecoderWindow(Window: typeof BrowserWindow) {
  const window = new Window(WINDOW_OPTIONS)
  const page = window.webContents
  const stop = new AbortController()

  window.once('closed', () => stop.abort(codedError('DECODE_WINDOW_CLOSED')))
  page.on('render-process-gone', () => destroy('DECODE_RENDERER_GONE'))
  page.on('will-navigate', event => event.preventDefault())
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.session.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  page.session.setPermissionCheckHandler(() => false)

  return {
    destroy,
    isUsable: () => !stop.signal.aborted && !window.isDestroyed(),
    load: () => untilStopped(() => window.loadFile(path.join(__dirname, 'decoder.html'))),

    /** Resolves to a PNG data URL. Base64 holds nothing that a string literal must escape. */
    decode: (bytes: Buffer) =>
      untilStopped<string>(() =>
        page.executeJavaScript(`decodePetImage("${bytes.toString('base64')}")`),
      ),
  }

  /** Whatever waits on the window fails with this code. */
  function destroy(code: string) {
    stop.abort(codedError(code))
    if (!window.isDestroyed()) window.destroy()
  }

  /** A script in a page that dies never returns. */
  async function untilStopped<Value>(work: () => Promise<Value>): Promise<Value> {
    stop.signal.throwIfAborted()
    const { promise: stopped, reject } = Promise.withResolvers<never>()
    const onStop = () => reject(stop.signal.reason)
    stop.signal.addEventListener('abort', onStop)
    try {
      return await Promise.race([stopped, Promise.resolve().then(work)])
    } finally {
      stop.signal.removeEventListener('abort', onStop)
    }
  }
}
