/**
 * Sends the records that the Windows installer left in its spool folder. Several senders, the installer's own among
 * them, work on that folder at once: a record belongs to whoever renamed its file to a claim name, until it is deleted,
 * renamed back, or the claim has outlived its lease. One rename moves a record each time, so a sender that crashes
 * never leaves it there twice.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { constants, existsSync, renameSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { App } from 'electron'

export const LEASE = 120_000
export const TTL = 7 * 24 * 60 * 60 * 1000
export const MAX_RECORDS = 1000
const MAX_FILE_BYTES = 4096
const FLUSH_INTERVAL = 30_000
const DEFAULT_BUDGET = 2500
const MAX_BUDGET = 3000
const SEND_LIMIT = 1000
const MAX_ATTEMPT = 6

const READY_NAME = /^[0-9a-f]{32}\.json$/
const CLAIM_NAME = /^([0-9a-f]{32})-(\d{13})-[0-9a-f]{32}\.claim$/
const UNFINISHED_NAME = /^[0-9a-f]{32}\.tmp$/

const TEXT = /^[A-Za-z0-9._:-]{0,128}$/
const ID = /^[0-9a-f]{32}$/

/** A record has exactly these members. */
const MEMBERS = {
  schema_version: /^1$/,
  key: /^orvodesk-desktop$/,
  platform: /^orvo_desktop$/,
  action: /^desktop_install$/,
  source: /^installer_native$/,
  version: TEXT,
  branch: TEXT,
  version_code: TEXT,
  arch: TEXT,
  package_type: TEXT,
  channel: TEXT,
  install_mode: TEXT,
  install_kind: TEXT,
  install_id: ID,
  attempt_id: /^(?:[0-9a-f]{32})?$/,
  event_id: ID,
  _ts: /^\d{13}$/,
  attr: TEXT,
  stage: TEXT,
  result: TEXT,
  native_code: TEXT,
  duration_ms: TEXT,
}

const CRITICAL = ['session_start', 'attempt_start', 'attempt_finish', 'session_finish']

const SPACE = String.raw`[ \t\r\n]*`
const PAIR = `${SPACE}"[a-z_]+"${SPACE}:${SPACE}"[A-Za-z0-9._:-]*"${SPACE}`
/** Much stricter than JSON, so that every sender reads the same record. */
const RECORD_TEXT = new RegExp(`^\\{${PAIR}(?:,${PAIR})*\\}$`)

export type InstallerTelemetryRecord = Record<keyof typeof MEMBERS, string>

type SendRecord = (
  record: InstallerTelemetryRecord,
  options: { signal: AbortSignal },
) => Promise<boolean>

interface InstallerSlsReplayStart {
  app: Pick<App, 'isPackaged' | 'whenReady' | 'once'>
  postRecord: SendRecord
  stateDir: string
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
}

/** Only an installed Windows client sends: development and capture runs leave a real spool alone. */
export function startInstallerSlsReplay({
  app,
  postRecord,
  stateDir,
  platform = process.platform,
  env = process.env,
}: InstallerSlsReplayStart) {
  if (platform !== 'win32' || !app.isPackaged || env.ORVODESK_DESKTOP_SLS_CAPTURE_FILE) return
  const folder = path.join(stateDir, 'desktop', 'install-telemetry')
  const replay = createInstallerSlsReplay({ folder, send: postRecord })
  app.whenReady().then(() => {
    replay.flush()
    const timer = setInterval(() => replay.flush(), FLUSH_INTERVAL).unref()
    app.once('will-quit', () => clearInterval(timer))
  })
}

interface InstallerSlsReplayOptions {
  folder: string
  /** Only `true` counts as delivered. */
  send: SendRecord
  now?: () => number
}

export function createInstallerSlsReplay({
  folder,
  send,
  now = Date.now,
}: InstallerSlsReplayOptions) {
  const retries = new Map<string, { attempt: number; notBefore: number }>()
  let running: Promise<{ sent: number }> | undefined

  return {
    /** Never rejects. A call while a flush is running joins it. */
    flush(budgetMs: number = DEFAULT_BUDGET): Promise<{ sent: number }> {
      running ??= run(budgetMs)
        .catch(() => ({ sent: 0 })) // mostly a missing folder: there was no installation
        .finally(() => {
          running = undefined
        })
      return running
    },
  }

  async function run(budgetMs: number) {
    if (!(await isRealFolder(folder))) return { sent: 0 }
    const candidates = await tidyUp()
    const deadline = performance.now() + Math.min(Math.max(budgetMs, 0), MAX_BUDGET)
    let sent = 0
    for (const { event_id: id } of candidates) {
      if (performance.now() >= deadline) break
      if (performance.now() < (retries.get(id)?.notBefore ?? 0)) continue
      // Whatever fails here, a claim that is left behind comes back when its lease ends.
      if (await claimAndSend(id, deadline).catch(() => false)) sent++
    }
    if (retries.size > MAX_RECORDS) retries.clear()
    return { sent }
  }

  /** Returns what is worth sending, in order, and clears away the rest. */
  async function tidyUp(): Promise<InstallerTelemetryRecord[]> {
    const records: InstallerTelemetryRecord[] = []
    for (const name of await fs.readdir(folder)) {
      // A file that was just taken by another sender, or is in use, is nothing to decide about now.
      const record = await inspect(name).catch(() => null)
      if (record) records.push(record)
    }
    records.sort(
      (a, b) => Number(isCritical(b)) - Number(isCritical(a)) || Number(b._ts) - Number(a._ts),
    )
    for (const { event_id: id } of records.splice(MAX_RECORDS)) {
      await fs.unlink(readyFile(id)).catch(() => {}) // another sender has taken it
    }
    return records
  }

  async function inspect(name: string): Promise<InstallerTelemetryRecord | null> {
    const file = path.join(folder, name)
    const claim = CLAIM_NAME.exec(name)
    if (claim && now() - Number(claim[2]) > LEASE) release(file, claim[1]!)
    if (UNFINISHED_NAME.test(name) && now() - (await fs.lstat(file)).mtimeMs > LEASE) {
      await fs.unlink(file)
    }
    if (!READY_NAME.test(name)) return null

    const record = await readRecord(file)
    const isWanted =
      record && file === readyFile(record.event_id) && now() - Number(record._ts) <= TTL
    if (isWanted) return record
    await fs.unlink(file)
    return null
  }

  async function claimAndSend(id: string, deadline: number): Promise<boolean> {
    const claim = path.join(folder, `${id}-${now()}-${randomBytes(16).toString('hex')}.claim`)
    await fs.rename(readyFile(id), claim) // fails when another sender was faster
    const record = await readRecord(claim)
    if (record?.event_id !== id) {
      await fs.unlink(claim)
      return false
    }
    if (await isDelivered(record, Math.min(SEND_LIMIT, deadline - performance.now()))) {
      retries.delete(id)
      // A virus scanner may hold the file for a moment; left behind, it would be sent again.
      await fs.rm(claim, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
      return true
    }
    const attempt = Math.min((retries.get(id)?.attempt ?? 0) + 1, MAX_ATTEMPT)
    retries.set(id, { attempt, notBefore: performance.now() + 1000 * 2 ** attempt })
    release(claim, id)
    return false
  }

  async function isDelivered(record: InstallerTelemetryRecord, limitMs: number): Promise<boolean> {
    const signal = AbortSignal.timeout(Math.max(limitMs, 0))
    try {
      return (await Promise.race([send(record, { signal }), once(signal, 'abort')])) === true
    } catch {
      return false // the record is kept and tried again
    }
  }

  /**
   * A look at the ready name, then one rename. A link followed by an unlink would leave two names
   * when the process ends in between, and the record would be sent twice. Nobody takes the name after
   * the look: only the holder of the record's one file could.
   */
  function release(claim: string, id: string) {
    if (!existsSync(readyFile(id))) renameSync(claim, readyFile(id))
  }

  function readyFile(id: string): string {
    return path.join(folder, `${id}.json`)
  }
}

export function validRecord(record: object): record is InstallerTelemetryRecord {
  const members = new Map<string, unknown>(Object.entries(record))
  return (
    members.size === Object.keys(MEMBERS).length &&
    Object.entries(MEMBERS).every(([name, rule]) => {
      const value = members.get(name)
      return typeof value === 'string' && rule.test(value)
    })
  )
}

/** The record of a file, or null when the file is no record. Throws when it cannot be read now. */
async function readRecord(file: string): Promise<InstallerTelemetryRecord | null> {
  if (!(await fs.lstat(file)).isFile()) return null
  const handle = await fs.open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const stat = await handle.stat()
    if (!stat.isFile() || stat.size > MAX_FILE_BYTES) return null
    return parseRecord(await handle.readFile('utf8'))
  } finally {
    await handle.close()
  }
}

function parseRecord(text: string): InstallerTelemetryRecord | null {
  if (!RECORD_TEXT.test(text)) return null
  const record = JSON.parse(text)
  const hasKeyTwice = Object.keys(record).length < text.split(',').length
  return !hasKeyTwice && validRecord(record) ? record : null
}

function isCritical({ attr }: InstallerTelemetryRecord): boolean {
  return CRITICAL.includes(attr)
}

/** No part of the path may be a link that leads somewhere else. */
async function isRealFolder(folder: string): Promise<boolean> {
  const current = path.resolve(folder)
  if (!(await fs.lstat(current)).isDirectory()) return false
  const parent = path.dirname(current)
  return parent === current || isRealFolder(parent)
}
