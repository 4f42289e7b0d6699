/**
 * Gathers the candidates of one runtime and chooses. The index, the catalog and a pending record
 * only claim an archive's identity, which saves opening it. Before a claim leads to an extraction,
 * the archive's manifest is read and the choice is made again.
 */
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { isFile } from '../../lib/file-kind'
import { fieldsOf } from '../../lib/values'
import { throwIfAborted } from '../archives/archive-error'
import type { CatalogLookup, CatalogReason } from '../archives/catalog'
import {
  type ArchiveFingerprint,
  archiveIdentity,
  sameArchiveIdentity,
} from '../archives/fingerprint'
import type { ResourceSpec } from '../registry'
import {
  type ActiveCandidate,
  type ArchiveCandidate,
  archiveCandidate,
  type Candidates,
  type PendingRecord,
  pendingMatches,
  type Selection,
  selectCandidate,
  trustedPendingCandidate,
} from './candidates'
import {
  compareResourceVersions,
  describeIdentity,
  manifestIdentity,
  type ResourceIdentity,
  sameIdentity,
  validateResourceManifest,
} from './identity'
import type { IdentityTrace } from './resource-deployment'
import { BundledResourceError } from './resource-error'
import { resolveBundledArchivePath } from './resource-paths'
import { FALLBACK_REASONS, indexedArchiveIdentity, normalizeIndexedArchive } from './startup-index'

export interface ChoiceServices {
  platform: string
  log(message: string): void
  readArchiveManifest(member: {
    archivePath: string
    memberPath: string
    signal?: AbortSignal
  }): Promise<unknown>
  catalogIdentityFor(artifact: string, archivePath: string): Promise<CatalogLookup>
  getPending(artifact: string): PendingRecord | null | undefined
  backfillPendingIdentity(artifact: string, identity: ResourceIdentity): unknown
  emitSls(attr: string, fields: Record<string, unknown>): void
  emitFallback(artifact: string, reason: string, outcome: 'deploy', source: 'manifest'): void
}

export interface ChoiceRequest {
  spec: ResourceSpec
  platformDir: string
  active: ActiveCandidate | null
  indexedRecord: unknown
  /** False once a download was found to be unusable. */
  allowDownload: boolean
  signal?: AbortSignal
}

/** The archive that was shipped with the installation, as far as it is known without opening it. */
interface Shipped {
  state: ArchiveFingerprint | null
  candidate: ArchiveCandidate | null
  fallbackReason: CatalogReason | null
}

export async function chooseCandidate(
  request: ChoiceRequest,
  services: ChoiceServices,
): Promise<{ selection: Selection; trace: IdentityTrace }> {
  const shipped = await findShipped(request, services)
  const pending = await findPending(request, services)
  const given = { active: request.active, pending, bundled: shipped.candidate }
  const { candidates, selection } = await selectVerified(given, request, services)
  const finalized = isOlderThanDamaged(selection, request.active)
    ? await findFinalizedUpdate(request, services)
    : null
  return {
    selection: finalized ? selectCandidate({ ...candidates, finalized }) : selection,
    trace: describeFindings(candidates, shipped),
  }
}

/**
 * Every round replaces one claim by what the archive's manifest says, so there are at most as many rounds as archives.
 */
async function selectVerified(
  candidates: Candidates,
  request: ChoiceRequest,
  services: ChoiceServices,
) {
  const selection = selectCandidate(candidates)
  if (selection.outcome !== 'extract' || selection.selected.manifest) {
    return { candidates, selection }
  }
  const claim = selection.selected
  const verified = await readClaimed(claim, request, services)
  reportIfUntrusted(claim, verified, services)
  return selectVerified({ ...candidates, [claim.source]: verified }, request, services)
}

/** The index describes the shipped archive, whatever is extracted in the end. */
function describeFindings({ bundled, pending }: Candidates, shipped: Shipped): IdentityTrace {
  return {
    identitySource: bundled?.identitySource ?? 'manifest',
    catalogHit: bundled?.identitySource === 'catalog',
    pendingIdentitySource: pending?.identitySource ?? null,
    bundledIdentity: bundled?.identity ?? null,
    bundledArchiveState: shipped.state,
    bundledFallbackReason: shipped.fallbackReason,
  }
}

/** Finds the shipped archive. Its identity comes from the cheapest source that knows it. */
async function findShipped(request: ChoiceRequest, services: ChoiceServices): Promise<Shipped> {
  const { artifact } = request.spec
  const archivePath = resolveBundledArchivePath(request.platformDir, request.spec)
  const state = archiveIdentity(archivePath)
  if (!state) return { state, candidate: null, fallbackReason: null }

  const indexed = normalizeIndexedArchive(fieldsOf(request.indexedRecord).bundledArchive)
  const isUnchanged = sameArchiveIdentity(state, indexed, services.platform)
  const remembered = isUnchanged ? indexedArchiveIdentity(indexed, artifact) : null
  if (remembered) {
    const claim = { archivePath, identity: remembered, identitySource: 'index' } as const
    return { state, candidate: archiveCandidate(claim), fallbackReason: null }
  }
  const { identity, reason } = await services.catalogIdentityFor(artifact, archivePath)
  const candidate = identity
    ? archiveCandidate({ archivePath, identity, identitySource: 'catalog' })
    : await readArchive(archivePath, null, request, services)
  return { state, candidate, fallbackReason: reason }
}

async function findPending(request: ChoiceRequest, services: ChoiceServices) {
  const { spec, allowDownload } = request
  if (!spec.onlineUpdateEnabled || !allowDownload) return null
  try {
    const record = services.getPending(spec.artifact)
    if (!record) return null
    const trusted = trustedPendingCandidate(record, spec)
    if (trusted) return trusted
    const reason = FALLBACK_REASONS.PENDING_IDENTITY_MISSING
    services.emitFallback(spec.artifact, reason, 'deploy', 'manifest')
    return await readPending(record, request, services)
  } catch (error) {
    return dropCandidate(error, 'ignoring invalid pending', request, services)
  }
}

/** An online update ends as python.zip, hidden behind the older python.7z of the installation. */
async function findFinalizedUpdate(request: ChoiceRequest, services: ChoiceServices) {
  const { platformDir, spec } = request
  const canonicalPath = path.join(platformDir, spec.archive)
  if (canonicalPath === resolveBundledArchivePath(platformDir, spec)) return null
  return readArchive(canonicalPath, null, request, services).catch(error =>
    dropCandidate(error, 'canonical archive unusable', request, services),
  )
}

/** Something newer was deployed, and is damaged: its own archive may still be there. */
function isOlderThanDamaged(selection: Selection, active: ActiveCandidate | null): boolean {
  return (
    selection.outcome === 'extract' &&
    !!active?.installSourceAllowed &&
    !active.complete &&
    compareResourceVersions(active.version, selection.selected.version) > 0
  )
}

function readClaimed(claim: ArchiveCandidate, request: ChoiceRequest, services: ChoiceServices) {
  if (!claim.pending) return readArchive(claim.archivePath, null, request, services)
  return readPending(claim.pending, request, services).catch(error =>
    dropCandidate(error, 'pending archive unusable', request, services),
  )
}

/** The record keeps what the manifest said, so that the next start need not read it again. */
async function readPending(
  record: PendingRecord,
  request: ChoiceRequest,
  services: ChoiceServices,
) {
  const { artifact } = request.spec
  const read = await readArchive(record.archivePath, record, request, services)
  try {
    if (read) await services.backfillPendingIdentity(artifact, read.identity)
  } catch (error) {
    services.log(`pending identity backfill deferred for ${artifact}: ${errorMessage(error)}`)
  }
  return read
}

/** Null when the file is not there. */
async function readArchive(
  archivePath: string,
  pending: PendingRecord | null,
  { spec, signal }: ChoiceRequest,
  { readArchiveManifest }: ChoiceServices,
): Promise<ArchiveCandidate | null> {
  const { artifact, manifestPath: memberPath } = spec
  if (!isFile(archivePath)) return null
  const content = await readArchiveManifest({ archivePath, memberPath, signal })
  const manifest = validateResourceManifest(content, artifact)
  const identity = manifestIdentity(manifest, artifact)
  if (pending && !pendingMatches(pending, identity)) {
    const message = `${artifact} pending metadata does not match its archive manifest`
    throw new BundledResourceError('RESOURCE_PENDING_MANIFEST_MISMATCH', message)
  }
  return archiveCandidate({ archivePath, identity, identitySource: 'manifest', manifest, pending })
}

/** A cancelled read says nothing about the archive, and must not end as "missing" and a repair. */
function dropCandidate(
  error: unknown,
  what: string,
  { spec, signal }: ChoiceRequest,
  { log }: ChoiceServices,
): null {
  throwIfAborted(signal)
  log(`${what} ${spec.artifact}: ${errorMessage(error)}`)
  return null
}

function reportIfUntrusted(
  claim: ArchiveCandidate,
  verified: ArchiveCandidate | null,
  { log, emitSls }: ChoiceServices,
) {
  if (sameIdentity(claim.identity, verified?.identity)) return
  const { artifact, identitySource } = claim
  const claimed = describeIdentity(claim.identity)
  const actual = describeIdentity(verified?.identity) ?? 'missing'
  log(
    `[startup] ERROR ${claim.source} archive identity mismatch artifact=${artifact} ` +
      `source=${identitySource} claimed=${claimed} actual=${actual} (archive manifest wins)`,
  )
  emitSls('archive_identity_untrusted', {
    ext: artifact,
    ext1: identitySource,
    ext2: claimed,
    ext3: actual,
    ext4: path.basename(claim.archivePath),
  })
}
