/**
 * What an archive or a deployed tree holds. The identity is always the one that the manifest gives;
 * a marker only proves that a deployment was finished.
 */
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import { isResourceManifestSchemaValid, RESOURCE_VERSION_PATTERN } from '../registry'
import { BundledResourceError } from './resource-error'

export { compareVersions as compareResourceVersions } from '../../lib/versions'

export const MD5_PATTERN = /^[a-f0-9]{32}$/

export interface ResourceIdentity {
  artifact: string
  version: string
  /** Tells two builds of one version apart; 0 when the manifest has none. */
  revision: number
}

export interface ResourceManifest extends Fields {
  schemaVersion: number
  artifact: string
  version: string
}

/** Null without an artifact and a version. */
export function normalizeIdentity(value: unknown): ResourceIdentity | null {
  const fields = fieldsOf(value)
  const artifact = textOf(fields.artifact)
  const version = textOf(fields.version)
  if (!artifact || !version) return null
  const revision = Number.isSafeInteger(fields.revision) ? Math.max(0, Number(fields.revision)) : 0
  return { artifact, version, revision }
}

/** Null for the markers of older releases, which hold only a deployment id and a digest. */
export const markerIdentity = normalizeIdentity

/** Two absent identities are not the same. */
export function sameIdentity(left: unknown, right: unknown): boolean {
  const [one, other] = [normalizeIdentity(left), normalizeIdentity(right)]
  if (!one || !other) return false
  return (
    one.artifact === other.artifact &&
    one.version === other.version &&
    one.revision === other.revision
  )
}

/** As in 1.4.0+2. */
export function describeIdentity(value: unknown): string | null {
  const identity = normalizeIdentity(value)
  return identity && `${identity.version}+${identity.revision}`
}

export function manifestIdentity(manifest: ResourceManifest, artifact: string): ResourceIdentity {
  return normalizeIdentity({ ...manifest, artifact })!
}

export function validateResourceManifest(manifest: unknown, artifact: string): ResourceManifest {
  if (isResourceManifest(manifest, artifact)) return manifest
  throw new BundledResourceError('RESOURCE_MANIFEST_INVALID', `${artifact} manifest is invalid`)
}

export function isResourceManifest(value: unknown, artifact: string): value is ResourceManifest {
  const manifest = fieldsOf(value)
  return (
    isResourceManifestSchemaValid(manifest, artifact) &&
    manifest.artifact === artifact &&
    RESOURCE_VERSION_PATTERN.test(textOf(manifest.version))
  )
}

/** Reads an identity that was stored for the artifact; null when it names another artifact or has no valid version. */
export function claimedIdentity(value: unknown, artifact: string): ResourceIdentity | null {
  const identity = normalizeIdentity(value)
  const fits = identity?.artifact === artifact && RESOURCE_VERSION_PATTERN.test(identity.version)
  return fits ? identity : null
}

export function markerCommitsArtifact(marker: unknown, artifact: string): boolean {
  const fields = fieldsOf(marker)
  const names = [textOf(fields.artifact), textOf(fields.deploymentId)].filter(Boolean)
  return names.length > 0 && names.every(name => name === artifact)
}
