/** pdf.js shows what it can of a file that was cut off, and a save would then seal the loss. */
import { unreadable } from '../package/failure'

const END = '%%EOF'
/** Readers accept this much before the header. */
const MARGIN = 1024

/** Returns where the header begins. */
export function checkWholeFile(bytes: Uint8Array): number {
  const textAt = (start: number, length: number) =>
    String.fromCharCode(...bytes.subarray(start, start + length))
  const header = textAt(0, MARGIN).indexOf('%PDF-')
  if (header < 0) throw unreadable('type_mismatch', 'it is no PDF')

  const end = bytes.findLastIndex((byte, at) => byte === 0x25 && textAt(at, END.length) === END)
  // Padding may follow the end. An object there belongs to a later section, whose own end is missing.
  if (end < 0 || /\d\s+obj\b/.test(textAt(end, MARGIN))) {
    throw unreadable('corrupted', 'the file is cut off')
  }
  return header
}
