/**
 * Deploys in place, with the marker as the only commit point. Security software on Windows keeps new
 * programs open, and renaming their folder then fails. Nothing is cleaned up after a failure: the
 * next start extracts over the half tree.
 */
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { ArchiveDeployError, asArchiveError } from '../archives/archive-error'
import {
  assertTreeIsComplete,
  type CheckedSpec,
  type DeployTools,
  removePath,
  writeMarker,
} from './deploy-spec'
import { MANIFEST_FILE, pathExists, readJson } from './deployed-tree'
import { describeIdentity, markerIdentity, normalizeIdentity, sameIdentity } from './identity'

/** Without it, a half-cleared old tree could not be told from a half-extracted new one. */
export const PRUNE_SENTINEL_FILE = '.archive-pruning.json'

export async function deployDirectly(spec: CheckedSpec, tools: DeployTools): Promise<void> {
  const { archivePath, destinationDir, expectedIdentity, signal } = spec
  const inTree = (name: string) => path.join(destinationDir, name)
  await fs.promises.mkdir(destinationDir, { recursive: true })
  const committed = markerIdentity(readJson(inTree(spec.markerFile)))
  // A first installation that was killed leaves neither marker nor sentinel, only its manifest.
  const found = normalizeIdentity(readJson(inTree(MANIFEST_FILE)))
  const mustPrune =
    spec.forceReplace ||
    pathExists(inTree(PRUNE_SENTINEL_FILE)) ||
    (committed && !sameIdentity(committed, expectedIdentity)) ||
    (found && expectedIdentity && !sameIdentity(found, expectedIdentity))

  await removePath(inTree(spec.markerFile))
  const pruneError = mustPrune ? await prune(spec, describeIdentity(committed), tools) : null
  try {
    tools.log(`extracting ${archivePath} directly to ${destinationDir}`)
    const stripRoot = spec.archiveRoot
    await spec.extract({ archivePath, destination: destinationDir, stripRoot, signal })
    await assertTreeIsComplete(destinationDir, spec)
    // Before the marker: a sentinel beside a marker would stay, and clear the tree at every repair.
    await removePath(inTree(PRUNE_SENTINEL_FILE))
    if (pruneError !== null) {
      tools.report('prune_deferred_commit', {
        destinationDir,
        identity: describeIdentity(expectedIdentity),
        supersedes: describeIdentity(committed ?? found),
        error: pruneError,
      })
    }
    writeMarker(destinationDir, spec, tools.now())
  } catch (error) {
    throw asArchiveError(error, 'ARCHIVE_DEPLOY_FAILED', 'archive direct deployment failed')
  }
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
