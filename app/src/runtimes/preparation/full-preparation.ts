/**
 * The slow path of a preparation: every runtime is checked or deployed, then the shared environments
 * are made. The first error stops new work, but is thrown only when nothing writes to disk any more.
 */
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { abortReason } from '../archives/archive-error'
import { limitSevenZipThreads } from '../archives/seven-zip-runner'
import { pathExists, readJson } from '../deployment/deployed-tree'
import type { IndexMiss } from '../deployment/fast-startup'
import type { ResourceDeployment } from '../deployment/resource-deployment'
import {
  type CoreFolders,
  resolvePlatformDir,
  resolveRuntimeDir,
} from '../deployment/resource-paths'
import { indexedRecordOf } from '../deployment/startup-index'
import { type ResourceSpec, resourceDirName } from '../registry'
import { hasArchive } from './needs-preparation'
import type { PreparationContext, SharedRuntime } from './preparation-context'
import type { ArchiveCounts } from './telemetry'

/** With two slots: Git takes longest, and meanwhile the other slot does what the shared environments need. */
const TWO_SLOT_ORDER = ['git', 'python', 'node', 'codex']

export async function prepareFully(
  context: PreparationContext,
  binaries: CoreFolders,
  signal: AbortSignal,
) {
  const { deployments, shared, observations } = await deployAll(context, binaries, signal)
  const names = deployments.map(
    deployed => `${deployed.artifact}@${deployed.version}[deployment=${modeOf(deployed)}]`,
  )
  context.log(`resources ready: ${names.join(', ')}`)
  for (const { artifact, finalize } of deployments) {
    try {
      await finalize?.()
    } catch (error) {
      context.log(`pending finalize deferred for ${artifact}: ${errorMessage(error)}`)
    }
  }
  context.persistStartupIndex(binaries, deployments, { complete: true })
  return { deployments, shared, observations }
}

export function modeOf({ changed }: ResourceDeployment) {
  return changed ? 'deployed' : 'reused'
}

async function deployAll(context: PreparationContext, binaries: CoreFolders, signal: AbortSignal) {
  const { runtimeResources, slots, log } = context
  const index = readJson(context.startupIndexPath())
  const runtimeDir = resolveRuntimeDir(binaries, context)
  const queue = slots === 1 ? [...runtimeResources] : runtimeResources.toSorted(byTwoSlotOrder)
  const completed = new Map<string, ResourceDeployment>()
  const observations: ReturnType<typeof observe>[] = []
  const failure = new AbortController() // keeps the first reason
  const stop = AbortSignal.any([signal, failure.signal])
  let sharing: Promise<SharedRuntime | undefined> | undefined

  const [threads] = limitSevenZipThreads([], context.extractCpuCount)
  log(`[startup] stage=resource-schedule concurrency=${slots} seven_zip_limit=${threads}`)
  await Promise.all(Array.from({ length: slots }, work))
  startSharedPreparation()
  const shared = await sharing
  failure.signal.throwIfAborted()
  if (!shared || signal.aborted) throw abortReason(signal)
  return { deployments: inRegistryOrder(), shared, observations }

  async function work() {
    while (queue.length > 0 && !stop.aborted) {
      const spec = queue.shift()!
      await context.counter.measure(counts => deployOne(spec, counts)).catch(failPreparation)
    }
  }

  async function deployOne(spec: ResourceSpec, counts: ArchiveCounts) {
    if (isAbsentOptional(spec)) return
    const startedAt = Date.now()
    const reuse = context.reuseIndexedDeployment(binaries, spec, index)
    const isReused = 'deployment' in reuse
    const deployment = isReused ? reuse.deployment : await deploy(spec)
    const miss = 'fallbackReason' in reuse ? reuse : null
    const seen = observe(deployment, { isReused, miss, counts, startedAt })
    observations.push(seen)
    const { fallbackReason, outcome, identitySource, catalogHit, catalogReason } = seen
    context.emitFallback(
      spec.artifact,
      fallbackReason,
      outcome,
      identitySource,
      catalogHit,
      catalogReason,
    )

    completed.set(spec.artifact, deployment)
    context.persistStartupIndex(binaries, inRegistryOrder(), { complete: false })
    if (slots > 1 && completed.has('python') && completed.has('node')) startSharedPreparation()
  }

  function deploy(spec: ResourceSpec) {
    const record = indexedRecordOf(index, spec.artifact, context)
    return context.deployResource(resolvePlatformDir(binaries), runtimeDir, spec, stop, record)
  }

  function isAbsentOptional(spec: ResourceSpec): boolean {
    if (!spec.optional || hasArchive(binaries, spec)) return false
    if (pathExists(path.join(runtimeDir, resourceDirName(spec)))) return false
    return !(spec.onlineUpdateEnabled && context.getPending(spec.artifact))
  }

  /** It gets no signal: a Python that is making an environment is never killed. */
  function startSharedPreparation() {
    if (!stop.aborted) sharing ??= prepareShared().catch(failPreparation)
  }

  async function prepareShared() {
    const startedAt = Date.now()
    log('[startup] stage=shared-runtime state=start')
    const shared = await context.attachShared(binaries, inRegistryOrder())
    log(`[startup] stage=shared-runtime state=done duration_ms=${Date.now() - startedAt}`)
    return shared
  }

  function failPreparation(error: unknown): undefined {
    failure.abort(error)
  }

  function inRegistryOrder(): ResourceDeployment[] {
    return runtimeResources.flatMap(spec => completed.get(spec.artifact) ?? [])
  }
}

function byTwoSlotOrder(one: ResourceSpec, other: ResourceSpec): number {
  const rank = ({ artifact }: ResourceSpec) => [...TWO_SLOT_ORDER, artifact].indexOf(artifact)
  return rank(one) - rank(other)
}

function observe(
  deployment: ResourceDeployment,
  work: { isReused: boolean; miss: IndexMiss | null; counts: ArchiveCounts; startedAt: number },
) {
  const { isReused, miss, counts, startedAt } = work
  return {
    resource: deployment.artifact,
    outcome: isReused ? 'reuse' : 'deploy',
    identitySource: deployment.identitySource,
    catalogHit: deployment.catalogHit,
    catalogReason: deployment.bundledFallbackReason ?? miss?.catalogReason ?? null,
    pendingIdentitySource: deployment.pendingIdentitySource ?? null,
    fallbackReason: miss?.fallbackReason ?? null,
    ...counts,
    durationMs: Date.now() - startedAt,
    sevenZipSpawns: counts.manifestReads + counts.extracts,
  }
}
