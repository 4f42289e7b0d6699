/** On Windows, a shared text that does not fit the input box beside its prompt travels as a file. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { SHARE_FOLDER_NAME } from './share-inbox'
import { fitsInputBox } from './share-menu'

const FILE_NAME = '微信转发文字.txt'
const KEPT_MS = 7 * 24 * 60 * 60 * 1000

/** Returns the file's path. Each call also removes the files of old shares. */
export async function stageWindowsShareText(text: string, inboxRoot: string): Promise<string> {
  if (!text.trim() || !fitsInputBox(text)) throw codedError('INVALID_SHARE_TEXT')
  const root = path.resolve(inboxRoot)
  await fs.mkdir(root, { recursive: true })
  for (const name of await fs.readdir(root)) {
    // A folder that can't be removed now is tried again with the next such text.
    if (SHARE_FOLDER_NAME.test(name)) await removeWhenOld(path.join(root, name)).catch(() => {})
  }

  const folder = path.join(root, randomUUID())
  const file = path.join(folder, FILE_NAME)
  await fs.mkdir(folder)
  try {
    await fs.writeFile(file, text, { flag: 'wx' })
    return file
  } catch (error) {
    // The write's error is the one to report.
    if (publicErrorCode(error, '') !== 'EEXIST') await fs.unlink(file).catch(() => {})
    await fs.rmdir(folder).catch(() => {})
    throw error
  }
}

/** Removes only a folder that holds nothing but the one file made here: anything else may be the user's. */
async function removeWhenOld(folder: string) {
  const status = await fs.lstat(folder)
  if (!status.isDirectory() || Date.now() - status.mtimeMs <= KEPT_MS) return
  const [name, another] = await fs.readdir(folder)
  if (name !== FILE_NAME || another) return
  await fs.unlink(path.join(folder, name))
  await fs.rmdir(folder)
}
