/** The outcome of preparing one runtime, and the shared environments that are built on all of them. */
import path from 'node:path'
import type { CatalogReason } from '../archives/catalog'
import type { ArchiveFingerprint } from '../archives/fingerprint'
import type {
  ActiveCandidate,
  IdentitySource,
  PendingRecord,
  ResourceCandidate,
} from './candidates'
import type { ResourceIdentity, ResourceManifest } from './identity'
import {
  type CoreFolders,
  type RuntimeHost,
  resolvePlatformDir,
  resolveRuntimeDir,
  resolveRuntimeHome,
} from './resource-paths'

export const LANGFUSE_WHEELHOUSE_DIRNAME = 'langfuse-wheelhouse'

/** What was learnt about the archives on the way, for the startup index and for telemetry. */
export interface IdentityTrace {
  identitySource: IdentitySource
  catalogHit: boolean
  /** Of the installation's archive, which may be older than what is deployed. */
  bundledIdentity: ResourceIdentity | null
  bundledArchiveState: ArchiveFingerprint | null
  bundledFallbackReason?: CatalogReason | null
  pendingIdentitySource?: IdentitySource | null
}

export interface ResourceDeployment extends IdentityTrace {
  artifact: string
  version: string
  manifest: ResourceManifest
  changed: boolean
  source: ResourceCandidate['source']
  destinationDir: string
  identity: ResourceIdentity
  pending?: PendingRecord | null
  canonicalArchivePath?: string
  /** Makes the download the installation's archive; to be run after every runtime is in place. */
  finalize?: (() => unknown) | null
  /** Why the chosen archive was not deployed, and this came in its place. The next start chooses again. */
  deployError?: unknown
}

export function activeDeployment(
  { artifact, version, manifest, destinationDir, identity }: ActiveCandidate,
  extra: IdentityTrace & Partial<ResourceDeployment>,
): ResourceDeployment {
  const kept = { changed: false, source: 'active' } as const
  return { artifact, version, manifest, ...kept, destinationDir, identity, ...extra }
}

interface SharedRuntimeRequest {
  runtimeHome: string
  managedRuntimeDir: string
  /** Empty for a runtime that was not deployed, which the shared runtime manager refuses. */
  pythonVersion: string
  nodeVersion: string
  langfuseWheelhouseDir: string
}

export async function attachSharedRuntime<Descriptor extends object>(
  binaries: CoreFolders,
  deployments: readonly ResourceDeployment[],
  host: RuntimeHost,
  sharedRuntimeManager: { ensureReady(request: SharedRuntimeRequest): Promise<Descriptor> },
) {
  const runtimeHome = resolveRuntimeHome(binaries, host)
  const runtimeDir = resolveRuntimeDir(binaries, host)
  const versionOf = (artifact: string) =>
    deployments.find(deployment => deployment.artifact === artifact)?.version ?? ''
  const descriptor = await sharedRuntimeManager.ensureReady({
    runtimeHome,
    managedRuntimeDir: runtimeDir,
    pythonVersion: versionOf('python'),
    nodeVersion: versionOf('node'),
    langfuseWheelhouseDir: path.join(resolvePlatformDir(binaries), LANGFUSE_WHEELHOUSE_DIRNAME),
  })
  return { runtimeHome, runtimeDir, ...descriptor }
}
