/** Recognises an archive file again without reading it. */
import fs from 'node:fs'
import path from 'node:path'

export interface ArchiveFingerprint {
  name: string
  /** For diagnosis only: an installation that was moved keeps its fingerprints. */
  dir: string
  size: number
  mtimeMs: number
}

type Comparable = Omit<ArchiveFingerprint, 'dir'> | null | undefined

/** Null for anything but a regular file. */
export function archiveIdentity(file: string): ArchiveFingerprint | null {
  try {
    const stats = fs.statSync(file, { throwIfNoEntry: false })
    if (!stats?.isFile()) return null
    const { base: name, dir } = path.parse(path.resolve(file))
    return { name, dir, size: stats.size, mtimeMs: Math.trunc(stats.mtimeMs) }
  } catch {
    return null
  }
}

export function archiveIdentityMismatchReason(
  left: Comparable,
  right: Comparable,
  platform: string,
) {
  if (!left || !right || !samePathToken(left.name, right.name, platform)) {
    return 'archive-name-mismatch'
  }
  if (left.size !== right.size) return 'archive-size-mismatch'
  return left.mtimeMs === right.mtimeMs ? null : 'archive-mtime-mismatch'
}

export function sameArchiveIdentity(left: Comparable, right: Comparable, platform: string) {
  return archiveIdentityMismatchReason(left, right, platform) === null
}

/** Two names or paths, compared as the platform's file system does. */
export function samePathToken(left: unknown, right: unknown, platform: string): boolean {
  if (typeof left !== 'string' || typeof right !== 'string') return false
  return platform === 'win32' ? left.toLowerCase() === right.toLowerCase() : left === right
}
