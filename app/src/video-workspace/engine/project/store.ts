/**
 * The folder beside a project that holds what isn't part of the film. The task's agent can write there too, so no name
 * or content in it is taken for granted.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { outwaitHolder } from '../../../lib/atomic-file'
import { isProcessAlive } from '../../../lib/process-alive'
import { fieldsOf } from '../../../lib/values'
import { namesInStore, STORE_FOLDER } from '../entry'
import { hashFile, hashOf, MAX_SOURCE_BYTES } from './files'
import { parseForeignJson } from './foreign-json'

const AREAS = ['blobs', 'edits', 'previous', 'publishing', 'outputs', 'notes'] as const
export type StoreArea = (typeof AREAS)[number]

export const DAMAGED = '视频工程的历史内容已损坏，无法撤销或重做'
const DISK_FULL = '磁盘已满，请清理空间后重试'

export const isUuid = (value: unknown): value is string =>
  typeof value === 'string' &&
  /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/.test(value)
export const isSha256 = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-f0-9]{64}$/.test(value)

/** Whether the store is free of links, which would lead the client to other places. */
export function isOwnStore(workspace: string): boolean {
  try {
    for (const area of ['', ...AREAS]) namesInStore(workspace, area)
    return true
  } catch {
    return false
  }
}

/** Makes the folder; rejects when the store isn't the client's own. */
export async function storeFolder(workspace: string, area: StoreArea): Promise<string> {
  const isThere = namesInStore(workspace).includes(area)
  const folder = path.join(fs.realpathSync.native(workspace), STORE_FOLDER, area)
  if (!isThere) await fs.promises.mkdir(folder, { recursive: true })
  namesInStore(workspace, area)
  return folder
}

/** The paths in one folder of the store. Doesn't make the folder. */
export function filesIn(workspace: string, area: StoreArea | '' = ''): string[] {
  return namesInStore(workspace, area).map(name => path.join(workspace, STORE_FOLDER, area, name))
}

/** Appears whole or not at all, also after a power failure. */
export async function writeWhole(
  workspace: string,
  file: string,
  content: string | Uint8Array,
  mode?: number,
): Promise<void> {
  const temporary = temporaryFile(workspace)
  await writeTemporary(temporary, content, mode)
  await putInPlace(temporary, file)
}

/** A new name for a file that is still being written. */
export const temporaryFile = (workspace: string) =>
  path.join(workspace, STORE_FOLDER, `${process.pid}.${randomUUID()}.tmp`)

/** Writes a temporary file through to the disk. The user reads why it failed. */
export async function writeTemporary(
  temporary: string,
  content: string | Uint8Array,
  mode = 0o600,
) {
  try {
    const handle = await fs.promises.open(temporary, 'wx', mode)
    try {
      await handle.writeFile(content)
      await handle.sync()
    } finally {
      await handle.close()
    }
  } catch (error) {
    await fs.promises.rm(temporary, { force: true })
    if (fieldsOf(error).code !== 'ENOSPC') throw error
    throw Object.assign(new Error(DISK_FULL, { cause: error }), { code: 'ENOSPC' })
  }
}

export async function putInPlace(temporary: string, file: string) {
  try {
    await whenFree(() => fs.promises.rename(temporary, file))
  } catch (error) {
    await fs.promises.rm(temporary, { force: true })
    throw error
  }
}

/** Removes what killed processes were writing. */
export async function sweepTemporaries(workspace: string) {
  for (const file of filesIn(workspace)) {
    const [, pid] = /^(\d+)\.[0-9a-f-]{36}\.tmp$/.exec(path.basename(file)) ?? []
    if (pid && !isProcessAlive(Number(pid))) await remove(file)
  }
}

/** Removes a file or a whole folder; a missing one is no error. */
export const remove = (file: string) => fs.promises.rm(file, { recursive: true, force: true })

/** Repeats a rename or a removal that fails because another program has the file open for a moment. */
export const whenFree = <Result>(step: () => Promise<Result>) => outwaitHolder(step, 360)

/** Undefined for a file that is absent, no JSON, or longer than the client would have written it. */
export async function readJson(file: string, maxBytes: number): Promise<unknown> {
  const size = fs.lstatSync(file, { throwIfNoEntry: false })?.size ?? 0
  if (size > maxBytes) return
  return parseForeignJson(await fs.promises.readFile(file, 'utf8').catch(() => ''))
}

export async function saveBlob(workspace: string, hash: string, content: Uint8Array) {
  const file = path.join(workspace, STORE_FOLDER, 'blobs', hash)
  const size = fs.lstatSync(file, { throwIfNoEntry: false })?.size
  // A project from elsewhere may bring another content under this name, with which nothing could be undone.
  if (size !== content.length || (await hashFile(file, size)) !== hash)
    await writeWhole(workspace, file, content)
}

export async function readBlob(
  workspace: string,
  hash: string,
  fits: (file: string) => boolean,
): Promise<Buffer> {
  const file = path.join(workspace, STORE_FOLDER, 'blobs', hash)
  const content = fits(file) && (await fs.promises.readFile(file))
  if (!content || hashOf(content) !== hash) throw new Error(DAMAGED)
  return content
}

/**
 * Limits all that one write reads. A project may bring its own journal and history, and they can name large files any
 * number of times; an honest one names the sources before and after it.
 */
export function limitSize() {
  let left = 2 * MAX_SOURCE_BYTES
  return (file: string): boolean => {
    const status = fs.lstatSync(file, { throwIfNoEntry: false })
    if (!status?.isFile() || status.size > left) return false
    left -= status.size
    return true
  }
}
