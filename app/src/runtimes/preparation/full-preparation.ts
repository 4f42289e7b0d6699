/**
 * The slow path of a preparation: every runtime is checked or deployed, then the shared environments
 * are made. The first error stops new work, but is thrown only when nothing writes to disk any more.
 */
import os from 'node:os'
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { abortReason } from '../archives/archive-error'
import { readArchiveJson, runArchiveExtract } from '../archives/extractor'
import { limitSevenZipThreads } from '../archives/seven-zip-runner'
import { createArchiveDeployer } from '../deployment/archive-deployer'
import { pathExists, readJson } from '../deployment/deployed-tree'
import type { IndexMiss } from '../deployment/fast-startup'
import { createResourceDeployer } from '../deployment/resource-deployer'
import type { ResourceDeployment } from '../deployment/resource-deployment'
import {
  type CoreFolders,
  resolvePlatformDir,
  resolveRuntimeDir,
} from '../deployment/resource-paths'
import { createRuntimeProbe } from '../deployment/runtime-probe'
import { indexedRecordOf } from '../deployment/startup-index'
import { type ResourceSpec, resourceDirName, resourceProgressRanges } from '../registry'
import { hasArchive } from './needs-preparation'
import {
  buildPreparedRecord,
  type PreparationContext,
  type SharedRuntime,
} from './preparation-context'
import type { ArchiveCounts } from './telemetry'

const MIN_CPUS_FOR_TWO_SLOTS = 4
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

async function deployAll(context: PreparationContext, binaries: CoreFolders, signal: AbortSignal) {
  const { runtimeResources, log } = context
  const { slots, extractCpuCount } = planSlots(context)
  const platformDir = resolvePlatformDir(binaries)
  const deployer = createDeployer(context, extractCpuCount)
  const index = readJson(context.startupIndexPath())
  const runtimeDir = resolveRuntimeDir(binaries, context)
  const queue = slots === 1 ? [...runtimeResources] : runtimeResources.toSorted(byTwoSlotOrder)
  const completed = new Map<string, ResourceDeployment>()
  const observations: ReturnType<typeof observe>[] = []
  const failure = new AbortController() // keeps the first reason
  const stop = AbortSignal.any([signal, failure.signal])
  let sharing: Promise<SharedRuntime | undefined> | undefined

  const [threads] = limitSevenZipThreads([], extractCpuCount)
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
    return deployer.deployResource(platformDir, runtimeDir, spec, stop, record)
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

/** 7-Zip uses one thread less than the count it is given; two slots share all processors but one. */
function planSlots({ platform, options }: PreparationContext) {
  const { installPrewarm, cpuCount = os.availableParallelism() } = options
  if (!installPrewarm || platform !== 'win32' || cpuCount < MIN_CPUS_FOR_TWO_SLOTS) {
    return { slots: 1, extractCpuCount: cpuCount }
  }
  return { slots: 2, extractCpuCount: Math.floor((cpuCount - 1) / 2) + 1 }
}

function createDeployer(context: PreparationContext, cpuCount: number) {
  const { platform, log, counter, options } = context
  const { extract = runArchiveExtract, readArchiveManifest = readArchiveJson } = options
  return createResourceDeployer({
    ...context,
    finalizePending: options.finalizePending ?? (() => {}),
    backfillPendingIdentity: options.backfillPendingIdentity ?? (() => false),
    progressRanges: resourceProgressRanges(context.runtimeResources),
    archiveDeployer: createArchiveDeployer({ platform, log, report: context.emitSls }),
    runtimeProbe: createRuntimeProbe(),
    readArchiveManifest(member) {
      counter.count('manifestReads')
      return readArchiveManifest({ ...member, platform })
    },
    extract(job) {
      counter.count('extracts')
      return extract({ ...job, platform, cpuCount })
    },
  })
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
