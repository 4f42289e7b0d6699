/**
 * What a page may do with local files: read and open exactly those that the user handed over. It runs in the bridge
 * script and decides from its own copy of the grants, which it refreshes on every miss.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { normalizeGrantedPath } from './granted-path'

export const MAX_LOCAL_IMAGE_PREVIEW_BYTES = 20 * 1024 * 1024

const IMAGE_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
}

interface LocalFileAccessOptions {
  /** Where a File really lies. Never a path that the page wrote into it. */
  pathOfFile: (file: unknown) => string | undefined
  openLocalPath: (filePath: string) => Promise<boolean>
  onGrantPath: (filePath: string) => unknown
  restoreGrantedPaths: () => unknown
  platform?: NodeJS.Platform
}

export function createLocalFileAccess(options: LocalFileAccessOptions) {
  const { platform = process.platform } = options
  const granted = new Set<string>()

  return {
    /**
     * The user has handed the File to the page, which may read it from now on. Returns the empty text for one that
     * isn't stored on this computer.
     */
    getLocalFilePath(file: unknown): string {
      const filePath = normalizeGrantedPath(orNothing(() => options.pathOfFile(file)))
      if (!filePath) return ''
      granted.add(filePath)
      orNothing(() => options.onGrantPath(filePath)) // if it fails, the grant holds for this page only
      return filePath
    },

    readLocalFileDataUrl: withGrant('', async filePath => {
      const type = IMAGE_TYPES[path.extname(filePath).toLowerCase()]
      const size = type && (await sizeOf(filePath))
      if (!size || size > MAX_LOCAL_IMAGE_PREVIEW_BYTES) return ''
      return `data:${type};base64,${(await fs.readFile(filePath)).toString('base64')}`
    }),

    readLocalFileBlob: withGrant<ArrayBuffer | null>(null, async filePath => {
      const { buffer, byteOffset, byteLength } = await fs.readFile(filePath)
      // A small Buffer can be a window on memory that holds other data too.
      return buffer.byteLength === byteLength
        ? buffer
        : buffer.slice(byteOffset, byteOffset + byteLength)
    }),

    readLocalFileSize: withGrant(null, sizeOf),
    openLocalFile: withGrant(false, options.openLocalPath),
  }

  /**
   * Returns the same for a file without a grant as for one that can't be read: a page must not learn which files exist.
   */
  function withGrant<Result>(empty: NoInfer<Result>, use: (filePath: string) => Promise<Result>) {
    return async (value: unknown): Promise<Result> => {
      try {
        const filePath = findGranted(normalizeGrantedPath(value))
        return filePath ? await use(filePath) : empty
      } catch {
        return empty
      }
    }
  }

  /** Returns the path as it was granted: a Windows folder can hold two names that differ only in case. */
  function findGranted(wanted: string): string | undefined {
    if (!wanted) return
    if (!granted.has(wanted)) restoreGrants()
    if (granted.has(wanted)) return wanted
    if (platform !== 'win32') return
    return [...granted].find(filePath => filePath.toLowerCase() === wanted.toLowerCase())
  }

  /** Other pages and the command line grant files too, so a refusal is never remembered. */
  function restoreGrants() {
    const stored = orNothing(options.restoreGrantedPaths)
    for (const entry of Array.isArray(stored) ? stored : []) {
      const filePath = normalizeGrantedPath(entry)
      if (filePath) granted.add(filePath)
    }
  }
}

async function sizeOf(filePath: string): Promise<number | null> {
  const stats = await fs.stat(filePath)
  return stats.isFile() ? stats.size : null
}

function orNothing<Result>(action: () => Result): Result | undefined {
  try {
    return action()
  } catch {
    return // no File, or the main process is out of reach
  }
}
