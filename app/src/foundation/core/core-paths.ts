/**
 * Where the client keeps its state, where the local core listens and where its executable lies.
 * Nothing is remembered between calls: developer options change the environment after the start,
 * and runtimes are deployed while the client runs.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { coreBundleRoots, type ResourceLocations, runtimeKey } from './native-library'

export const CORE_EXE = process.platform === 'win32' ? 'ovcore.exe' : 'ovcore'
/** The core's sub-command for its long-running gateway. */
export const CORE_ARGS: readonly string[] = ['daemon']
/** The folder of the coder runtime, in the managed runtimes and in the installation. */
export const CODER_RUNTIME_DIR = 'orvo-harness'

export { type CoreAddress, parseCoreAddr } from './core-address'

interface StateDirOptions {
  homeDir?: string
  env?: NodeJS.ProcessEnv
  /** The path rules to apply, so that the Windows form can be computed anywhere. */
  pathModule?: path.PlatformPath
  /** The state directory itself; nothing else is read then. */
  stateRoot?: string
}

export function resolveOrvodeskStateDir({
  homeDir,
  env = process.env,
  pathModule = path,
  stateRoot,
}: StateDirOptions = {}): string {
  if (stateRoot) return pathModule.resolve(stateRoot)
  const home = homeDir || homeOf(env)
  const configured = env.ORVODESK_STATE_DIR?.trim()
  if (!configured) return pathModule.resolve(home, '.orvodesk')
  if (configured === '~') return pathModule.resolve(home)
  if (configured.startsWith('~/')) return pathModule.resolve(home, configured.slice(2))
  return pathModule.resolve(configured)
}

export function homeOf(env: NodeJS.ProcessEnv): string {
  return env.ORVODESK_HOME?.trim() || env.HOME?.trim() || env.USERPROFILE?.trim() || '.'
}

export interface CoreBinaries {
  corePath: string
  coreArgs: string[]
  /** Holds one folder per runtime key. */
  bundleRoot: string
  /** This machine's folder in it: the core, native libraries and runtime archives. */
  platformDir: string
  runtimeHome: string
  /** The managed runtime folder, into which the runtime archives are deployed. */
  runtimeDir: string
  /** The same folder as `runtimeDir`. */
  portableDir: string
  /** True for the installation's own archives, false for those of a development tree. */
  runtimeArchivesDisposable: boolean
  codexDir: string
  bundledCodexDir: string
}

interface CoreLocations extends ResourceLocations {
  env?: NodeJS.ProcessEnv
  homeDir?: string
}

/** The developer's own core first, then the installed one, then the one staged in the source tree. */
export function resolveCoreBinaries(locations: CoreLocations = {}): CoreBinaries | null {
  const { installed, staged } = coreBundleRoots(locations)
  const override = (locations.env ?? process.env).ORVODESK_CORE_BIN?.trim()
  if (override && fs.existsSync(override)) {
    // There are no runtime archives beside such a core, so the source tree's are used.
    return describeCoreBinary(path.resolve(override), staged, false, locations)
  }
  for (const bundleRoot of [installed, staged]) {
    const corePath = bundleRoot && path.join(bundleRoot, runtimeKey(), CORE_EXE)
    if (corePath && fs.existsSync(corePath)) {
      return describeCoreBinary(corePath, bundleRoot, bundleRoot === installed, locations)
    }
  }
  return null
}

/** The core's folder, or where the installation would have it; null without an installation. */
export function resolveCoreDir(locations: CoreLocations = {}): string | null {
  const binaries = resolveCoreBinaries(locations)
  if (binaries) return path.dirname(binaries.corePath)
  const { installed } = coreBundleRoots(locations)
  return installed ? path.join(installed, runtimeKey()) : null
}

function describeCoreBinary(
  corePath: string,
  bundleRoot: string,
  runtimeArchivesDisposable: boolean,
  { env, homeDir = os.homedir() }: CoreLocations,
): CoreBinaries {
  const platformDir = path.join(bundleRoot, runtimeKey())
  const runtimeHome = path.join(resolveOrvodeskStateDir({ homeDir, env }), 'runtime', runtimeKey())
  const runtimeDir = path.join(runtimeHome, 'managed')
  return {
    corePath,
    coreArgs: [...CORE_ARGS],
    bundleRoot,
    platformDir,
    runtimeHome,
    runtimeDir,
    portableDir: runtimeDir,
    runtimeArchivesDisposable,
    codexDir: path.join(runtimeDir, CODER_RUNTIME_DIR),
    bundledCodexDir: path.join(platformDir, CODER_RUNTIME_DIR),
  }
}
