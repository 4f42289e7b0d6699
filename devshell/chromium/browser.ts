/** The one Chromium program behind all windows of this client. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { getPath } from '../app/app-paths.ts'
import { chromiumSwitches } from '../app/command-line.ts'
import { hostPlatform } from '../platform/machine.ts'
import { startSocketProxy } from '../session/socket-proxy.ts'
import { type Chromium, startChromium } from './chromium.ts'

/** devshell's own servers have their host names under this domain, see session/relay.ts. */
export const RELAY_DOMAIN = 'devshell.localhost'

// As in Electron, a file page may load its modules and read the files beside it, and sounds play without a click.
const SHELL_SWITCHES = [
  '--allow-file-access-from-files',
  '--autoplay-policy=no-user-gesture-required',
]

/** The defaults of Chromium's own builds for the played system. */
const EDITING: Record<string, string> = {
  win32: 'editingBehaviorType=1,selectTrailingWhitespaceEnabled=true',
  darwin: 'editingBehaviorType=0',
}

const BROWSER_END_MS = 20_000
/** The value "never" of Chromium's setting `network_prediction_options`. */
const NEVER = 2

/** Holds large values on their way to a page, see messages/large-values.ts. */
export const messageFolder = () => path.join(getPath('sessionData'), 'Messages')

let running: Promise<Chromium> | undefined

/** Started on first use, with the folder and the switches the client has chosen by then. */
export function browser(): Promise<Chromium> {
  running ??= start()
  return running
}

async function start(): Promise<Chromium> {
  const profileFolder = path.join(getPath('sessionData'), 'Chromium')
  await freeProfile(profileFolder)
  await rm(messageFolder(), { recursive: true, force: true }) // what a client that was killed has left behind
  ignoreHints(profileFolder)
  const proxySwitches = await startSocketProxy(`sockets.${RELAY_DOMAIN}`)
  const chromium = startChromium({
    profileFolder,
    headless: true, // on a display, viewer/ shows what it draws
    switches: [
      ...SHELL_SWITCHES,
      `--blink-settings=${EDITING[process.env.DEVSHELL_PLATFORM ?? ''] ?? ''}`,
      ...proxySwitches,
      ...chromiumSwitches.map(keepRelayReachable),
    ],
  })
  await chromium.send('Browser.getVersion').catch(cause => {
    throw new Error(`Chromium did not start, or another one uses ${profileFolder}`, { cause })
  })
  await allowClipboard(chromium)
  return chromium
}

/** The headless shell refuses the clipboard by default. Who may read it is decided in page-world.ts. */
export async function allowClipboard(chromium: Chromium, browserContextId?: string) {
  for (const name of ['clipboard-write', 'clipboard-read']) {
    const granted = { permission: { name }, setting: 'granted' }
    await chromium.send('Browser.setPermission', { ...granted, browserContextId })
  }
}

/**
 * Electron leaves it to the client to connect where a page's `<link rel=preconnect>` points. Chromium has no switch for
 * that, only a setting of its profile.
 */
function ignoreHints(profileFolder: string) {
  const file = path.join(profileFolder, 'Default', 'Preferences')
  if (existsSync(file)) return // written by an earlier start, and kept by Chromium
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify({ net: { network_prediction_options: NEVER } }))
}

/** Waits until no Chromium uses the profile, and removes a stale lock, which Chromium obeys if the host name differs. */
export async function freeProfile(folder: string): Promise<void> {
  if (await endOfBrowsersIn(folder)) await rm(path.join(folder, 'SingletonLock'), { force: true })
}

/** A killed client's Chromium needs a moment to end. Returns false when one with its profile in this folder lives on. */
async function endOfBrowsersIn(folder: string): Promise<boolean> {
  const deadline = Date.now() + BROWSER_END_MS
  while (processesWith(folder).length) {
    if (Date.now() > deadline) return false
    await setTimeout(50)
  }
  return true
}

/**
 * Frees a folder that is about to be deleted. A Chromium that lost its client while starting may live on, and start its
 * pages again and again.
 */
export async function endBrowsersIn(folder: string): Promise<void> {
  if (await endOfBrowsersIn(folder)) return
  for (const pid of processesWith(folder))
    try {
      process.kill(pid, 'SIGKILL')
    } catch {
      // It has just ended.
    }
}

/** Found by its command line. A file with Chromium's id would not do: a client may be killed before writing it. */
function processesWith(folder: string): number[] {
  const pids =
    hostPlatform === 'linux' ? readdirSync('/proc').filter(name => /^\d+$/.test(name)) : []
  return pids.flatMap(pid => {
    try {
      const line = readFileSync(`/proc/${pid}/cmdline`, 'utf8')
      return line.includes(`--user-data-dir=${folder}`) ? Number(pid) : []
    } catch {
      return [] // it has ended
    }
  })
}

/** A host rule for "*" must not catch devshell's own servers. */
function keepRelayReachable(text: string): string {
  return text.startsWith('--host-resolver-rules=') ? `${text},EXCLUDE *.${RELAY_DOMAIN}` : text
}

/** Whether there is no display to show the client on. `DEVSHELL_HEADLESS` overrides the guess. */
export function isHeadless(env: NodeJS.ProcessEnv = process.env): boolean {
  if (env.DEVSHELL_HEADLESS) return env.DEVSHELL_HEADLESS !== '0'
  return hostPlatform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY
}

/** Steps that run when the client ends, while Chromium is still there. */
export const beforeClose: (() => Promise<void>)[] = []

/** Ends Chromium in order, so that what pages have stored is on disk afterwards. */
export async function closeBrowser(): Promise<void> {
  const chromium = await running
  await Promise.allSettled(beforeClose.map(ask => ask())) // after a crash of Chromium there is nothing to ask
  await chromium?.close()
}
