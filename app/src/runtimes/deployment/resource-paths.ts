/** Where the installation's archives lie, and where they are deployed. */
import path from 'node:path'
import type { CoreBinaries } from '../../foundation/core/core-paths'
import { isFile } from '../../lib/file-kind'
import { BUILTIN_ARCHIVES, type ResourceSpec } from '../registry'
import { BundledResourceError } from './resource-error'

const MANAGED_FOLDER = 'managed'

/** Folders that the record leaves out are worked out from the others. */
export type CoreFolders = Pick<CoreBinaries, 'corePath'> & Partial<CoreBinaries>

/** Whom the runtimes are prepared for. */
export interface RuntimeHost {
  platform: string
  arch: string
  stateDir: string
}

/** Holds the builtin packages, and one folder for each platform. */
export function resolveBundleRoot({ bundleRoot, corePath }: CoreFolders): string {
  return path.resolve(bundleRoot || path.join(path.dirname(corePath), '..'))
}

/** Holds the runtime archives and their catalog. */
export function resolvePlatformDir({ platformDir, corePath }: CoreFolders): string {
  return path.resolve(platformDir || path.dirname(corePath))
}

export function resolveRuntimeHome(
  { runtimeHome, runtimeDir }: CoreFolders,
  { stateDir, platform, arch }: RuntimeHost,
): string {
  if (runtimeHome) return path.resolve(runtimeHome)
  if (!runtimeDir) return path.resolve(stateDir, 'runtime', `${platform}-${arch}`)
  const folder = path.resolve(runtimeDir)
  return path.basename(folder) === MANAGED_FOLDER ? path.dirname(folder) : folder
}

/** The managed runtime folder, which holds one folder for each deployed runtime. */
export function resolveRuntimeDir(binaries: CoreFolders, host: RuntimeHost): string {
  if (binaries.runtimeDir) return path.resolve(binaries.runtimeDir)
  return path.join(resolveRuntimeHome(binaries, host), MANAGED_FOLDER)
}

/** The first candidate that is there; else the path at which the archive should be. */
export function resolveBundledArchivePath(
  root: string,
  { archive, archiveCandidates }: Pick<ResourceSpec, 'archive' | 'archiveCandidates'>,
): string {
  return (
    archiveCandidates.map(name => path.join(root, name)).find(isFile) ?? path.join(root, archive)
  )
}

/** The core extracts the builtin packages itself; they only have to be there. */
export function assertCommonAssetArchives(bundleRoot: string): void {
  const missing = BUILTIN_ARCHIVES.filter(name => !isFile(path.join(bundleRoot, name)))
  if (missing.length === 0) return
  const message = `builtin asset archive is missing: ${missing.join(', ')}`
  throw new BundledResourceError('RESOURCE_ARCHIVE_MISSING', message, { detail: { missing } })
}
