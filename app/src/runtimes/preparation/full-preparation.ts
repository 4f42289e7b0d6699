/** The slow path of a preparation: every runtime is checked or deployed, then the shared environments are made. */
import os from 'node:os'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { throwIfAborted } from '../archives/archive-error'
import { limitSevenZipThreads } from '../archives/seven-zip-runner'
import type { ResourceDeployment } from '../deployment/resource-deployment'
import type { CoreFolders } from '../deployment/resource-paths'
import type { ResourceSpec } from '../registry'
import {
  buildPreparedRecord,
  type PreparationServices,
  type SharedRuntime,
} from './preparation-context'
import { createRuntimeStep, type PreparedRuntime } from './runtime-step'

const MIN_CPUS_FOR_TWO_SLOTS = 4
/** With two slots: Git takes longest, and meanwhile the other slot does what the shared environments need. */
const TWO_SLOT_ORDER = ['git', 'python', 'node', 'codex']

/**
 * If a runtime or the shared environments fail, the error leaves here before any finalize runs and
 * before the startup index is marked complete.
 */
export async function prepareFully(
  binaries: CoreFolders,
  signal: AbortSignal,
  services: PreparationServices,
) {
  const { log, startupIndex } = services
  const { deployments, observations, shared } = await prepareAll(binaries, signal, services)
  const names = deployments.map(
    deployed => `${deployed.artifact}@${deployed.version}[deployment=${modeOf(deployed)}]`,
  )
  log(`resources ready: ${names.join(', ')}`)
  for (const { artifact, finalize } of deployments) {
    try {
      // Runs one after another, once the shared environments are made. A failure is only logged,
      // and the preparation still counts as complete.
      await finalize?.()
    } catch (error) {
      log(`pending finalize deferred for ${artifact}: ${errorMessage(error)}`)
    }
  }
  startupIndex.persistStartupIndex(binaries, deployments, { complete: true })
  return {
    ready: buildPreparedRecord(binaries, deployments, shared),
    hits: observations.filter(({ outcome }) => outcome === 'reuse').length,
    total: observations.length,
    observations,
    account: deployments.map(deployed => `${deployed.artifact}:${modeOf(deployed)}`).join(),
  }
}

function modeOf({ changed }: ResourceDeployment) {
  return changed ? 'deployed' : 'reused'
}

async function prepareAll(
  binaries: CoreFolders,
  signal: AbortSignal,
  services: PreparationServices,
) {
  const { log, sharedRuntime, startupIndex, target } = services
  const { slots, cpuCount } = planSlots(target.platform, services.capacity)
  // Called with no arguments of its own, just to learn the thread limit for the log.
  const [threads] = limitSevenZipThreads([], cpuCount)
  log(`[startup] stage=resource-schedule concurrency=${slots} seven_zip_limit=${threads}`)

  const prepareRuntime = createRuntimeStep(binaries, cpuCount, services)
  // Shared by the slots. Taking from it is synchronous, so no runtime is prepared twice.
  const queue = inWorkingOrder(target.runtimeResources, slots)
  const prepared = new Map<string, PreparedRuntime>()
  const group = createWorkGroup(signal)
  let sharing: Promise<SharedRuntime> | undefined

  for (let slot = 0; slot < slots; slot++) group.start(workOff)
  await group.settled()
  // Needed with one slot, or if Python or Node.js was not prepared; otherwise the environments
  // were begun earlier and this call returns at once.
  group.start(share)
  await group.settled()
  // Must come before sharing is awaited: after a failure or an abort, share may never have started
  // and sharing would be undefined.
  group.throwFailure()
  const observations = Array.from(prepared.values(), ({ observation }) => observation)
  return { deployments: deployments(), observations, shared: await sharing! }

  async function workOff() {
    for (let spec = queue.shift(); spec && !group.stop.aborted; spec = queue.shift()) {
      const runtime = await prepareRuntime(spec, group.stop)
      if (!runtime) continue
      prepared.set(spec.artifact, runtime)
      // Saved after each runtime but marked incomplete, so the finished ones are on record if the
      // preparation stops here.
      startupIndex.persistStartupIndex(binaries, deployments(), { complete: false })
      // Doesn't wait for Git, so attach may get a list without it. The condition can hold again
      // for a later runtime, and share ignores the repeat.
      if (slots > 1 && prepared.has('python') && prepared.has('node')) group.start(share)
    }
  }

  /** Takes no abort signal: a Python that is making an environment is never killed. */
  async function share() {
    if (sharing) return
    const startedAt = steadyNow()
    log('[startup] stage=shared-runtime state=start')
    // Set before the first await, so that a second call sees it.
    sharing = sharedRuntime.attach(binaries, deployments())
    await sharing
    log(`[startup] stage=shared-runtime state=done duration_ms=${steadyNow() - startedAt}`)
  }

  function deployments(): ResourceDeployment[] {
    // Follows the target's order, not the order of completion, and leaves out what is not prepared
    // yet.
    return target.runtimeResources.flatMap(spec => prepared.get(spec.artifact)?.deployment ?? [])
  }
}

/**
 * Runs several pieces of work at once. The first error stops them all, and is thrown once nothing writes to disk any
 * more.
 */
function createWorkGroup(signal: AbortSignal) {
  const failure = new AbortController() // keeps the first reason
  const stop = AbortSignal.any([signal, failure.signal])
  const running = new Set<Promise<void>>()

  return {
    stop,

    start(work: () => Promise<void>) {
      // After a failure or an abort new work is dropped silently; throwFailure reports the reason
      // later.
      if (stop.aborted) return
      const done = work()
        .catch(error => failure.abort(error))
        .finally(() => running.delete(done))
      running.add(done)
    },

    async settled() {
      // A loop, because running work may start more: a slot starts share.
      while (running.size > 0) await Promise.all(running)
    },

    throwFailure() {
      // A failure of the work is thrown in preference to the caller's abort.
      failure.signal.throwIfAborted()
      throwIfAborted(signal)
    },
  }
}

/** 7-Zip uses one thread less than the count it is given; two slots share all processors but one. */
function planSlots(
  platform: string,
  { installPrewarm, cpuCount }: PreparationServices['capacity'],
) {
  const processors = cpuCount ?? os.availableParallelism()
  if (!installPrewarm || platform !== 'win32' || processors < MIN_CPUS_FOR_TWO_SLOTS) {
    return { slots: 1, cpuCount: processors }
  }
  // With 8 processors each slot is given 4, so each 7-Zip uses 3 threads, 6 of the 7 shared out.
  // With 4 processors it is 2 and 1.
  return { slots: 2, cpuCount: Math.floor((processors - 1) / 2) + 1 }
}

function inWorkingOrder(specs: readonly ResourceSpec[], slots: number): ResourceSpec[] {
  // An artifact not in the list finds itself at the end, so it ranks after the named ones; the
  // sort is stable and keeps several such in their given order.
  const rank = ({ artifact }: ResourceSpec) => [...TWO_SLOT_ORDER, artifact].indexOf(artifact)
  // A copy in both cases, as the slots empty the queue and the target's own list must stay whole.
  return slots === 1 ? [...specs] : specs.toSorted((one, other) => rank(one) - rank(other))
}
