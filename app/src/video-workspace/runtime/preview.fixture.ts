/** For tests: a small film, compiled, in a page of Chromium that stands for the editor around it. */
import fs from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { startChromium } from '../../../../devshell/chromium/chromium'
import { prepareBundleWorker } from '../engine/bundle-worker.fixture'
import { createBundleWorker } from '../engine/bundle-worker-host'
import type { VideoProject } from '../shared/videoEdit'

export const REVISION = 'ab'.repeat(32)

const TYPES: Record<string, string> = {
  html: 'text/html',
  js: 'text/javascript',
  png: 'image/png',
  svg: 'image/svg+xml',
  ttf: 'font/ttf',
}

// biome-ignore lint/suspicious/noExplicitAny: what the preview sends is what is tested
export type Report = Record<string, any> & { type: string }

export type Studio = Awaited<ReturnType<typeof openStudio>>

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** A picture for films. */
export const PICTURE = Buffer.from(PIXEL, 'base64')

/** Chromium moves within a video only when it can ask for its parts. */
function sendFile(response: ServerResponse, content: Buffer, range = '') {
  const [, start] = /^bytes=(\d+)-/.exec(range) ?? []
  if (!start) return response.end(content)
  const { length } = content
  response.writeHead(206, { 'Content-Range': `bytes ${start}-${length - 1}/${length}` })
  response.end(content.subarray(Number(start)))
}

/** `files` are those of the project, by name; `scenes` names the module of each scene that has one. */
export async function openStudio(
  film: VideoProject,
  scenes: Record<string, string>,
  files: Record<string, string | Buffer>,
) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'preview-'))
  const project = path.join(folder, 'project')
  const output = path.join(folder, 'preview')
  for (const [name, content] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(project, name)), { recursive: true })
    fs.writeFileSync(path.join(project, name), content)
  }
  const { script, layout } = prepareBundleWorker(folder)
  const worker = createBundleWorker({ layout, script })
  await worker.compilePreview({ project, revision: REVISION, film, scenes, output })
  await worker.dispose()

  const held = Promise.withResolvers<void>()
  const server = createServer(async ({ url, headers }, response) => {
    const name = decodeURIComponent(new URL(url!, 'http://a').pathname).slice(1)
    const places = { 'font.ttf': layout.font!, editor: undefined }
    const file = Object.hasOwn(places, name)
      ? places[name as 'font.ttf']
      : path.join(name.startsWith('public/') ? project : output, name)
    if (name.includes('slow')) await held.promise
    response.setHeader('Content-Type', TYPES[path.extname(file ?? '.html').slice(1)] ?? '')
    // The engine sends this too: the page's origin is opaque, and even its own files are foreign to it.
    response.setHeader('Access-Control-Allow-Origin', '*')
    if (name === 'index.html')
      response.setHeader('Content-Security-Policy', 'sandbox allow-scripts')
    if (!file) response.end('<!doctype html><style>body { margin: 0 }</style>')
    else if (fs.existsSync(file)) sendFile(response, fs.readFileSync(file), headers.range)
    else response.writeHead(404).end()
  })
  await new Promise<void>(resolve => server.listen(0, resolve))
  const { port } = server.address() as AddressInfo

  const chromium = startChromium({
    profileFolder: path.join(folder, 'profile'),
    headless: true,
    switches: ['--enable-blink-features=BlockingFocusWithoutUserActivation'],
  })
  const { targetId } = await chromium.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await chromium.send('Target.attachToTarget', { targetId, flatten: true })
  const send = (method: string, params?: object) => chromium.send(method, params, sessionId)
  const { width, height } = film
  await send('Emulation.setDeviceMetricsOverride', {
    ...{ width, height, deviceScaleFactor: 1, mobile: false },
  })
  await send('Page.enable')
  const loaded = new Promise<void>(resolve => {
    const stop = chromium.listen(({ method }) => {
      if (method !== 'Page.loadEventFired') return
      stop()
      resolve()
    })
  })
  await send('Page.navigate', { url: `http://127.0.0.1:${port}/editor` })
  await loaded
  /** The JavaScript world in which tests run code in the preview's frame, which has another origin. */
  let world: number | undefined
  let isIndexing = false

  async function evaluate(expression: string, contextId?: number) {
    const { result, exceptionDetails } = await send('Runtime.evaluate', {
      ...{ expression, contextId, awaitPromise: true, returnByValue: true },
    })
    if (exceptionDetails)
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  const studio = {
    send,
    listen: chromium.listen,

    /** Files with "slow" in their names are held back until this is called. */
    serveSlowFiles: held.resolve,

    /** Puts the page into a frame and waits until its first picture is complete, or for another first report. */
    async open(query = '', style = '', first = 'ready', allow = '') {
      isIndexing = query.includes('textIndex')
      const address = `http://localhost:${port}/index.html?revision=${REVISION}&${query}`
      await evaluate(`{
        globalThis.reports = []
        globalThis.acts = []
        const take = ({ data }) => {
          if (!data.startsWith('{')) return acts.push(data)
          const report = JSON.parse(data)
          if (report.requestId === 'heard') heard()
          else reports.push(report)
        }
        globalThis.onmessage = ({ ports: [port] }) => port.onmessage = take
        document.body.innerHTML = '<iframe style="display: block; border: 0; width: ${width}px; height: ${height}px; ${style}"></iframe>'
        const frame = document.querySelector('iframe')
        Object.assign(frame, ${JSON.stringify({ allow, src: address })})
      }`)
      const report = await studio.next(first)
      const { frameTree } = await send('Page.getFrameTree')
      const frameId = frameTree.childFrames[0].frame.id
      world = (await send('Page.createIsolatedWorld', { frameId })).executionContextId
      return report
    },

    /** Says something to the preview as the editor does, and waits until it has been heard. */
    tell: (type: string, fields: object = {}) => studio.tellAtOnce([{ type, ...fields }]),

    /** No frame is drawn in between. */
    async tellAtOnce(messages: object[]) {
      const question = { type: 'list-contents', requestId: 'heard' }
      await evaluate(`new Promise(resolve => {
        globalThis.heard = resolve
        const { contentWindow } = document.querySelector('iframe')
        for (const message of ${JSON.stringify([...messages, question])})
          contentWindow.postMessage({ channel: 'lattice-video', ...message }, '*')
        if (${isIndexing}) resolve() // it answers nothing else
      })`)
    },

    /** Waits for a report of the type with these fields. Returns all up to it and forgets them. */
    upTo: (type: string, fields: object = {}): Promise<Report[]> =>
      evaluate(`new Promise(resolve => {
        const wanted = Object.entries(${JSON.stringify({ type, ...fields })})
        const look = () => {
          const at = reports.findIndex(report => wanted.every(([name, value]) => report[name] === value))
          if (at < 0) setTimeout(look, 10)
          else resolve(reports.splice(0, at + 1))
        }
        look()
      })`),

    next: async (type: string, fields?: object) => (await studio.upTo(type, fields)).at(-1)!,

    /** What has been reported and not been waited for. */
    reports: (): Promise<Report[]> => evaluate('reports.splice(0)'),

    /** What the user has done since the last call, as the guard tells it. */
    acts: (): Promise<string[]> => evaluate('acts.splice(0)'),

    /** Runs in the preview, with its page's nodes. */
    inPage: <Value, Arguments extends unknown[]>(
      run: (...args: Arguments) => Value,
      ...args: Arguments
    ): Promise<Awaited<Value>> => evaluate(`(${run})(...${JSON.stringify(args)})`, world),

    /** Shows a frame and waits until it is complete. */
    async seek(frame: number) {
      await studio.reports()
      await studio.tell('seek', { frame })
      await studio.next('frame-ready', { frame, ready: true })
    },

    /** The picture as it is on the screen. */
    async picture(): Promise<string> {
      const { data } = await send('Page.captureScreenshot', { format: 'png' })
      return data
    },

    /** The middle of a node, in the window. */
    middleOf: (selector: string) =>
      studio.inPage(selector => {
        const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect()
        return { x: x + width / 2, y: y + height / 2 }
      }, selector),

    async mouse(type: 'Pressed' | 'Moved' | 'Released', x: number, y: number, clickCount = 1) {
      await send('Input.dispatchMouseEvent', {
        ...{ type: `mouse${type}`, x, y, clickCount },
        button: 'left',
        buttons: type === 'Released' ? 0 : 1,
      })
    },

    async click(selector: string) {
      const { x, y } = await studio.middleOf(selector)
      await studio.mouse('Pressed', x, y)
      await studio.mouse('Released', x, y)
    },

    async key(key: string, modifiers = 0) {
      const code = { Backspace: 8, Enter: 13, Escape: 27, ' ': 32, я: 90 }[key]
      const text = { Enter: '\r', ' ': ' ' }[key]
      const event = { key, text, modifiers, windowsVirtualKeyCode: code }
      await send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', ...event })
      await send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
    },

    async close() {
      await chromium.close()
      server.close()
      server.closeAllConnections()
      fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
  return studio
}
