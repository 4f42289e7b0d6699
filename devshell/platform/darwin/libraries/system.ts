/** The C library of the played Mac, over the one that is really there. */
import fs from 'node:fs'
import { createRequire } from 'node:module'

const COPYFILE_METADATA = 0x7
/** What Linux allows for the names, and for each value. */
const MAX_ATTRIBUTE_BYTES = 0x10000

const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
const libc = koffi.load(null)
const listxattr = libc.func('intptr_t listxattr(const char *, void *, size_t)')
const getxattr = libc.func('intptr_t getxattr(const char *, const char *, void *, size_t)')
const setxattr = libc.func('int setxattr(const char *, const char *, const void *, size_t, int)')

export function copyfile(from: string, to: string, _state: null, flags: number) {
  if (flags !== COPYFILE_METADATA) throw new Error('not available in devshell: copyfile of content')
  try {
    const { uid, gid, mode, atime, mtime } = fs.statSync(from)
    copyAttributes(from, to)
    try {
      fs.chownSync(to, uid, gid)
    } catch {} // only an administrator may give files away
    fs.chmodSync(to, mode)
    fs.utimesSync(to, atime, mtime)
    return 0
  } catch {
    return -1
  }
}

/** The access control list is one of them. */
function copyAttributes(from: string, to: string) {
  const buffer = Buffer.alloc(MAX_ATTRIBUTE_BYTES)
  const names = buffer.toString('utf8', 0, Math.max(listxattr(from, buffer, buffer.length), 0))
  for (const name of names.split('\0').filter(Boolean)) {
    const length = getxattr(from, name, buffer, buffer.length)
    if (length >= 0) setxattr(to, name, buffer, length, 0)
  }
}
