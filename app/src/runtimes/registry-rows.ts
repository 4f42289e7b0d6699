/** One row for every archive that the client brings to its core. Adding an archive means adding a row. */
import { CODER_RUNTIME_DIR } from '../foundation/core/core-paths'

export const RESOURCE_VERSION_PATTERN = /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)$/

export const RUNTIME_DIR = 'runtime'
export const ORVO_HARNESS_DIR = CODER_RUNTIME_DIR
export const ORVO_HARNESS_ARCHIVE = `${ORVO_HARNESS_DIR}.zip`
export const GIT_RUNTIME_ARCHIVE = 'git.7z'
/** The coder runtime keeps this id in manifests and protocols; its files are named differently. */
export const CODER_ARTIFACT = 'codex'

const MIB = 1024 * 1024
const CODER_TARGETS = ['darwin-arm64', 'darwin-x64', 'win32-x64']

interface CommonEntry {
  /** The id in archive manifests and in update answers. */
  artifact: string
  /** Null: every platform. */
  platforms: readonly string[] | null
  /** Limits the row to these platform-architecture pairs. */
  targets?: readonly string[]
  /** In priority order; the last one gives the canonical name. 7z counts on Windows only. */
  archiveFormats: readonly ('7z' | 'zip')[]
  /** Replaces `archiveFormats`, for an archive that is not named after its artifact. */
  archiveNames?: (platform: string, arch: string) => string[]
  /** The top folder inside the archive, dropped at extraction. */
  archiveRoot: string
  requiredFiles: (windows: boolean) => string[]
  /** Null: no online updates. */
  updateAppName: string | null
  /** False for an artifact that is delivered along with another one of the same app. */
  updatePrimary: boolean
  onlineRepairable: boolean
  maxArchiveBytes: number
  /** The program, relative to the deployed tree, and its arguments. */
  versionProbe: ((windows: boolean) => string[]) | null
  probeOnDeploy?: false
  /** Refuses a deployed tree that did not come from the installation's own archive. */
  bundledOnly?: true
  progressWeight: number
}

export interface BuiltinEntry extends CommonEntry {
  kind: 'builtin'
  contentDir: string
  target: 'agents' | 'skills'
}

interface RuntimeEntry extends CommonEntry {
  kind: 'runtime'
  destinationPath: string
  optional?: true
}

export type ResourceRegistryEntry = Readonly<BuiltinEntry | RuntimeEntry>

export const RESOURCE_REGISTRY: readonly ResourceRegistryEntry[] = [
  builtinRow('builtin_agents', 'agents', 'agents', true),
  builtinRow('builtin_skills', 'skills', 'skills', true),
  builtinRow('builtin_claude_plugins', 'plugins', 'skills', false),
  {
    artifact: 'node',
    kind: 'runtime',
    platforms: null,
    archiveFormats: ['7z', 'zip'],
    archiveRoot: 'node',
    destinationPath: `${RUNTIME_DIR}/node`,
    requiredFiles: windows => ['manifest.json', windows ? 'node.exe' : 'node'],
    updateAppName: 'node',
    updatePrimary: true,
    onlineRepairable: true,
    maxArchiveBytes: 512 * MIB,
    versionProbe: windows => [windows ? 'node.exe' : 'bin/node', '--version'],
    progressWeight: 3,
  },
  {
    artifact: CODER_ARTIFACT,
    kind: 'runtime',
    platforms: null,
    targets: CODER_TARGETS,
    archiveFormats: ['zip'],
    archiveNames: () => [ORVO_HARNESS_ARCHIVE],
    archiveRoot: ORVO_HARNESS_DIR,
    destinationPath: `${RUNTIME_DIR}/${ORVO_HARNESS_DIR}`,
    requiredFiles: windows => [
      'manifest.json',
      coderEntrypoint(windows),
      `bin/codex-code-mode-host${windows ? '.exe' : ''}`,
    ],
    updateAppName: null,
    updatePrimary: false,
    onlineRepairable: false,
    maxArchiveBytes: 2048 * MIB,
    versionProbe: windows => [coderEntrypoint(windows), '--version'],
    probeOnDeploy: false, // the core checks the program when an agent turn starts
    bundledOnly: true,
    progressWeight: 4,
  },
  {
    artifact: 'python',
    kind: 'runtime',
    platforms: null,
    archiveFormats: ['7z', 'zip'],
    archiveRoot: 'python',
    destinationPath: `${RUNTIME_DIR}/python`,
    requiredFiles: windows =>
      windows
        ? ['manifest.json', 'python.exe', 'Scripts/pip.exe']
        : ['manifest.json', 'bin/python3', 'bin/pip'],
    updateAppName: 'python',
    updatePrimary: true,
    onlineRepairable: true,
    maxArchiveBytes: 2048 * MIB,
    versionProbe: windows => [windows ? 'python.exe' : 'bin/python3', '--version'],
    progressWeight: 3,
  },
  {
    artifact: 'git',
    kind: 'runtime',
    platforms: ['win32'],
    archiveFormats: ['7z'],
    archiveRoot: 'git',
    destinationPath: `${RUNTIME_DIR}/git`,
    requiredFiles: () => ['manifest.json', 'bin/bash.exe', 'cmd/git.exe', 'usr/bin/sh.exe'],
    updateAppName: null,
    updatePrimary: false,
    onlineRepairable: false,
    maxArchiveBytes: 512 * MIB,
    versionProbe: () => ['cmd/git.exe', '--version'],
    optional: true,
    progressWeight: 1,
  },
]

/** Whether a complete package is built for the system: none is without the coder runtime. */
export function hasCompletePackage(
  platform: string = process.platform,
  arch: string = process.arch,
): boolean {
  return CODER_TARGETS.includes(`${platform}-${arch}`)
}

export function coderEntrypoint(windows: boolean): string {
  return `bin/${ORVO_HARNESS_DIR}${windows ? '.exe' : ''}`
}

/** A package is updated under the name of the content set that it belongs to. */
function builtinRow(
  artifact: string,
  contentDir: string,
  target: BuiltinEntry['target'],
  updatePrimary: boolean,
): BuiltinEntry {
  return {
    artifact,
    kind: 'builtin',
    platforms: null,
    archiveFormats: ['zip'],
    archiveRoot: artifact,
    contentDir,
    target,
    requiredFiles: () => ['manifest.json'],
    updateAppName: target,
    updatePrimary,
    onlineRepairable: false,
    maxArchiveBytes: 512 * MIB,
    versionProbe: null,
    progressWeight: 1,
  }
}
