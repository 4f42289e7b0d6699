/**
 * Reads the directory of a small, plain ZIP archive, with the position of every name. It runs beside the page too, and
 * so needs nothing of Node.js. The work is bounded by the directory, however large the archive is.
 */

const END_SIGNATURE = 0x06054b50
const CENTRAL_SIGNATURE = 0x02014b50
const LOCAL_SIGNATURE = 0x04034b50
const END_BYTES = 22
const CENTRAL_BYTES = 46
const LOCAL_BYTES = 30
const MAX_COMMENT_BYTES = 65_535
const MAX_ENTRIES = 128
const MAX_DIRECTORY_BYTES = 128 * 1024

export interface ZipSource {
  size: number
  /** Returns fewer bytes at the end of the archive. */
  read(position: number, length: number): Uint8Array
}

export interface DirectoryEntry {
  name: Uint8Array
  /** The name read as UTF-8, whatever the entry's flags say. */
  path: string
  namePosition: number
  isEncrypted: boolean
  method: number
  crc32: number
  compressedSize: number
  size: number
  localPosition: number
}

export interface ZipDirectory {
  position: number
  entries: DirectoryEntry[]
}

export function sourceInMemory(bytes: Uint8Array): ZipSource {
  const plain = new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.length)
  return {
    size: plain.length,
    read: (position, length) => plain.subarray(position, position + length),
  }
}

/** Undefined for an archive that is damaged, split, in ZIP64 form, or has too large a directory. */
export function readZipDirectory(source: ZipSource): ZipDirectory | undefined {
  const end = readEndRecord(source)
  if (!end) return
  const bytes = source.read(end.position, end.size)
  const { short, long } = numbersOf(bytes)
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true })
  const entries: DirectoryEntry[] = []
  let at = 0
  while (entries.length < end.count) {
    if (at + CENTRAL_BYTES > bytes.length || long(at) !== CENTRAL_SIGNATURE) return
    const nameAt = at + CENTRAL_BYTES
    const name = bytes.slice(nameAt, nameAt + short(at + 28))
    entries.push({
      name,
      path: decoder.decode(name),
      namePosition: end.position + nameAt,
      isEncrypted: (short(at + 8) & 1) === 1,
      method: short(at + 10),
      crc32: long(at + 16),
      compressedSize: long(at + 20),
      size: long(at + 24),
      localPosition: long(at + 42),
    })
    at = nameAt + short(at + 28) + short(at + 30) + short(at + 32)
  }
  if (at === end.size && at === bytes.length) return { position: end.position, entries }
}

/** Undefined unless the header lies before the directory and repeats the entry's name. */
export function readLocalHeader(source: ZipSource, directory: ZipDirectory, entry: DirectoryEntry) {
  const { localPosition, name } = entry
  const length = LOCAL_BYTES + name.length
  if (localPosition + length > directory.position) return
  const bytes = source.read(localPosition, length)
  if (!isSameBytes(bytes.subarray(LOCAL_BYTES), name)) return
  const { short, long } = numbersOf(bytes)
  if (long(0) !== LOCAL_SIGNATURE || short(26) !== name.length) return
  return {
    namePosition: localPosition + LOCAL_BYTES,
    dataPosition: localPosition + length + short(28),
  }
}

export function isSameBytes(one: Uint8Array, other: Uint8Array): boolean {
  return one.length === other.length && one.every((byte, index) => byte === other[index])
}

/** The last record whose comment ends with the archive counts; when it is unsound, no earlier one is tried. */
function readEndRecord(source: ZipSource) {
  const tailBytes = Math.min(source.size, END_BYTES + MAX_COMMENT_BYTES)
  const tailPosition = source.size - tailBytes
  const tail = source.read(tailPosition, tailBytes)
  if (tail.length < tailBytes) return
  const { short, long } = numbersOf(tail)
  for (let at = tailBytes - END_BYTES; at >= 0; at--) {
    if (long(at) !== END_SIGNATURE || at + END_BYTES + short(at + 20) !== tailBytes) continue
    const [count, size, position] = [short(at + 10), long(at + 12), long(at + 16)]
    const isOneDisk = short(at + 4) === 0 && short(at + 6) === 0 && short(at + 8) === count
    const isSmall = count >= 1 && count <= MAX_ENTRIES && size <= MAX_DIRECTORY_BYTES
    const isSound = isOneDisk && isSmall && position + size === tailPosition + at
    return isSound ? { count, size, position } : undefined
  }
}

function numbersOf({ buffer, byteOffset, byteLength }: Uint8Array) {
  const view = new DataView(buffer, byteOffset, byteLength)
  return {
    short: (at: number) => view.getUint16(at, true),
    long: (at: number) => view.getUint32(at, true),
  }
}
