/** Finds the pictures of a film that move: its page shows them by the film's time, and leaves the others to the browser. */
import fs from 'node:fs'
import path from 'node:path'
import { readImageHeader } from '../shared/imageHeader'

/** What tells it comes before the pixels. */
const HEADER_BYTES = 2 ** 16

/** Their paths in the folder, with "/". */
export function animationsIn(folder: string): string[] {
  if (!fs.existsSync(folder)) return []
  const names = fs.readdirSync(folder, { recursive: true, encoding: 'utf8' })
  const start = new Uint8Array(HEADER_BYTES)
  return names
    .filter(name => /\.(a?png|webp|avif)$/i.test(name) && isAnimated(path.join(folder, name)))
    .map(name => name.replaceAll(path.sep, '/'))
    .sort()

  function isAnimated(file: string): boolean {
    if (!fs.statSync(file, { throwIfNoEntry: false })?.isFile()) return false
    const handle = fs.openSync(file, 'r')
    try {
      const size = fs.readSync(handle, start, 0, start.length, 0)
      return readImageHeader(start.subarray(0, size))?.isAnimated ?? false
    } finally {
      fs.closeSync(handle)
    }
  }
}
