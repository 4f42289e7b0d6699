/** Tells from its first bytes whether a file is a program for this machine, before anybody runs it. */
import fs from 'node:fs'
import type { Target } from '../components'
import { BinaryUpdateError } from './binary-error'

const DOS = { bytes: 64, magic: 0x5a4d, peOffsetAt: 0x3c }
/**
 * The 26 bytes are the 4 of the signature, the 20 of the file header and the first 2 of the
 * optional header, whose magic is therefore read at 24.
 */
const PE = { bytes: 26, signature: 0x4550, x64: 0x8664, pe32Plus: 0x020b }
/**
 * Two 32-bit fields are enough: the magic at 0 and the CPU type at 4. A universal file starts with
 * another magic and is refused.
 */
const MACH_O = { bytes: 8, thin64: 0xfeedfacf, arm64: 0x0100000c }

/** Null where the file ends too early. */
type ReadAt = (position: number, length: number) => Promise<Buffer | null>

/** Other targets have no header check. */
export async function validateBinary(file: string, { platform, arch }: Target) {
  if (platform === 'win32' && arch === 'x64') await validatePeX64(file)
  if (platform === 'darwin' && arch === 'arm64') await validateMachOArm64(file)
}

export function validatePeX64(file: string) {
  // A file must hold both headers one after the other, so anything below 64 + 26 = 90 bytes is
  // refused before it is opened.
  return inspect(file, DOS.bytes + PE.bytes, async (readAt, size) => {
    const dos = await readAt(0, DOS.bytes)
    // A null from a short read becomes undefined here, which differs from the magic and is refused
    // as well.
    if (dos?.readUInt16LE(0) !== DOS.magic) throw invalid('binary DOS header is invalid')
    const offset = dos.readUInt32LE(DOS.peOffsetAt)
    // The offset comes from the file itself and must point behind the DOS header and leave room
    // for the PE part. In a file of 1000 bytes, 974 is the last offset that passes.
    if (offset < DOS.bytes || offset + PE.bytes > size) throw invalid('binary PE offset is invalid')
    const header = await readAt(offset, PE.bytes)
    const fits =
      header?.readUInt32LE(0) === PE.signature &&
      header.readUInt16LE(4) === PE.x64 &&
      header.readUInt16LE(24) === PE.pe32Plus
    if (!fits) throw invalid('binary is not a Windows x64 PE32+ executable')
  })
}

export function validateMachOArm64(file: string) {
  return inspect(file, MACH_O.bytes, async readAt => {
    const header = await readAt(0, MACH_O.bytes)
    if (!header) throw invalid('binary Mach-O header is unreadable')
    if (header.readUInt32LE(0) !== MACH_O.thin64)
      throw invalid('binary is not a thin 64-bit Mach-O')
    if (header.readUInt32LE(4) !== MACH_O.arm64) throw invalid('binary is not an arm64 Mach-O')
  })
}

async function inspect(
  filePath: string,
  minimumBytes: number,
  check: (readAt: ReadAt, size: number) => Promise<void>,
) {
  const stats = await fs.promises.stat(filePath)
  if (!stats.isFile() || stats.size < minimumBytes) throw invalid('binary file is too small')
  const file = await fs.promises.open(filePath)
  const readAt: ReadAt = async (position, length) => {
    // A read may return fewer bytes than asked for. The rest of the buffer would then be zeros
    // that are not in the file, so null is returned.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
    return bytesRead === length ? buffer : null
  }
  // The check is an async function, so whatever it throws arrives as a rejection, and the handle
  // is closed in either case.
  await check(readAt, stats.size).finally(() => file.close())
}

function invalid(message: string) {
  return new BinaryUpdateError('UPDATE_BINARY_INVALID', message)
}
