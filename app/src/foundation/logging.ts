/** Sends every console line of the client into one log file per local day. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
// The library's variant for Electron would add a script of its own to every page.
import log from 'electron-log/node'

/** A fuller file is moved aside as YYYY-MM-DD.old.log, and a new one begun. */
export const FILE_SIZE_LIMIT = 10 * 1024 * 1024

export interface LoggingOptions {
  app: { isPackaged: boolean }
  /** The console to take over. */
  console?: Partial<Console>
  logRoot?: string
}

/** Call once, early: console lines written before are not in the file. */
export function configureLogging({
  app,
  console: target = console,
  logRoot = path.join(os.homedir(), '.orvodesk', 'logs'),
}: LoggingOptions): typeof log {
  const root = path.resolve(logRoot)
  const { file, console: printed } = log.transports
  // Otherwise the library searches the disk for a name, and drops every line when it finds none.
  file.setAppName('orvodesk')
  file.fileName = buildDatedLogFileName()
  let openedFile = ''
  file.resolvePathFn = (_variables, message) => {
    const filePath = path.join(root, buildDatedLogFileName(validDate(message?.date)))
    fs.mkdirSync(path.dirname(filePath), { recursive: true })
    // A file that fails once is given up by the library until the client ends; an error here costs one line.
    if (filePath !== openedFile) fs.appendFileSync(filePath, '')
    openedFile = filePath
    return filePath
  }
  file.level = 'info'
  file.maxSize = FILE_SIZE_LIMIT
  file.archiveLogFn = full => moveAside(full.path)
  printed.level = app.isPackaged ? false : 'silly'
  Object.assign(target, log.functions)
  return log
}

/** The library's own way cuts a file that can't be moved down to its last lines. */
function moveAside(filePath: string) {
  try {
    fs.renameSync(filePath, filePath.replace(/\.log$/, '.old.log'))
  } catch {
    // Another program holds one of the two; the next line tries again.
  }
}

/** The path below the log folder: YYYY/MM/DD/YYYY-MM-DD.log of the date's local day. */
export function buildDatedLogFileName(date: Date = new Date()): string {
  const year = String(date.getFullYear()).padStart(4, '0')
  const month = String(date.getMonth() + 1).padStart(2, '0')
  const day = String(date.getDate()).padStart(2, '0')
  return `${year}/${month}/${day}/${year}-${month}-${day}.log`
}

function validDate(value: Date | string | number | undefined): Date {
  const date = new Date(value ?? Date.now())
  return Number.isNaN(date.getTime()) ? new Date() : date
}
