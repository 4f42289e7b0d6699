/** Tells from a few small files whether a start will have to deploy something, and so show its loading window. */
import path from 'node:path'
import { readActiveCandidate } from '../deployment/candidates'
import { MANIFEST_FILE, MARKER_FILE, pathExists, readJson } from '../deployment/deployed-tree'
import {
  assertCommonAssetArchives,
  type CoreFolders,
  type RuntimeHost,
  resolveBundledArchivePath,
  resolveBundleRoot,
  resolvePlatformDir,
  resolveRuntimeDir,
  resolveRuntimeHome,
} from '../deployment/resource-paths'
import { describeSharedRuntime, sharedRuntimeIsReady } from '../environment/descriptor'
import { type ResourceSpec, resourceDirName } from '../registry'

interface RuntimeTarget extends RuntimeHost {
  runtimeResources: readonly ResourceSpec[]
}

/** Ignores downloaded updates and newer archives: with a working deployment the start needs no loading window. */
export function needsPreparation(binaries: CoreFolders | null, target: RuntimeTarget): boolean {
  if (!binaries?.corePath) return false
  try {
    assertCommonAssetArchives(resolveBundleRoot(binaries))
    if (!hasRuntimes(countRuntimeArchives(binaries, target), target)) return false
    return !isDeployed(binaries, target)
  } catch {
    return true // the preparation will say what is wrong
  }
}

export function countRuntimeArchives(binaries: CoreFolders, target: RuntimeTarget): number {
  return target.runtimeResources.filter(spec => hasArchive(binaries, spec)).length
}

/** Windows x64 has runtimes without any archive too: earlier releases deleted them once deployed. */
export function hasRuntimes(archiveCount: number, { platform, arch }: RuntimeHost): boolean {
  return archiveCount > 0 || (platform === 'win32' && arch === 'x64')
}

export function hasArchive(binaries: CoreFolders, spec: ResourceSpec): boolean {
  return pathExists(resolveBundledArchivePath(resolvePlatformDir(binaries), spec))
}

function isDeployed(binaries: CoreFolders, target: RuntimeTarget): boolean {
  const managedRuntimeDir = resolveRuntimeDir(binaries, target)
  const versions: Record<string, string> = {}
  for (const spec of target.runtimeResources) {
    const folder = path.join(managedRuntimeDir, resourceDirName(spec))
    const active = readActiveCandidate(folder, spec)
    if (active?.complete) versions[spec.artifact] = active.version
    else if (!spec.optional || hasArchive(binaries, spec) || holdsDeployment(folder)) return false
  }
  const descriptor = describeSharedRuntime({
    runtimeHome: resolveRuntimeHome(binaries, target),
    managedRuntimeDir,
    pythonVersion: versions.python ?? '',
    nodeVersion: versions.node ?? '',
    platform: target.platform,
  })
  return sharedRuntimeIsReady(descriptor)
}

function holdsDeployment(folder: string): boolean {
  return [MANIFEST_FILE, MARKER_FILE].some(name => readJson(path.join(folder, name)))
}
