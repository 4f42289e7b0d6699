/**
 * A saved workbook asks other programs to calculate it, but this editor has done so already. It recognises its results by
 * a `calcId` that is made from the file's contents: after a script has changed an input, it no longer fits.
 */
import { type OfficePackage, openPackage } from '../package/package'
import type { Bytes } from '../package/zip'

const CALC_ID = /(?<=[<:]calcPr\b[^>]*\bcalcId=")\d+/
/** Those of Excel begin above. */
const MAX_ID = 99_999

export async function hasOwnResults(file: OfficePackage, part: string): Promise<boolean> {
  const text = await file.text(part)
  return CALC_ID.exec(text)?.[0] === markOf(file, part, text)
}

/** The file must have a `calcId`, which is replaced. */
export async function markOwnResults(bytes: Bytes): Promise<Bytes> {
  const file = openPackage(bytes)
  const part = await file.mainPart()
  const text = await file.text(part)
  const edit = file.edit()
  edit.replace(part, text.replace(CALC_ID, markOf(file, part, text)))
  return edit.toBytes()
}

function markOf(file: OfficePackage, part: string, text: string): string {
  let hash = 0
  const add = (value: number) => {
    hash = Math.imul(hash ^ value, 0x01000193)
  }
  for (const checksum of file.checksumsBeside(part)) add(checksum)
  const rest = text.replace(CALC_ID, '')
  for (let at = 0; at < rest.length; at++) add(rest.charCodeAt(at))
  return String(1 + ((hash >>> 0) % MAX_ID))
}
