/**
 * Everything that is derived from the table of archives (registry-rows.ts): what a platform
 * deploys, what is updated online and under which names, and what a complete package holds.
 */
import { fieldsOf, isRecord } from '../lib/values'
import {
  type BuiltinEntry,
  CODER_ARTIFACT,
  coderEntrypoint,
  hasCompletePackage,
  ORVO_HARNESS_DIR,
  RESOURCE_REGISTRY,
  type ResourceRegistryEntry,
  RUNTIME_DIR,
} from './registry-rows'

export {
  GIT_RUNTIME_ARCHIVE,
  ORVO_HARNESS_ARCHIVE,
  ORVO_HARNESS_DIR,
  RESOURCE_REGISTRY,
  RESOURCE_VERSION_PATTERN,
  type ResourceRegistryEntry,
  RUNTIME_DIR,
} from './registry-rows'

/** Archives of earlier packages that a complete package no longer carries. */
export const RETIRED_RUNTIME_ARCHIVES: readonly string[] = ['claude.7z', 'claude.zip']

const DESTINATION_PATTERN = new RegExp(`^${RUNTIME_DIR}/([a-z0-9][a-z0-9._-]*)$`)
/** The core's names for the platforms, not the system's. */
const SKILL_PLATFORMS: readonly unknown[] = ['windows', 'macos', 'linux']

/** A row of the registry, made concrete for one platform and architecture. */
export interface ResourceSpec {
  readonly artifact: string
  readonly kind: 'builtin' | 'runtime'
  /** The canonical archive name, under which an online update is stored. */
  readonly archive: string
  readonly archiveCandidates: readonly string[]
  readonly manifestPath: string
  readonly archiveRoot: string
  readonly requiredFiles: readonly string[]
  readonly versionProbe: readonly string[] | null
  readonly probeOnDeploy: boolean
  /** False keeps a download that an older client left behind from being deployed. */
  readonly onlineUpdateEnabled: boolean
  readonly bundledOnly: boolean
  readonly progressWeight: number
  /** Runtimes only. */
  readonly destinationPath?: string
  readonly optional?: true
  /** Builtin packages only. */
  readonly contentDir?: string
  readonly target?: BuiltinEntry['target']
}

export const BUILTIN_RESOURCES = createBuiltinResources()
export const RUNTIME_RESOURCES = createRuntimeResources()
export const BUILTIN_ARCHIVES: readonly string[] = BUILTIN_RESOURCES.map(spec => spec.archive)

const UPDATABLE = RESOURCE_REGISTRY.flatMap(({ updateAppName, artifact, updatePrimary }) =>
  updateAppName ? [{ appName: updateAppName, artifact, updatePrimary }] : [],
)

export const RESOURCE_UPDATE_REQUESTS: readonly { appName: string; primaryArtifact: string }[] =
  UPDATABLE.filter(row => row.updatePrimary).map(({ appName, artifact }) => ({
    appName,
    primaryArtifact: artifact,
  }))

/** Update app name to its primary artifact. */
export const APP_ARTIFACTS = lookupTable(
  RESOURCE_UPDATE_REQUESTS.map(request => [request.appName, request.primaryArtifact]),
)

/** Update app name to the artifacts that it may deliver. */
export const APP_ALLOWED_ARTIFACTS = lookupTable<ReadonlySet<string>>(
  UPDATABLE.map(({ appName }) => [
    appName,
    new Set(UPDATABLE.filter(row => row.appName === appName).map(row => row.artifact)),
  ]),
)

/** An artifact or component name in an update answer to the client's artifact. */
export const COMPONENT_ARTIFACTS = lookupTable([
  ...UPDATABLE.map(({ artifact }) => [artifact, artifact] as const),
  ...RESOURCE_UPDATE_REQUESTS.map(request => [request.appName, request.primaryArtifact] as const),
])

export const RESOURCE_MAX_ARCHIVE_BYTES = lookupTable(
  RESOURCE_REGISTRY.map(row => [row.artifact, row.maxArchiveBytes]),
)

export function createRuntimeResources(
  platform: string = process.platform,
  arch: string = process.arch,
): readonly ResourceSpec[] {
  return specsOfKind('runtime', platform, arch)
}

export function createBuiltinResources(
  platform: string = process.platform,
): readonly ResourceSpec[] {
  return specsOfKind('builtin', platform, process.arch)
}

export function onlineRepairableArtifacts(
  platform: string = process.platform,
  arch: string = process.arch,
): string[] {
  return rowsFor(platform, arch)
    .filter(row => row.onlineRepairable && row.updateAppName)
    .map(row => row.artifact)
}

export type CompletePackageContract = ReturnType<typeof createCompletePackageContract>

/** What a complete installation package carries; `supported` is false where none is built. */
export function createCompletePackageContract(
  platform: string = process.platform,
  arch: string = process.arch,
) {
  const runtimeResources = createRuntimeResources(platform, arch)
  const coderRuntime = runtimeResources.find(spec => spec.artifact === CODER_ARTIFACT) ?? null
  return {
    targetKey: `${platform}-${arch}`,
    supported: hasCompletePackage(platform, arch),
    coderRuntime,
    runtimeResources,
    requiredRuntimeResources: runtimeResources.filter(spec => !spec.optional),
    optionalRuntimeResources: runtimeResources.filter(spec => spec.optional),
    runtimeArchiveCandidates: runtimeResources.flatMap(spec => spec.archiveCandidates),
    retiredArchives: RETIRED_RUNTIME_ARCHIVES,
  }
}

export type CoderRuntimePhysicalLayout = ReturnType<typeof createCoderRuntimePhysicalLayout>

export function createCoderRuntimePhysicalLayout(platform: string = process.platform) {
  const entrypoint = coderEntrypoint(platform === 'win32')
  return {
    archiveRoot: ORVO_HARNESS_DIR,
    destinationPath: `${RUNTIME_DIR}/${ORVO_HARNESS_DIR}`,
    directoryName: ORVO_HARNESS_DIR,
    entrypoint,
    executableName: entrypoint.slice(entrypoint.lastIndexOf('/') + 1),
  }
}

/** A runtime's folder inside the managed runtime folder; never guessed from the artifact id. */
export function resourceDirName({ destinationPath }: Pick<ResourceSpec, 'destinationPath'>) {
  const name = DESTINATION_PATTERN.exec(destinationPath ?? '')?.[1]
  if (!name) throw new TypeError(`runtime destinationPath 非法: ${destinationPath || '未配置'}`)
  return name
}

export interface ResourceProgressRange {
  checking: number
  extracting: number
  ready: number
}

/** Splits the progress bar between the resources by their weights; keyed by artifact. */
export function resourceProgressRanges(
  specs: readonly { artifact: string; progressWeight?: number }[],
  start = 5,
  end = 99,
): Record<string, ResourceProgressRange> {
  const total = specs.reduce((sum, spec) => sum + (spec.progressWeight ?? 1), 0) || 1
  const pointAt = (weight: number) => start + Math.round((weight / total) * (end - start))
  const ranges: Record<string, ResourceProgressRange> = {}
  let consumed = 0
  for (const { artifact, progressWeight = 1 } of specs) {
    const checking = pointAt(consumed)
    consumed += progressWeight
    const ready = pointAt(consumed)
    ranges[artifact] = {
      checking,
      extracting: checking + Math.round((ready - checking) * 0.15),
      ready,
    }
  }
  return ranges
}

/** Only the skills package has a second schema, in which a skill may name its platforms. */
export function isResourceManifestSchemaValid(manifest: unknown, artifact: string): boolean {
  const { schemaVersion, skills = [] } = fieldsOf(manifest)
  if (artifact !== 'builtin_skills') return schemaVersion === 1
  if (schemaVersion !== 1 && schemaVersion !== 2) return false
  const isSkill = (skill: unknown) =>
    isRecord(skill) &&
    (!('platforms' in skill) || (schemaVersion === 2 && isPlatformList(skill.platforms)))
  return Array.isArray(skills) && skills.every(isSkill)
}

function isPlatformList(list: unknown): boolean {
  return (
    Array.isArray(list) &&
    list.length > 0 &&
    new Set(list).size === list.length &&
    list.every(name => SKILL_PLATFORMS.includes(name))
  )
}

function specsOfKind(kind: ResourceSpec['kind'], platform: string, arch: string) {
  return rowsFor(platform, arch)
    .filter(row => row.kind === kind)
    .map(row => materialize(row, platform, arch))
}

function rowsFor(platform: string, arch: string): ResourceRegistryEntry[] {
  return RESOURCE_REGISTRY.filter(
    row =>
      (row.platforms?.includes(platform) ?? true) &&
      (row.targets?.includes(`${platform}-${arch}`) ?? true),
  )
}

function materialize(row: ResourceRegistryEntry, platform: string, arch: string): ResourceSpec {
  const windows = platform === 'win32'
  const names =
    row.archiveNames?.(platform, arch) ??
    row.archiveFormats.map(format => `${row.artifact}.${format}`)
  return Object.freeze({
    artifact: row.artifact,
    kind: row.kind,
    archive: names.at(-1)!,
    archiveCandidates: Object.freeze(names.filter(name => windows || !name.endsWith('.7z'))),
    manifestPath: `${row.archiveRoot}/manifest.json`,
    archiveRoot: row.archiveRoot,
    requiredFiles: Object.freeze(row.requiredFiles(windows)),
    versionProbe: row.versionProbe && Object.freeze(row.versionProbe(windows)),
    probeOnDeploy: row.probeOnDeploy !== false,
    onlineUpdateEnabled: row.updateAppName !== null,
    bundledOnly: row.bundledOnly === true,
    progressWeight: row.progressWeight,
    ...(row.kind === 'builtin'
      ? { contentDir: row.contentDir, target: row.target }
      : { destinationPath: row.destinationPath, ...(row.optional && { optional: row.optional }) }),
  })
}

/** Has no prototype: the keys come from the update service, and "constructor" must find nothing. */
function lookupTable<Value>(
  entries: (readonly [string, Value])[],
): Readonly<Record<string, Value>> {
  return Object.freeze(Object.assign(Object.create(null), Object.fromEntries(entries)))
}
