/** The finished films of a project. Each lies beside a record of the revision that it shows. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { fieldsOf, isRecord } from '../../../lib/values'
import { hashFile } from '../project/files'
import { markOfFile } from '../project/snapshot'
import {
  filesIn,
  isSha256,
  isUuid,
  readJson,
  storeFolder,
  whenFree,
  writeWhole,
} from '../project/store'

export interface Output {
  outputId: string
  revision: string
  sha256: string
  file: string
}

/** To be raised whenever films come to look or sound otherwise: finished ones are then made anew. */
const RENDERER = 1
/** Enough for every version that undo and redo are likely to come back to. */
const MAX_KEPT = 10
/** A project may bring any number of records, and they are read every few seconds. */
const MAX_LISTED = 100
const MAX_RECORD_BYTES = 1024
const MAX_KNOWN_RECORDS = 1000
const GONE = '视频成品已不存在或已被修改，请重新生成'
const DISK_FULL = '磁盘已满，请清理空间后重新保存'
const NOT_WRITABLE = '无法保存到所选位置，请换一个位置重试'

/** The contents of records, by file and status. */
const knownRecords = new Map<string, unknown>()

export async function newOutput(workspace: string) {
  const outputId = randomUUID()
  const folder = await storeFolder(workspace, 'outputs')
  return { outputId, file: path.join(folder, `${outputId}.mp4`) }
}

/** From now on the film is offered for saving. */
export async function recordOutput(workspace: string, output: Output): Promise<Output> {
  const { outputId, revision, sha256 } = output
  const record = JSON.stringify({ revision, sha256, createdAt: Date.now(), renderer: RENDERER })
  const folder = await storeFolder(workspace, 'outputs')
  await writeWhole(workspace, path.join(folder, `${outputId}.json`), record)
  for (const old of (await listOutputs(workspace)).slice(MAX_KEPT)) await removeOutput(old)
  return output
}

export async function removeOutput(output: Output | undefined) {
  if (!output) return
  await fs.promises.rm(output.file.replace(/mp4$/, 'json'), { force: true })
  await whenFree(() => fs.promises.rm(output.file, { force: true }))
}

/** The newest film of the revision, unless an older client has made it, which may have drawn it otherwise. */
export async function findOutput(workspace: string, revision: string): Promise<Output | undefined> {
  const outputs = await listOutputs(workspace)
  return outputs.find(output => output.revision === revision && output.renderer === RENDERER)
}

/** Newest first. */
async function listOutputs(workspace: string) {
  const all = filesIn(workspace, 'outputs').filter(file => file.endsWith('.json'))
  const records = all.slice(0, MAX_LISTED)
  const outputs = await Promise.all(
    records.map(file => readOutput(path.dirname(file), path.basename(file, '.json'))),
  )
  return outputs.filter(output => output !== undefined).sort((a, b) => b.createdAt - a.createdAt)
}

/** Copies the film if it is still the recorded one. The destination gets it whole or stays as it was. */
export async function copyOutput(
  workspace: string,
  revision: unknown,
  outputId: unknown,
  destination: string,
) {
  const folder = await storeFolder(workspace, 'outputs')
  const output = await readOutput(folder, outputId)
  if (!output || output.revision !== revision) throw new Error(GONE)
  const temporary = `${destination}.${randomUUID()}.tmp`
  try {
    await fs.promises.mkdir(path.dirname(destination), { recursive: true })
    await fs.promises.copyFile(output.file, temporary, fs.constants.COPYFILE_FICLONE)
    if ((await hashFile(temporary)) !== output.sha256) throw new Error(GONE)
    await whenFree(() => fs.promises.rename(temporary, destination))
  } catch (error) {
    const { code, syscall } = fieldsOf(error)
    if (!syscall) throw error
    // The system's own message is in English, and names both files.
    throw new Error(code === 'ENOSPC' ? DISK_FULL : NOT_WRITABLE, { cause: error })
  } finally {
    await fs.promises.rm(temporary, { force: true })
  }
}

async function readOutput(folder: string, outputId: unknown) {
  if (!isUuid(outputId)) return
  const record = await readRecord(path.join(folder, `${outputId}.json`))
  const file = path.join(folder, `${outputId}.mp4`)
  if (!isRecord(record) || !isSha256(record.revision) || !isSha256(record.sha256)) return
  if (!fs.lstatSync(file, { throwIfNoEntry: false })?.isFile()) return
  const { revision, sha256, createdAt, renderer } = record
  return { outputId, revision, sha256, file, createdAt: Number(createdAt) || 0, renderer }
}

async function readRecord(file: string): Promise<unknown> {
  const key = `${file} ${markOfFile(file)}`
  if (knownRecords.has(key)) return knownRecords.get(key)
  const record = await readJson(file, MAX_RECORD_BYTES)
  knownRecords.set(key, record)
  if (knownRecords.size > MAX_KNOWN_RECORDS) knownRecords.delete(knownRecords.keys().next().value!)
  return record
}
