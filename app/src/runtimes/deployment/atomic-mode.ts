/** Deploys into a folder beside the destination, and swaps the tested tree in by renames. */
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage } from '../../lib/coded-error'
import { isDirectory } from '../../lib/file-kind'
import { asArchiveError } from '../archives/archive-error'
import {
  assertTreeIsComplete,
  type CheckedSpec,
  type DeployTools,
  deploymentIsCurrent,
  invalidContent,
  removePath,
  writeMarker,
} from './deploy-spec'
import { pathExists } from './deployed-tree'

/** False when another process has deployed the same identity meanwhile. */
export async function deployAtomically(spec: CheckedSpec, tools: DeployTools): Promise<boolean> {
  const { archivePath, destinationDir, signal } = spec
  const { now, pid, log, rename } = tools
  const { dir, base } = path.parse(destinationDir)
  // Siblings share the destination's parent, so the renames normally stay within one file system.
  // For 'managed/rt', process 7 and time 0, staging is 'managed/.rt.staging-7-0'.
  const sibling = (kind: string) => path.join(dir, `.${base}.${kind}-${pid}-${now()}`)
  const staging = sibling('staging')
  // The extractor is not asked to drop the root, so the tree lies below staging, or is staging
  // itself when there is no archiveRoot.
  const tree = path.join(staging, spec.archiveRoot ?? '')
  let backup: string | undefined

  async function stage() {
    log(`extracting ${archivePath} to ${staging}`)
    await spec.extract({ archivePath, destination: staging, signal })
    if (!isDirectory(tree)) throw invalidContent('archive root is missing after extraction', tree)
    await assertTreeIsComplete(tree, spec)
    // Comes last, after the checks, so that the marker moves into place together with a complete
    // tree.
    writeMarker(tree, spec, now())
  }

  async function swap(): Promise<boolean> {
    try {
      if (await deploymentIsCurrent(spec)) return false
      if (pathExists(destinationDir)) {
        backup = sibling('invalid')
        await rename(destinationDir, backup)
      }
      await rename(tree, destinationDir)
      return true
    } catch (error) {
      // The rename may have failed because another process put the same identity there first,
      // which counts as done.
      if (await deploymentIsCurrent(spec)) return false
      throw error
    }
  }

  const discard = (folder: string, name: string) =>
    removePath(folder).catch(error =>
      log(`archive ${name} cleanup deferred: ${errorMessage(error)}`),
    )

  await removePath(staging)
  await fs.promises.mkdir(staging)
  try {
    await stage()
    const changed = await swap()
    if (backup) await discard(backup, 'invalid backup')
    return changed
  } catch (error) {
    // The backup path is set before the rename to it, so the folder may not exist. It goes back
    // only if nothing has taken the destination.
    if (backup && pathExists(backup) && !pathExists(destinationDir)) {
      await rename(backup, destinationDir)
    }
    throw asArchiveError(error, 'ARCHIVE_DEPLOY_FAILED', 'archive deployment failed')
  } finally {
    // Also runs after a success, when a tree below an archiveRoot has left its emptied staging
    // folder behind.
    await discard(staging, 'staging')
  }
}
