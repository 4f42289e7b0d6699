/** Finds the prebuilt native libraries, which lie beside the core executable of each platform. */
import fs from 'node:fs'
import path from 'node:path'
import { APPLICATION_FOLDER } from '../application'

export interface ResourceLocations {
  /** Where the installation keeps its resources; absent when Electron doesn't run the client. */
  resourcesFolder?: string
  applicationFolder?: string
}

export interface NativeLibraryOptions extends ResourceLocations {
  platform?: NodeJS.Platform
  arch?: NodeJS.Architecture
}

export function resolveBundledNativeLib(
  fileName: string,
  { platform, arch, ...locations }: NativeLibraryOptions = {},
): string | null {
  const { installed, staged } = coreBundleRoots(locations)
  const candidates = [installed, staged].flatMap(root =>
    root ? path.join(root, runtimeKey(platform, arch), fileName) : [],
  )
  return candidates.find(file => fs.existsSync(file)) ?? null
}

/** The name of a platform's folder, such as win32-x64. */
export function runtimeKey(
  platform: NodeJS.Platform = process.platform,
  arch: NodeJS.Architecture = process.arch,
): string {
  return `${platform}-${arch}`
}

/** The folders that hold one folder per runtime key: the installation's, and the application's own. */
export function coreBundleRoots({
  resourcesFolder = (process as { resourcesPath?: string }).resourcesPath,
  applicationFolder = APPLICATION_FOLDER,
}: ResourceLocations = {}): { installed: string | undefined; staged: string } {
  return {
    installed: resourcesFolder && path.join(resourcesFolder, 'bundled-ovcore'),
    staged: path.join(applicationFolder, 'resources', 'bundled-ovcore'),
  }
}
