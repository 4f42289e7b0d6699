/** Finds a delimited file's encoding, and writes text back in it. */
import { codedError } from '../../../app/src/lib/coded-error'
import { unreadable } from '../../package/failure'
import type { Bytes } from '../../package/zip'

const BYTE_ORDER_MARKS = { 'utf-8': '\xef\xbb\xbf', 'utf-16le': '\xff\xfe', 'utf-16be': '\xfe\xff' }
const LINE = /[^\r\n]+/g
/** The Western apostrophe and the no-break space stand between words, and so for themselves. */
const LEGACY_RUN = /[\x92\xa0]|[^\0-\x7f\x92\xa0]+/g
/** GB18030 counts its four-byte codes: first the rest of the basic plane, and from here on the other planes. */
const FOUR_BYTE_CODES = { basicPlane: 39_420, otherPlanesFrom: 189_000 }

interface Decoded {
  text: string
  /** With the file's byte-order mark. Throws for a character that the encoding lacks. */
  encode(text: string): Bytes
}

export function decodeFile(file: Bytes): Decoded {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.length)
  const head = bytes.toString('latin1', 0, 3)
  const [marked, mark = ''] =
    Object.entries(BYTE_ORDER_MARKS).find(([, mark]) => head.startsWith(mark)) ?? []

  for (const encoding of marked ? [marked] : candidates(bytes)) {
    const text = decode(bytes.subarray(mark.length), encoding)
    if (text === undefined) continue
    if (text.includes('\0')) throw unreadable('type_mismatch', 'the file is no text')
    const encode = (changed: string) =>
      encoding.startsWith('utf') ? toUnicode(changed, encoding) : toLegacy(changed, encoding, bytes)
    return {
      text,
      encode: changed =>
        new Uint8Array(Buffer.concat([Buffer.from(mark, 'latin1'), encode(changed)])),
    }
  }
  throw unreadable('encoding_error', 'the text is in no known encoding')
}

/** Each is tried only when those before it have failed. */
function* candidates(bytes: Buffer) {
  const start = bytes.toString('latin1', 0, 0x10000)
  // In UTF-16 a line end or delimiter has a zero byte beside it.
  if (/^(?:..)*?[\n\t,;]\0/s.test(start.slice(0, 1024))) yield 'utf-16le'
  if (/^(?:..)*?\0[\n\t,;]/s.test(start.slice(0, 1024))) yield 'utf-16be'
  yield 'utf-8'
  // Western text is often valid GB18030 too. Read as Western, Chinese is runs of signs and letters of either case, and a
  // Latin letter may stand before or behind one, as in "USB线".
  let score = 0
  const text = bytes.toString('latin1')
  for (const { 0: run, index } of text.matchAll(LEGACY_RUN)) {
    const neighbours = text.charAt(index - 1) + text.charAt(index + run.length)
    const isWestern =
      run.length === 1 ||
      (/^[À-ß]+$/.test(run) && /^[a-z]{2}$/i.test(neighbours)) ||
      (/^[ß-ÿ]+$/.test(run) && /[a-z]/i.test(neighbours))
    score += isWestern ? -1 : Math.floor(run.length / 2)
  }
  yield score >= 0 ? 'gb18030' : 'windows-1252'
}

function decode(bytes: Uint8Array, encoding: string): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return undefined // the caller tries the next encoding
  }
}

function toUnicode(text: string, encoding: string): Buffer {
  if (!text.isWellFormed()) throw unencodable(encoding)
  if (encoding === 'utf-8') return Buffer.from(text)
  const units = Buffer.from(text, 'utf16le')
  return encoding === 'utf-16be' ? units.swap16() : units
}

/** Some characters have two codes, so a line that the file already has keeps its bytes. Codes are held as Latin-1. */
function toLegacy(text: string, encoding: string, original: Buffer): Buffer {
  const decoder = new TextDecoder(encoding)
  const read = (code: string) => decoder.decode(Buffer.from(code, 'latin1'))
  const oldLines = decoder.decode(original).match(LINE) ?? []
  const oldCodes = original.toString('latin1').match(LINE) ?? []
  const known = new Map(oldLines.map((line, at) => [line, oldCodes[at]!]))

  const codes = new Map<string, string>()
  const untried = codesOf(encoding)
  function codeOf(character: string): string {
    const point = character.codePointAt(0)!
    if (point > 0xffff && encoding === 'gb18030')
      return fourByteCode(FOUR_BYTE_CODES.otherPlanesFrom + point - 0x10000)
    while (!codes.has(character)) {
      const { value: code, done } = untried.next()
      if (done) throw unencodable(encoding)
      const meaning = read(code)
      if (meaning !== '\ufffd' && !codes.has(meaning)) codes.set(meaning, code)
    }
    return codes.get(character)!
  }

  const encoded = text.replace(LINE, line => known.get(line) ?? line.replace(/\P{ASCII}/gu, codeOf))
  return Buffer.from(encoded, 'latin1')
}

/** The platform only decodes these encodings, so a character's code is found by trying. */
function* codesOf(encoding: string) {
  if (encoding !== 'gb18030') {
    for (let byte = 0x80; byte <= 0xff; byte++) yield String.fromCharCode(byte)
    return
  }
  for (let lead = 0x81; lead <= 0xfe; lead++)
    for (let trail = 0x40; trail <= 0xfe; trail++) yield String.fromCharCode(lead, trail)
  for (let count = 0; count < FOUR_BYTE_CODES.basicPlane; count++) yield fourByteCode(count)
}

function fourByteCode(count: number): string {
  const digit = (unit: number, base: number) => Math.floor(count / unit) % base
  const bytes = [0x81 + digit(12_600, 126), 0x30 + digit(1260, 10), 0x81 + digit(10, 126)]
  return String.fromCharCode(...bytes, 0x30 + digit(1, 10))
}

const unencodable = (encoding: string) =>
  codedError('unencodable', `a character can't be written in ${encoding}`)
