/**
 * Starts and stops the bot helper, a program that runs beside the client with this device's sealed credential.
 * The client does not keep it alive: the workspace page asks for a new start when the device is offline.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import os from 'node:os'
import { buildEnv } from '../../foundation/build-env'
import type { Credential } from '../../foundation/identity/credential'
import { killTree, killTreeSync } from '../../lib/process-tree'
import { textOf } from '../../lib/values'
import { resolveOvbotBin } from './paths'

export interface OvbotResult {
  succ: boolean
  reason?: string
  pid?: number
}

export interface OvbotManagerOptions extends Pick<Credential, 'sealCredential'> {
  env?: NodeJS.ProcessEnv
}

export type OvbotManager = ReturnType<typeof createOvbotManager>

const log = (line: string) => console.log(`[ovbot] ${line}`)

export function createOvbotManager({ sealCredential, env = process.env }: OvbotManagerOptions) {
  let managed: ChildProcess | undefined
  let isShutDown = false

  return {
    /** `data` is "mid:qid". Throws when the credential cannot be sealed. */
    startOvbot({ data, extra }: { data?: unknown; extra?: unknown }): OvbotResult {
      if (managed) {
        log(`start skipped: managed ovbot already running (pid=${managed.pid})`)
        return { succ: true, reason: 'already-running', pid: managed.pid }
      }
      const [, mid, qid] = /^([^:]+):(.+)$/s.exec(textOf(data)) ?? []
      if (!mid || !qid) {
        log('start rejected: bad data (expect "mid:qid")')
        return { succ: false, reason: 'bad-data' }
      }
      const executable = resolveOvbotBin({ env })
      if (!executable) {
        log(
          'start failed: ovbot binary not found; set ORVO_OVBOT_BIN or place it under build/ovbot/',
        )
        return { succ: false, reason: 'binary-missing' }
      }

      const credential = sealCredential(mid, qid, buildEnv())
      const extras = (Array.isArray(extra) ? extra : []).map(textOf).filter(Boolean)
      // A page lives on while the client quits, and nobody would end a helper that it starts then.
      managed = isShutDown ? undefined : launch(executable, credential, extras)
      return managed ? { succ: true, pid: managed.pid } : { succ: false, reason: 'spawn-failed' }
    },

    stopOvbot: (): OvbotResult =>
      stopManaged() ? { succ: true, reason: 'killed-managed' } : stopForeignInstance(),

    /** False when this client has started none. */
    stopManaged,

    /** For the quit. A helper that this client did not start keeps running. */
    shutdownOvbot() {
      isShutDown = true
      if (!managed) return
      log('shutdown: kill managed ovbot (sync)')
      killTreeSync(managed)
      managed = undefined
    },

    getOvbotStatus: () => ({ managed: !!managed, pid: managed?.pid ?? null }),
  }

  function stopManaged(): boolean {
    if (!managed) return false
    log(`stop managed ovbot (pid=${managed.pid})`)
    killTree(managed)
    managed = undefined
    return true
  }

  /** Undefined when the system did not start the program. */
  function launch(executable: string, credential: string, extras: string[]) {
    log(`spawn ${executable} start --mid <credential> ${extras.join(' ')}`)
    const home = os.homedir()
    const child = spawn(executable, ['start', '--mid', credential, ...extras], {
      env: { ...env, HOME: env.HOME || home, USERPROFILE: env.USERPROFILE || home },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    })
    const forget = (line: string) => {
      log(line)
      if (managed === child) managed = undefined
    }
    child.on('exit', (code, signal) => forget(`ovbot exited code=${code} signal=${signal}`))
    child.on('error', error => forget(`spawn error: ${error.message}`))
    if (!child.pid) return

    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].setEncoding('utf8').on('data', (chunk: string) => {
        if (chunk.trim()) log(`[${stream}] ${chunk.trim()}`)
      })
    }
    return child
  }

  /** The helper finds an instance of an earlier run by its own process-id file. */
  function stopForeignInstance(): OvbotResult {
    const executable = resolveOvbotBin({ env })
    if (!executable) return { succ: false, reason: 'binary-missing' }
    log('stop: no managed child; run `ovbot stop` for external instance')
    try {
      const child = spawn(executable, ['stop'], { env, stdio: 'ignore', windowsHide: true })
      child.on('error', () => {}) // a program that didn't start has no pid, which the next line sees
      if (child.pid) return { succ: true, reason: 'cli-stop' }
    } catch {
      // Some failures to start are thrown; the page gets the same reason.
    }
    return { succ: false, reason: 'stop-spawn-failed' }
  }
}
