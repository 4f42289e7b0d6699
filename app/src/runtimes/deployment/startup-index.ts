/**
 * The file in which a start notes what is deployed and which archives the installation had, so that
 * the next start need not open any. It can always be rebuilt from manifests and markers.
 */
import fs from 'node:fs'
import path from 'node:path'
import { type Fields, fieldsOf, isRecord } from '../../lib/values'
import type { ArchiveFingerprint } from '../archives/fingerprint'
import type { IdentitySource } from './candidates'
import { claimedIdentity, type ResourceIdentity } from './identity'
import type { RuntimeHost } from './resource-paths'

export const STARTUP_INDEX_SCHEMA_VERSION = 5
const SUPPORTED_STARTUP_INDEX_SCHEMA_VERSIONS: readonly unknown[] = [3, 4, 5]

/** Why a start took the slow path. The catalog's reasons are reported beside another one, never alone. */
export const FALLBACK_REASONS = Object.freeze({
  INDEX_MISSING: 'index-missing',
  INDEX_UNREADABLE: 'index-unreadable',
  INDEX_SCHEMA_UNSUPPORTED: 'index-schema-unsupported',
  INDEX_INCOMPLETE: 'index-incomplete',
  INDEX_PLATFORM_MISMATCH: 'index-platform-mismatch',
  INDEX_RESOURCE_MISSING: 'index-resource-missing',
  ACTIVE_INCOMPLETE: 'active-incomplete',
  ACTIVE_PATH_MISMATCH: 'active-path-mismatch',
  ACTIVE_IDENTITY_MISMATCH: 'active-identity-mismatch',
  ARCHIVE_NAME_MISMATCH: 'archive-name-mismatch',
  ARCHIVE_SIZE_MISMATCH: 'archive-size-mismatch',
  ARCHIVE_MTIME_MISMATCH: 'archive-mtime-mismatch',
  ARCHIVE_MISSING: 'archive-missing',
  CATALOG_MISSING: 'catalog-missing',
  CATALOG_CORRUPT: 'catalog-corrupt',
  CATALOG_ENTRY_MISSING: 'catalog-entry-missing',
  CATALOG_SIZE_MISMATCH: 'catalog-size-mismatch',
  CATALOG_IDENTITY_MISMATCH: 'catalog-identity-mismatch',
  PENDING_PRESENT: 'pending-present',
  PENDING_IDENTITY_MISSING: 'pending-identity-missing',
})

export type FallbackReason = (typeof FALLBACK_REASONS)[keyof typeof FALLBACK_REASONS]

export interface StartupIndex {
  schemaVersion: number
  platform: string
  arch: string
  /** True only after a whole preparation in which every runtime got its record. */
  complete: boolean
  resources: Record<string, IndexRecord>
  preparedAt: string
}

export interface IndexRecord {
  version: string
  /** Of the deployed content, which an online update may have moved ahead of the archive's. */
  identity: ResourceIdentity
  activePath: string
  bundledArchive: IndexedArchive | null
  /** Earlier releases deleted an installation's archives after deploying them. */
  archiveRemoved: boolean
}

interface IndexedArchive extends ArchiveFingerprint {
  identitySource?: IdentitySource
  identity?: ResourceIdentity | null
}

export function startupIndexPath({ stateDir, platform, arch }: RuntimeHost): string {
  return path.join(stateDir, 'desktop', `${platform}-${arch}`, '.startup-resource-index.json')
}

/** Why nothing in this index may be used; null when its records may. */
export function indexMismatchReason(index: unknown, host: RuntimeHost): FallbackReason | null {
  if (!isRecord(index)) return FALLBACK_REASONS.INDEX_MISSING
  if (!SUPPORTED_STARTUP_INDEX_SCHEMA_VERSIONS.includes(index.schemaVersion)) {
    return FALLBACK_REASONS.INDEX_SCHEMA_UNSUPPORTED
  }
  if (index.platform !== host.platform || index.arch !== host.arch) {
    return FALLBACK_REASONS.INDEX_PLATFORM_MISMATCH
  }
  return isRecord(index.resources) ? null : FALLBACK_REASONS.INDEX_SCHEMA_UNSUPPORTED
}

/** The artifact's record as it is stored; null also when the index is not one of this host's. */
export function indexedRecordOf(
  index: unknown,
  artifact: string,
  host: RuntimeHost,
): Fields | null {
  if (indexMismatchReason(index, host)) return null
  const record = fieldsOf(fieldsOf(index).resources)[artifact]
  return isRecord(record) ? record : null
}

/**
 * Versions 3 and 4 noted a path and no identity. The fields are only ever compared, so one of the
 * wrong type is a mismatch and needs no check.
 */
export function normalizeIndexedArchive(stored: unknown): IndexedArchive | null {
  const { name, path: file, size, mtimeMs, identitySource } = fieldsOf(stored)
  if (typeof name === 'string') return stored as IndexedArchive
  if (typeof file !== 'string') return null
  const { base, dir } = path.parse(path.resolve(file))
  const archive = { name: base, dir, size, mtimeMs, identitySource: identitySource || 'manifest' }
  return archive as IndexedArchive
}

export function indexedArchiveIdentity(archive: IndexedArchive | null, artifact: string) {
  return claimedIdentity(archive?.identity, artifact)
}

/** Written in place: a torn index is rebuilt, while a rename could meet a file that is held open. */
export function writeStartupIndex(file: string, index: StartupIndex): void {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, `${JSON.stringify(index, null, 2)}\n`)
}
