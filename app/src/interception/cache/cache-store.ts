/**
 * The offline cache's folder. An entry is one file: a line of JSON with its address, status, headers and owner, then the
 * body. So no headers can ever stand before another answer's body, whenever the client is ended.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { fieldsOf, isRecord } from '../../lib/values'
import { isHashedAssetUrl } from '../classification'
import { type Log, offlineCacheLog } from '../forwarder'
import { cacheKeyFor, isMatchingHashedAssetContentType } from './cache-rules'

export const MAX_ENTRIES = 2000
/** The number of writes between two checks of the limit: listing a large folder is slow. */
export const EVICT_CHECK_EVERY = 50
const BUSY_WAITS_MS = [25, 50]

/** Identifies the account of a login. Empty if nobody is logged in, undefined if the account can't be determined. */
export type Owner = string | undefined

export interface OfflineCacheEntry {
  url: string
  status: number
  headers: Record<string, string>
  body: Buffer
}

export interface CacheStoreOptions {
  cacheDir: string
  log: Log
  /** Returns the owner of the browser's present login. Renewing a login doesn't change its owner. */
  readOwner: () => Promise<Owner>
  fsPromises?: typeof fs.promises
}

export const getOfflineCacheDir = (userDataFolder: string) =>
  path.join(userDataFolder, 'offline-cache')

/** For a logout: what was stored about one user is never replayed to the next. A failure is only logged. */
export function clearOfflineCache(cacheDir: string): void {
  try {
    clearCacheDir(cacheDir)
    offlineCacheLog(`cleared: ${cacheDir}`)
  } catch (error) {
    offlineCacheLog(`clear failed: ${errorMessage(error)}`)
  }
}

function clearCacheDir(cacheDir: string) {
  fs.rmSync(cacheDir, { recursive: true, force: true, maxRetries: 2, retryDelay: 25 })
  makeCacheDir(cacheDir)
}

export function makeCacheDir(cacheDir: string): void {
  fs.mkdirSync(cacheDir, { recursive: true, mode: 0o700 })
}

export function createCacheStore({
  cacheDir,
  log,
  fsPromises = fs.promises,
  ...options
}: CacheStoreOptions) {
  const pendingPersists = new Map<string, Promise<void>>()
  let persistSinceEvictCheck = 0
  const entryFile = (key: string) => path.join(cacheDir, `${key}.json`)
  /** Earlier versions stored the body in a separate file, and no owner. These entries are no longer read. */
  const oldBodyFile = (key: string) => path.join(cacheDir, `${key}.bin`)
  const remove = (file: string) => fsPromises.unlink(file).catch(() => {}) // gone, or left for the next eviction

  return {
    readOwner,
    isOwner,

    /** Writes of one key run one after the other, so that the newest answer stays. */
    persist(entry: OfflineCacheEntry, owner: Owner): Promise<void> {
      const key = cacheKeyFor(entry.url)
      const written = Promise.resolve(pendingPersists.get(key)).then(() => write(key, entry, owner))
      const forget = () => {
        if (pendingPersists.get(key) === settled) pendingPersists.delete(key)
      }
      const settled = written.then(forget, forget)
      pendingPersists.set(key, settled)
      return written
    },

    /** Rejects when there is no entry, a damaged one, or one of another login. */
    async read(url: string): Promise<Omit<OfflineCacheEntry, 'url'>> {
      const key = cacheKeyFor(url)
      await pendingPersists.get(key)
      const stored = await fsPromises.readFile(entryFile(key))
      const lineEnd = stored.indexOf('\n')
      const { status, headers, owner } = fieldsOf(JSON.parse(stored.toString('utf8', 0, lineEnd)))
      if (status !== 200 || !isHeaderMap(headers)) throw new Error('cache entry is damaged')
      const type = headers['content-type'] ?? ''
      const isHashedAsset = isHashedAssetUrl(url) && isMatchingHashedAssetContentType(url, type)
      // For everybody are the workspace's own scripts and styles, and what was stored while nobody was logged in.
      if (!isHashedAsset && owner !== '' && !(await isOwner(owner)))
        throw new Error('cache entry of another login')
      return { status, headers, body: stored.subarray(lineEnd + 1) }
    },

    async drain(): Promise<void> {
      await Promise.all(pendingPersists.values())
    },
  }

  function readOwner(): Promise<Owner> {
    return options.readOwner().catch(() => undefined)
  }

  /** Whether the browser's present login belongs to this owner. */
  async function isOwner(owner: unknown): Promise<boolean> {
    return owner !== undefined && owner === (await readOwner())
  }

  async function write(key: string, { body, ...meta }: OfflineCacheEntry, owner: Owner) {
    const entry = Buffer.concat([Buffer.from(`${JSON.stringify({ ...meta, owner })}\n`), body])
    await atomicWrite(entryFile(key), entry, () => isOwner(owner))
    await remove(oldBodyFile(key))
    if (++persistSinceEvictCheck < EVICT_CHECK_EVERY) return
    persistSinceEvictCheck = 0
    evictIfOverLimit().catch(error => log(`evict check failed: ${errorMessage(error)}`))
  }

  async function atomicWrite(target: string, contents: Buffer, isWanted: () => Promise<boolean>) {
    if (!(await isWanted())) return
    const temporary = `${target}.${process.pid}.${Date.now()}.${randomBytes(4).toString('hex')}.tmp`
    const rename = () =>
      retryBusy(async () => {
        if (await isWanted()) await fsPromises.rename(temporary, target)
      })
    try {
      // Flushed, or a power failure could leave a short script that is then served without asking the network.
      await retryBusy(() => fsPromises.writeFile(temporary, contents, { mode: 0o600, flush: true }))
      await rename().catch(error => {
        if (!hasCode(error, 'EEXIST', 'EPERM')) throw error
        return remove(target).then(rename)
      })
    } finally {
      await remove(temporary)
    }
  }

  async function evictIfOverLimit() {
    const names = await fsPromises.readdir(cacheDir).catch(() => [])
    const keys = names.filter(name => name.endsWith('.json')).map(name => name.slice(0, -5))
    if (keys.length < MAX_ENTRIES) return
    const entries = await Promise.all(
      keys.map(async key => ({ key, time: (await fsPromises.stat(entryFile(key))).mtimeMs })),
    )
    const oldest = entries.sort((a, b) => a.time - b.time).slice(0, keys.length - MAX_ENTRIES + 1)
    for (const { key } of oldest) {
      await remove(entryFile(key))
      await remove(oldBodyFile(key))
    }
    log(`evicted ${oldest.length} oldest cache entries (limit ${MAX_ENTRIES})`)
  }
}

/** Windows refuses to write or rename a file while a virus scanner or another reader has it open. */
async function retryBusy(step: () => Promise<void>): Promise<void> {
  for (const waitMs of BUSY_WAITS_MS) {
    try {
      return await step()
    } catch (error) {
      if (!hasCode(error, 'EBUSY', 'EPERM')) throw error
      await pause(waitMs)
    }
  }
  return step()
}

function hasCode(error: unknown, ...codes: string[]): boolean {
  return codes.includes(publicErrorCode(error, ''))
}

function isHeaderMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every(text => typeof text === 'string')
}
