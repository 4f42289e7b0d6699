/**
 * Puts a new file in an old one's place together with what belongs to the old one: its owner, permissions, attributes
 * and marks of origin. Where a disk can't keep one of these, the new file takes the place without it.
 */
import fs from 'node:fs'
import path from 'node:path'
import { retryWhileHeld } from '../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { nativeFunction } from '../../lib/native-function'
import { quietly } from '../../lib/quietly'

const IGNORE_MERGE_AND_ACL_ERRORS = 0x2 | 0x4
const COPYFILE_METADATA = 0x7

const ReplaceFileW = nativeFunction<[string, string, null, number, null, null], number>(
  'int __stdcall ReplaceFileW(str16, str16, str16, uint32_t, void *, void *)',
)
const copyfile = nativeFunction<[string, string, null, number], number>(
  'int copyfile(const char *, const char *, void *, uint32_t)',
)

/** `check` runs directly before every attempt, and throws when the old file must stay. */
export function replaceFile(filePath: string, temporary: string, check = () => {}) {
  if (process.platform === 'win32' && replaceOnWindows(filePath, temporary, check)) return
  if (process.platform === 'darwin') quietly(() => takeOverMetadata(filePath, temporary))
  retryWhileHeld(() => {
    check()
    fs.renameSync(temporary, filePath)
  })
}

/** False when the old file can't be replaced in this way. */
function replaceOnWindows(filePath: string, temporary: string, check: () => void): boolean {
  const paths = [filePath, temporary].map(each => path.toNamespacedPath(each)) as [string, string]
  const flags = IGNORE_MERGE_AND_ACL_ERRORS
  try {
    retryWhileHeld(() => {
      check()
      let isReplaced = 0
      quietly(() => {
        isReplaced = ReplaceFileW('kernel32.dll', ...paths, null, flags, null, null)
      })
      if (isReplaced) return
      if (fs.existsSync(filePath)) throw codedError('EBUSY')
      fs.renameSync(temporary, filePath) // the call can fail after it has removed the old file
    })
    return true
  } catch (error) {
    if (publicErrorCode(error, '') !== 'EBUSY') throw error
    return false
  }
}

/** Copies all metadata but the time of the last change. */
function takeOverMetadata(filePath: string, temporary: string) {
  copyfile('/usr/lib/libSystem.B.dylib', filePath, temporary, null, COPYFILE_METADATA)
  const now = new Date()
  fs.utimesSync(temporary, now, now)
}
