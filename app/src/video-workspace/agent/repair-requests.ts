/**
 * What users have asked agents to repair, for a day and for each account, so that it outlives the page and the client.
 * A record grants nothing.
 */
import { randomUUID } from 'node:crypto'
import { renameSync } from 'node:fs'
import { lstat, mkdir, open, readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { retryWhileHeld } from '../../lib/atomic-file'
import { isRecord, parseJson } from '../../lib/values'
import type { VideoOpenDiagnostic } from '../engine/open-failure'

/**
 * 24 hours of 3,600,000 ms.
 */
export const REQUEST_LIFE_MS = 86_400_000
/**
 * Bytes, not characters; checked when saving and again before reading.
 */
const MAX_BYTES = 65_536
/**
 * Counts every regular file named like a request, whether or not its content is valid.
 */
const MAX_FILES = 256
/**
 * Lower case only, as `randomUUID` writes it. Ids become file names, so this also keeps separators
 * and dots out of paths.
 */
const UUID = /^[a-f0-9]{8}(?:-[a-f0-9]{4}){3}-[a-f0-9]{12}$/

export interface VideoRepairRequest {
  format: 'orvo-video-repair-request/1'
  requestId: string
  /** The name by which the page and the agent refer to the project. */
  projectRef: string
  sessionId: string
  entryPath: string
  origin: string
  /**
   * Becomes `filled` once the draft is in the chat; a later draft gets a new request instead.
   */
  state: 'pending' | 'filled'
  createdAt: number
  expiresAt: number
  diagnostic: VideoOpenDiagnostic
  clientVersion: string
  openDiagnostic?: VideoOpenDiagnostic
  /**
   * Of the project's folder at the diagnosis; a different one later means that the project has
   * changed.
   */
  baseFingerprint?: string
  baseRevision?: string
}

export type VideoRepairRequests = ReturnType<typeof createVideoRepairRequests>

export function createVideoRepairRequests(root: string) {
  async function directory(account: string): Promise<string> {
    // Must come before the path is joined, as the key names a folder.
    if (!/^[a-f0-9]{64}$/.test(account)) throw new Error('当前账号身份不可用')
    const folder = path.join(root, account)
    // The root goes first, then the account's folder. `mkdir` accepts an existing link to a folder
    // without complaint, so the link is looked for afterwards.
    for (const part of [root, folder]) {
      await mkdir(part, { recursive: true, mode: 0o700 })
      if ((await lstat(part)).isSymbolicLink()) throw new Error('修复请求目录无效')
    }
    return folder
  }

  return {
    async save(account: string, record: VideoRepairRequest) {
      const { requestId } = record
      if (!UUID.test(requestId)) throw new Error('修复请求身份无效')
      const folder = await directory(account)
      const text = JSON.stringify(record)
      if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('修复请求过大')
      // The random part keeps two saves of one request apart, and the ending hides an unfinished
      // draft from `list`.
      const draft = path.join(folder, `${requestId}.${randomUUID()}.tmp`)
      try {
        const file = await open(draft, 'wx', 0o600)
        try {
          await file.writeFile(text)
          // Flushed before the rename, so that the final name doesn't come to stand for content
          // that isn't on the disk yet.
          await file.sync()
        } finally {
          await file.close()
        }
        // Replaces an earlier version in one step; a reader finds the old record or the new one,
        // not half of one.
        retryWhileHeld(() => renameSync(draft, path.join(folder, `${requestId}.json`)))
      } finally {
        // After a successful rename the draft is gone already, which `force` tolerates.
        await rm(draft, { force: true })
      }
    },

    /** The account's living requests, newest first. Files that are none are left alone. */
    async list(account: string): Promise<VideoRepairRequest[]> {
      const folder = await directory(account)
      const records: VideoRepairRequest[] = []
      let count = 0
      for (const entry of await readdir(folder, { withFileTypes: true })) {
        if (!entry.isFile() || !entry.name.endsWith('.json')) continue
        if (!UUID.test(entry.name.slice(0, -'.json'.length))) continue
        // Expired files met before this point have been removed, so a folder full of old requests
        // shrinks with each failing call.
        if (++count > MAX_FILES) throw new Error('待处理修复请求过多，请清理已完成请求')
        const file = path.join(folder, entry.name)
        const record = await readRequest(file)
        if (!record) continue
        if (record.expiresAt <= Date.now()) await rm(file, { force: true })
        else records.push(record)
      }
      return records.sort((a, b) => b.createdAt - a.createdAt)
    },
  }
}

async function readRequest(file: string): Promise<VideoRepairRequest | undefined> {
  // Size and kind are looked at before the content is read; a file that vanishes meanwhile counts
  // as no request.
  const status = await lstat(file).catch(() => undefined)
  if (!status?.isFile() || status.size > MAX_BYTES) return
  const record = parseJson(await readFile(file, 'utf8').catch(() => ''))
  // The name must agree with the id inside, or a copy of a record under another name would be
  // listed as a second request.
  return isRequest(record) && path.basename(file) === `${record.requestId}.json`
    ? record
    : undefined
}

/**
 * Leaves `diagnostic` and the optional fields unchecked, so users of a record must clean them. The
 * id needs no check here, since the file's name vouches for it.
 */
function isRequest(value: unknown): value is VideoRepairRequest {
  if (!isRecord(value) || value.format !== 'orvo-video-repair-request/1') return false
  const { projectRef, sessionId, entryPath, origin, state, createdAt, expiresAt } = value
  return (
    typeof projectRef === 'string' &&
    UUID.test(projectRef) &&
    typeof entryPath === 'string' &&
    path.isAbsolute(entryPath) &&
    typeof sessionId === 'string' &&
    typeof origin === 'string' &&
    (state === 'pending' || state === 'filled') &&
    Number.isSafeInteger(createdAt) &&
    Number.isSafeInteger(expiresAt)
  )
}
