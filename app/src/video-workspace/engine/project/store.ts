/**
 * The folder beside a project that holds what isn't part of the film. The task's agent can write there too, so no name
 * or content in it is taken for granted.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { outwaitHolder } from '../../../lib/atomic-file'
import { isProcessAlive } from '../../../lib/process-alive'
import { parseJson } from '../../../lib/values'
import { STORE_FOLDER, videoPath } from '../entry'
import { hashOf } from './files'

export type StoreArea = 'blobs' | 'edits' | 'previous' | 'publishing' | 'outputs' | 'notes'

export const isUuid = (value: unknown): value is string =>
  typeof value === 'string' &&
  /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/.test(value)
export const isSha256 = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-f0-9]{64}$/.test(value)

/** Makes the folder; rejects when a link leads out of the work folder. */
export async function storeFolder(workspace: string, area?: StoreArea): Promise<string> {
  const folder = await videoPath(workspace, area ? `${STORE_FOLDER}/${area}` : STORE_FOLDER)
  await fs.promises.mkdir(folder, { recursive: true })
  return folder
}

/** What lies in it. Whoever only looks makes no folder. */
export async function filesIn(workspace: string, area?: StoreArea): Promise<string[]> {
  if (!fs.existsSync(path.join(workspace, STORE_FOLDER, area ?? ''))) return []
  const folder = await storeFolder(workspace, area)
  return (await fs.promises.readdir(folder)).map(name => path.join(folder, name))
}

/** Appears whole or not at all, also after a power failure. */
export async function writeWhole(
  workspace: string,
  file: string,
  content: string | Uint8Array,
  mode = 0o600,
): Promise<void> {
  const temporary = path.join(workspace, STORE_FOLDER, `${process.pid}.${randomUUID()}.tmp`)
  try {
    const handle = await fs.promises.open(temporary, 'wx', mode)
    try {
      await handle.writeFile(content)
      await handle.sync()
    } finally {
      await handle.close()
    }
    await whenFree(() => fs.promises.rename(temporary, file))
  } catch (error) {
    await fs.promises.rm(temporary, { force: true })
    throw error
  }
}

/** Removes what killed processes were writing. */
export async function sweepTemporaries(workspace: string) {
  for (const file of await filesIn(workspace)) {
    const [, pid] = /^(\d+)\.[0-9a-f-]{36}\.tmp$/.exec(path.basename(file)) ?? []
    if (pid && !isProcessAlive(Number(pid))) await fs.promises.rm(file, { force: true })
  }
}

/** Renames or removes what another program may have open for a moment. */
export const whenFree = <Result>(step: () => Promise<Result>) => outwaitHolder(step, 360)

/** Undefined for a file that is absent or no JSON. */
export async function readJson(file: string): Promise<unknown> {
  return parseJson(await fs.promises.readFile(file, 'utf8').catch(() => ''))
}

export async function saveBlob(workspace: string, hash: string, content: Uint8Array) {
  const file = path.join(workspace, STORE_FOLDER, 'blobs', hash)
  const size = fs.lstatSync(file, { throwIfNoEntry: false })?.size
  if (size !== content.length) await writeWhole(workspace, file, content)
}

export async function readBlob(workspace: string, hash: string): Promise<Buffer> {
  const content = await fs.promises.readFile(path.join(workspace, STORE_FOLDER, 'blobs', hash))
  if (hashOf(content) !== hash) throw new Error('视频工程的历史内容已损坏，无法撤销或重做')
  return content
}
