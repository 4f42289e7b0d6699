/** Sends every console line of the client into one log file per local day. Every start loads it, the shortest included. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { formatWithOptions } from 'node:util'

/** A fuller file is moved aside as YYYY-MM-DD.old.log, and a new one begun. */
export const FILE_SIZE_LIMIT = 10 * 1024 * 1024

const LEVELS = { error: 'error', warn: 'warn', info: 'info', log: 'info', debug: 'debug' } as const

/** Always under the user's own home, wherever the state directory is. */
export const defaultLogRoot = () => path.join(os.homedir(), '.orvodesk', 'logs')

export interface LoggingOptions {
  app: { isPackaged: boolean }
  /** The console to take over. */
  console?: Pick<Console, keyof typeof LEVELS>
  logRoot?: string
}

/** Call once, early: console lines written before are not in the file. Only a development run prints them as well. */
export function configureLogging({
  app,
  console: target = console,
  logRoot = defaultLogRoot(),
}: LoggingOptions) {
  const root = path.resolve(logRoot)
  for (const method of Object.keys(LEVELS) as (keyof typeof LEVELS)[]) {
    const level = LEVELS[method]
    const print = target[method].bind(target)
    target[method] = (...values: unknown[]) => {
      const now = new Date()
      const text = formatWithOptions({ depth: 5 }, ...values)
      if (!app.isPackaged) print(`${timeOf(now)} > ${text}`)
      if (level === 'debug') return
      const line = `[${dayOf(now).join('-')} ${timeOf(now)}] ${`[${level}]`.padEnd(7)} ${text}`
      append(path.join(root, buildDatedLogFileName(now)), line + os.EOL)
    }
  }
}

/** The path below the log folder: YYYY/MM/DD/YYYY-MM-DD.log of the date's local day. */
export function buildDatedLogFileName(date: Date = new Date()): string {
  const day = dayOf(date)
  return `${day.join('/')}/${day.join('-')}.log`
}

/** The file is opened for each line, so that other processes can write to it, move it and remove it. */
function append(filePath: string, line: string) {
  try {
    const size = fs.statSync(filePath, { throwIfNoEntry: false })?.size
    if (size === undefined) fs.mkdirSync(path.dirname(filePath), { recursive: true })
    else if (size > FILE_SIZE_LIMIT) moveAside(filePath)
    fs.appendFileSync(filePath, line)
  } catch {
    // A log that cannot be written costs this line, never the work that wanted to log it.
  }
}

function moveAside(filePath: string) {
  try {
    fs.renameSync(filePath, filePath.replace(/\.log$/, '.old.log'))
  } catch {
    // Another program holds one of the two; the next line tries again.
  }
}

const padded = (value: number, length = 2) => String(value).padStart(length, '0')

function dayOf(date: Date): string[] {
  return [padded(date.getFullYear(), 4), padded(date.getMonth() + 1), padded(date.getDate())]
}

function timeOf(date: Date): string {
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(part => padded(part))
  return `${clock.join(':')}.${padded(date.getMilliseconds(), 3)}`
}
