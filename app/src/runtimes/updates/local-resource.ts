/** Which version of an archive the installation has now. */
import path from 'node:path'
import { readArchiveJson } from '../archives/extractor'
import { readActiveCandidate } from '../deployment/candidates'
import { validateResourceManifest } from '../deployment/identity'
import {
  type CoreFolders,
  type RuntimeHost,
  resolveBundleRoot,
  resolvePlatformDir,
  resolveRuntimeDir,
} from '../deployment/resource-paths'
import { type ResourceSpec, resourceDirName } from '../registry'
import { ResourceUpdateError } from './protocol/update-error'

export function resourcePaths(binaries: CoreFolders, spec: ResourceSpec, host: RuntimeHost) {
  const isRuntime = spec.kind === 'runtime'
  const root = isRuntime ? resolvePlatformDir(binaries) : resolveBundleRoot(binaries)
  // A runtime's archive lies in the platform folder but is unpacked into the runtime folder. A
  // builtin package has both under the bundle root, in a folder named after the artifact unless
  // the spec gives a destinationPath.
  const destinationDir = isRuntime
    ? path.join(resolveRuntimeDir(binaries, host), resourceDirName(spec))
    : path.join(root, spec.destinationPath ?? spec.artifact)
  return { spec, root, archivePath: path.join(root, spec.archive), destinationDir }
}

/** A runtime is judged by its deployed folder and may be absent; a builtin package by its archive, which must be there. */
export async function readLocalResource(
  binaries: CoreFolders,
  spec: ResourceSpec,
  host: RuntimeHost,
) {
  const paths = resourcePaths(binaries, spec, host)
  const { archivePath, destinationDir } = paths
  if (spec.kind === 'runtime') {
    // Without an active candidate the manifest is null and complete is false, so an absent runtime
    // is an answer and not an error.
    const active = readActiveCandidate(destinationDir, spec)
    return { ...paths, manifest: active?.manifest ?? null, complete: active?.complete ?? false }
  }
  try {
    // The await must stay inside the try, or a rejection would pass by the catch and reach the
    // caller without the artifact and the archive's path.
    return { ...paths, manifest: await readManifest(archivePath, spec, host), complete: true }
  } catch (cause) {
    const { artifact } = spec
    const message = `${artifact} canonical archive manifest is unavailable`
    const detail = { artifact, archivePath }
    throw new ResourceUpdateError('UPDATE_LOCAL_RESOURCE_INVALID', message, { detail, cause })
  }
}

export async function readManifest(
  archivePath: string,
  spec: ResourceSpec,
  { platform }: RuntimeHost,
) {
  // Only the manifest is read from the archive. It is validated against the artifact of the spec,
  // and failures come out unwrapped for those who call this directly.
  const manifest = await readArchiveJson({ archivePath, memberPath: spec.manifestPath, platform })
  return validateResourceManifest(manifest, spec.artifact)
}
