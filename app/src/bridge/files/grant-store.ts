/** Remembers across restarts which local files and folders the user handed to the workspace's pages. */
import fs from 'node:fs'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { lazy } from '../../lib/lazy'
import { fieldsOf } from '../../lib/values'
import { isFilesystemRoot, normalizeGrantedPath } from './granted-path'

/**
 * Files written under the old number read as empty after a change here, unless `normalizeStore`
 * goes on accepting that number.
 */
export const STORE_VERSION = 2
export const MAX_GRANTED_PATHS = 500
export const MAX_GRANTED_DIRECTORIES = 100

/** Both lists hold normalised paths without repeats, the newest last. */
interface Grants {
  version: typeof STORE_VERSION
  paths: string[]
  directories: string[]
}

interface GrantStoreOptions {
  settingsPath: string
  log: (line: string) => void
}

export function createLocalFileGrantStore({ settingsPath, log }: GrantStoreOptions) {
  if (!settingsPath) throw new Error('settingsPath is required')
  // `grants()` has to return the same object on each call, because `save` updates the lists in
  // place on it.
  const grants = lazy(() => normalizeStore(read()))

  return {
    // A copy, so that a caller who sorts or empties the result doesn't change the store.
    list: () => [...grants().paths],
    listDirectories: () => [...grants().directories],
    // An unusable path becomes the empty text, which never enters the list, so the answer is
    // false.
    has: (filePath: unknown) => grants().paths.includes(normalizeGrantedPath(filePath)),
    grant: (filePath: unknown) => grantMany([filePath]),
    grantMany,

    grantDirectory(value: unknown): boolean {
      const folder = normalizeGrantedPath(value)
      // Roots are refused here and filtered out again in `normalizeStore`, so one that was written
      // into the file by hand doesn't count either.
      if (!folder || isFilesystemRoot(folder)) return false
      return save({ directories: renew(grants().directories, [folder], MAX_GRANTED_DIRECTORIES) })
    },
  }

  /** All or nothing. */
  function grantMany(values: unknown): boolean {
    // A batch over the limit would lose its own first entries in `renew`: of 501 paths only 500
    // would stay, and the answer would still be true.
    if (!Array.isArray(values) || !values.length || values.length > MAX_GRANTED_PATHS) return false
    // `Array.from` also visits the holes of a sparse array, as undefined. They become the empty
    // text and the next line refuses the batch.
    const added = [...new Set(Array.from(values, normalizeGrantedPath))]
    return !added.includes('') && save({ paths: renew(grants().paths, added, MAX_GRANTED_PATHS) })
  }

  function save(change: Partial<Grants>): boolean {
    try {
      // The file gets both lists, the changed one and the other as it stands, since a write
      // replaces the whole content.
      writeJsonAtomic(settingsPath, { ...grants(), ...change })
    } catch (error) {
      log(`write failed: ${errorMessage(error)}`)
      return false
    }
    Object.assign(grants(), change) // only once it is safely on disk
    return true
  }

  // Returns undefined for a file that is missing, unreadable or broken, which ends as two empty
  // lists. The file itself stays as it is until the next grant is saved.
  function read(): unknown {
    try {
      return JSON.parse(fs.readFileSync(settingsPath, 'utf8'))
    } catch (error) {
      // Before the first grant there is no file, so its absence isn't worth a log line.
      const isMissing = publicErrorCode(error, '') === 'ENOENT'
      if (!isMissing) log(`read failed, fallback empty: ${errorMessage(error)}`)
    }
  }
}

export type LocalFileGrantStore = ReturnType<typeof createLocalFileGrantStore>

/** Version 1 knew only files. Any other version reads as empty. */
export function normalizeStore(stored: unknown): Grants {
  const { version, paths, directories } = fieldsOf(stored)
  const files = version === 1 || version === STORE_VERSION ? validPaths(paths) : []
  const folders = version === STORE_VERSION ? validPaths(directories) : []
  return {
    version: STORE_VERSION,
    paths: files.slice(-MAX_GRANTED_PATHS),
    directories: folders
      .filter(folder => !isFilesystemRoot(folder))
      .slice(-MAX_GRANTED_DIRECTORIES),
  }
}

function validPaths(list: unknown): string[] {
  // A repeat keeps its first place here: B, A, B reads as B, A. One bad entry drops out alone,
  // whereas `grantMany` refuses the whole batch.
  return Array.isArray(list) ? [...new Set(list.map(normalizeGrantedPath))].filter(Boolean) : []
}

/** A path that is granted again becomes the newest, so the limit drops what was unused longest. */
function renew(list: string[], added: string[], limit: number): string[] {
  // With the list a, b, c, the added a, d and a limit of 3, the filter leaves b, c, joining gives
  // b, c, a, d, and the cut drops b. The old list stays untouched, so a failed write has nothing
  // to undo.
  return [...list.filter(entry => !added.includes(entry)), ...added].slice(-limit)
}
