/**
 * Finds the archive that a macOS share extension has left in its container. Any web page can open a share link, so
 * nothing there may lead to another file. The extension removes old shares; the client never does.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { normalizeWechatZipChatFilenameOnDisk } from '../chat-export/rename-on-disk'
import type { ShareMenuItem } from './share-menu'

export const SHARE_FOLDER_NAME = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/
/** The page's limit for an attachment. */
const MAX_SHARE_ZIP_BYTES = 4 * 1024 ** 3
/** The first bytes of a ZIP archive with files, of an empty one, and of one that is split into parts. */
const ZIP_SIGNATURES = ['504b0304', '504b0506', '504b0708']
const SIGNATURE_BYTES = 4
const INVALID_SHARE_FILE = 'INVALID_SHARE_FILE'

/** Returns the archive's path. Throws INVALID_SHARE_ID, INVALID_SHARE_FILE or SHARE_FILE_UNAVAILABLE. */
export function resolveShareZip(
  id: string,
  item: ShareMenuItem,
  inboxRoot = inboxOf(item),
): string {
  if (!SHARE_FOLDER_NAME.test(id)) throw codedError('INVALID_SHARE_ID')
  let archive: string
  try {
    archive = findArchive(inboxRoot, id)
  } catch (error) {
    if (publicErrorCode(error, '') === INVALID_SHARE_FILE) throw error
    throw codedError('SHARE_FILE_UNAVAILABLE')
  }
  try {
    normalizeWechatZipChatFilenameOnDisk(archive)
  } catch {
    // The archive is unchanged, and is shared with the name that it has inside.
  }
  return archive
}

function inboxOf({ bundleId }: ShareMenuItem): string {
  const container = path.join(os.homedir(), 'Library', 'Containers', bundleId, 'Data')
  return path.join(container, 'Library', 'Application Support', 'OrvodeskShare', 'inbox')
}

function findArchive(inboxRoot: string, id: string): string {
  const folder = path.join(inboxRoot, id)
  if ([inboxRoot, folder].some(place => fs.lstatSync(place).isSymbolicLink()))
    throw codedError(INVALID_SHARE_FILE)
  const [name = '', another] = fs.readdirSync(folder)
  const archive = path.join(folder, name)
  if (another || !/\.zip$/i.test(name) || !isPlainArchive(archive))
    throw codedError(INVALID_SHARE_FILE)
  return archive
}

function isPlainArchive(file: string): boolean {
  const status = fs.lstatSync(file)
  if (!status.isFile() || status.nlink !== 1) return false
  if (status.size < SIGNATURE_BYTES || status.size > MAX_SHARE_ZIP_BYTES) return false
  const descriptor = fs.openSync(file, fs.constants.O_RDONLY | fs.constants.O_NOFOLLOW)
  try {
    const signature = Buffer.alloc(SIGNATURE_BYTES)
    fs.readSync(descriptor, signature, 0, SIGNATURE_BYTES, 0)
    return ZIP_SIGNATURES.includes(signature.toString('hex'))
  } finally {
    fs.closeSync(descriptor)
  }
}
