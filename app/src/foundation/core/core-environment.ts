/**
 * The environment of the local core: the client's own, with the managed command-line tools first
 * on its PATH. Only folders are tested there, never programs, so that a runtime completed while
 * the core runs is found without a restart.
 */
import fs from 'node:fs'
import path from 'node:path'
import { isDirectory, isFile } from '../../lib/file-kind'
import { CLIENT_VERSION, PACKAGE_VERSION } from '../version'
import { CODER_RUNTIME_DIR, type CoreBinaries, resolveCoreBinaries } from './core-paths'

export const BUNDLED_PYTHON_ENV = 'ORVODESK_BUNDLED_PYTHON_BIN'
export const BROWSER_WHEELHOUSE_ENV = 'ORVO_BROWSER_WHEELHOUSE_DIR'
export const BROWSER_WHEELHOUSE_DIRNAME = 'browser-use-wheelhouse'
export const RUNTIME_HOME_ENV = 'ORVODESK_RUNTIME_HOME'

/** Folders of earlier coder runtimes, which must not come back onto the PATH. */
const RETIRED_MANAGED_CODER_DIRS = ['orvo_harness', 'codex']

/** The known runtimes in PATH order, each with the subfolders that hold its commands. */
const MANAGED_RUNTIME_PATH_SUBDIRS = new Map<string, { windows: string[]; others: string[] }>([
  ['node', { windows: [], others: [] }],
  ['claude', { windows: [], others: [] }],
  ['python', { windows: ['Scripts'], others: ['bin'] }],
  ['git', { windows: ['bin', 'cmd', 'usr/bin'], others: ['bin'] }],
  [CODER_RUNTIME_DIR, { windows: ['bin'], others: ['bin'] }],
])
const RUNTIME_ORDER = [...MANAGED_RUNTIME_PATH_SUBDIRS.keys()]

/** The core's binaries, with the shared folders once resource preparation has made them. */
export interface CoreRuntimeRecord extends Partial<CoreBinaries> {
  sharedPythonDir?: string
  sharedPythonBinDir?: string
  nodePrefixDir?: string
  nodeGlobalBinDir?: string
  nodeGlobalModulesDir?: string
  pipCacheDir?: string
  npmCacheDir?: string
}

export type GitBashState =
  { kind: 'absent' } | { kind: 'ready'; source?: 'system'; runtime: { bashBinary: string } }

/**
 * The functions of the module that knows the Git Bash installations. Callers hand them over, as this folder imports no
 * subsystem.
 */
export interface GitBashOperations {
  /** Throws when the managed Git is broken and no other is configured. */
  requireGitBashRuntime(
    portableDir: string | undefined,
    env: NodeJS.ProcessEnv,
    platform: NodeJS.Platform,
  ): GitBashState
  filterManagedGitRuntimePathDirs(
    dirs: string[],
    portableDir: string | undefined,
    state: GitBashState,
  ): string[]
  projectManagedGitBashEnvironment(env: NodeJS.ProcessEnv, state: GitBashState): void
}

/** `input` may also be the managed runtime folder alone. */
export function buildCoreProcessEnv(
  baseEnv: NodeJS.ProcessEnv = process.env,
  input: CoreRuntimeRecord | string | null = resolveCoreBinaries(),
  platform: NodeJS.Platform = process.platform,
  gitBash: GitBashOperations,
): NodeJS.ProcessEnv {
  const record: CoreRuntimeRecord =
    typeof input === 'string' ? { portableDir: input } : (input ?? {})
  const managedDir = record.portableDir || record.runtimeDir
  const gitBashState = gitBash.requireGitBashRuntime(managedDir, baseEnv, platform)
  const env: NodeJS.ProcessEnv = {
    ...baseEnv,
    ORVODESKPC_VERSION: CLIENT_VERSION,
    ORVODESKPC_VERSION_CODE: PACKAGE_VERSION,
  }
  prependToPath(env, resolveCorePathDirs(record, platform, gitBash, gitBashState), platform)

  if (platform === 'win32') {
    gitBash.projectManagedGitBashEnvironment(env, gitBashState)
    const wheelhouse =
      record.platformDir && path.join(record.platformDir, BROWSER_WHEELHOUSE_DIRNAME)
    if (wheelhouse && isDirectory(wheelhouse)) env[BROWSER_WHEELHOUSE_ENV] = wheelhouse
  }

  const tools = resolvePortableRuntime(managedDir, platform)
  return tools ? { ...env, ...toolEntries(tools, record) } : env
}

/** The folders that go in front of the core's PATH, in order; the absent ones are empty entries. */
export function resolveCorePathDirs(
  record: CoreRuntimeRecord,
  platform: NodeJS.Platform,
  { filterManagedGitRuntimePathDirs }: GitBashOperations,
  gitBashState: GitBashState,
): (string | null | undefined)[] {
  const managedDir = record.portableDir || record.runtimeDir
  const managedPathDirs = resolveManagedRuntimePathDirs(managedDir, platform)
  const namesCoder = record.codexDir || record.bundledCodexDir
  return [
    record.sharedPythonBinDir,
    record.nodeGlobalBinDir,
    ...filterManagedGitRuntimePathDirs(managedPathDirs, managedDir, gitBashState),
    resolveCodexBinDir(namesCoder ? record : managedDir),
  ]
}

export function sharedRuntimeEntries(record: CoreRuntimeRecord): NodeJS.ProcessEnv {
  return {
    [RUNTIME_HOME_ENV]: record.runtimeHome,
    VIRTUAL_ENV: record.sharedPythonDir,
    NPM_CONFIG_PREFIX: record.nodePrefixDir,
    NPM_CONFIG_CACHE: record.npmCacheDir,
    NODE_PATH: record.nodeGlobalModulesDir,
    PIP_CACHE_DIR: record.pipCacheDir,
  }
}

function toolEntries(tools: PortableRuntime, record: CoreRuntimeRecord): NodeJS.ProcessEnv {
  const entries = {
    CLAUDE_BIN: tools.claudeBinary,
    ...sharedRuntimeEntries(record),
    [BUNDLED_PYTHON_ENV]: tools.pythonBinary,
  }
  // An entry without a value must not replace an inherited one.
  return Object.fromEntries(
    Object.entries(entries).filter(([, value]) => value),
  ) as NodeJS.ProcessEnv
}

/**
 * Changes the map in place and returns the folders it added. The keys of a copied Windows environment are
 * case-sensitive: its PATH is usually spelt "Path", and a second one would hide it.
 */
export function prependToPath(
  env: NodeJS.ProcessEnv,
  dirs: readonly (string | null | undefined)[] = [],
  platform: NodeJS.Platform = process.platform,
): string[] {
  const key = Object.keys(env).find(name => name.toLowerCase() === 'path') ?? 'PATH'
  const separator = platform === 'win32' ? ';' : ':'
  const present = (env[key] ?? '').split(separator).filter(Boolean)
  const known = new Set(present.map(dir => dir.toLowerCase()))
  const added: string[] = []
  for (const dir of dirs) {
    if (!dir || known.has(dir.toLowerCase())) continue
    known.add(dir.toLowerCase())
    added.push(dir)
  }
  if (added.length > 0) env[key] = [...added, ...present].join(separator)
  return added
}

/** The first-level folders of the managed runtimes, each followed by its command subfolders. */
export function resolveManagedRuntimePathDirs(
  portableDir: string | undefined,
  platform: NodeJS.Platform = process.platform,
): string[] {
  if (!portableDir) return []
  return listFolders(portableDir)
    .filter(name => !RETIRED_MANAGED_CODER_DIRS.includes(name.toLowerCase()))
    .sort((a, b) => runtimeRank(a) - runtimeRank(b) || a.localeCompare(b))
    .flatMap(name => {
      const dir = path.join(portableDir, name)
      const subdirs = MANAGED_RUNTIME_PATH_SUBDIRS.get(name.toLowerCase())
      const known = (platform === 'win32' ? subdirs?.windows : subdirs?.others) ?? []
      return [dir, ...known.map(subdir => path.join(dir, subdir)).filter(isDirectory)]
    })
}

export function resolvePortableBinDirs(
  portableDir: string | undefined = resolveCoreBinaries()?.portableDir,
): string[] {
  return resolveManagedRuntimePathDirs(portableDir)
}

function listFolders(folder: string): string[] {
  try {
    const entries = fs.readdirSync(folder, { withFileTypes: true })
    return entries.filter(entry => entry.isDirectory()).map(entry => entry.name)
  } catch {
    return [] // not deployed yet
  }
}

function runtimeRank(name: string): number {
  const rank = RUNTIME_ORDER.indexOf(name.toLowerCase())
  return rank < 0 ? RUNTIME_ORDER.length : rank
}

export interface PortableRuntime {
  portableDir: string
  nodeDir: string
  nodeBinary: string
  claudeDir: string
  /** Only older installations carry it. */
  claudeBinary: string | null
  pythonDir: string
  pythonScriptsDir: string
  pythonBinary: string
  pipBinary: string
}

/** The tool chain of a managed runtime folder; null unless Node, Python and pip are all there. */
export function resolvePortableRuntime(
  portableDir: string | null | undefined,
  platform: NodeJS.Platform = process.platform,
): PortableRuntime | null {
  if (!portableDir) return null
  const windows = platform === 'win32'
  const nodeDir = path.join(portableDir, 'node')
  const claudeDir = path.join(portableDir, 'claude')
  const pythonDir = path.join(portableDir, 'python')
  const pythonScriptsDir = path.join(pythonDir, windows ? 'Scripts' : 'bin')

  const nodeBinary = path.join(nodeDir, windows ? 'node.exe' : 'node')
  const pythonBinary = path.join(pythonDir, windows ? 'python.exe' : 'bin/python3')
  const pipBinary = path.join(pythonScriptsDir, windows ? 'pip.exe' : 'pip')
  if (![nodeBinary, pythonBinary, pipBinary].every(file => fs.existsSync(file))) return null

  const nativeClaude = path.join(claudeDir, 'node_modules/@anthropic-ai/claude-code/bin/claude')
  const claudeBinaries = windows
    ? [`${nativeClaude}.exe`, path.join(claudeDir, 'claude.cmd')]
    : [nativeClaude, path.join(claudeDir, 'claude')]
  const claudeBinary = claudeBinaries.find(file => fs.existsSync(file)) ?? null

  return {
    portableDir,
    nodeDir,
    nodeBinary,
    claudeDir,
    claudeBinary,
    pythonDir,
    pythonScriptsDir,
    pythonBinary,
    pipBinary,
  }
}

type CoderLocation = Pick<CoreRuntimeRecord, 'codexDir' | 'bundledCodexDir'> | string

/** The folder may not exist yet: the coder runtime can be installed after the core has started. */
export function resolveCodexBinDir(input: CoderLocation | null | undefined): string | null {
  const dir =
    typeof input === 'string' ? coderDirIn(input) : input?.codexDir || input?.bundledCodexDir
  return isCoderDir(dir) ? path.join(dir, 'bin') : null
}

/** The coder runtime that is really there: the deployed one, else the installation's. */
export function resolveCodexRuntime(
  input: CoderLocation | null | undefined,
  platform: NodeJS.Platform = process.platform,
): { codexDir: string; binDir: string; binary: string } | null {
  const executable = platform === 'win32' ? 'orvo-harness.exe' : 'orvo-harness'
  const candidates =
    typeof input === 'string' ? [coderDirIn(input)] : [input?.codexDir, input?.bundledCodexDir]
  for (const codexDir of candidates.filter(isCoderDir)) {
    const binDir = path.join(codexDir, 'bin')
    const binary = path.join(binDir, executable)
    if (isFile(binary)) return { codexDir, binDir, binary }
  }
  return null
}

function coderDirIn(managedDir: string): string | undefined {
  return managedDir ? path.resolve(managedDir, CODER_RUNTIME_DIR) : undefined
}

function isCoderDir(dir: string | undefined): dir is string {
  return !!dir && path.basename(dir) === CODER_RUNTIME_DIR
}

/** The Git Bash the core would get, or null without one. */
export function resolvePortableGitRuntime(
  portableDir: string | undefined,
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  { requireGitBashRuntime }: Pick<GitBashOperations, 'requireGitBashRuntime'>,
): { bashBinary: string } | null {
  const state = requireGitBashRuntime(portableDir, env, platform)
  return state.kind === 'ready' ? state.runtime : null
}
