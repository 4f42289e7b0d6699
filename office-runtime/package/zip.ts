/**
 * ZIP archives in memory, in pages, workers and the main process alike. An entry stays packed until it is needed, and
 * one that is not changed is written back as it was read.
 */
import { unreadable } from './failure'
import type { Steps } from './steps'

const MIB = 1024 * 1024
const MAX_ENTRIES = 50_000
/** For all names together, which are compared when a file opens and written again at each save. */
const MAX_NAME_BYTES = 5_000_000
const MAX_ENTRY_BYTES = 400 * MIB
const MAX_TOTAL_BYTES = 1024 * MIB
/** An entry that is larger and shrinks more than this is no real document's. */
const BOMB = { minBytes: 16 * MIB, ratio: 300 }

const SIGNATURES = { local: 0x04034b50, central: 0x02014b50, end: 0x06054b50, end64: 0x07064b50 }
/** An encrypted Office file is a compound file around the archive. */
const COMPOUND_FILE = 0xe011cfd0
const STORED = 0
const DEFLATED = 8
const IN_ZIP64 = 0xffffffff
const UTF8_NAMES = 0x800
const FIRST_OF_1980 = 0x00210000
const ENTRIES_IN_STEP = 500
/** Of bytes to unpack or text to pack. One piece is expanded whole before its size can be checked. */
const PIECE_LENGTH = 0x10000
const GZIP_HEADER = Uint8Array.of(0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 0)

export type Bytes = Uint8Array<ArrayBuffer>

export interface ZipEntry {
  name: string
  nameBytes: Bytes
  flags: number
  method: number
  modified: number
  crc: number
  /** The unpacked size. */
  size: number
  packed: Bytes
}

export function* readZipSteps(bytes: Bytes): Steps<ZipEntry[]> {
  try {
    if (viewOf(bytes).getUint32(0, true) === COMPOUND_FILE)
      throw unreadable('encrypted', 'the file is encrypted, or of an old format')
    const entries = yield* readDirectory(bytes)
    if (entries.some(entry => entry.flags & 1))
      throw unreadable('encrypted', 'the archive is encrypted')
    // If entries overlapped, a save would write the shared bytes once for each of them.
    if (entries.reduce((sum, entry) => sum + entry.packed.length, 0) > bytes.length)
      throw unreadable('corrupted', "the archive's entries overlap")
    if (entries.reduce((sum, entry) => sum + entry.size, 0) > MAX_TOTAL_BYTES)
      throw unreadable('too_large', 'the archive unpacks to too much')
    return entries
  } catch (error) {
    throw error instanceof RangeError ? unreadable('corrupted', 'the archive is cut off') : error
  }
}

/** The data is framed as gzip, so that the platform's own code checks its checksum and size. */
export async function unpack({ name, method, crc, size, packed }: ZipEntry): Promise<Bytes> {
  if (method === STORED) return packed
  if (method !== DEFLATED) throw unreadable('unsupported_parse', `${name} has method ${method}`)
  if (size > MAX_ENTRY_BYTES || (size > BOMB.minBytes && size > packed.length * BOMB.ratio))
    throw unreadable('too_large', `${name} unpacks to too much`)
  const unpacked = new Uint8Array(size)
  let length = 0
  try {
    const framed = [GZIP_HEADER, packed, littleEndian([4, crc], [4, size])]
    const pieces = framed.flatMap(part =>
      inPieces(part.length, (...range) => part.subarray(...range)),
    )
    await transform(streamOf(pieces), new DecompressionStream('gzip'), chunk => {
      unpacked.set(chunk, length) // throws for an entry that is larger than it says
      length += chunk.length
    })
  } catch {
    throw unreadable('corrupted', `${name} is damaged`)
  }
  return unpacked
}

/** The text is encoded piece by piece, which takes Chromium a third of the time that it needs for a long one at once. */
export async function pack(name: string, content: string | Bytes): Promise<ZipEntry> {
  const chunks: Bytes[] = []
  const encoded =
    typeof content === 'string'
      ? streamOf(inPieces(content.length, (...range) => content.slice(...range))).pipeThrough(
          new TextEncoderStream(),
        )
      : streamOf([content])
  await transform(encoded as ReadableStream<Bytes>, new CompressionStream('gzip'), chunk =>
    chunks.push(chunk),
  )
  const framed = join(chunks)
  const trailer = viewOf(framed.subarray(-8))
  return {
    name,
    nameBytes: new TextEncoder().encode(name),
    flags: UTF8_NAMES,
    method: DEFLATED,
    modified: FIRST_OF_1980,
    crc: trailer.getUint32(0, true),
    size: trailer.getUint32(4, true),
    packed: framed.subarray(GZIP_HEADER.length, -8),
  }
}

export function writeZip(entries: ZipEntry[]): Bytes {
  const body: Bytes[] = []
  const directory: Bytes[] = []
  let offset = 0
  for (const { nameBytes, flags, method, modified, crc, size, packed } of entries) {
    const facts: Field[] = [
      [2, 20],
      [2, flags & UTF8_NAMES],
      [2, method],
      [4, modified],
      [4, crc],
      [4, packed.length],
      [4, size],
      [2, nameBytes.length],
      [2, 0],
    ]
    const header = littleEndian([4, SIGNATURES.local], ...facts)
    body.push(header, nameBytes, packed)
    const record = littleEndian([4, SIGNATURES.central], [2, 20], ...facts, [10, 0], [4, offset])
    directory.push(record, nameBytes)
    offset += header.length + nameBytes.length + packed.length
  }
  const listed = join(directory)
  const count: Field = [2, entries.length]
  const place: Field[] = [count, count, [4, listed.length], [4, offset]]
  const end = littleEndian([4, SIGNATURES.end], [4, 0], ...place, [2, 0])
  return join([...body, listed, end])
}

function* readDirectory(bytes: Bytes): Steps<ZipEntry[]> {
  const view = viewOf(bytes)
  const short = (at: number) => view.getUint16(at, true)
  const word = (at: number) => view.getUint32(at, true)
  const long = (at: number) => Number(view.getBigUint64(at, true))

  let end = bytes.length - 22
  while (word(end) !== SIGNATURES.end) {
    if (bytes.length - --end > 0xffff + 22) throw unreadable('corrupted', 'the file is no archive')
  }
  const end64 = end >= 20 && word(end - 20) === SIGNATURES.end64 ? long(end - 12) : undefined
  const count = end64 === undefined ? short(end + 10) : long(end64 + 32)
  if (count > MAX_ENTRIES) throw unreadable('too_large', 'the archive has too many entries')
  let at = end64 === undefined ? word(end + 16) : long(end64 + 48)
  let nameLength = 0
  const decoder = new TextDecoder()

  const entries: ZipEntry[] = []
  while (entries.length < count) {
    if (entries.length % ENTRIES_IN_STEP === 0) yield
    const nameEnd = at + 46 + short(at + 28)
    const extraEnd = nameEnd + short(at + 30)
    let next64 = findZip64Fields(nameEnd, extraEnd) - 8
    const wide = (value: number) => {
      if (value !== IN_ZIP64) return value
      next64 += 8
      return long(next64)
    }
    const size = wide(word(at + 24))
    const packedSize = wide(word(at + 20))
    const local = wide(word(at + 42))
    const start = local + 30 + short(local + 26) + short(local + 28)
    const isSound = word(at) === SIGNATURES.central && word(local) === SIGNATURES.local
    if (!isSound || start + packedSize > bytes.length)
      throw unreadable('corrupted', "the archive's directory is damaged")
    const nameBytes = bytes.subarray(at + 46, nameEnd)
    nameLength += nameBytes.length
    if (nameLength > MAX_NAME_BYTES)
      throw unreadable('too_large', "the archive's names are too long")
    entries.push({
      name: decoder.decode(nameBytes),
      nameBytes,
      flags: short(at + 8),
      method: short(at + 10),
      modified: word(at + 12),
      crc: word(at + 16),
      size,
      packed: bytes.subarray(start, start + packedSize),
    })
    at = extraEnd + short(at + 32)
  }
  return entries

  function findZip64Fields(from: number, to: number): number {
    for (let field = from; field + 4 <= to; field += 4 + short(field + 2))
      if (short(field) === 1) return field + 4
    return bytes.length // reading there fails
  }
}

function transform(
  input: ReadableStream<Bytes>,
  stream: CompressionStream | DecompressionStream,
  take: (chunk: Bytes) => void,
) {
  return input.pipeThrough(stream).pipeTo(new WritableStream({ write: chunk => void take(chunk) }))
}

function streamOf<Piece>(pieces: Piece[]): ReadableStream<Piece> {
  return new ReadableStream({
    start(controller) {
      for (const piece of pieces) controller.enqueue(piece)
      controller.close()
    },
  })
}

function inPieces<Piece>(length: number, take: (from: number, to: number) => Piece): Piece[] {
  const pieces: Piece[] = []
  for (let at = 0; at < length; at += PIECE_LENGTH) pieces.push(take(at, at + PIECE_LENGTH))
  return pieces
}

type Field = [byteLength: number, value: number]

function littleEndian(...fields: Field[]): Bytes {
  const bytes = new Uint8Array(fields.reduce((sum, [length]) => sum + length, 0))
  let at = 0
  for (const [length, value] of fields) {
    for (let place = 0; place < length && place < 4; place++)
      bytes[at + place] = value >>> (8 * place)
    at += length
  }
  return bytes
}

function join(pieces: Bytes[]): Bytes {
  const joined = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0))
  let at = 0
  for (const piece of pieces) {
    joined.set(piece, at)
    at += piece.length
  }
  return joined
}

const viewOf = (bytes: Bytes) => new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
