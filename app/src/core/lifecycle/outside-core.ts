/**
 * Watches a core that the client neither starts nor ends: a service of the system, or one that the user runs by hand.
 * It counts from the moment at which the system confirms that its process listens on the port.
 */
import {
  type CoreHealthResponse,
  type HealthProbeOptions,
  type HealthProbeResult,
  isProbeResourceExhaustion,
} from '../supervisor/probes'

const LOOK_INTERVAL_MS = 10_000
/** A core with several long tasks answers late. */
const LOOK_TIMEOUT_MS = 5000
const FAILURE_THRESHOLD = 3

export interface OutsideCoreOptions {
  probe: (options: HealthProbeOptions) => Promise<HealthProbeResult>
  isPortOpen: () => Promise<boolean>
  /** Whether the process that the answer names really listens there, and may be trusted. */
  isConfirmed: (core: CoreHealthResponse) => Promise<boolean>
  isAlive: (pid: number) => boolean
  /** Whether the client has a core of its own. There is nothing to watch then. */
  hasOwnCore: () => boolean
  /** Called for every such core, and for each of its starts. */
  onFound: () => void
  /** The core that was found last has ended, or another one has taken its place. */
  onGone?: () => void
}

export function createOutsideCore(options: OutsideCoreOptions) {
  let watch: AbortController | undefined
  let core: CoreHealthResponse | undefined
  let failures = 0
  let timer: NodeJS.Timeout | undefined
  let looking: Promise<void> = Promise.resolve()

  return {
    start() {
      if (watch) return
      watch = new AbortController()
      void look()
    },

    stop() {
      watch?.abort()
      watch = undefined
      clearTimeout(timer)
    },

    look,
    /** Undefined without a living core. */
    runMode: () => (core && options.isAlive(core.pid) ? core.runMode : undefined),
  }

  /** Never rejects. A look under way may have missed what the caller wants to find, so another one follows it. */
  function look(): Promise<void> {
    looking = looking.then(async () => {
      const signal = watch?.signal
      if (!signal) return
      clearTimeout(timer)
      const found = options.hasOwnCore() ? undefined : await identify(signal).catch(() => undefined)
      if (signal.aborted) return
      timer = setTimeout(look, LOOK_INTERVAL_MS).unref()
      if (found === core) return
      if (core) options.onGone?.()
      core = found
      if (found) options.onFound()
    })
    return looking
  }

  async function identify(signal: AbortSignal) {
    if (!core && !(await options.isPortOpen())) return
    const result = await options.probe({ timeoutMs: LOOK_TIMEOUT_MS, signal })
    if (!result.ok) {
      if (!isProbeResourceExhaustion(result)) failures++
      return failures < FAILURE_THRESHOLD ? core : undefined
    }
    failures = 0
    const { pid, runMode } = result.payload
    if (pid === core?.pid) return core
    return runMode !== 'child' && (await options.isConfirmed(result.payload))
      ? result.payload
      : undefined
  }
}
