/** The one Chromium program behind all windows of this client. */
import { readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { getPath } from '../app/app-paths.ts'
import { chromiumSwitches } from '../app/command-line.ts'
import { type Chromium, startChromium } from './chromium.ts'

/** Under it the layer answers pages itself, see relay.ts. */
export const RELAY_DOMAIN = 'devshell.localhost'

// The shell's own: pages that are files may load their modules and read their neighbours.
const SHELL_SWITCHES = ['--allow-file-access-from-files']

const BROWSER_END_MS = 20_000

let running: Promise<Chromium> | undefined

/** Started on first use, with the folder and the switches the client has chosen by then. */
export function browser(): Promise<Chromium> {
  running ??= start()
  return running
}

async function start(): Promise<Chromium> {
  const profileFolder = path.join(getPath('sessionData'), 'Chromium')
  // Two cannot share a profile. After a power failure Chromium would believe its own lock, if the computer has another
  // name now.
  if (await endOfBrowsersIn(profileFolder))
    await rm(path.join(profileFolder, 'SingletonLock'), { force: true })
  const chromium = startChromium({
    profileFolder,
    headless: isHeadless(),
    switches: [...SHELL_SWITCHES, ...chromiumSwitches.map(keepRelayReachable)],
  })
  await chromium.send('Browser.getVersion').catch(cause => {
    throw new Error(`Chromium did not start, or another one uses ${profileFolder}`, { cause })
  })
  return chromium
}

/** That of a killed client needs a moment to end. False when one with its profile in this folder lives on. */
export async function endOfBrowsersIn(folder: string): Promise<boolean> {
  const deadline = Date.now() + BROWSER_END_MS
  while ((await commandLines()).some(line => line.includes(`--user-data-dir=${folder}`))) {
    if (Date.now() > deadline) return false
    await setTimeout(50)
  }
  return true
}

/** Of all programs, as the system knows them: a client may be killed before it can note its browser anywhere. */
async function commandLines(): Promise<string[]> {
  const names = await readdir('/proc').catch(() => [])
  const read = (pid: string) => readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '') // has ended
  return Promise.all(names.filter(name => /^\d+$/.test(name)).map(read))
}

/** A rule for all hosts must not catch the layer's own one. */
function keepRelayReachable(text: string): string {
  return text.startsWith('--host-resolver-rules=') ? `${text},EXCLUDE *.${RELAY_DOMAIN}` : text
}

/** Without a screen there is nothing to show the windows on; `DEVSHELL_HEADLESS` decides against the guess. */
export function isHeadless(env: NodeJS.ProcessEnv = process.env): boolean {
  if (env.DEVSHELL_HEADLESS) return env.DEVSHELL_HEADLESS !== '0'
  return process.platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY
}

/** What is still to be asked of Chromium when the client ends. */
export const beforeClose: (() => Promise<void>)[] = []

/** What pages have stored is on disk afterwards. */
export async function closeBrowser(): Promise<void> {
  const chromium = await running
  await Promise.allSettled(beforeClose.map(ask => ask())) // after a crash of Chromium there is nothing to ask
  await chromium?.close()
}
