/** Decides whether what the user has dropped is a list of regular files. */
import path from 'node:path'
import { foreignFiles } from '../../lib/foreign-files'

export type ValidatedPaths =
  { succ: true; paths: string[] } | { succ: false; error: { code: string } }

const refused = (code: string): ValidatedPaths => ({ succ: false, error: { code } })

export async function validateFileDropPaths(dropped: unknown): Promise<ValidatedPaths> {
  if (!Array.isArray(dropped) || dropped.length === 0) return refused('NO_FILES')
  // The set removes equal strings only, so a file dropped twice counts once and keeps its first
  // place in the list.
  const paths = [...new Set(dropped)]
  if (!paths.every(isAbsolutePath)) return refused('INVALID_FILE_PATH')
  // One failed stat rejects the whole Promise.all, so a single missing file refuses the entire
  // drop, and it does so before the folder check below: a folder beside a missing file gives
  // FILE_UNAVAILABLE.
  const statuses = await Promise.all(paths.map(foreignFiles.stat)).catch(() => undefined)
  if (!statuses) return refused('FILE_UNAVAILABLE')
  if (statuses.some(status => status.isDirectory())) return refused('DIRECTORY_NOT_SUPPORTED')
  if (!statuses.every(status => status.isFile())) return refused('NOT_A_FILE')
  return { succ: true, paths }
}

function isAbsolutePath(value: unknown): value is string {
  return typeof value === 'string' && path.isAbsolute(value)
}
