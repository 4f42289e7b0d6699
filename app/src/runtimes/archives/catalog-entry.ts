/** The form of the archive catalog, and the rules for one record of it: shared by its writer and its reader. */
import { isRecord } from '../../lib/values'
import type { ResourceIdentity } from '../deployment/identity'
import { RESOURCE_VERSION_PATTERN, type ResourceSpec } from '../registry'
import { samePathToken } from './fingerprint'

export const CATALOG_SCHEMA_VERSION = 1

export interface ArchiveCatalog {
  readonly schemaVersion: number
  readonly platform: string
  readonly arch: string
  readonly generatedAt: string | null
  readonly generator: string | null
  readonly artifacts: Readonly<Record<string, CatalogEntry>>
}

export interface CatalogEntry {
  readonly identity: Readonly<ResourceIdentity>
  /** Only files whose own manifest was read: an artifact's .7z and .zip may differ in version. */
  readonly files: readonly Readonly<{ name: string; size: number }>[]
}

export class BundledArchiveCatalogError extends Error {
  override name = 'BundledArchiveCatalogError'
  code = 'CATALOG_INVALID'
}

export interface EntryRules {
  platform: string
  specs: readonly ResourceSpec[]
  minRevision: number
}

/** Throws at the first broken rule. */
export function parseEntry(artifact: string, entry: unknown, rules: EntryRules): CatalogEntry {
  const spec = rules.specs.find(spec => spec.artifact === artifact)
  check(spec, `artifact ${artifact} is not a runtime resource on ${rules.platform}`)
  check(isRecord(entry), `entry ${artifact} must be an object`)
  return {
    identity: parseIdentity(artifact, entry.identity, rules.minRevision),
    files: parseFiles(spec, entry.files, rules.platform),
  }
}

export function check(condition: unknown, problem: string): asserts condition {
  if (!condition) throw new BundledArchiveCatalogError(`catalog ${problem}`)
}

function parseIdentity(artifact: string, identity: unknown, minRevision: number) {
  check(isRecord(identity), `identity for ${artifact} must be an object`)
  const { artifact: named, version, revision } = identity
  check(named === artifact, `identity artifact mismatch: ${named} != ${artifact}`)
  check(
    typeof version === 'string' && RESOURCE_VERSION_PATTERN.test(version),
    `identity version for ${artifact} is invalid`,
  )
  check(isWholeNumber(revision, minRevision), `identity revision for ${artifact} is invalid`)
  return { artifact, version, revision }
}

function parseFiles(
  { artifact, archiveCandidates }: ResourceSpec,
  list: unknown,
  platform: string,
) {
  check(Array.isArray(list) && list.length > 0, `files for ${artifact} must be a non-empty array`)
  const files: { name: string; size: number }[] = []
  for (const file of list) {
    check(isRecord(file), `file entry for ${artifact} must be an object`)
    const { name, size } = file
    const isNamed = (other: string) => samePathToken(name, other, platform)
    check(
      archiveCandidates.some(isNamed),
      `file ${name} is not an archive candidate of ${artifact}`,
    )
    check(!files.some(other => isNamed(other.name)), `file ${name} is duplicated in ${artifact}`)
    check(isWholeNumber(size, 0), `file ${name} has an invalid size`)
    files.push({ name: String(name), size })
  }
  return files
}

function isWholeNumber(value: unknown, minimum: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum
}
