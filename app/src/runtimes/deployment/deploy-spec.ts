/** What the archive deployer is asked to do, and how a deployed tree is tested and marked as complete. */
import fs from 'node:fs'
import path from 'node:path'
import { ArchiveDeployError } from '../archives/archive-error'
import type { ExtractOptions } from '../archives/extractor'
import { DEFAULT_MARKER_FILE, deploymentIsReady, requiredFilesExist } from './deployed-tree'
import { MD5_PATTERN, normalizeIdentity, type ResourceIdentity } from './identity'

export type Extract = (
  job: Pick<
    ExtractOptions,
    'archivePath' | 'destination' | 'stripRoot' | 'requiredFiles' | 'signal' | 'beforeWriting'
  >,
) => Promise<unknown>

export interface ArchiveDeploySpec {
  archivePath: string
  destinationDir: string
  extract: Extract
  /** Only from the update server: a digest that the client made of a shipped archive proves nothing. */
  expectedMd5?: string | null
  expectedIdentity?: ResourceIdentity | null
  requiredFiles?: readonly string[]
  /** The folder inside the archive that holds the tree. */
  archiveRoot?: string | null
  markerFile?: string
  /** The present tree is not trusted and must be cleared, whatever it says it is. */
  forceReplace?: boolean
  /** The present tree is complete, and so it stays while one of its programs runs. */
  replacesComplete?: boolean
  validate?: (folder: string) => boolean | Promise<boolean>
  signal?: AbortSignal
  source?: string
  id?: string
}

export type CheckedSpec = ReturnType<typeof normalizeSpec>

export interface DeployTools {
  now: () => number
  log: (message: string) => void
  report: (event: string, fields: Record<string, unknown>) => void
}

export function normalizeSpec(spec: ArchiveDeploySpec) {
  const { requiredFiles = [], markerFile = DEFAULT_MARKER_FILE } = spec
  const expectedMd5 = spec.expectedMd5?.toLowerCase() || null
  const isValid =
    spec.archivePath &&
    spec.destinationDir &&
    typeof spec.extract === 'function' &&
    (!expectedMd5 || MD5_PATTERN.test(expectedMd5))
  if (!isValid) {
    throw new ArchiveDeployError('ARCHIVE_SPEC_INVALID', 'archive deployment spec is invalid')
  }
  const destinationDir = path.resolve(spec.destinationDir)
  return {
    ...spec,
    archivePath: path.resolve(spec.archivePath),
    destinationDir,
    expectedMd5,
    expectedIdentity: normalizeIdentity(spec.expectedIdentity),
    requiredFiles: requiredFiles.map(file => normalizeRelativePath(file, 'requiredFiles entry')),
    archiveRoot: spec.archiveRoot ? normalizeRelativePath(spec.archiveRoot, 'archiveRoot') : null,
    markerFile: normalizeRelativePath(markerFile, 'markerFile'),
    source: spec.source || 'bundled',
    id: spec.id || path.basename(destinationDir),
  }
}

export async function deploymentIsCurrent(spec: CheckedSpec): Promise<boolean> {
  const { destinationDir, validate } = spec
  return deploymentIsReady(destinationDir, spec) && (!validate || (await validate(destinationDir)))
}

export async function assertTreeIsComplete(folder: string, spec: CheckedSpec): Promise<void> {
  if (!requiredFilesExist(folder, spec.requiredFiles)) {
    throw invalidContent('archive content validation failed', folder)
  }
  if (spec.validate && !(await spec.validate(folder))) {
    throw invalidContent('archive custom validation failed', folder)
  }
}

function invalidContent(problem: string, folder: string) {
  return new ArchiveDeployError('ARCHIVE_CONTENT_INVALID', `${problem}: ${folder}`)
}

/** Written in place: a torn marker reads as none, and a rename could meet a file that is held open. */
export function writeMarker(folder: string, spec: CheckedSpec, time: number): void {
  const marker = {
    artifact: spec.expectedIdentity?.artifact ?? spec.id,
    version: spec.expectedIdentity?.version ?? null,
    revision: spec.expectedIdentity?.revision ?? 0,
    source: spec.source,
    deploymentId: spec.id,
    preparedAt: new Date(time).toISOString(),
  }
  fs.writeFileSync(path.join(folder, spec.markerFile), JSON.stringify(marker, null, 2))
}

/** A path that normalising would change is refused, not repaired. */
function normalizeRelativePath(given: string, label: string): string {
  const value = given.replaceAll('\\', '/')
  const leaves = /^(\.\.?$|\.\.\/)/.test(value) || path.win32.isAbsolute(value)
  if (!leaves && path.posix.normalize(value) === value) return value
  throw new ArchiveDeployError('ARCHIVE_SPEC_INVALID', `${label} is invalid: ${given}`)
}
