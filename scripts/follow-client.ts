/**
 * Stays with a started client through its restarts. A restarted client is nobody's child, so it is found by the line that
 * every client logs when it takes the instance lock.
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'

const RESTART_MS = 8000
const LOOK_EVERY_MS = 200
/** One Ctrl+C comes from the terminal, and again through npm. */
const SAME_SIGNAL_MS = 1000
/** Of three signals that each come this soon after the last, the third kills even a client that hangs. */
const IN_A_ROW_MS = 3000
/** Whoever still runs this long after a signal has cancelled the quit, and may restart again. */
const QUIT_MS = 15_000

/** Resolves with the first client's exit code once the last one has ended. Signals go to the client, which may ask first. */
export async function followClient(first: ChildProcess, logFolder: string): Promise<number> {
  const known = new Set([...lockHolders(logFolder), first.pid])
  let current = first.pid
  let signalsInARow = 0
  let lastSignalAt = 0
  const isQuitting = () => Date.now() - lastSignalAt < QUIT_MS
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, endCurrent)

  const [code] = await once(first, 'exit')
  for (current = await successor(); current; current = await successor()) {
    known.add(current)
    if (isQuitting()) send(current, 'SIGTERM')
    while (send(current, 0)) await setTimeout(LOOK_EVERY_MS)
  }
  return code ?? 1

  function endCurrent() {
    const pause = Date.now() - lastSignalAt
    if (pause < SAME_SIGNAL_MS) return
    signalsInARow = pause < IN_A_ROW_MS ? signalsInARow + 1 : 1
    lastSignalAt = Date.now()
    // On Windows every signal kills, and the first client has Ctrl+C from the console.
    const hasIt = signalsInARow === 1 && process.platform === 'win32' && current === first.pid
    if (current && !hasIt) send(current, signalsInARow < 3 ? 'SIGTERM' : 'SIGKILL')
  }

  async function successor(): Promise<number | undefined> {
    current = undefined
    for (let waited = 0; ; waited += LOOK_EVERY_MS) {
      const pid = lockHolders(logFolder).findLast(pid => !known.has(pid))
      if (pid || isQuitting() || waited >= RESTART_MS) return pid
      await setTimeout(LOOK_EVERY_MS)
    }
  }
}

function lockHolders(logFolder: string): number[] {
  const newest = fs.globSync('*/*/*/*[0-9].log', { cwd: logFolder }).sort().at(-1)
  const log = newest ? fs.readFileSync(path.join(logFolder, newest), 'utf8') : ''
  return Array.from(log.matchAll(/stage=single-instance outcome=acquired pid=(\d+)/g), ([, pid]) =>
    Number(pid),
  )
}

/** False when there is no such process any more. */
function send(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal)
  } catch {
    return false
  }
}
