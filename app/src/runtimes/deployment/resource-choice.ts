/**
 * Gathers the candidates of one runtime and chooses. The index, the catalog and a pending record
 * only claim an archive's identity, which saves opening it. Before a claim leads to an extraction
 * or condemns the deployed folder, the archive's manifest is read and the choice is made again.
 */
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { isFile } from '../../lib/file-kind'
import { fieldsOf } from '../../lib/values'
import { throwIfAborted } from '../archives/archive-error'
import type { CatalogLookup } from '../archives/catalog'
import { archiveIdentity, sameArchiveIdentity } from '../archives/fingerprint'
import type { ResourceSpec } from '../registry'
import {
  type ActiveCandidate,
  type ArchiveCandidate,
  archiveCandidate,
  type PendingRecord,
  pendingMatches,
  type Selection,
  selectCandidate,
  trustedPendingCandidate,
} from './candidates'
import {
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

const MAX_VERIFY_PASSES = 3

export interface ChoiceServices {
  platform: string
  log(message: string): void
  readArchiveManifest(member: {
    archivePath: string
    memberPath: string
    signal?: AbortSignal
  }): Promise<unknown>
  catalogIdentityFor(artifact: string, archivePath: string): CatalogLookup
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
  signal?: AbortSignal
}

export async function chooseCandidate(
  { spec, platformDir, active, indexedRecord, signal }: ChoiceRequest,
  services: ChoiceServices,
): Promise<{ selection: Selection; trace: IdentityTrace }> {
  const { artifact } = spec
  const { log } = services
  const bundledPath = resolveBundledArchivePath(platformDir, spec)
  const trace: Required<IdentityTrace> = {
    identitySource: 'manifest',
    catalogHit: false,
    pendingIdentitySource: null,
    bundledIdentity: null,
    bundledArchiveState: archiveIdentity(bundledPath),
    bundledFallbackReason: null,
  }

  let bundled = await findBundled()
  let pending = await findPending()
  let selection = selectCandidate({ active, pending, bundled })
  for (let pass = 0; pass < MAX_VERIFY_PASSES; pass++) {
    if (!isDecisiveClaim(bundled) && !isDecisiveClaim(pending)) break
    if (bundled && isDecisiveClaim(bundled)) bundled = await verifyBundled(bundled)
    if (pending && isDecisiveClaim(pending)) pending = await verifyPending(pending)
    selection = selectCandidate({ active, pending, bundled })
  }
  // The index describes the installation's first archive, whatever is extracted in the end.
  trace.bundledIdentity = bundled?.identity ?? null
  if (selection.outcome === 'local-invalid') {
    const finalized = await findFinalizedUpdate()
    if (finalized) selection = selectCandidate({ active, pending, bundled: finalized })
  }
  return { selection, trace }

  function isDecisiveClaim(candidate: ArchiveCandidate | null): boolean {
    if (!candidate || candidate.manifest) return false
    if (selection.outcome === 'extract') return selection.selected === candidate
    return selection.outcome === 'local-invalid'
  }

  /** From the cheapest source that knows the archive. */
  async function findBundled() {
    if (!trace.bundledArchiveState) return null
    const indexed = normalizeIndexedArchive(fieldsOf(indexedRecord).bundledArchive)
    const isUnchanged = sameArchiveIdentity(trace.bundledArchiveState, indexed, services.platform)
    const remembered = isUnchanged && indexedArchiveIdentity(indexed, artifact)
    if (remembered) {
      trace.identitySource = 'index'
      return archiveCandidate(bundledPath, remembered)
    }
    const { identity, reason } = services.catalogIdentityFor(artifact, bundledPath)
    if (identity) {
      trace.identitySource = 'catalog'
      trace.catalogHit = true
      return archiveCandidate(bundledPath, identity)
    }
    trace.bundledFallbackReason = reason
    return readArchiveCandidate(bundledPath)
  }

  async function findPending() {
    if (!spec.onlineUpdateEnabled) return null
    try {
      const record = services.getPending(artifact)
      if (!record) return null
      const trusted = trustedPendingCandidate(record, spec)
      if (trusted) {
        trace.pendingIdentitySource = 'pending'
        return trusted
      }
      const reason = FALLBACK_REASONS.PENDING_IDENTITY_MISSING
      services.emitFallback(artifact, reason, 'deploy', 'manifest')
      return await notePending(await readArchiveCandidate(record.archivePath, record))
    } catch (error) {
      return dropCandidate(error, 'ignoring invalid pending')
    }
  }

  /** An online update ends as python.zip, hidden behind the older python.7z of the installation. */
  async function findFinalizedUpdate() {
    const canonicalPath = path.join(platformDir, spec.archive)
    if (canonicalPath === bundledPath) return null
    return readArchiveCandidate(canonicalPath).catch(error =>
      dropCandidate(error, 'canonical archive unusable'),
    )
  }

  async function verifyBundled(claim: ArchiveCandidate) {
    const verified = await readArchiveCandidate(claim.archivePath)
    reportIfUntrusted(claim, verified, trace.identitySource)
    trace.identitySource = 'manifest'
    trace.catalogHit = false
    return verified
  }

  async function verifyPending(claim: ArchiveCandidate) {
    const verified = await readArchiveCandidate(claim.archivePath, claim.pending).catch(error =>
      dropCandidate(error, 'pending archive unusable'),
    )
    reportIfUntrusted(claim, verified, 'pending')
    return notePending(verified)
  }

  /** The record keeps what the manifest said, so that the next start need not read it again. */
  async function notePending(read: ArchiveCandidate | null) {
    trace.pendingIdentitySource = read && 'manifest'
    try {
      if (read) await services.backfillPendingIdentity(artifact, read.identity)
    } catch (error) {
      log(`pending identity backfill deferred for ${artifact}: ${errorMessage(error)}`)
    }
    return read
  }

  async function readArchiveCandidate(archivePath: string, record: PendingRecord | null = null) {
    if (!isFile(archivePath)) return null
    const member = { archivePath, memberPath: spec.manifestPath, signal }
    const manifest = validateResourceManifest(await services.readArchiveManifest(member), artifact)
    const identity = manifestIdentity(manifest, artifact)
    if (record && !pendingMatches(record, identity)) {
      const message = `${artifact} pending metadata does not match its archive manifest`
      throw new BundledResourceError('RESOURCE_PENDING_MANIFEST_MISMATCH', message)
    }
    return archiveCandidate(archivePath, identity, record, manifest)
  }

  /** A cancelled read says nothing about the archive, and must not end as "missing" and a repair. */
  function dropCandidate(error: unknown, what: string): null {
    throwIfAborted(signal)
    log(`${what} ${artifact}: ${errorMessage(error)}`)
    return null
  }

  function reportIfUntrusted(
    claim: ArchiveCandidate,
    verified: ArchiveCandidate | null,
    claimant: string,
  ) {
    if (sameIdentity(claim.identity, verified?.identity)) return
    const claimed = describeIdentity(claim.identity)
    const actual = describeIdentity(verified?.identity) ?? 'missing'
    log(
      `[startup] ERROR ${claim.source} archive identity mismatch artifact=${artifact} ` +
        `source=${claimant} claimed=${claimed} actual=${actual} (archive manifest wins)`,
    )
    services.emitSls('archive_identity_untrusted', {
      ext: artifact,
      ext1: claimant,
      ext2: claimed,
      ext3: actual,
      ext4: path.basename(claim.archivePath),
    })
  }
}
