/** The application's life cycle as in Electron: ready, the steps of a quit, and relaunch. */
import { spawn } from 'node:child_process'
import type { EventEmitter } from 'node:events'
import fs from 'node:fs'
import { constants } from 'node:os'
import { performance } from 'node:perf_hooks'
import type { RelaunchOptions } from 'electron'
import { browser, closeBrowser } from '../chromium/browser.ts'
import { tell } from '../shell-object.ts'
import { closeAllWindows, windows } from '../window/window-list.ts'
import { getPath } from './app-paths.ts'

const LONGEST_TIMER = 2 ** 31 - 1

/** Steps that `ready` waits for. A client that quits in its main script skips them. */
export const beforeReady: (() => Promise<void>)[] = []

export function createLife(events: EventEmitter) {
  const readiness = Promise.withResolvers<void>()
  const browserEnded = Promise.withResolvers<boolean>()
  let ready = false
  let quitting = false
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

    /** Before ready this ends the process at once, as in Electron; later it closes Chromium first, but asks no window. */
    exit(exitCode = 0) {
      if (!ready) process.exit(exitCode)
      quitting = true
      for (const window of windows.keys()) window.destroy()
      void leave(exitCode)
    },

    /** The new program starts when this one ends, whatever ends it; asking twice starts two. */
    relaunch({ args = process.argv.slice(1), execPath = process.execPath }: RelaunchOptions = {}) {
      process.once('exit', () => {
        // A test driver goes on with the new program as if it were the old one.
        const channel = (process.channel as { fd?: number } | undefined)?.fd
        const env = channel && { NODE_CHANNEL_FD: '3', NODE_CHANNEL_SERIALIZATION_MODE: 'advanced' }
        spawn(execPath, args, {
          detached: true,
          stdio: ['inherit', 'inherit', 'inherit', channel],
          env: { ...process.env, ...env },
        })
      })
    },

    windowAllClosed() {
      if (quitting) return // Electron does not emit the event during a quit
      if (!events.emit('window-all-closed')) void quit()
    },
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
      browserEnded.resolve(true)
      if (!quitting) endWithoutBrowser(new Error('Chromium has ended unexpectedly'))
    })
  }

  async function quit() {
    if (quitting) return
    quitting = tell(events, 'before-quit')
    if (!quitting) return
    const areClosed = await Promise.race([closeAllWindows(), browserEnded.promise])
    quitting = areClosed && tell(events, 'will-quit')
    if (quitting) await leave(0)
  }

  async function leave(exitCode: number) {
    if (leaving) return
    quitting = leaving = true
    tell(events, 'quit', exitCode)
    await readiness.promise // a quit asked for by the main script lets the start-up end first
    await closeBrowser()
    process.exit(exitCode)
  }

  function quitOnSignals() {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
      process.once(signal, () => {
        process.on(signal, () => process.exit(128 + constants.signals[signal]))
        void quit()
      })
  }
}

function endWithoutBrowser(error: Error) {
  console.error(error.message)
  process.exit(1)
}
