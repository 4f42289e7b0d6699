/** The application's life cycle as in Electron: ready, the steps of a quit, and relaunch. */
import { spawn } from 'node:child_process'
import type { EventEmitter } from 'node:events'
import fs from 'node:fs'
import { constants } from 'node:os'
import { performance } from 'node:perf_hooks'
import type { RelaunchOptions } from 'electron'
import { browser, closeBrowser } from '../chromium/browser.ts'
import { answeredDialogs } from '../desktop/dialog.ts'
import { tell } from '../shell-object.ts'
import { closeAllWindows, windows } from '../window/window-list.ts'
import { getPath } from './app-paths.ts'

const LONGEST_TIMER = 2 ** 31 - 1
/** A second signal that comes this soon is only impatience, and the client may be about to ask something. */
const IMPATIENCE_MS = 2000

/** Waits until the process in `$0` has gone, and becomes the program in the other arguments. */
const START_AFTER = 'while kill -0 "$0" 2>/dev/null; do sleep 0.02; done; exec "$@"'

/** Steps that `ready` waits for. A client that quits in its main script skips them. */
export const beforeReady: (() => Promise<void>)[] = []

export function createLife(events: EventEmitter) {
  const readiness = Promise.withResolvers<void>()
  let ready = false
  let quitting = false
  let exiting: { code: number } | undefined
  let leaving = false
  let isReadyAwaited = false
  let hasBrowser = false

  // Without this the process would end as soon as it has nothing to do; Electron waits for a quit.
  setInterval(() => {}, LONGEST_TIMER)
  startUp()
  quitOnSignals()
  // Electron only reports a rejection that nobody handles.
  process.on('unhandledRejection', reason => {
    if (process.listenerCount('unhandledRejection') === 1) console.error('Unhandled:', reason)
  })

  return {
    isReady: () => ready,
    whenReady() {
      isReadyAwaited = true
      if (ready) startBrowser()
      return readiness.promise
    },

    quit: () => void quit(),

    exit,

    /** The new program starts once this process has gone, whatever ends it; asking twice starts two. */
    relaunch({ args = process.argv.slice(1), execPath = process.execPath }: RelaunchOptions = {}) {
      // A test driver goes on with the new program as if it were the old one.
      const channel = (process.channel as { fd?: number } | undefined)?.fd
      const env = channel && { NODE_CHANNEL_FD: '3', NODE_CHANNEL_SERIALIZATION_MODE: 'advanced' }
      spawn('/bin/sh', ['-c', START_AFTER, `${process.pid}`, execPath, ...args], {
        detached: true,
        stdio: ['inherit', 'inherit', 'inherit', channel],
        env: { ...process.env, ...env },
      }).unref()
    },

    windowAllClosed() {
      if (exiting) void leave(exiting.code)
      else if (quitting) void finishQuit()
      else if (!events.emit('window-all-closed')) void quit()
    },
  }

  /**
   * Before ready this ends the process at once, as in Electron, without Node.js's `exit` event. Later it asks no window, but
   * waits until there is none.
   */
  function exit(code = 0) {
    if (!ready) process.exit(code)
    quitting = true
    exiting = { code }
    if (windows.size === 0) void leave(code)
    for (const window of [...windows.keys()]) window.destroy()
  }

  /** As in Electron, ready comes after the main script; a client that loads `electron` later finds it ready already. */
  function startUp() {
    const mainScriptRuns = performance.nodeTiming.loopStart === -1
    if (mainScriptRuns) setImmediate(becomeReady)
    else void becomeReady()
  }

  async function becomeReady() {
    for (const step of leaving ? [] : beforeReady) await step().catch(endWithoutBrowser)
    fs.mkdirSync(getPath('userData'), { recursive: true })
    ready = true
    process.exit = exit as typeof process.exit
    readiness.resolve()
    if (isReadyAwaited || events.listenerCount('ready')) startBrowser()
    tell(events, 'ready', {})
  }

  /**
   * A command that never waits for ready gets no browser: unlike Electron, Chromium keeps a second process out of its
   * profile.
   */
  function startBrowser() {
    if (leaving || hasBrowser) return
    hasBrowser = true
    liveWithBrowser().catch(endWithoutBrowser)
  }

  /** In Electron, Node.js and Chromium are one program, so the client ends when Chromium does. */
  async function liveWithBrowser() {
    const chromium = await browser()
    chromium.process.once('exit', () => {
      if (!quitting) endWithoutBrowser(new Error('Chromium has ended unexpectedly'))
      else if (!leaving) void finishQuit()
    })
  }

  async function quit() {
    if (quitting) return
    quitting = tell(events, 'before-quit')
    if (!quitting) return
    if (windows.size === 0) return finishQuit()
    if (!(await closeAllWindows())) quitting = false // the rest follows when the last window has closed
  }

  async function finishQuit() {
    quitting = tell(events, 'will-quit')
    if (quitting) await leave(0)
  }

  async function leave(exitCode: number) {
    if (leaving) return
    quitting = leaving = true
    tell(events, 'quit', exitCode)
    await readiness.promise // a quit asked for by the main script lets the start-up end first
    await closeBrowser()
    endProcess(exitCode)
  }

  /** A second signal ends the client at once, unless an answer since the first one may have cancelled the quit. */
  function quitOnSignals() {
    let first: { at: number; answered: number } | undefined
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
      process.on(signal, () => {
        if (first?.answered !== answeredDialogs) {
          first = { at: Date.now(), answered: answeredDialogs }
          void quit()
        } else if (Date.now() - first.at > IMPATIENCE_MS)
          endProcess(128 + constants.signals[signal])
      })
  }
}

function endWithoutBrowser(error: Error) {
  console.error(error.message)
  endProcess(1)
}

/** As Node.js does it: `process.exit` is Electron's here. Ends only once no thread is held up by a read or write. */
export function endProcess(code = 0) {
  process.emit('exit', code)
  ;(process as unknown as { reallyExit(code: number): void }).reallyExit(code)
}
