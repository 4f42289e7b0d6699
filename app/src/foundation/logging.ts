/** Sends every console line of the client into one log file per local day. Every start loads it, the shortest included. */
import os from 'node:os'
import path from 'node:path'
import { formatWithOptions } from 'node:util'
import { createLogFiles, removeDaysBefore } from './log-files'

const KEPT_DAYS = 30
/** Short commands have ended by then, and a start has better things to do. */
const REMOVAL_DELAY_MS = 60_000

/** A foreign page's error may be as long as it likes, and a few such lines would push all others out of the files. */
const LONGEST_RECORD = 20_000

const LEVELS = { error: 'error', warn: 'warn', info: 'info', log: 'info', debug: 'debug' } as const

/** Always under the user's own home, wherever the state directory is. */
export const defaultLogRoot = () => path.join(os.homedir(), '.orvodesk', 'logs')

interface LoggingOptions {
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
  // When the terminal has been closed, each line would be an uncaught exception, whose report is the next such line.
  if (!app.isPackaged) for (const out of [process.stdout, process.stderr]) out.on('error', () => {})
  const files = createLogFiles()
  process.once('exit', files.end)
  let today = ''
  for (const method of Object.keys(LEVELS) as (keyof typeof LEVELS)[]) {
    const level = LEVELS[method]
    const print = target[method].bind(target)
    target[method] = (...values: unknown[]) => {
      const now = new Date()
      const text = withoutQueries(cut(formatWithOptions({ depth: 5 }, ...values.map(shortened))))
      if (!app.isPackaged) print(`${timeOf(now)} > ${text}`)
      if (level === 'debug') return
      const line = `[${dayOf(now).join('-')} ${timeOf(now)}] ${`[${level}]`.padEnd(7)} ${text}`
      const name = buildDatedLogFileName(now)
      files.add(path.join(root, name), line + os.EOL)
      if (name !== today) setTimeout(removeOldLogs, REMOVAL_DELAY_MS, root).unref()
      today = name
    }
  }
  return files
}

/** The path below the log folder: YYYY/MM/DD/YYYY-MM-DD.log of the date's local day. */
export function buildDatedLogFileName(date: Date = new Date()): string {
  const day = dayOf(date)
  return `${day.join('/')}/${day.join('-')}.log`
}

export async function removeOldLogs(root: string, now = new Date()) {
  const oldest = new Date(now.getFullYear(), now.getMonth(), now.getDate() - KEPT_DAYS)
  await removeDaysBefore(dayOf(oldest).join('/'), root).catch(() => {}) // tomorrow's turn tries again
}

/** Formatting a text of many megabytes would take seconds. */
function shortened(value: unknown): unknown {
  const text = value instanceof Error ? value.stack : value
  return typeof text === 'string' && text.length > LONGEST_RECORD ? cut(text) : value
}

const cut = (text: string) =>
  text.length > LONGEST_RECORD
    ? `${text.slice(0, LONGEST_RECORD)}... (${text.length} characters)`
    : text

/** Queries hold signatures, logins and what the user typed; `vm_id` tells support one device's page from another's. */
function withoutQueries(text: string): string {
  return text.replace(/:\/\/[^\s"]+/g, address => {
    const [beforeQuery = ''] = address.split(/[?#]/, 1)
    const vmId = /vm_id(?:=|%3D)([\w-]+)/i.exec(address.slice(beforeQuery.length))?.[1]
    return vmId ? `${beforeQuery}?vm_id=${vmId}` : beforeQuery
  })
}

const padded = (value: number, length = 2) => String(value).padStart(length, '0')

function dayOf(date: Date): string[] {
  return [padded(date.getFullYear(), 4), padded(date.getMonth() + 1), padded(date.getDate())]
}

function timeOf(date: Date): string {
  const clock = [date.getHours(), date.getMinutes(), date.getSeconds()].map(part => padded(part))
  return `${clock.join(':')}.${padded(date.getMilliseconds(), 3)}`
}
