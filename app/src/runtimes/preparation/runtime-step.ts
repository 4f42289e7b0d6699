/** Brings one runtime in place: as the startup index remembers it, else through the deployer. */
import path from 'node:path'
import { steadyNow } from '../../lib/clock'
import { readArchiveJson, runArchiveExtract } from '../archives/extractor'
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
import type { PreparationServices } from './preparation-context'
import type { ArchiveCounts } from './telemetry'

/**
 * The deployment itself, along with the flat record of how it came about.
 */
export interface PreparedRuntime {
  deployment: ResourceDeployment
  observation: ReturnType<typeof observe>
}

/**
 * Does the work that is common to all runtimes once, then returns a function that handles one spec
 * per call. The calls share the index read here and one deployer.
 */
export function createRuntimeStep(
  binaries: CoreFolders,
  cpuCount: number,
  services: PreparationServices,
) {
  const { archiveCounter, startupIndex, target, telemetry, updates } = services
  const platformDir = resolvePlatformDir(binaries)
  const runtimeDir = resolveRuntimeDir(binaries, target)
  // A snapshot: a change to the index file after this point is not seen by the steps, so they all
  // decide from the same record.
  const index = readJson(startupIndex.startupIndexPath())
  const deployer = createDeployer(cpuCount, services)

  /** Null for an optional runtime that the installation does not have. */
  return async (spec: ResourceSpec, signal: AbortSignal): Promise<PreparedRuntime | null> =>
    isAbsentOptional(spec) ? null : archiveCounter.measure(counts => prepare(spec, signal, counts))

  // Asks the index first and calls the deployer only when the index offers no deployment. Either
  // way the result is observed after the work has ended, since the duration and the archive counts
  // are read at that moment.
  async function prepare(spec: ResourceSpec, signal: AbortSignal, counts: ArchiveCounts) {
    const { artifact } = spec
    const startedAt = steadyNow()
    const reuse = await startupIndex.reuseIndexedDeployment(binaries, spec, index)
    const isReused = 'deployment' in reuse
    // Looked up even on a reuse, but only the deployer gets it.
    const record = indexedRecordOf(index, artifact, target)
    const deployment = isReused
      ? reuse.deployment
      : await deployer.deployResource(platformDir, runtimeDir, spec, signal, record)
    // Null after a reuse that brings no `fallbackReason`. The observation then has a null reason
    // too, and `emitFallback` returns without writing anything.
    const miss = 'fallbackReason' in reuse ? reuse : null
    const observation = observe(deployment, { isReused, miss, counts, startedAt })
    const { fallbackReason, outcome, identitySource, catalogHit, catalogReason } = observation
    telemetry.emitFallback(
      artifact,
      fallbackReason,
      outcome,
      identitySource,
      catalogHit,
      catalogReason,
    )
    return { deployment, observation }
  }

  // Absent means that nothing could supply the runtime: no archive, no deployed folder and no
  // pending update. A required runtime is never absent here, so a missing archive of that kind
  // goes on to `prepare`.
  function isAbsentOptional(spec: ResourceSpec): boolean {
    if (!spec.optional || hasArchive(binaries, spec)) return false
    if (pathExists(path.join(runtimeDir, resourceDirName(spec)))) return false
    // A pending update counts only where online updates are enabled for the spec.
    return !(spec.onlineUpdateEnabled && updates.getPending(spec.artifact))
  }
}

function createDeployer(
  cpuCount: number,
  {
    archiveCounter,
    archiveTools,
    catalogIdentityFor,
    emitProgress,
    log,
    target,
    telemetry,
    updates,
  }: PreparationServices,
) {
  const { platform, runtimeResources } = target
  // Tools given in `archiveTools` replace the real extractor; one that is left undefined falls
  // back to it.
  const { extract = runArchiveExtract, readArchiveManifest = readArchiveJson } = archiveTools
  const { emitFallback, emitSls } = telemetry
  // The order of keys matters around `...updates`: an equal name in it would replace a key written
  // above it and lose to one written below.
  return createResourceDeployer({
    platform,
    log,
    emitFallback,
    emitProgress,
    emitSls,
    ...updates,
    catalogIdentityFor,
    progressRanges: resourceProgressRanges(runtimeResources),
    archiveDeployer: createArchiveDeployer({ platform, log, report: emitSls }),
    runtimeProbe: createRuntimeProbe(),
    // Counted before the call, so a read that fails is counted as well.
    readArchiveManifest(member) {
      archiveCounter.count('manifestReads')
      return readArchiveManifest({ ...member, platform })
    },
    extract(job) {
      // Each call adds one, whether or not the extraction succeeds. `platform` and `cpuCount`
      // follow the spread and so win over equal names in the job.
      archiveCounter.count('extracts')
      return extract({ ...job, platform, cpuCount })
    },
  })
}

/**
 * Flattens one result into a record for telemetry. `...counts` copies the numbers as they stand
 * now, so it must run after the deployment. With one manifest read and one extraction,
 * `sevenZipSpawns` is 2. Absent reasons become null, which JSON keeps, where undefined would drop
 * the key.
 */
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
    durationMs: steadyNow() - startedAt,
    sevenZipSpawns: counts.manifestReads + counts.extracts,
  }
}
