/**
 * Timing lines of the commands that other programs call, one JSON line for each stage. They are written synchronously,
 * since a command may exit right after its last one, and they never change a command's result.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { writeAllSync } from '../../lib/write-all'

const isUuidV4 = (value: unknown) =>
  typeof value === 'string' &&
  /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i.test(value)
const isBoolean = (value: unknown) => typeof value === 'boolean'

/** Every other field is dropped, so that no request or login can get into a line. */
const ALLOWED_FIELDS = new Map<string, (value: unknown) => boolean>([
  ['requestId', isUuidV4],
  ['sessionId', isUuidV4],
  ['childPid', value => Number.isSafeInteger(value) && (value as number) > 0],
  [
    'code',
    value =>
      typeof value === 'string'
        ? /^([A-Z][A-Z\d_]{0,63}|\d{1,10})$/.test(value)
        : Number.isSafeInteger(value),
  ],
  ['acquired', isBoolean],
  ['runtimeReady', isBoolean],
  ['method', value => value === 'GetDeviceData' || value === 'unsupported'],
  ['source', value => value === 'cold_start' || value === 'second_instance'],
])

export interface CliDiagnosticsOptions {
  action: 'orvodesk_proxy' | 'strict_login_import'
  role: 'cli' | 'host' | 'primary'
  write?: (line: string) => void
  context?: object
}

let lastTrace = 0

export function createCliDiagnostics({
  action,
  role,
  write = writeDiagnosticLine,
  context,
}: CliDiagnosticsOptions) {
  const startedAt = process.hrtime.bigint()
  const { pid, ppid } = process
  const traceId = `${pid}-${Date.now()}-${++lastTrace}`
  const correlation = allowedFields(context)

  function diagnostic(stage: string, fields?: object) {
    try {
      const timestamp = new Date().toISOString()
      const durationMs = Math.round(Number(process.hrtime.bigint() - startedAt) / 1000) / 1000
      const record = { action, role, stage, timestamp, pid, ppid, traceId, durationMs }
      write(`${JSON.stringify({ ...record, ...correlation, ...allowedFields(fields) })}\n`)
    } catch {
      // Only this line is lost.
    }
  }
  /** Adds fields to all later lines. */
  diagnostic.setContext = (fields: object) => void Object.assign(correlation, allowedFields(fields))
  return diagnostic
}

export type CliDiagnostics = ReturnType<typeof createCliDiagnostics>

/** Appends to a daily file: a caller that doesn't read standard error would block the command. */
export function createCliFileWriter({ root = path.join(os.homedir(), '.orvodesk', 'logs') } = {}) {
  let lastFile = ''
  return (line: string) => {
    const now = new Date()
    const date = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(part =>
      String(part).padStart(2, '0'),
    )
    const file = path.join(root, ...date, `${date.join('-')}-cli-timing.log`)
    if (file !== lastFile) fs.mkdirSync(path.dirname(file), { recursive: true })
    lastFile = file
    fs.appendFileSync(file, line, { mode: 0o600 })
  }
}

export function writeDiagnosticLine(line: string) {
  writeAllSync(2, line, 'DIAGNOSTIC_WRITE_FAILED')
}

/** For the few stages that a command's caller sees too. */
export function writeShortLine(record: object) {
  try {
    writeDiagnosticLine(`${JSON.stringify(record)}\n`)
  } catch {
    // The timing log has the stage too.
  }
}

/** Writes a timing line in a desktop client, whose console goes to the log file. */
export function logTimingLine(line: string) {
  console.log(`[cli-timing] ${line.trimEnd()}`)
}

function allowedFields(fields: object | undefined) {
  return Object.fromEntries(
    Object.entries(fields ?? {}).filter(([name, value]) => ALLOWED_FIELDS.get(name)?.(value)),
  )
}
