/** The one Chromium program behind all windows of this client. */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { getPath } from '../app/app-paths.ts'
import { chromiumSwitches } from '../app/command-line.ts'
import { type Chromium, startChromium } from './chromium.ts'

/** Under it the layer answers pages itself, see relay.ts. */
export const RELAY_DOMAIN = 'devshell.localhost'

// The shell's own: pages that are files may load their modules and read their neighbours.
const SHELL_SWITCHES = ['--allow-file-access-from-files']

let running: Promise<Chromium> | undefined

/** Started on first use, with the folder and the switches the client has chosen by then. */
export function browser(): Promise<Chromium> {
  running ??= start()
  return running
}

async function start(): Promise<Chromium> {
  const profileFolder = path.join(getPath('sessionData'), 'Chromium')
  await endOfEarlierBrowser(profileFolder)
  const chromium = startChromium({
    profileFolder,
    headless: isHeadless(),
    switches: [...SHELL_SWITCHES, ...chromiumSwitches.map(keepRelayReachable)],
  })
  await mkdir(profileFolder, { recursive: true })
  await writeFile(ownerFile(profileFolder), String(chromium.process.pid))
  await chromium.send('Browser.getVersion').catch(cause => {
    throw new Error(`Chromium did not start, or another one uses ${profileFolder}`, { cause })
  })
  return chromium
}

/** That of a killed client needs a moment to end, and two cannot share a profile. */
export async function endOfEarlierBrowser(profileFolder: string): Promise<void> {
  const read = (file: string) => readFile(file, 'utf8').catch(() => '')
  const commandLine = `/proc/${await read(ownerFile(profileFolder))}/cmdline`
  const deadline = Date.now() + 5000
  // Meanwhile the number may be another program's.
  while ((await read(commandLine)).includes(profileFolder)) {
    if (Date.now() > deadline) return
    await setTimeout(20)
  }
  // After a power failure Chromium would believe its own lock, if the computer has another name now.
  await rm(path.join(profileFolder, 'SingletonLock'), { force: true })
}

/** Has the number of the process that uses the profile. */
const ownerFile = (profileFolder: string) => path.join(profileFolder, 'devshell.pid')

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
