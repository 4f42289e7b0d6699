/** Renames the chat text inside an archive of any size, without reading more than its directory. */
import fs from 'node:fs'
import { codedError } from '../../lib/coded-error'
import { planChatRename } from './chat-entry-name'

/** Returns whether the file was changed. Throws when it cannot be opened, read or written; the old name is then back. */
export function normalizeWechatZipChatFilenameOnDisk(file: string): boolean {
  const descriptor = fs.openSync(file, fs.constants.O_RDWR | fs.constants.O_NOFOLLOW)
  try {
    const rename = planChatRename({
      size: fs.fstatSync(descriptor).size,
      read(position, length) {
        const bytes = new Uint8Array(length)
        return bytes.subarray(0, fs.readSync(descriptor, bytes, 0, length, position))
      },
    })
    if (!rename) return false
    try {
      for (const position of rename.positions) write(descriptor, rename.to, position)
    } catch (error) {
      for (const position of rename.positions) restore(descriptor, rename.from, position)
      throw error
    }
    return true
  } finally {
    fs.closeSync(descriptor)
  }
}

function write(descriptor: number, name: Uint8Array, position: number) {
  if (fs.writeSync(descriptor, name, 0, name.length, position) !== name.length)
    throw codedError('ZIP_FILENAME_WRITE_FAILED')
}

function restore(descriptor: number, name: Uint8Array, position: number) {
  try {
    write(descriptor, name, position)
  } catch {
    // The first failure is the one to report, and the other place may still be mended.
  }
}
