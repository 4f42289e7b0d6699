/**
 * How long each frame of an animated picture is shown, in milliseconds, as the file itself says. Browsers tell that only
 * of frames that they have decoded, which would take seconds for all of them.
 */
type Read = (file: DataView) => number[]

/** By the first byte of the file; the rest are AVIF files. */
const FORMATS = new Map<number, { type: string; read: Read }>([
  [0x47, { type: 'image/gif', read: readGif }],
  [0x89, { type: 'image/png', read: readPng }],
  [0x52, { type: 'image/webp', read: readWebp }],
])
const AVIF = { type: 'image/avif', read: readAvif }

export function readTimes(data: ArrayBuffer): { type: string; durations: number[] } {
  const file = new DataView(data)
  const { type, read } = FORMATS.get(file.getUint8(0)) ?? AVIF
  return { type, durations: read(file) }
}

function nameAt(file: DataView, at: number): string {
  return String.fromCharCode(...new Uint8Array(file.buffer, at, 4))
}

function readPng(file: DataView): number[] {
  const durations: number[] = []
  for (let at = 8; at + 32 <= file.byteLength; at += file.getUint32(at) + 12) {
    if (nameAt(file, at + 4) !== 'fcTL') continue
    const seconds = file.getUint16(at + 28) / (file.getUint16(at + 30) || 100)
    durations.push(Math.floor(1000 * seconds)) // as browsers count them
  }
  return durations
}

function readGif(file: DataView): number[] {
  const durations: number[] = []
  const colours = (flags: number) => (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  let duration = 0
  let at = 13 + colours(file.getUint8(10))
  while (at + 10 < file.byteLength) {
    const kind = file.getUint8(at)
    if (kind === 0x2c) {
      durations.push(duration)
      duration = 0
      at += 11 + colours(file.getUint8(at + 9))
    } else if (kind === 0x21) {
      if (file.getUint8(at + 1) === 0xf9) duration = 10 * file.getUint16(at + 4, true)
      at += 2
    } else break
    while (at < file.byteLength && file.getUint8(at)) at += file.getUint8(at) + 1
    at++
  }
  return durations
}

function readWebp(file: DataView): number[] {
  const durations: number[] = []
  for (let at = 12; at + 24 <= file.byteLength; ) {
    if (nameAt(file, at) === 'ANMF') durations.push(file.getUint32(at + 20, true) & 0xffffff)
    const size = file.getUint32(at + 4, true)
    at += 8 + size + (size % 2)
  }
  return durations
}

/** The first track's. Another one can hold the transparency. */
function readAvif(file: DataView): number[] {
  const durations: number[] = []
  let unitsPerSecond = 0
  const read = (from: number, end: number) => {
    for (let at = from; at + 8 <= end && !durations.length; ) {
      const size = file.getUint32(at) || end - at
      const name = nameAt(file, at + 4)
      if (/^(moov|trak|mdia|minf|stbl)$/.test(name)) read(at + 8, at + size)
      if (name === 'mdhd') unitsPerSecond = file.getUint32(at + (file.getUint8(at + 8) ? 28 : 20))
      if (name === 'stts')
        for (let entry = at + 16; entry + 8 <= at + size; entry += 8) {
          const duration = (1000 * file.getUint32(entry + 4)) / unitsPerSecond
          for (let i = file.getUint32(entry); i > 0; i--) durations.push(duration)
        }
      at += size
    }
  }
  read(0, file.byteLength)
  return durations
}
