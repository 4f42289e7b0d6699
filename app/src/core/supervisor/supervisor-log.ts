/** The supervisor's lines in the text log: its own events, and what the core prints. */
import type { Readable } from 'node:stream'

const MAX_LINES_PER_CHUNK = 20
/** Output that never ends its line must not fill the memory. */
const MAX_LINE_LENGTH = 65_536

export function formatEvent(fields: Record<string, unknown>): string {
  return Object.entries(fields)
    .map(([key, value]) => `${key}=${formatValue(value)}`)
    .join(' ')
}

/** Some values come from whoever holds the port, so a value must not be able to break the line. */
function formatValue(value: unknown): string {
  if (value === null || value === undefined) return 'null'
  if (typeof value === 'number') return String(value)
  const text = typeof value === 'object' ? JSON.stringify(value) : String(value)
  return /^[\w.:/-]+$/.test(text) ? text : JSON.stringify(text)
}

export function attachLog(stream: Readable, label: string, log: (line: string) => void) {
  let unfinished = ''
  stream.on('data', (chunk: string) => {
    const lines = (unfinished + chunk).split(/\r?\n/)
    unfinished = lines.pop()!.slice(0, MAX_LINE_LENGTH)
    for (const line of lines.slice(-MAX_LINES_PER_CHUNK)) if (line) log(`${label}: ${line}`)
  })
}
