/**
 * Which Git Bash the core's coding agents get on Windows: the managed one, else one that the user has configured.
 * This module only looks; deploying and repairing are the resource preparation's work.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { GitBashState } from '../foundation/core/core-environment'
import { isFile } from '../lib/file-kind'
import { fieldsOf, textOf } from '../lib/values'
import {
  MANIFEST_FILE,
  MARKER_FILE,
  readJson,
  requiredFilesExist,
} from '../runtimes/deployment/deployed-tree'
import {
  isResourceManifest,
  manifestIdentity,
  markerCommitsArtifact,
  type ResourceIdentity,
  sameIdentity,
} from '../runtimes/deployment/identity'
import { RESOURCE_REGISTRY, resourceDirName } from '../runtimes/registry'

export const MANAGED_GIT_RUNTIME_INVALID = 'managed_git_runtime_invalid'
const SYSTEM_GIT_BASH_ENV_KEYS = ['CLAUDE_CODE_GIT_BASH_PATH', 'ORVO_HARNESS_GIT_BASH_PATH']
const POWERSHELL_ENV_KEY = 'CLAUDE_CODE_USE_POWERSHELL_TOOL'
export const MANAGED_GIT_BASH_ENV_KEYS = [
  ...SYSTEM_GIT_BASH_ENV_KEYS,
  'ORVO_HARNESS_GIT_BASH_ROOT',
  POWERSHELL_ENV_KEY,
]

const ARTIFACT = 'git'
const ABSENT = { kind: 'absent' } as const

type ManagedState =
  | typeof ABSENT
  | ReturnType<typeof invalid>
  | { kind: 'ready'; identity: ResourceIdentity; runtime: ReturnType<typeof runtimePaths> }

class ManagedGitRuntimeError extends Error {
  override name = 'ManagedGitRuntimeError'
  code = MANAGED_GIT_RUNTIME_INVALID
  reason: string

  constructor(reason: string) {
    super(`managed Git runtime is invalid: ${reason}`)
    this.reason = reason
  }
}

/** A configured Git Bash replaces a broken managed one, and having neither is no failure. */
export function requireGitBashRuntime(
  portableDir: string | undefined,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): GitBashState {
  const managed = resolveManagedGitBashRuntime(portableDir, platform)
  if (managed.kind === 'ready') return managed
  const system = resolveConfiguredSystemGitBashRuntime(env, portableDir, platform)
  return system.kind === 'ready' ? system : unlessInvalid(managed)
}

export function requireManagedGitBashRuntime(
  portableDir: string | undefined,
  platform: NodeJS.Platform = process.platform,
) {
  return unlessInvalid(resolveManagedGitBashRuntime(portableDir, platform))
}

function unlessInvalid(state: ManagedState) {
  if (state.kind === 'invalid') throw new ManagedGitRuntimeError(state.reason)
  return state
}

export function resolveManagedGitBashRuntime(
  portableDir: string | undefined,
  platform: NodeJS.Platform = process.platform,
): ManagedState {
  if (!portableDir || platform !== 'win32') return ABSENT
  const git = locateManagedGit(portableDir)
  if (!git) return invalid('registry_missing')
  const { gitDir, requiredFiles } = git
  try {
    const stats = fs.statSync(gitDir, { throwIfNoEntry: false })
    if (!stats) return ABSENT
    if (!stats.isDirectory()) return invalid('git_directory_invalid')
  } catch {
    return invalid('git_directory_invalid')
  }

  const manifest = readJson(path.join(gitDir, MANIFEST_FILE))
  if (!isResourceManifest(manifest, ARTIFACT)) return invalid('manifest_invalid')
  const identity = manifestIdentity(manifest, ARTIFACT)
  if (!markerCommits(readJson(path.join(gitDir, MARKER_FILE)), identity))
    return invalid('deployment_marker_invalid')
  if (!requiredFilesExist(gitDir, requiredFiles)) return invalid('required_file_missing')
  return { kind: 'ready', identity, runtime: runtimePaths(gitDir) }
}

function invalid(reason: string) {
  return { kind: 'invalid', code: MANAGED_GIT_RUNTIME_INVALID, reason } as const
}

function locateManagedGit(portableDir: string) {
  const entry = RESOURCE_REGISTRY.find(row => row.artifact === ARTIFACT)
  if (entry?.kind !== 'runtime') return
  const gitDir = path.join(portableDir, resourceDirName(entry))
  return { gitDir, requiredFiles: entry.requiredFiles(true) }
}

function markerCommits(marker: unknown, identity: ResourceIdentity): boolean {
  if (!markerCommitsArtifact(marker, ARTIFACT)) return false
  const isBundled = fieldsOf(marker).source === 'bundled' && sameIdentity(marker, identity)
  return isBundled || legacyMarkerCommitsGitRuntime(marker)
}

/** Older releases wrote only the deployment's id and the archive's digest. */
function legacyMarkerCommitsGitRuntime(marker: unknown): boolean {
  const { deploymentId, archiveMd5, artifact, version, revision, source } = fieldsOf(marker)
  return (
    deploymentId === ARTIFACT &&
    /^[0-9a-f]{32}$/.test(textOf(archiveMd5)) &&
    [artifact, version, revision, source].every(value => value === undefined)
  )
}

function runtimePaths(gitDir: string) {
  const binDir = path.join(gitDir, 'bin')
  const cmdDir = path.join(gitDir, 'cmd')
  const usrBinDir = path.join(gitDir, 'usr', 'bin')
  return {
    gitDir,
    binDir,
    cmdDir,
    usrBinDir,
    pathDirs: [binDir, cmdDir, usrBinDir],
    bashBinary: path.join(binDir, 'bash.exe'),
    gitBinary: path.join(cmdDir, 'git.exe'),
    shellBinary: path.join(usrBinDir, 'sh.exe'),
  }
}

function resolveConfiguredSystemGitBashRuntime(
  env: NodeJS.ProcessEnv,
  portableDir: string | undefined,
  platform: NodeJS.Platform = process.platform,
) {
  if (platform !== 'win32') return ABSENT
  for (const configuredBy of SYSTEM_GIT_BASH_ENV_KEYS) {
    const entry = Object.entries(env).find(([name]) => name.toUpperCase() === configuredBy)
    const configured = textOf(entry?.[1]).trim()
    if (!path.isAbsolute(configured)) continue
    const bashBinary = path.resolve(configured)
    if (path.basename(bashBinary).toLowerCase() !== 'bash.exe') continue
    if (liesInManagedGit(bashBinary, portableDir) || !isFile(bashBinary)) continue
    return { kind: 'ready', source: 'system', configuredBy, runtime: { bashBinary } } as const
  }
  return ABSENT
}

export function filterManagedGitRuntimePathDirs(
  dirs: string[],
  portableDir: string | undefined,
  state: GitBashState,
): string[] {
  const isSystem = state.kind === 'ready' && state.source === 'system'
  return dirs.filter(dir => !isSystem || !liesInManagedGit(dir, portableDir))
}

function liesInManagedGit(target: string, portableDir: string | undefined): boolean {
  const gitDir = portableDir && locateManagedGit(portableDir)?.gitDir
  if (!gitDir) return false
  const relative = path.relative(gitDir, target)
  return relative.split(path.sep)[0] !== '..' && !path.isAbsolute(relative)
}

export function projectManagedGitBashEnvironment(env: NodeJS.ProcessEnv, state: GitBashState) {
  clearManagedGitBashEnvironment(env)
  if (state.kind !== 'ready') return
  for (const key of SYSTEM_GIT_BASH_ENV_KEYS) env[key] = state.runtime.bashBinary
  env[POWERSHELL_ENV_KEY] = '0'
}

function clearManagedGitBashEnvironment(env: NodeJS.ProcessEnv) {
  for (const name of Object.keys(env))
    if (MANAGED_GIT_BASH_ENV_KEYS.includes(name.toUpperCase())) delete env[name]
}
