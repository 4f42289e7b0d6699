/** One Chromium program, steered through a pipe with its DevTools protocol. All windows and views are pages of it. */
import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { HEADLESS_SHELL } from './headless-shell.ts'

export interface ProtocolEvent {
  method: string
  // biome-ignore lint/suspicious/noExplicitAny: the protocol has no types here; each reader names what it takes
  params: any
  sessionId?: string
}

export interface Chromium {
  // biome-ignore lint/suspicious/noExplicitAny: see above
  send(method: string, params?: object, sessionId?: string): Promise<any>
  /** Receives every event of every page. Returns how to stop listening. */
  listen(listener: (event: ProtocolEvent) => void): () => void
  /** Ends the program in order, so that cookies and storage reach the disk. */
  close(): Promise<void>
  process: ChildProcess
}

interface Request {
  method: string
  sessionId?: string
  resolve(value: unknown): void
  reject(error: Error): void
}

/** A busy machine can need long to write down what pages have stored. */
const LONGEST_END_MS = 30_000

const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-popup-blocking',
  '--disable-backgrounding-occluded-windows',
  '--password-store=basic',
  '--use-mock-keychain',
  // All frames of a page in one process: one connection then reaches cross-origin frames too.
  '--disable-site-isolation-trials',
  '--disable-auto-reload', // Electron never reloads an error page by itself
]
/** Fewer processes take a quarter off each start. */
const HEADLESS = [
  '--headless',
  '--no-startup-window',
  '--enable-features=NetworkServiceInProcess2',
  '--no-unsandboxed-zygote',
  '--font-render-hinting=none', // or the headless shell rounds each letter's width to whole pixels
]
const DISABLED_FEATURES = [
  'IsolateOrigins,site-per-process,OriginKeyedProcessesByDefault,IsolateSandboxedIframes',
  'BackForwardCache', // a page that comes back is loaded anew, as in Electron
  'RenderDocument', // or a synchronous message sent just before a commit would never be answered
  'IgnoreDuplicateNavs', // or a repeated `loadURL` would fail instead of replacing the first
  // Chromium's own interface loads pages in advance, which doubles the CPU time of a start.
  'WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,PreloadTopChromeWebUI,InitialWebUI',
  'SpareRendererForSitePerProcess,OptimizationHints,MediaRouter,Translate',
].join()

/** `switches` are passed on to Chromium, such as the host rules from the client's own command line. */
export function startChromium(options: {
  profileFolder: string
  headless: boolean
  switches: string[]
}): Chromium {
  const child = spawn(
    options.headless ? findHeadlessChromium() : findChromium(),
    [
      ...SWITCHES,
      `--user-data-dir=${options.profileFolder}`,
      // Chromium refuses to run as root with its sandbox.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...mergeLists([
        ...(options.headless ? HEADLESS : []),
        `--disable-features=${DISABLED_FEATURES}`,
        ...options.switches,
      ]),
    ],
    {
      // Ctrl+C in a terminal is for the client, which then closes its pages in order.
      detached: true,
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      // Without a UTF-8 locale Chromium has no path for a file with a Chinese name.
      env: { ...process.env, LC_CTYPE: 'C.UTF-8' },
    },
  )
  const input = child.stdio[3] as Writable
  const output = child.stdio[4] as Readable
  const waiting = new Map<number, Request>()
  const listeners = new Set<(event: ProtocolEvent) => void>()
  let lastId = 0
  let hasEnded = false
  let isClosing = false

  let unfinished = ''
  output.setEncoding('utf8').on('data', (text: string) => {
    // Only the new chunk is searched: a message may be many megabytes long.
    const messages = text.split('\0')
    messages[0] = unfinished + messages[0]
    unfinished = messages.pop()!
    for (const message of messages) receive(JSON.parse(message))
  })
  // Chromium closes the pipe at a message of more than 100 MB, and would run on. When it is told to end, it closes the pipe
  // before it has written down what pages have stored.
  output.once('end', () => void (isClosing || child.kill()))
  input.on('error', () => {}) // the exit below rejects the pending requests
  const exited = new Promise<void>(resolve => {
    const end = () => {
      hasEnded = true
      giveUp('Chromium ended')
      resolve()
    }
    child.once('exit', end)
    child.once('error', end)
  })

  return {
    process: child,
    send(method, params = {}, sessionId) {
      if (hasEnded) return Promise.reject(new Error(`${method}: Chromium ended`))
      return new Promise((resolve, reject) => {
        const id = ++lastId
        waiting.set(id, { method, sessionId, resolve, reject })
        input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
      })
    },
    listen(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    async close() {
      isClosing = true
      if (!hasEnded) this.send('Browser.close').catch(() => {})
      const deadline = setTimeout(() => child.kill('SIGKILL'), LONGEST_END_MS)
      await exited
      clearTimeout(deadline)
    },
  }

  function receive(message: ProtocolEvent & { id?: number; result?: unknown; error?: object }) {
    if (message.id === undefined) {
      for (const listener of [...listeners]) listener(message)
      // Chromium never replies to the pending requests of a page that has gone.
      if (message.method === 'Target.detachedFromTarget')
        giveUp('the page has gone', message.params.sessionId)
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.error)
      request?.reject(new Error(`${request.method}: ${JSON.stringify(message.error)}`))
    else request?.resolve(message.result)
  }

  /** Rejects all pending requests, or those of one session. */
  function giveUp(reason: string, sessionId?: string) {
    for (const [id, request] of waiting) {
      if (sessionId && request.sessionId !== sessionId) continue
      waiting.delete(id)
      request.reject(new Error(`${request.method}: ${reason}`))
    }
  }
}

/** Chromium takes only the last of each of these switches, so the client's lists and ours become one. */
function mergeLists(switches: string[]): string[] {
  const names = ['--enable-features=', '--disable-features=', '--blink-settings=']
  const listsOf = (name: string) =>
    switches.filter(text => text.startsWith(name)).map(text => text.slice(name.length))
  return [
    ...switches.filter(text => !names.some(name => text.startsWith(name))),
    ...names.map(name => name + listsOf(name).join()),
  ]
}

/**
 * Like Electron, the headless shell is Chromium without Chrome's own interface, which takes as long to start as all else
 * and slows pages down that lie behind others. Any other Chromium will do.
 */
export function findHeadlessChromium(env: NodeJS.ProcessEnv = process.env): string {
  return !env.ORVODESK_CHROMIUM && fs.existsSync(HEADLESS_SHELL)
    ? HEADLESS_SHELL
    : findChromium(env)
}

/** The program that `ORVODESK_CHROMIUM` names, else the first known one on the search path. */
export function findChromium(env: NodeJS.ProcessEnv = process.env): string {
  if (env.ORVODESK_CHROMIUM) return env.ORVODESK_CHROMIUM
  for (const folder of (env.PATH ?? '').split(path.delimiter))
    for (const name of ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'])
      if (fs.existsSync(path.join(folder, name))) return path.join(folder, name)
  throw new Error('No Chromium found: install it, or name its program in ORVODESK_CHROMIUM.')
}
