/** The three things that a runtime's folder could hold after a start, and the choice among them. */
import path from 'node:path'
import { fieldsOf, textOf } from '../../lib/values'
import { archiveIdentity } from '../archives/fingerprint'
import type { ResourceSpec } from '../registry'
import { MANIFEST_FILE, MARKER_FILE, readJson, requiredFilesExist } from './deployed-tree'
import {
  claimedIdentity,
  compareResourceVersions,
  isResourceManifest,
  MD5_PATTERN,
  manifestIdentity,
  markerCommitsArtifact,
  markerIdentity,
  type ResourceIdentity,
  type ResourceManifest,
  sameIdentity,
} from './identity'

/** A downloaded update that waits to be deployed, as far as the choice needs it. */
export interface PendingRecord {
  artifact: string
  version: string
  md5: string
  size: number
  archivePath: string
  kind?: string
  identity?: unknown
}

export type IdentitySource = 'index' | 'catalog' | 'pending' | 'manifest'

/** What is deployed now. */
export interface ActiveCandidate {
  source: 'active'
  artifact: string
  version: string
  identity: ResourceIdentity
  manifest: ResourceManifest
  destinationDir: string
  complete: boolean
  installSourceAllowed: boolean
}

/** The installation's archive, or a downloaded one. */
export interface ArchiveCandidate {
  source: 'bundled' | 'pending'
  artifact: string
  version: string
  identity: ResourceIdentity
  /** Where the identity comes from. Only the archive's own manifest is certain; every other source is a claim. */
  identitySource: IdentitySource
  /** Null while the identity is only a claim. */
  manifest: ResourceManifest | null
  archivePath: string
  /** The update server's digest: the only check of a downloaded archive as a whole. */
  md5: string | null
  pending: PendingRecord | null
}

export type ResourceCandidate = ActiveCandidate | ArchiveCandidate

export interface Candidates {
  active: ActiveCandidate | null
  pending: ArchiveCandidate | null
  bundled: ArchiveCandidate | null
  /** An earlier download that became an archive of the installation, beside the shipped one. */
  finalized?: ArchiveCandidate | null
}

export type Selection =
  | { outcome: 'missing' }
  | { outcome: 'local-invalid'; active: ActiveCandidate }
  /** `pending` is a download of the very content that is deployed already. */
  | { outcome: 'keep'; active: ActiveCandidate; pending: PendingRecord | null }
  /** `conflict` is a complete deployment of the same version with other content. */
  | { outcome: 'extract'; selected: ArchiveCandidate; conflict: ActiveCandidate | null }

/**
 * The highest version wins; among equals, the download, then the installation's archive. A damaged
 * deployment counts for nothing while there is any archive, however new it was.
 */
export function selectCandidate(candidates: Candidates): Selection {
  const { active, pending, bundled, finalized = null } = candidates
  const archives = [pending, bundled, finalized].filter(candidate => candidate !== null)
  const archiveVersion = highestVersionOf(archives)
  const highest = archives.filter(candidate => candidate.version === archiveVersion)
  const lead = active?.complete ? compareResourceVersions(active.version, archiveVersion) : -1
  if (!active?.complete || lead < 0) {
    const [selected] = highest
    if (selected) return { outcome: 'extract', selected, conflict: null }
    return active?.installSourceAllowed
      ? { outcome: 'local-invalid', active }
      : { outcome: 'missing' }
  }
  if (lead > 0) return { outcome: 'keep', active, pending: null }
  const drifted = highest.find(candidate => !sameIdentity(candidate.identity, active.identity))
  if (drifted) return { outcome: 'extract', selected: drifted, conflict: active }
  return { outcome: 'keep', active, pending: highest[0]?.pending ?? null }
}

/** Null without a valid manifest in the folder. */
export function readActiveCandidate(
  destinationDir: string,
  { artifact, requiredFiles, bundledOnly }: ResourceSpec,
): ActiveCandidate | null {
  const manifest = readJson(path.join(destinationDir, MANIFEST_FILE))
  if (!isResourceManifest(manifest, artifact)) return null
  const identity = manifestIdentity(manifest, artifact)
  const marker = readJson(path.join(destinationDir, MARKER_FILE))
  const committed = markerIdentity(marker)
  const installSourceAllowed = !bundledOnly || fieldsOf(marker).source === 'bundled'
  const complete =
    installSourceAllowed &&
    markerCommitsArtifact(marker, artifact) &&
    (!committed || sameIdentity(committed, identity)) &&
    requiredFilesExist(destinationDir, requiredFiles)
  return {
    source: 'active',
    artifact,
    version: identity.version,
    identity,
    manifest,
    destinationDir,
    complete,
    installSourceAllowed,
  }
}

/** The candidate that a record describes; null when its archive has to be opened to know. */
export function trustedPendingCandidate(record: PendingRecord, { artifact }: ResourceSpec) {
  const identity = claimedIdentity(record.identity, artifact)
  const isTrusted =
    identity &&
    record.kind !== 'binary' &&
    pendingMatches(record, identity) &&
    archiveIdentity(record.archivePath)?.size === record.size
  return isTrusted
    ? archiveCandidate({
        archivePath: record.archivePath,
        identity,
        identitySource: 'pending',
        pending: record,
      })
    : null
}

export function pendingMatches(record: PendingRecord, { artifact, version }: ResourceIdentity) {
  return (
    record.artifact === artifact &&
    record.version === version &&
    MD5_PATTERN.test(textOf(record.md5))
  )
}

export function archiveCandidate({
  archivePath,
  identity,
  identitySource,
  manifest = null,
  pending = null,
}: Pick<ArchiveCandidate, 'archivePath' | 'identity' | 'identitySource'> &
  Partial<Pick<ArchiveCandidate, 'manifest' | 'pending'>>): ArchiveCandidate {
  return {
    source: pending ? 'pending' : 'bundled',
    artifact: identity.artifact,
    version: identity.version,
    identity,
    identitySource,
    manifest,
    archivePath,
    md5: pending?.md5 ?? null,
    pending,
  }
}

function highestVersionOf(candidates: ResourceCandidate[]): string {
  return candidates
    .map(candidate => candidate.version)
    .reduce((one, other) => (compareResourceVersions(other, one) > 0 ? other : one), '0.0.0')
}
