/** Finds the pictures of a film that move: its page shows them by the film's time, and leaves the others to the browser. */
import fs from 'node:fs'
import path from 'node:path'
import { readImageHeader } from '../shared/imageHeader'

/** What tells it comes before the pixels. */
const HEADER_BYTES = 2 ** 16

/** Their paths in the folder, with "/". What can't be read, such as a file that another program holds, counts as still. */
export function animationsIn(folder: string): string[] {
  const start = new Uint8Array(HEADER_BYTES)
  return namesIn(folder)
    .filter(name => /\.(a?png|webp|avif)$/i.test(name) && isAnimated(path.join(folder, name)))
    .map(name => name.replaceAll(path.sep, '/'))
    .sort()

  function isAnimated(file: string): boolean {
    let handle: number | undefined
    try {
      if (!fs.statSync(file).isFile()) return false
      handle = fs.openSync(file, 'r')
      const size = fs.readSync(handle, start, 0, start.length, 0)
      return readImageHeader(start.subarray(0, size))?.isAnimated ?? false
    } catch {
      return false
    } finally {
      if (handle !== undefined) fs.closeSync(handle)
    }
  }
}

function namesIn(folder: string): string[] {
  try {
    return fs.readdirSync(folder, { recursive: true, encoding: 'utf8' })
  } catch {
    return []
  }
}
