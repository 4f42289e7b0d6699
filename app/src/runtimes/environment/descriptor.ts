/** Where the environments lie that all agents share: one for each Python minor and Node.js major version. */
import path from 'node:path'
import { isDirectory } from '../../lib/file-kind'
import { hasContent } from '../deployment/deployed-tree'
import { RESOURCE_VERSION_PATTERN } from '../registry'
import { SharedRuntimeError } from './shared-runtime-error'

/**
 * The versions are full ones such as 3.12.4; platform falls back to that of the running process.
 */
export interface SharedRuntimeLocation {
  runtimeHome: string
  managedRuntimeDir: string
  pythonVersion: string
  nodeVersion: string
  platform?: string
  langfuseWheelhouseDir?: string | null
}

/**
 * Derived from the returned object, so a path added there is part of the type at once.
 */
export type SharedRuntimeDescriptor = ReturnType<typeof describeSharedRuntime>

/** Only computes paths. Throws for a version that is not x.y.z, since it becomes a folder name. */
export function describeSharedRuntime({
  runtimeHome,
  managedRuntimeDir,
  pythonVersion,
  nodeVersion,
  platform = process.platform,
  langfuseWheelhouseDir = null,
}: SharedRuntimeLocation) {
  // Python 3.12.4 gives '3.12' and Node.js 22.1.0 gives '22'. A patch update therefore keeps using
  // the same shared folder, while Python 3.13.0 gets a new one.
  const pythonAbi = leadingParts('python', pythonVersion, 2)
  const nodeMajor = leadingParts('node', nodeVersion, 1)
  // The platform picks only the names; the separators are those of the system this runs on. A '.'
  // is folded away by path.join, so on Windows nodeGlobalBinDir equals nodePrefixDir.
  const inFolder = (folder: string, onWindows: string, elsewhere: string) =>
    path.join(folder, platform === 'win32' ? onWindows : elsewhere)
  const sharedRoot = path.join(runtimeHome, 'shared')
  const sharedPythonDir = path.join(sharedRoot, 'python', pythonAbi)
  const sharedPythonBinDir = inFolder(sharedPythonDir, 'Scripts', 'bin')
  const nodePrefixDir = path.join(sharedRoot, 'node', nodeMajor)
  return {
    runtimeHome,
    managedRuntimeDir,
    pythonVersion,
    nodeVersion,
    pythonAbi,
    nodeMajor,
    sharedRoot,
    sharedPythonDir,
    sharedPythonBinDir,
    sharedPythonBinary: inFolder(sharedPythonBinDir, 'python.exe', 'python'),
    sharedPipBinary: inFolder(sharedPythonBinDir, 'pip.exe', 'pip'),
    nodePrefixDir,
    nodeGlobalBinDir: inFolder(nodePrefixDir, '.', 'bin'),
    nodeGlobalModulesDir: inFolder(nodePrefixDir, 'node_modules', 'lib/node_modules'),
    pipCacheDir: path.join(runtimeHome, 'cache', 'pip'),
    npmCacheDir: path.join(runtimeHome, 'cache', 'npm'),
    managedPythonBinary: inFolder(managedRuntimeDir, 'python/python.exe', 'python/bin/python3'),
    langfuseWheelhouseDir,
  }
}

/**
 * Looks only at what is on disk and compares no versions. On Windows both Node.js checks fall on
 * the same folder.
 */
export function sharedRuntimeIsReady(descriptor: SharedRuntimeDescriptor): boolean {
  const { nodePrefixDir, nodeGlobalBinDir } = descriptor
  return sharedPythonIsReady(descriptor) && [nodePrefixDir, nodeGlobalBinDir].every(isDirectory)
}

/**
 * Python alone is not enough: an environment whose pip is absent counts as not ready.
 */
export function sharedPythonIsReady(descriptor: SharedRuntimeDescriptor): boolean {
  return [descriptor.sharedPythonBinary, descriptor.sharedPipBinary].every(hasContent)
}

function leadingParts(artifact: string, version: string, count: number): string {
  // The limit of split drops the remaining parts: '3.12.4' with count 2 becomes ['3', '12'], then
  // '3.12'.
  if (RESOURCE_VERSION_PATTERN.test(version)) return version.split('.', count).join('.')
  const message = `${artifact} runtime version is invalid: ${version}`
  throw new SharedRuntimeError('SHARED_RUNTIME_VERSION_INVALID', message)
}
