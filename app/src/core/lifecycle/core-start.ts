/** The core's start with the client, and what follows from its readiness. Nothing here holds up the main window. */
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import type { StartupTimeline } from '../../startup/timeline'
import type { CoreLifecycleSnapshot } from './lifecycle-manager'

/** A core that became reachable without a ready event gets the login after this time. */
const LATE_ACTIVATION_MS = 60_000

type StartResult = Pick<CoreLifecycleSnapshot, 'status' | 'actualMode'>

export interface CoreStartOptions {
  startLifecycle: () => Promise<CoreLifecycleSnapshot>
  /** Its `onCoreReady` delivers the login cookies again, and resolves to whether the core took them. */
  ensureCookieBridge: () => { onCoreReady(): Promise<boolean> }
  /** Called first, each time the core has become ready. */
  notifyPage: () => void
  /** False on a system for which no complete package is built. */
  isSupportedTarget: () => boolean
  isQuitting: () => boolean
  scheduleStartupTask: (task: () => void, delayMs: number) => void
  timeline: Pick<StartupTimeline, 'mark' | 'markCoreDone' | 'setContext'>
}

export type RepairAfterStartup = (result: CoreLifecycleSnapshot) => Promise<{ state: string }>

export function createCoreStart(options: CoreStartOptions) {
  const { ensureCookieBridge, isQuitting, timeline } = options
  const listeners = {
    ready: [options.notifyPage],
    loginRuntime: [] as (() => void)[],
    settled: [] as ((outcome: { repairAwaitingUser: boolean }) => void)[],
  }
  let externalLoginRuntimeActivated = false

  return {
    start,
    activateExternalLoginRuntime,

    /** Calls back each time a child core has become healthy. */
    onReady: (listener: () => void) => void listeners.ready.push(listener),
    /** Calls back once, when a login can be handed to the core. The listener must not wait for anything. */
    onLoginRuntime: (install: () => void) => void listeners.loginRuntime.push(install),
    /** Calls back once, when the start is over, however it went; not during a quit. */
    onSettled: (listener: (typeof listeners.settled)[number]) =>
      void listeners.settled.push(listener),

    handleCoreReady() {
      if (isQuitting()) return
      for (const listener of listeners.ready) guarded(listener)
      activateInBackground(true)
    },

    /** A service, or a core that the user has started, needs the login after each of its starts too. */
    handleOutsideCore() {
      if (!isQuitting()) activateInBackground(true)
    },
  }

  /** Never rejects. */
  async function start(repairAfterStartup?: RepairAfterStartup) {
    const startedAt = steadyNow()
    let repairAwaitingUser = false
    try {
      const result = await options.startLifecycle()
      if (isQuitting()) return
      if (result.status === 'running' || result.status === 'degraded') ensureCookieBridge()
      report(startedAt, result)
      const repair = await repairAfterStartup?.(result)
      repairAwaitingUser = repair?.state === 'repair-failed'
    } catch (error) {
      report(startedAt)
      console.error(`[main] core lifecycle start failed: ${errorMessage(error)}`)
    }
    if (isQuitting()) return

    guarded(ensureCookieBridge) // a sign-out must be noticed without a core too
    for (const listener of listeners.settled) guarded(() => listener({ repairAwaitingUser }))
    if (options.isSupportedTarget())
      options.scheduleStartupTask(() => activateInBackground(false), LATE_ACTIVATION_MS)
  }

  function report(startedAt: number, result?: StartResult) {
    const durationMs = steadyNow() - startedAt
    const outcome = result ? `${result.status} mode=${result.actualMode}` : 'error'
    console.log(`[startup] stage=core-lifecycle duration_ms=${durationMs} outcome=${outcome}`)
    timeline.mark('core总计', startedAt, durationMs, result ? undefined : 'error')
    if (result) timeline.setContext({ 运行模式: result.actualMode })
    timeline.markCoreDone(result?.status ?? 'error')
  }

  /** With `forceCoreSync` the core is known to be up, and logins are let in even if it refuses the browser's cookies. */
  async function activateExternalLoginRuntime({ forceCoreSync = false } = {}): Promise<boolean> {
    if (externalLoginRuntimeActivated && !forceCoreSync) return true
    if (!(await ensureCookieBridge().onCoreReady())) {
      console.log('[external-login] core sync unavailable')
      if (!forceCoreSync) return false
    }
    if (!externalLoginRuntimeActivated) {
      for (const install of listeners.loginRuntime) install()
      externalLoginRuntimeActivated = true
    }
    return true
  }

  function activateInBackground(forceCoreSync: boolean) {
    activateExternalLoginRuntime({ forceCoreSync }).catch(error =>
      console.error(`[external-login] activation failed: ${errorMessage(error)}`),
    )
  }
}

/** One step that fails must not cost the later ones their turn. */
function guarded(step: () => unknown) {
  try {
    step()
  } catch (error) {
    console.error(`[main] a step after the core start failed: ${errorMessage(error)}`)
  }
}
