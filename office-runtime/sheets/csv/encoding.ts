/** Finds a delimited file's encoding, and writes text back in it. */
import { codedError } from '../../../app/src/lib/coded-error'
import { unreadable } from '../../package/failure'
import type { Bytes } from '../../package/zip'
import { guessEncodings } from './guess'

const BYTE_ORDER_MARKS = { 'utf-8': '\xef\xbb\xbf', 'utf-16le': '\xff\xfe', 'utf-16be': '\xfe\xff' }
const LINE = /[^\r\n]+/g
/** GB18030 counts its four-byte codes: first the rest of the basic plane, and from here on the other planes. */
const FOUR_BYTE_CODES = { basicPlane: 39_420, otherPlanesFrom: 189_000 }

interface Decoded {
  text: string
  /** With the file's byte-order mark. Throws for a character that the encoding lacks. */
  encode(text: string): Bytes
}

/** `region` is the country that the computer is set to, where known. */
export function decodeFile(file: Bytes, region = ''): Decoded {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.length)
  const head = bytes.toString('latin1', 0, 3)
  const [marked, mark = ''] =
    Object.entries(BYTE_ORDER_MARKS).find(([, mark]) => head.startsWith(mark)) ?? []

  for (const encoding of marked ? [marked] : candidates(bytes, region)) {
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

/** In UTF-8 with its mark, by which spreadsheets know it. */
export const encodeMarked = (text: string): Bytes =>
  new Uint8Array(toUnicode(`\ufeff${text}`, 'utf-8'))

/** Each is tried only when those before it have failed. */
function* candidates(bytes: Buffer, region: string) {
  const start = bytes.toString('latin1', 0, 0x400)
  // In UTF-16 a line end or delimiter has a zero byte beside it.
  if (/^(?:..)*?[\n\t,;]\0/s.test(start)) yield 'utf-16le'
  if (/^(?:..)*?\0[\n\t,;]/s.test(start)) yield 'utf-16be'
  yield 'utf-8'
  yield* guessEncodings(bytes, region)
  yield guessEncodings(bytes, '')[0]! // a file from abroad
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
  // GB18030 has its euro sign twice. Files rather have the code of two bytes.
  if (encoding !== 'gb18030')
    for (let byte = 0x80; byte <= 0xff; byte++) yield String.fromCharCode(byte)
  if (encoding.startsWith('windows')) return
  for (let lead = 0x81; lead <= 0xfe; lead++)
    for (let trail = 0x40; trail <= 0xfe; trail++) yield String.fromCharCode(lead, trail)
  if (encoding !== 'gb18030') return
  for (let count = 0; count < FOUR_BYTE_CODES.basicPlane; count++) yield fourByteCode(count)
}

function fourByteCode(count: number): string {
  const digit = (unit: number, base: number) => Math.floor(count / unit) % base
  const bytes = [0x81 + digit(12_600, 126), 0x30 + digit(1260, 10), 0x81 + digit(10, 126)]
  return String.fromCharCode(...bytes, 0x30 + digit(1, 10))
}

const unencodable = (encoding: string) =>
  codedError('unencodable', `a character can't be written in ${encoding}`)
