/**
 * Looks up files that may lie anywhere, also on a server that hangs. Each look-up there holds one of the client's few file
 * threads for as long as the system waits, so of one drive or share only two go out at a time.
 */
import fs from 'node:fs/promises'
import path from 'node:path'

const MAX_AT_ONCE = 2
const MOUNTED_DISK = /^\/Volumes\/[^/]+/

interface Drive {
  running: number
  waiting: (() => void)[]
}

/** Shared by the whole process, as its file threads are. */
const drives = new Map<string, Drive>()

export const foreignFiles = {
  realpath: (file: string) => lookUp(file, () => fs.realpath(file)),
  stat: (file: string) => lookUp(file, () => fs.stat(file)),
  /** With exact times, and Windows' file ids, which don't fit a number. */
  lstat: (file: string) => lookUp(file, () => fs.lstat(file, { bigint: true })),
}

async function lookUp<Result>(file: string, ask: () => Promise<Result>): Promise<Result> {
  const name = driveOf(file)
  const drive = drives.get(name) ?? { running: 0, waiting: [] }
  drives.set(name, drive)
  if (drive.running < MAX_AT_ONCE) drive.running++
  else await new Promise<void>(resolve => drive.waiting.push(resolve))
  try {
    return await ask()
  } finally {
    const next = drive.waiting.shift()
    if (next) next()
    else if (--drive.running === 0) drives.delete(name)
  }
}

/** On macOS a server can also be mounted in any folder, which its path doesn't tell: there each folder counts by itself. */
function driveOf(file: string): string {
  const { root, dir } = path.parse(file)
  return root === '/' ? (MOUNTED_DISK.exec(file)?.[0] ?? dir) : root.toLowerCase()
}
