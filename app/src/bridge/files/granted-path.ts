/** The one written form in which both sides of the bridge record and compare granted paths. */
import path from 'node:path'

/** The empty text for anything but an absolute path. Only the text counts: no link is followed. */
export function normalizeGrantedPath(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : ''
  return path.isAbsolute(text) ? path.resolve(text) : ''
}

/** The root folder, or the root of a drive or a network share. */
export function isFilesystemRoot(folder: string): boolean {
  return folder === path.parse(folder).root
}
