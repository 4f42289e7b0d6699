/**
 * Keeps diagnostic records on disk until the log service has taken them, for processes that end
 * before they can send. Every running process of the client writes to the same file.
 */
import { randomUUID } from 'node:crypto'
import nodeFs from 'node:fs'
import path from 'node:path'
import { pause, retryWhileHeld } from '../../lib/atomic-file'
import { errorMessage } from '../../lib/coded-error'

export const MAX_PENDING_RECORDS = 100
export const MAX_PENDING_BYTES = 5 * 1024 * 1024

/** A process needs the file for a millisecond or so; a claim as old as this has lost its owner. */
const ABANDONED_AFTER_MS = 500
const GIVE_UP_AFTER_MS = 2000
const MAX_PAUSE_MS = 8

export type SlsRecord = Record<string, string>

interface OutboxEntry {
  id: string
  createdAt: string
  record: SlsRecord
}

export interface FlushResult {
  sent: number
  remaining: number
}

/** True when the service has taken the record. */
type Send = (record: SlsRecord) => Promise<boolean>

export interface SlsOutboxOptions {
  filePath: string
  maxRecords?: number
  maxBytes?: number
  createId?: () => string
  now?: () => Date
  log?: (line: string) => void
  fs?: Pick<
    typeof nodeFs,
    'mkdirSync' | 'readdirSync' | 'readFileSync' | 'renameSync' | 'rmSync' | 'writeFileSync'
  >
}

export function createSlsOutbox({
  filePath,
  maxRecords = MAX_PENDING_RECORDS,
  maxBytes = MAX_PENDING_BYTES,
  createId = randomUUID,
  now = () => new Date(),
  log = line => console.warn(`[sls-outbox] ${line}`),
  fs = nodeFs,
}: SlsOutboxOptions) {
  if (!filePath) throw new Error('filePath is required')
  let flushing: Promise<FlushResult> | undefined
  let hasGrownSinceFlushBegan = false
  /** Taken by the service. They stay in the file when it can't be changed, and are not sent again. */
  const delivered = new Set<string>()

  return {
    /** The entry's id, or '' when the file could not take it. */
    enqueue(record: SlsRecord): string {
      const entry = { id: createId(), createdAt: now().toISOString(), record }
      hasGrownSinceFlushBegan = true
      return update(entries => [...entries, entry])?.includes(entry) ? entry.id : ''
    },

    flush,
    readEntries,
  }

  /** Sends what is waiting, oldest first; what is not confirmed waits for the next flush. */
  function flush(send: Send): Promise<FlushResult> {
    // The running flush doesn't know of newer records, which would lie here until the next start.
    if (flushing) return hasGrownSinceFlushBegan ? flushing.then(() => flush(send)) : flushing
    hasGrownSinceFlushBegan = false
    flushing = sendAll(send).finally(() => {
      flushing = undefined
    })
    return flushing
  }

  async function sendAll(send: Send): Promise<FlushResult> {
    const entries = readEntries()
    if (!entries.length) return { sent: 0, remaining: 0 }
    const waiting = entries.filter(({ id }) => !delivered.has(id))
    let sent = 0
    for (const { id, record } of waiting) {
      try {
        if (!(await send(record))) continue
        delivered.add(id)
        sent++
      } catch {
        // The record stays in the file, and must not hold up the others.
      }
    }

    let remaining = waiting.length - sent
    update(entries => {
      const rest = entries.filter(({ id }) => !delivered.has(id))
      remaining = rest.length
      return rest
    })
    return { sent, remaining }
  }

  function readEntries(): OutboxEntry[] {
    return load() ?? []
  }

  /** Undefined when there is a file that cannot be read: it must not be taken for an empty one. */
  function load(): OutboxEntry[] | undefined {
    try {
      const text = retryWhileHeld(() => fs.readFileSync(filePath, 'utf8'))
      return text.split('\n').flatMap(parseLine)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
      warn('read failed', error)
    }
  }

  function parseLine(line: string): OutboxEntry[] {
    if (!line.trim()) return []
    try {
      const entry = JSON.parse(line)
      return isEntry(entry) ? [entry] : []
    } catch (error) {
      warn('discard invalid line', error)
      return []
    }
  }

  /** Changes the file's entries and returns those that are in it now; undefined when it failed. */
  function update(change: (entries: OutboxEntry[]) => OutboxEntry[]): OutboxEntry[] | undefined {
    let claim: string | undefined
    try {
      fs.mkdirSync(path.dirname(filePath), { recursive: true })
      claim = claimFile()
      const entries = load()
      if (!entries) return
      const kept = newestThatFit(change(entries))
      // Not flushed to the disk: the records must outlive this process, not a power failure, and
      // the start-up waits here. 'r+' fails for a claim that somebody took away.
      fs.writeFileSync(claim, kept.map(encode).join(''), { flag: 'r+' })
      if (kept.length) retryWhileHeld(() => fs.renameSync(claim!, filePath))
      else remove(filePath)
      return kept
    } catch (error) {
      warn('write failed', error)
    } finally {
      if (claim) remove(claim)
    }
  }

  /**
   * Keeps other processes out between the reading and the renaming, or their new entries would be
   * lost. The temporary file is the claim: each process first creates its own and then looks for
   * others, so that of two at least one sees the other and steps back. Taking away an abandoned
   * claim leaves an owner that wakes up nothing to write or rename. Only one that stalled right
   * before removing the emptied file can still take a newer entry with it.
   */
  function claimFile(): string {
    const giveUpAt = performance.now() + GIVE_UP_AFTER_MS
    while (performance.now() < giveUpAt) {
      const claim = `${filePath}.${process.pid}.${Date.now()}.tmp`
      fs.writeFileSync(claim, '', { flag: 'wx', mode: 0o600 })
      if (!otherClaims(claim).length) return claim
      remove(claim)
      pause(Math.random() * MAX_PAUSE_MS)
    }
    throw new Error('the outbox is in use')
  }

  function otherClaims(own: string): string[] {
    const folder = path.dirname(filePath)
    return fs
      .readdirSync(folder)
      .filter(name => name.startsWith(`${path.basename(filePath)}.`) && name.endsWith('.tmp'))
      .map(name => path.join(folder, name))
      .filter(claim => {
        if (claim === own) return false
        const age = Date.now() - Number(claim.split('.').at(-2))
        if (Math.abs(age) < ABANDONED_AFTER_MS) return true
        remove(claim)
        return false
      })
  }

  function newestThatFit(entries: OutboxEntry[]): OutboxEntry[] {
    let bytes = 0
    const newestFirst = entries.slice(-maxRecords).reverse()
    const tooMany = newestFirst.findIndex(entry => {
      bytes += Buffer.byteLength(encode(entry))
      return bytes > maxBytes
    })
    return newestFirst.slice(0, tooMany < 0 ? undefined : tooMany).reverse()
  }

  function remove(file: string) {
    try {
      retryWhileHeld(() => fs.rmSync(file, { force: true }))
    } catch (error) {
      warn('remove failed', error)
    }
  }

  function warn(what: string, error: unknown) {
    try {
      log(`${what}: ${errorMessage(error)}`)
    } catch {
      // A log that cannot be written must not stop a start.
    }
  }
}

const encode = (entry: OutboxEntry) => `${JSON.stringify(entry)}\n`

function isEntry(value: Partial<OutboxEntry> | null): value is OutboxEntry {
  const { id, record } = value ?? {}
  return (
    typeof id === 'string' &&
    id !== '' &&
    !!record &&
    typeof record === 'object' &&
    !Array.isArray(record)
  )
}
