/** Lets a start with everything in place skip the choice among candidates, and keeps the index for it. */
import path from 'node:path'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import type { CatalogLookup } from '../archives/catalog'
import {
  archiveIdentity,
  archiveIdentityMismatchReason,
  sameArchiveIdentity,
  samePathToken,
} from '../archives/fingerprint'
import { type ResourceSpec, resourceDirName } from '../registry'
import { readActiveCandidate } from './candidates'
import { pathExists, readJson } from './deployed-tree'
import { sameIdentity } from './identity'
import {
  activeDeployment,
  type IdentityTrace,
  type ResourceDeployment,
} from './resource-deployment'
import {
  type CoreFolders,
  type RuntimeHost,
  resolveBundledArchivePath,
  resolvePlatformDir,
  resolveRuntimeDir,
} from './resource-paths'
import {
  type FallbackReason,
  type IndexRecord,
  indexedArchiveIdentity,
  indexedRecordOf,
  indexMismatchReason,
  normalizeIndexedArchive,
  FALLBACK_REASONS as REASONS,
  STARTUP_INDEX_SCHEMA_VERSION,
  startupIndexPath,
  writeStartupIndex,
} from './startup-index'

/**
 * `Binaries` is handed through to the callbacks, and what `attachSharedRuntime` resolves to
 * becomes the `shared` argument of `buildPreparedRecord`.
 */
interface FastStartupOptions<Binaries, Shared, Prepared> extends RuntimeHost {
  runtimeResources: readonly ResourceSpec[]
  log(message: string): void
  getPending(artifact: string): unknown
  catalogIdentityFor(artifact: string, archivePath: string): Promise<CatalogLookup>
  attachSharedRuntime: (binaries: Binaries, deployments: ResourceDeployment[]) => Promise<Shared>
  buildPreparedRecord: (
    binaries: Binaries,
    deployments: ResourceDeployment[],
    shared: Shared,
  ) => Prepared
}

/**
 * `catalogReason` stays null unless the catalog was asked and did not confirm the archive.
 */
export interface IndexMiss {
  fallbackReason: FallbackReason
  catalogReason: FallbackReason | null
  /** Absent for a reason of the whole index. */
  artifact?: string
}

/**
 * The variants are told apart by the presence of a key, so none may carry the key that marks
 * another, not even as undefined.
 */
export type Reuse = { deployment: ResourceDeployment } | { optionalMissing: true } | IndexMiss

type FastObservation = ReturnType<typeof observe>

interface FastHit<Prepared> {
  ready: Prepared
  hits: number
  /** Counts an optional runtime that is absent too. */
  total: number
  observations: FastObservation[]
}

/**
 * The functions share the options and one index path, fixed here. The folders come with each call
 * instead, so an installation that has moved is looked up where it is now.
 */
export function createFastStartup<Binaries extends CoreFolders, Shared, Prepared>(
  options: FastStartupOptions<Binaries, Shared, Prepared>,
) {
  const { platform, arch, runtimeResources, log } = options
  const indexPath = startupIndexPath(options)

  /** Rejects only when the shared environments cannot be prepared. */
  async function tryFastStartup(binaries: Binaries): Promise<FastHit<Prepared> | IndexMiss> {
    const index = readJson(indexPath)
    const reason = whyNoFastPath(index)
    if (reason) return miss(reason)
    const deployments: ResourceDeployment[] = []
    const observations: FastObservation[] = []
    // One miss gives up the whole fast start: with two runtimes, a hit on the first is dropped
    // when the second misses. Nothing has been written by then, so the caller can begin afresh.
    for (const spec of runtimeResources) {
      const startedAt = steadyNow()
      const reuse = await reuseIndexedDeployment(binaries, spec, index)
      if ('optionalMissing' in reuse) continue
      if (!('deployment' in reuse)) return { ...reuse, artifact: spec.artifact }
      deployments.push(reuse.deployment)
      observations.push(observe(reuse.deployment, steadyNow() - startedAt))
    }
    const names = deployments.map(({ artifact, version }) => `${artifact}@${version}`)
    log(`startup resource index hit: ${names.join(', ')}`)
    // Comes before the index is written, so a rejection here leaves the old index untouched.
    const shared = await options.attachSharedRuntime(binaries, deployments)
    // Stores the archive's present folder and time, so that a catalog hit need not be repeated at
    // the next start. The result is ignored: a failed write does not cost the hit.
    persistStartupIndex(binaries, deployments, { complete: true })
    const ready = options.buildPreparedRecord(binaries, deployments, shared)
    return { ready, hits: deployments.length, total: runtimeResources.length, observations }
  }

  function whyNoFastPath(index: unknown): FallbackReason | null {
    // `readJson` gives null for an absent file and for a broken one alike, so the path itself is
    // looked at to tell them apart.
    if (!index) return pathExists(indexPath) ? REASONS.INDEX_UNREADABLE : REASONS.INDEX_MISSING
    const fields = fieldsOf(index)
    // Version 3 was written only at the end of a preparation.
    const isComplete = fields.schemaVersion === 3 || fields.complete === true
    return indexMismatchReason(fields, options) ?? (isComplete ? null : REASONS.INDEX_INCOMPLETE)
  }

  /** Also serves the slow path, with an index that need not be complete. */
  async function reuseIndexedDeployment(
    binaries: CoreFolders,
    spec: ResourceSpec,
    index: unknown,
  ): Promise<Reuse> {
    // Repeated after `whyNoFastPath`, because the slow path calls this function directly.
    const reason = indexMismatchReason(index, options)
    if (reason) return miss(reason)
    // A waiting download may be newer than the deployed tree, and that choice belongs to the slow
    // path. For a runtime without online updates it is ignored.
    if (spec.onlineUpdateEnabled && options.getPending(spec.artifact)) {
      return miss(REASONS.PENDING_PRESENT)
    }
    const destinationDir = path.join(resolveRuntimeDir(binaries, options), resourceDirName(spec))
    const active = readActiveCandidate(destinationDir, spec)
    const record = indexedRecordOf(index, spec.artifact, options)
    const archivePath = resolveBundledArchivePath(resolvePlatformDir(binaries), spec)
    // All three traces must be lacking: a valid manifest, a record and an archive. If one exists,
    // the checks below turn the case into a miss, and so a newly added archive is not overlooked.
    if (spec.optional && !active && !record && !archiveIdentity(archivePath)) {
      return { optionalMissing: true }
    }
    if (!active?.complete) return miss(REASONS.ACTIVE_INCOMPLETE)
    if (!record) return miss(REASONS.INDEX_RESOURCE_MISSING)
    if (!samePathToken(path.resolve(textOf(record.activePath)), destinationDir, platform)) {
      return miss(REASONS.ACTIVE_PATH_MISMATCH)
    }
    // An equal version is not enough: the same version can be deployed with other content.
    if (record.version !== active.version || !sameIdentity(record.identity, active.identity)) {
      return miss(REASONS.ACTIVE_IDENTITY_MISMATCH)
    }
    // Comes last, since it is the one step that may have to wait for the catalog.
    const trace = await recogniseArchive(spec.artifact, archivePath, record)
    return 'fallbackReason' in trace ? trace : { deployment: activeDeployment(active, trace) }
  }

  async function recogniseArchive(
    artifact: string,
    archivePath: string,
    record: Fields,
  ): Promise<IdentityTrace | IndexMiss> {
    const present = archiveIdentity(archivePath)
    const recorded = normalizeIndexedArchive(record.bundledArchive)
    // The recorded source is carried along, so an identity once read from a manifest is still
    // reported as such after later hits. `present` goes with it for `recordOf` to compare with the
    // file found when the index is written.
    const trace = {
      identitySource: recorded?.identitySource || 'manifest',
      catalogHit: false,
      bundledIdentity: indexedArchiveIdentity(recorded, artifact),
      bundledArchiveState: present,
    }
    // The record was made while the archive was gone. One that is there now was never examined, so
    // it is a miss; continued absence is the expected state and passes.
    if (record.archiveRemoved === true) {
      if (present) return miss(REASONS.ARCHIVE_NAME_MISMATCH)
      return { ...trace, identitySource: 'index', bundledIdentity: null }
    }
    if (!present) return miss(REASONS.ARCHIVE_MISSING)
    const reason = archiveIdentityMismatchReason(present, recorded, platform)
    if (!reason) return trace
    // Only a new time can be excused, and only with a recorded identity to compare. A changed size
    // or name misses at once, without asking the catalog.
    if (reason !== REASONS.ARCHIVE_MTIME_MISMATCH || !trace.bundledIdentity) return miss(reason)

    // A package that was built again differs only in its times, and the catalog can vouch for it.
    // It is compared with the archive's identity: the deployed one may be a newer online update.
    const listed = await options.catalogIdentityFor(artifact, archivePath)
    if (!listed.identity) return miss(reason, listed.reason)
    if (!sameIdentity(listed.identity, trace.bundledIdentity)) {
      return miss(reason, REASONS.CATALOG_IDENTITY_MISMATCH)
    }
    return { ...trace, identitySource: 'catalog', catalogHit: true }
  }

  /** True when every deployment got its record. An index that cannot be written never fails a start. */
  function persistStartupIndex(
    binaries: CoreFolders,
    deployments: readonly ResourceDeployment[],
    { complete = false } = {},
  ): boolean {
    try {
      const records = deployments.flatMap(deployment => {
        const record = recordOf(binaries, deployment)
        return record ? [[deployment.artifact, record] as const] : []
      })
      // With two deployments and one record, the index is written with `complete` false and the
      // result is false. The slow path can still reuse that one record, while the fast path
      // refuses the index.
      const isWhole = records.length === deployments.length
      writeStartupIndex(indexPath, {
        schemaVersion: STARTUP_INDEX_SCHEMA_VERSION,
        platform,
        arch,
        complete: complete && isWhole,
        resources: Object.fromEntries(records),
        preparedAt: new Date().toISOString(),
      })
      return isWhole
    } catch (error) {
      log(`startup resource index write deferred: ${errorMessage(error)}`)
      return false
    }
  }

  function recordOf(binaries: CoreFolders, deployment: ResourceDeployment): IndexRecord | null {
    const { artifact, version, identity, destinationDir, identitySource } = deployment
    // Without a record the index stays incomplete, so the next start goes through the slow path
    // again.
    if (deployment.deployError) return null
    // The deployment must belong to one of `runtimeResources`; the assertion relies on it.
    const spec = runtimeResources.find(spec => spec.artifact === artifact)!
    const present = archiveIdentity(resolveBundledArchivePath(resolvePlatformDir(binaries), spec))
    // A missing archive is accepted only where the installation declares its archives disposable.
    // Elsewhere the deployment gets no record.
    if (!present && !binaries.runtimeArchivesDisposable) return null
    // A finalized update replaces the archive: what was learnt of the old file is not true of it.
    const isSameFile = sameArchiveIdentity(present, deployment.bundledArchiveState, platform)
    const known = isSameFile ? deployment.bundledIdentity : null
    // `bundledArchive` is null exactly when `archiveRemoved` is true. `recogniseArchive` reads
    // that flag before it compares any file.
    return {
      version,
      identity,
      activePath: destinationDir,
      bundledArchive: present && { ...present, identitySource, identity: known },
      archiveRemoved: !present,
    }
  }

  return {
    startupIndexPath: () => indexPath,
    tryFastStartup,
    reuseIndexedDeployment,
    persistStartupIndex,
  }
}

function miss(fallbackReason: FallbackReason, catalogReason: FallbackReason | null = null) {
  return { fallbackReason, catalogReason }
}

/**
 * The counters are constant zeros because a hit opens no archive and extracts nothing; the fields
 * that vary are the runtime, the source, the catalog hit and the time taken.
 */
function observe({ artifact, identitySource, catalogHit }: ResourceDeployment, durationMs: number) {
  return {
    resource: artifact,
    outcome: 'index' as const,
    identitySource,
    catalogHit,
    catalogReason: null,
    fallbackReason: null,
    manifestReads: 0,
    extracts: 0,
    sevenZipSpawns: 0,
    durationMs,
  }
}
