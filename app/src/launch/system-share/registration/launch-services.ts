/**
 * Makes macOS know the running bundle, which its share extensions need. Registrations of copies that are gone or in
 * the Trash are removed first; another installation always stays registered.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { APPLICATION_ID } from '../../../foundation/application'
import { publicErrorCode } from '../../../lib/coded-error'
import { macTool } from '../../../lib/system-tools'
import { macAppBundle } from '../../../window/system/mac-dock-name'

/**
 * Paths beyond this number stay registered until a later call.
 */
const MAX_STALE_PATHS = 64
const MIB = 1024 * 1024

export interface MacBundleOptions {
  execPath?: string
  home?: string
  run?: typeof runMacTool
}

export async function runMacTool(
  tool: 'lsregister' | 'pluginkit' | 'plutil',
  args: string[],
): Promise<string> {
  // The dump lists the whole database, so it gets more time and room than the other calls.
  // Exceeding either limit rejects, as a failing tool does.
  const limits =
    args[0] === '-dump'
      ? { timeout: 10_000, maxBuffer: 64 * MIB }
      : { timeout: 5000, maxBuffer: MIB }
  return (await promisify(execFile)(macTool(tool), args, limits)).stdout
}

export async function refreshLaunchServices({
  execPath = process.execPath,
  home = os.homedir(),
  run = runMacTool,
}: MacBundleOptions) {
  const bundle = macAppBundle(execPath)
  if (!bundle) return { status: 'invalid-bundle', removed: 0 }
  const trash = `${path.join(home, '.Trash')}/`
  let status = 'refreshed'
  let removed = 0
  try {
    // Checked before any change: a bundle with another identifier neither removes nor registers
    // anything.
    if (!(await isClient(bundle))) return { status: 'identity-mismatch', removed }
    const stale = await findStalePaths(bundle)
    if (stale.length) await run('lsregister', ['-u', ...stale])
    // Set only after the tool has succeeded, so a failed removal reports 0.
    removed = stale.length
  } catch {
    status = 'cleanup-failed'
  }
  // Runs after a failed cleanup too. If both fail, 'refresh-failed' replaces 'cleanup-failed'.
  await run('lsregister', ['-f', bundle]).catch(() => {
    status = 'refresh-failed'
  })
  return { status, removed }

  async function isClient(application: string): Promise<boolean> {
    const plist = path.join(application, 'Contents', 'Info.plist')
    return (
      (await run('plutil', ['-extract', 'CFBundleIdentifier', 'raw', '-o', '-', plist])).trim() ===
      APPLICATION_ID
    )
  }

  async function findStalePaths(own: string): Promise<string[]> {
    // The database may hold the running bundle under its real path or under a path through a link;
    // neither may be removed.
    const ownRealPath = await fs.promises.realpath(own)
    const stale: string[] = []
    for (const recorded of registeredAppPaths(await run('lsregister', ['-dump']))) {
      if (stale.length === MAX_STALE_PATHS) break
      if (recorded !== own && recorded !== ownRealPath && (await isStale(recorded, ownRealPath)))
        stale.push(recorded)
    }
    return stale
  }

  /** A path that cannot be examined proves nothing, and stays. */
  async function isStale(recorded: string, ownRealPath: string): Promise<boolean> {
    const problem = await fs.promises.stat(recorded).then(
      () => '',
      error => publicErrorCode(error, 'UNKNOWN'),
    )
    // ENOENT alone means gone. A denied access, for instance, leaves the registration in place.
    if (problem) return problem === 'ENOENT'
    // When resolving fails, the own path stands in, which makes `isInTrash` false and so keeps the
    // record.
    const realPath = await fs.promises.realpath(recorded).catch(() => ownRealPath)
    // Both paths must lie in the Trash: a link there that points to a living copy outside resolves
    // elsewhere and stays. The slash at the end of `trash` keeps out a sibling such as
    // `.Trash-old`.
    const isInTrash =
      realPath !== ownRealPath && recorded.startsWith(trash) && realPath.startsWith(trash)
    return isInTrash && isClient(recorded).catch(() => false)
  }
}

/** Exactly as the database has recorded them: a missing path can be unregistered only under that name. */
function registeredAppPaths(dump: string): string[] {
  const paths = dump
    .split(/^[ \t]*-{10,}[ \t]*$/m)
    .filter(
      record => record.includes(APPLICATION_ID) && fieldOf(record, 'identifier') === APPLICATION_ID,
    )
    .map(record => fieldOf(record, 'path'))
    .filter(
      file => file.startsWith('/') && file.endsWith('.app') && path.posix.normalize(file) === file,
    )
  // One bundle can have several records; without the set, repeats would use up places among the
  // 64.
  return [...new Set(paths)]
}

/** Newer systems append an id of the database to each value. */
function fieldOf(record: string, name: string): string {
  // From `path:  /x/Own.app (0x1f)` this takes `/x/Own.app (0x1f)`, and the next line cuts it to
  // `/x/Own.app`. A field that is absent gives ''.
  const value = new RegExp(`^${name}:[ \\t]+(.*)$`, 'm').exec(record)?.[1] ?? ''
  return value.replace(/ \(0x[\da-f]+\)$/i, '')
}
