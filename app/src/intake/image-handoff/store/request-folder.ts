/** Where requests lie, and the only ways in which the client changes that place. Any program of the user can write there. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { codedError, publicErrorCode } from '../../../lib/coded-error'
import type { ErrorCode, ReceiptStage } from '../constants'

export const UUID_RE = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i
export const MANIFEST_FILE = 'manifest.json'
export const RECEIPT_FILE = 'receipt.json'
/** How Windows refuses to replace a file that the viewer is reading. */
const TARGET_IN_THE_WAY = ['EEXIST', 'EACCES', 'EPERM']

export interface HandoffPlace {
  tempDir: string
  root: string
}

export interface ImageHandoffReceipt {
  version: number
  requestId: string
  stage: ReceiptStage
  createdAt: number
  errorCode?: ErrorCode
  retryable?: boolean
}

export function handoffRoot(tempDir = os.tmpdir()): string {
  return path.join(tempDir, 'OrvoDesk', 'image-handoff')
}

/** Throws PATH_REJECTED for a root that leads out of the temporary folder. */
export async function realRootOf({ tempDir, root }: HandoffPlace): Promise<string> {
  const [realTemp, realRoot] = await Promise.all([fs.realpath(tempDir), fs.realpath(root)])
  if (!isStrictChild(realTemp, realRoot)) throw codedError('PATH_REJECTED')
  return realRoot
}

/** The real path of a request's own folder. Throws INVALID_REQUEST_ID, PATH_REJECTED or the file system's error. */
export async function locateRequest(place: HandoffPlace, requestId: string): Promise<string> {
  if (!UUID_RE.test(requestId)) throw codedError('INVALID_REQUEST_ID')
  const realRoot = await realRootOf(place)
  const folder = path.join(realRoot, requestId)
  if (!(await fs.lstat(folder)).isDirectory()) throw codedError('PATH_REJECTED')
  return realPathWithin(realRoot, folder)
}

/** A folder that is missing is no error. */
export async function removeRequestFolder(place: HandoffPlace, requestId: string) {
  if (!UUID_RE.test(requestId)) return
  try {
    await fs.rm(path.join(await realRootOf(place), requestId), { recursive: true, force: true })
  } catch (error) {
    if (publicErrorCode(error, '') !== 'ENOENT') throw error
  }
}

export async function realPathWithin(parent: string, target: string): Promise<string> {
  const realPath = await fs.realpath(target)
  if (!isStrictChild(parent, realPath)) throw codedError('PATH_REJECTED')
  return realPath
}

function isStrictChild(parent: string, child: string): boolean {
  const relative = path.relative(parent, child)
  return !!relative && relative.split(path.sep)[0] !== '..' && !path.isAbsolute(relative)
}

/** One compact line. Unlike a settings file, it never brings back a folder that has gone. */
export async function atomicWriteJson(filePath: string, value: unknown) {
  const temporary = `${filePath}.${process.pid}.${randomUUID()}.tmp`
  await fs.writeFile(temporary, `${JSON.stringify(value)}\n`, { flag: 'wx', mode: 0o600 })
  try {
    await fs.rename(temporary, filePath)
  } catch (error) {
    if (!TARGET_IN_THE_WAY.includes(publicErrorCode(error, ''))) throw error
    await fs.rm(filePath, { force: true })
    await fs.rename(temporary, filePath)
  }
}
