/** Writes a ZIP file without compression or times, so that the same files always give the same checksum. */
import { crc32 } from 'node:zlib'

/**
 * Typed arrays use the machine's byte order, which has to be little-endian, as ZIP demands. Values
 * that are too large wrap around silently.
 */
const shorts = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer)
const longs = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer)

export function storedZip(files: { name: string; content: string | Buffer }[]): Buffer {
  let [body, directory] = [Buffer.alloc(0), Buffer.alloc(0)]
  for (const file of files) {
    const [name, content] = [Buffer.from(file.name), Buffer.from(file.content)]
    const sizes = longs(crc32(content), content.length, content.length)
    // These 26 bytes are the same in a file's local header and its directory record. The date 0x21
    // is 1 January 1980, the earliest that ZIP can express.
    const header = Buffer.concat([shorts(20, 0, 0, 0, 0x21), sizes, shorts(name.length, 0)])
    // `body.length` is where this file's local header will begin, so the record must be built
    // before `body` grows. After an 8-byte name with 500 bytes of content, the next offset is 30 +
    // 8 + 500 = 538.
    const record = [longs(0x02014b50), shorts(20), header, shorts(0, 0, 0), longs(0, body.length)]
    directory = Buffer.concat([directory, ...record, name])
    body = Buffer.concat([body, longs(0x04034b50), header, name, content])
  }
  const counts = shorts(0, 0, files.length, files.length)
  const end = [longs(0x06054b50), counts, longs(directory.length, body.length), shorts(0)]
  return Buffer.concat([body, directory, ...end])
}
