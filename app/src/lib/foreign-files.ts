/**
 * Looks up files that may lie anywhere, also on a server that hangs. Each look-up there holds one of the client's few file
 * threads for as long as the system waits, so of one drive or share only two go out at a time.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { createLimitedQueue, type LimitedQueue } from './limited-queue'

const MAX_AT_ONCE = 2
const MOUNTED_DISK = /^\/Volumes\/[^/]+/

/** Shared by the whole process, as its file threads are. */
const drives = new Map<string, LimitedQueue>()

export const foreignFiles = {
  realpath: (file: string) => lookUp(file, () => fs.realpath(file)),
  stat: (file: string) => lookUp(file, () => fs.stat(file)),
  /** With exact times, and Windows' file ids, which don't fit a number. */
  lstat: (file: string) => lookUp(file, () => fs.lstat(file, { bigint: true })),
}

async function lookUp<Result>(file: string, ask: () => Promise<Result>): Promise<Result> {
  const name = driveOf(file)
  const queue = drives.get(name) ?? createLimitedQueue(MAX_AT_ONCE)
  drives.set(name, queue)
  try {
    return await queue.run(ask)
  } finally {
    if (!drives.get(name)?.active) drives.delete(name)
  }
}

/** On macOS a server can also be mounted in any folder, which its path doesn't tell: there each folder counts by itself. */
export function driveOf(file: string): string {
  const { root, dir } = path.parse(file)
  return root === '/' ? (MOUNTED_DISK.exec(file)?.[0] ?? dir) : root.toLowerCase()
}
