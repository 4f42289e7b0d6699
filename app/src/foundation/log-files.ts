/**
 * Appends lines to the log files without holding up the thread: what comes within a tenth of a second goes out together.
 * Other processes write to the same files, so a batch is opened, written whole and closed.
 */
import fs from 'node:fs'
import path from 'node:path'
import { pause } from '../lib/atomic-file'

/** A fuller file is moved aside as YYYY-MM-DD.old.log, and a new one begun. */
export const FILE_SIZE_LIMIT = 10 * 1024 * 1024

const COLLECT_MS = 100
/** How long a write at the end of the process waits for one that is under way. Only a hanging disk needs as long. */
const LONGEST_APPEND_MS = 1000
/** Log lines can show what the user works on. The folders stay open to the core, which writes below them too. */
const PRIVATE = 0o600

export type LogFiles = ReturnType<typeof createLogFiles>

export function createLogFiles() {
  const waiting: { file: string; line: string }[] = []
  let writing = Promise.resolve()
  let timer: NodeJS.Timeout | undefined
  /** The bytes that are being appended to a file, and the file's size before. */
  let underWay: { fd: number; size: number; bytes: Buffer } | undefined
  let isEnding = false

  return {
    add(file: string, line: string) {
      waiting.push({ file, line })
      if (isEnding) writeNow()
      else timer ??= setTimeout(flush, COLLECT_MS).unref()
    },

    flush,
    writeNow,

    /** The process ends: from now on every line is written at once. */
    end() {
      isEnding = true
      writeNow()
    },
  }

  /** Resolves when everything that has been logged is in its file. */
  function flush(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    writing = writing.then(writeAll)
    return writing
  }

  /** Holds up the thread until everything is in its file: the process may not live until the next batch. */
  function writeNow() {
    for (let waited = 0; isUnderWay() && waited < LONGEST_APPEND_MS; waited++) pause(1)
    while (waiting[0]) {
      const { file } = waiting[0]
      const bytes = takeLines(file)
      try {
        const size = fs.statSync(file, { throwIfNoEntry: false })?.size
        if (size === undefined) fs.mkdirSync(path.dirname(file), { recursive: true })
        else if (size > FILE_SIZE_LIMIT) moveAside(file)
        fs.appendFileSync(file, bytes, { mode: PRIVATE })
      } catch {
        // Only these lines are lost.
      }
    }
  }

  async function writeAll() {
    const last = waiting.at(-1)
    while (last && waiting.includes(last)) {
      const { file } = waiting[0]!
      try {
        await append(file)
      } catch {
        // A log that cannot be written costs the lines of that time, never the work that wanted to log them.
        takeLines(file)
      }
    }
  }

  async function append(file: string) {
    const found = await fs.promises.stat(file).catch(() => undefined)
    if (!found) await fs.promises.mkdir(path.dirname(file), { recursive: true })
    else if (found.size > FILE_SIZE_LIMIT) moveAside(file)
    const handle = await fs.promises.open(file, 'a+', PRIVATE)
    try {
      const { size } = await handle.stat()
      // Taken no earlier: if the process ends while the file is being opened, `writeNow` can still write these lines.
      const bytes = takeLines(file)
      underWay = { fd: handle.fd, size, bytes }
      await handle.write(bytes)
    } finally {
      underWay = undefined
      await handle.close()
    }
  }

  /** Whether the bytes have yet to reach the file. `writeNow` blocks the thread, so only the file itself can tell. */
  function isUnderWay(): boolean {
    if (!underWay) return false
    const { fd, size, bytes } = underWay
    try {
      const added = Buffer.alloc(fs.fstatSync(fd).size - size)
      fs.readSync(fd, added, 0, added.length, size)
      return !added.includes(bytes)
    } catch {
      return false
    }
  }

  /** Takes the waiting lines up to the first that belongs to another file. */
  function takeLines(file: string): Buffer {
    const end = waiting.findIndex(next => next.file !== file)
    const lines = waiting.splice(0, end < 0 ? waiting.length : end)
    return Buffer.from(lines.map(({ line }) => line).join(''))
  }
}

/** Synchronous, as another process may begin a new file between the look at the size and the rename. */
function moveAside(file: string) {
  try {
    if (fs.statSync(file).size > FILE_SIZE_LIMIT)
      fs.renameSync(file, file.replace(/\.log$/, '.old.log'))
  } catch {
    // Another program holds one of the two; the next batch tries again.
  }
}

/** Days are YYYY/MM/DD, as are their folders; whatever else lies there stays. */
export async function removeDaysBefore(oldestKept: string, logRoot: string) {
  const digits = (count: number) => '[0-9]'.repeat(count)
  const days = fs.promises.glob(`${digits(4)}/${digits(2)}/${digits(2)}`, { cwd: logRoot })
  for await (const day of days) {
    if (day.replaceAll(path.sep, '/') >= oldestKept) continue
    const folder = path.join(logRoot, day)
    await fs.promises.rm(folder, { recursive: true, force: true })
    for (const emptied of [path.dirname(folder), path.dirname(path.dirname(folder))])
      await fs.promises.rmdir(emptied).catch(() => {}) // other days are left in it
  }
}
