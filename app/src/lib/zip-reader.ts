/**
 * Reads ZIP files from outside. A member's bytes are checked against the size and CRC-32 that the
 * central directory records, and never grow past that size. Names are only decoded: whether one is
 * safe to use is for the caller to decide.
 */
import { isUtf8 } from 'node:buffer'
import { pipeline, Readable } from 'node:stream'
import zlib from 'node:zlib'
import type Yauzl from 'yauzl'
import { type BlockReader, memoryReader, openBlockReader } from './block-reader'
import { codedError, errorMessage, publicErrorCode } from './coded-error'

/** The member's bytes are not those that the central directory describes. */
export const ZIP_ENTRY_DAMAGED = 'ZIP_ENTRY_DAMAGED'
export const ZIP_ENTRY_TOO_LARGE = 'ZIP_ENTRY_TOO_LARGE'
/** Encrypted, or neither stored nor deflated. */
const ZIP_ENTRY_UNSUPPORTED = 'ZIP_ENTRY_UNSUPPORTED'

const STORED = 0
const DEFLATED = 8
const LOCAL_HEADER_BYTES = 30
const LOCAL_HEADER_SIGNATURE = 0x04034b50
const FILE_TYPE = 0o170000
const SYMBOLIC_LINK = 0o120000
/** Inflating this much takes about a millisecond, which is less than setting up a stream. */
const INFLATE_AT_ONCE_BYTES = 256 * 1024

export interface ZipEntry {
  /** As recorded: it may hold backslashes, "..", a drive letter or a NUL. */
  path: string
  isDirectory: boolean
  isLink: boolean
  /** The Unix file type and permissions; 0 in an archive made on Windows. */
  mode: number
  size: number
  compressedSize: number
  crc32: number
  method: number
  isEncrypted: boolean
  headerOffset: number
}

interface ZipReadOptions {
  /** A member that declares or yields more fails with `ZIP_ENTRY_TOO_LARGE`. */
  maxBytes?: number
  /** False leaves out the comparison of size and CRC-32 after the last byte. */
  verify?: boolean
  signal?: AbortSignal
}

export type ZipArchive = Awaited<ReturnType<typeof openZip>>

/** Lists the whole archive, given by its path or its bytes. The caller closes it. */
export async function openZip(source: string | Buffer) {
  const file = typeof source === 'string' ? await openBlockReader(source) : memoryReader(source)
  const entries = await listEntries(file).catch(async error => {
    await file.close()
    throw error
  })

  /** A fresh stream on every call. Damage may show only at its end: trust nothing before that. */
  async function* chunks(
    entry: ZipEntry,
    { maxBytes, verify = true, signal }: ZipReadOptions = {},
  ) {
    const limit = maxBytes ?? entry.size
    const overLimit = () => (maxBytes === undefined ? damaged(entry) : tooLarge(entry))
    if (entry.size > limit) throw overLimit()
    let size = 0
    let crc32 = 0
    for await (const chunk of decompress(file, entry)) {
      signal?.throwIfAborted()
      size += chunk.length
      if (size > limit) throw overLimit()
      if (chunk.length > 0) crc32 = zlib.crc32(chunk, crc32)
      yield chunk
    }
    if (verify && (size !== entry.size || crc32 !== entry.crc32)) throw damaged(entry)
  }

  async function read(entry: ZipEntry, options: ZipReadOptions & { maxBytes: number }) {
    const all = []
    for await (const chunk of chunks(entry, options)) all.push(chunk)
    return Buffer.concat(all)
  }

  return { entries, chunks, read, close: file.close }
}

async function listEntries(file: BlockReader): Promise<ZipEntry[]> {
  const yauzl: typeof Yauzl = require('yauzl') // most starts open no archive
  const source: Yauzl.RandomAccessReader = Reflect.construct(yauzl.RandomAccessReader, [])
  source.read = (target, offset, length, position, done) => {
    file.read(position, length).then(bytes => {
      bytes.copy(target, offset)
      done(null)
    }, done)
  }
  // With decoded strings, yauzl would refuse unsafe names itself, with an error that has no code.
  const directory = await yauzl.fromRandomAccessReaderPromise(source, file.size, {
    decodeStrings: false,
    validateEntrySizes: false,
  })
  const entries: ZipEntry[] = []
  for await (const entry of directory.eachEntry()) {
    entries.push(describeEntry(entry, decodeName(yauzl, entry)))
    // One block holds thousands of records.
    if (entries.length % 250 === 0) await new Promise(setImmediate)
  }
  return entries
}

/** The tools of macOS and Linux write UTF-8 names without setting the flag that says so. */
function decodeName(yauzl: typeof Yauzl, entry: Yauzl.Entry): string {
  const flags = entry.generalPurposeBitFlag | (isUtf8(entry.fileNameRaw) ? 0x800 : 0)
  return yauzl.getFileNameLowLevel(flags, entry.fileNameRaw, entry.extraFields, true)
}

function describeEntry(entry: Yauzl.Entry, path: string): ZipEntry {
  const mode = entry.externalFileAttributes >>> 16
  return {
    path,
    isDirectory: /[/\\]$/.test(path),
    isLink: (mode & FILE_TYPE) === SYMBOLIC_LINK,
    mode,
    size: entry.uncompressedSize,
    compressedSize: entry.compressedSize,
    crc32: entry.crc32,
    method: entry.compressionMethod,
    isEncrypted: entry.isEncrypted(),
    headerOffset: entry.relativeOffsetOfLocalHeader,
  }
}

async function* decompress(file: BlockReader, entry: ZipEntry): AsyncGenerator<Buffer> {
  if (entry.isEncrypted || (entry.method !== STORED && entry.method !== DEFLATED)) {
    throw codedError(ZIP_ENTRY_UNSUPPORTED, `unsupported compression or encryption: ${entry.path}`)
  }
  const start = await findData(file, entry)
  if (entry.method === STORED || entry.compressedSize === 0) {
    return yield* file.pieces(start, entry.compressedSize)
  }
  if (Math.max(entry.size, entry.compressedSize) <= INFLATE_AT_ONCE_BYTES) {
    const whole = inflateAtOnce(await file.read(start, entry.compressedSize), entry.size)
    if (whole) return yield whole
  }
  const inflater = zlib.createInflateRaw({ chunkSize: INFLATE_AT_ONCE_BYTES })
  const compressed = Readable.from(file.pieces(start, entry.compressedSize), { objectMode: false })
  try {
    yield* pipeline(compressed, inflater, () => {}) // a failure reaches the reader of the inflater
  } catch (error) {
    throw publicErrorCode(error, '').startsWith('Z_') ? damaged(entry, error) : error
  }
}

/** Null for a member that is damaged or larger than it says: the stream then finds out which. */
function inflateAtOnce(compressed: Buffer, size: number): Buffer | null {
  try {
    const chunkSize = Math.max(size + 1, zlib.constants.Z_MIN_CHUNK)
    return zlib.inflateRawSync(compressed, { chunkSize, maxOutputLength: chunkSize })
  } catch {
    return null
  }
}

/** The local header repeats the name, and has extra fields of its own length. */
async function findData(file: BlockReader, entry: ZipEntry): Promise<number> {
  if (entry.headerOffset + LOCAL_HEADER_BYTES > file.size) throw damaged(entry)
  const header = await file.read(entry.headerOffset, LOCAL_HEADER_BYTES)
  const start =
    entry.headerOffset + LOCAL_HEADER_BYTES + header.readUInt16LE(26) + header.readUInt16LE(28)
  const fits = start + entry.compressedSize <= file.size
  if (header.readUInt32LE(0) !== LOCAL_HEADER_SIGNATURE || !fits) throw damaged(entry)
  return start
}

function damaged(entry: ZipEntry, cause?: unknown) {
  const reason = cause ? `: ${errorMessage(cause)}` : ''
  return codedError(ZIP_ENTRY_DAMAGED, `ZIP member is damaged: ${entry.path}${reason}`)
}

function tooLarge(entry: ZipEntry) {
  return codedError(ZIP_ENTRY_TOO_LARGE, `ZIP member is too large: ${entry.path}`)
}
