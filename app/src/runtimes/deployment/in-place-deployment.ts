/**
 * Extracts into the destination itself, with the marker as the only commit point. Security software on
 * Windows keeps new programs open, and renaming their folder then fails. Nothing is cleaned up after a
 * failure: the next start extracts over the half tree.
 */
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { ArchiveDeployError, asArchiveError } from '../archives/archive-error'
import {
  assertTreeIsComplete,
  type CheckedSpec,
  type DeployTools,
  writeMarker,
} from './deploy-spec'
import { MANIFEST_FILE, pathExists, readJson } from './deployed-tree'
import { describeIdentity, normalizeIdentity, sameIdentity } from './identity'

/** Without it, a half-cleared old tree could not be told from a half-extracted new one. */
export const PRUNE_SENTINEL_FILE = '.archive-pruning.json'
/**
 * Names what is being extracted into a folder that needed no clearing, as the tree's own manifest may be written last.
 */
const BEGUN_FILE = '.archive-extracting.json'
/** What Windows neither replaces nor removes while a program runs. */
const HELD_BY_PROGRAMS = /\.(exe|dll|pyd|node)$/i

export async function deployInPlace(spec: CheckedSpec, tools: DeployTools): Promise<void> {
  const { archivePath, destinationDir, expectedIdentity, requiredFiles, signal } = spec
  const inTree = (name: string) => path.join(destinationDir, name)
  const named = identitiesIn(spec)
  const mustPrune = holdsOtherContent(spec, named)
  let pruneError: string | null = null

  /** Called once the archive is known to be extractable: only then may the present tree be lost. */
  async function makeWay(fileSizes: number[]) {
    await fs.promises.mkdir(destinationDir, { recursive: true })
    await assertRoomFor(fileSizes, destinationDir)
    if (spec.replacesComplete) await assertNotInUse(destinationDir)
    await removePath(inTree(spec.markerFile))
    if (mustPrune) pruneError = await prune(spec, describeIdentity(named.committed), tools)
    else if (expectedIdentity)
      fs.writeFileSync(inTree(BEGUN_FILE), JSON.stringify(expectedIdentity, null, 2))
  }

  try {
    tools.log(`extracting ${archivePath} directly to ${destinationDir}`)
    await spec.extract({
      archivePath,
      destination: destinationDir,
      stripRoot: spec.archiveRoot,
      requiredFiles,
      signal,
      beforeWriting: makeWay,
    })
    await assertTreeIsComplete(destinationDir, spec)
    // Before the marker: a sentinel beside a marker would stay, and clear the tree at every repair.
    for (const name of [PRUNE_SENTINEL_FILE, BEGUN_FILE]) await removePath(inTree(name))
    if (pruneError !== null) {
      tools.report('prune_deferred_commit', {
        destinationDir,
        identity: describeIdentity(expectedIdentity),
        supersedes: describeIdentity(named.committed ?? named.begun ?? named.found),
        error: pruneError,
      })
    }
    writeMarker(destinationDir, spec, tools.now())
  } catch (error) {
    const failure = asArchiveError(
      error,
      'ARCHIVE_DEPLOY_FAILED',
      'archive direct deployment failed',
    )
    throw publicErrorCode(failure.cause, '') === 'ENOSPC' ? diskFull(failure.message) : failure
  }
}

function identitiesIn({ destinationDir, markerFile }: CheckedSpec) {
  const read = (name: string) => normalizeIdentity(readJson(path.join(destinationDir, name)))
  return { committed: read(markerFile), begun: read(BEGUN_FILE), found: read(MANIFEST_FILE) }
}

/** A half tree of the same identity is no reason to delete thousands of files: it is extracted over. */
function holdsOtherContent(
  { destinationDir, expectedIdentity, forceReplace }: CheckedSpec,
  named: ReturnType<typeof identitiesIn>,
): boolean {
  if (forceReplace || pathExists(path.join(destinationDir, PRUNE_SENTINEL_FILE))) return true
  if (!expectedIdentity) return named.committed !== null
  const known = Object.values(named).filter(identity => identity !== null)
  if (known.length > 0) return known.some(identity => !sameIdentity(identity, expectedIdentity))
  return pathExists(destinationDir) && fs.readdirSync(destinationDir).length > 0
}

/**
 * The present tree counts as free, since the new one takes its place. A file takes whole blocks of the disk: thousands of
 * small ones need far more than their bytes.
 */
async function assertRoomFor(fileSizes: number[], folder: string): Promise<void> {
  const disk = await fs.promises.statfs(folder).catch(() => null)
  if (!disk) return
  const blocksOf = (sizes: number[]) =>
    sizes.reduce((sum, size) => sum + Math.ceil(size / disk.bsize), 0)
  const [needed, free] = [blocksOf(fileSizes), disk.bavail]
  if (free >= needed || free + blocksOf(await sizesInTree(folder)) >= needed) return
  throw diskFull(`${needed} blocks needed in ${folder}, ${free} free`)
}

/** A file that is in use can't be opened for writing. Any other failure, as of a read-only one, says nothing. */
async function assertNotInUse(folder: string): Promise<void> {
  for (const name of await fs.promises.readdir(folder, { recursive: true })) {
    if (!HELD_BY_PROGRAMS.test(name)) continue
    try {
      await (await fs.promises.open(path.join(folder, name), 'r+')).close()
    } catch (cause) {
      if (publicErrorCode(cause, '') !== 'EBUSY') continue
      const message = `the present tree is in use: ${path.join(folder, name)}`
      throw new ArchiveDeployError('ARCHIVE_TREE_IN_USE', message, { cause })
    }
  }
}

async function sizesInTree(folder: string): Promise<number[]> {
  const sizes: number[] = []
  for (const name of await fs.promises.readdir(folder, { recursive: true }))
    sizes.push((await fs.promises.lstat(path.join(folder, name))).size)
  return sizes
}

function diskFull(detail: string) {
  return new ArchiveDeployError('ARCHIVE_DISK_FULL', `not enough disk space: ${detail}`)
}

/** Returns the message of a failure that does not stop the deployment, else null. */
async function prune(spec: CheckedSpec, supersedes: string | null, { now, log }: DeployTools) {
  const folder = spec.destinationDir
  try {
    const sentinel = { startedAt: new Date(now()).toISOString(), supersedes }
    fs.writeFileSync(path.join(folder, PRUNE_SENTINEL_FILE), JSON.stringify(sentinel, null, 2))
    const removed = await pruneDirectoryContents(folder, [PRUNE_SENTINEL_FILE, spec.markerFile])
    if (removed > 0) log(`pruned ${removed} superseded entries from ${folder}`)
    return null
  } catch (cause) {
    const reason = errorMessage(cause)
    if (spec.forceReplace) {
      const message = `forced runtime tree cleanup failed: ${reason}`
      throw new ArchiveDeployError('ARCHIVE_FORCE_REPLACE_FAILED', message, { cause })
    }
    // Overwriting without clearing is no worse than the tree that was there.
    log(`superseded runtime tree cleanup deferred: ${reason}`)
    return reason
  }
}

/** The folder itself stays: removing it would meet the same locks as renaming it. */
async function pruneDirectoryContents(folder: string, kept: string[]): Promise<number> {
  const names = fs.readdirSync(folder).filter(name => !kept.includes(name))
  for (const name of names) await removePath(path.join(folder, name))
  return names.length
}

function removePath(target: string): Promise<void> {
  return fs.promises.rm(target, { recursive: true, force: true })
}
