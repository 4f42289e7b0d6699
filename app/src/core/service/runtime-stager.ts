/**
 * Copies the core and what must lie beside it into a folder of the state directory, from which the system runs the
 * service: an update or an uninstall replaces the installation's own folder. A marker records what was copied.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { runtimeKey } from '../../foundation/core/native-library'
import { outwaitHolder } from '../../lib/atomic-file'
import { fieldsOf } from '../../lib/values'
import { BUILTIN_ARCHIVES } from '../../runtimes/registry'
import type { RunnableCore } from '../supervisor/supervision'

const RUNTIME_READY_MARKER = '.runtime-ready.json'
export const SHARED_ASSETS = BUILTIN_ARCHIVES
const SCHEMA_VERSION = 5
/** The core's name in earlier releases. */
const LEGACY_CORE = 'pelqo'

const CRASH_TARGETS = ['win32-x64', 'darwin-arm64', 'darwin-x64']
/** By their keys in the marker. A program's file name gets the platform's suffix. */
const COMPANIONS = {
  crashpad: { label: 'Crashpad handler', program: 'crashpad_handler', on: CRASH_TARGETS },
  crashUploader: { label: 'Crashpad uploader', program: 'orvo-crash-uploader', on: CRASH_TARGETS },
  appLocalRuntime: { label: 'App-local Runtime', library: 'vcruntime140.dll', on: ['win32-x64'] },
}

/** How long the programs of a service may take to end after it has given up its port. */
const LAST_PROGRAMS_MS = 10_000

/** The managed runtimes are not copied: the service uses them where they are. */
const TOOL_RUNTIME_FIELDS = [
  'runtimeHome',
  'codexDir',
  'bundledCodexDir',
  'sharedPythonDir',
  'sharedPythonBinDir',
  'sharedPythonBinary',
  'sharedPipBinary',
  'nodePrefixDir',
  'nodeGlobalBinDir',
  'nodeGlobalModulesDir',
  'pipCacheDir',
  'npmCacheDir',
]

interface Copy {
  /** Its key in the marker. */
  key: string
  label: string
  sourcePath: string
  targetPath: string
  isProgram: boolean
}

export interface StagerOptions {
  runtimeRoot: string
  platform?: NodeJS.Platform
  arch?: NodeJS.Architecture
}

export type CoreRuntimeStager = ReturnType<typeof createCoreRuntimeStager>

export function createCoreRuntimeStager(options: StagerOptions) {
  const { platform = process.platform, arch = process.arch } = options
  const runtimeRoot = path.resolve(options.runtimeRoot)
  const key = runtimeKey(platform, arch)
  const suffix = platform === 'win32' ? '.exe' : ''
  const current = path.join(runtimeRoot, 'current')
  const stagedDir = path.join(current, key)
  const markerFile = path.join(current, RUNTIME_READY_MARKER)

  return { runtimeRoot, stage, isCurrent }

  /** The marker is removed first and written last, so that a copy cut short never counts as current. */
  async function stage(source: RunnableCore | null): Promise<RunnableCore> {
    if (!source?.corePath) throw new Error('ovcore binary not found')
    const { core, companions, assets } = planCopies(source)
    for (const { label, sourcePath } of companions)
      await insistOn(sourcePath, `missing or invalid ${label}: ${path.basename(sourcePath)}`)

    await fs.mkdir(stagedDir, { recursive: true })
    await fs.rm(markerFile, { force: true })
    const legacyCore = path.join(stagedDir, LEGACY_CORE + suffix)
    await onceFree(() => fs.rm(legacyCore, { force: true }))
    for (const binary of [core, ...companions]) await onceFree(() => copy(binary))
    for (const asset of assets) {
      await insistOn(asset.sourcePath, `missing core shared asset or invalid file: ${asset.key}`)
      await onceFree(() => copy(asset))
    }
    for (const { label, targetPath } of [core, ...companions])
      await insistOn(targetPath, `staged ${label} verification failed`)

    const marker = {
      schemaVersion: SCHEMA_VERSION,
      runtimeKey: key,
      portableRuntimeId: fieldsOf(source).portableRuntimeId ?? null,
      sharedAssets: await copyRecords(assets),
      binaries: await binaryRecords([core, ...companions]),
      preparedAt: new Date().toISOString(),
    }
    await fs.writeFile(markerFile, JSON.stringify(marker, null, 2))
    return stableBinaries(source, core.targetPath)
  }

  async function isCurrent(source: RunnableCore | null): Promise<boolean> {
    if (!source?.corePath) return false
    try {
      const marker = JSON.parse(await fs.readFile(markerFile, 'utf8'))
      if (marker.schemaVersion !== SCHEMA_VERSION || marker.runtimeKey !== key) return false
      const { core, companions, assets } = planCopies(source)
      return (
        matches(marker.binaries, await binaryRecords([core, ...companions])) &&
        matches(marker.sharedAssets, await copyRecords(assets))
      )
    } catch {
      return false // no marker, or one of the files has gone
    }
  }

  function planCopies(source: RunnableCore) {
    const coreDir = path.dirname(source.corePath)
    const platformDir = source.platformDir || coreDir
    const bundleRoot = source.bundleRoot || path.dirname(platformDir)
    const companions = Object.entries(COMPANIONS)
      .filter(([, { on }]) => on.includes(key))
      .map(([name, row]) =>
        'program' in row
          ? planCopy(name, row.label, path.join(coreDir, row.program + suffix), stagedDir, true)
          : planCopy(name, row.label, path.join(platformDir, row.library), stagedDir, false),
      )
    return {
      core: planCopy('ovcore', 'ovcore', source.corePath, stagedDir, true),
      companions,
      assets: SHARED_ASSETS.map(name =>
        planCopy(name, name, path.join(bundleRoot, name), current, false),
      ),
    }
  }

  /** macOS keeps a program's signature by its inode, and kills one whose bytes were replaced in place. */
  async function copy({ sourcePath, targetPath, isProgram }: Copy) {
    if (isProgram && sourcePath !== targetPath) await fs.rm(targetPath, { force: true })
    await fs.copyFile(sourcePath, targetPath)
    if (isProgram && platform !== 'win32') await fs.chmod(targetPath, 0o755)
  }
}

const onceFree = (step: () => Promise<void>) => outwaitHolder(step, LAST_PROGRAMS_MS)

function planCopy(key: string, label: string, file: string, folder: string, isProgram: boolean) {
  const targetPath = path.join(folder, path.basename(file))
  return { key, label, sourcePath: path.resolve(file), targetPath, isProgram } satisfies Copy
}

/** A companion that this platform does without is null. */
async function binaryRecords(copies: Copy[]) {
  const absent = ['ovcore', ...Object.keys(COMPANIONS)].map(key => [key, null])
  return { ...Object.fromEntries(absent), ...(await copyRecords(copies)) }
}

async function copyRecords(copies: Copy[]) {
  const records: Record<string, object> = {}
  for (const { key, sourcePath, targetPath } of copies) {
    const [source, target] = [await identityOf(sourcePath), await identityOf(targetPath)]
    records[key] = {
      sourcePath,
      sourceSize: source.size,
      sourceMtimeMs: source.mtimeMs,
      targetPath,
      targetSize: target.size,
      targetMtimeMs: target.mtimeMs,
    }
  }
  return records
}

function matches(recorded: unknown, actual: Record<string, object | null>): boolean {
  return Object.entries(actual).every(([key, record]) => {
    const entry = fieldsOf(recorded)[key]
    if (!record) return entry == null
    return Object.entries(record).every(([field, value]) => fieldsOf(entry)[field] === value)
  })
}

async function identityOf(file: string) {
  const { size, mtimeMs } = await insistOn(file, `invalid runtime file: ${file}`)
  return { size, mtimeMs: Math.trunc(mtimeMs) }
}

async function insistOn(file: string, complaint: string) {
  const stats = await fs.stat(file).catch(() => null)
  if (!stats?.isFile() || stats.size === 0) throw new Error(complaint)
  return stats
}

function stableBinaries(source: RunnableCore, corePath: string) {
  const tools = Object.entries(source).filter(
    ([field, value]) => value && TOOL_RUNTIME_FIELDS.includes(field),
  )
  const platformDir = source.platformDir || path.dirname(source.corePath)
  const runtimeDir = source.runtimeDir || source.portableDir || path.join(platformDir, 'runtime')
  return {
    corePath,
    coreArgs: [...(source.coreArgs ?? ['daemon'])],
    ...Object.fromEntries(tools),
    runtimeDir,
    portableDir: runtimeDir,
    portableRuntimeId: fieldsOf(source).portableRuntimeId ?? null,
  }
}
