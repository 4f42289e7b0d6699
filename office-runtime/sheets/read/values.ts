/** The simple types of a workbook's XML. */
import type { XmlNode } from '../../package/xml'

export const PIXELS_PER_POINT = 96 / 72

export const isOn = (value: string | undefined) => value === '1' || value === 'true'
export const isOff = (value: string | undefined) => value === '0' || value === 'false'

/** An element such as `<b/>`, which is on unless its value says otherwise. */
export const isSet = (node: XmlNode | undefined) => !!node && !isOff(node.attributes.val)

export function numberOf(value: string | undefined): number | undefined {
  const number = value?.trim() ? Number(value) : Number.NaN
  return Number.isFinite(number) ? number : undefined
}

/** "_x000D_" stands for the character with that code. */
export function unescapeText(text: string): string {
  if (!text.includes('_x')) return text
  return text.replace(/_x([\dA-Fa-f]{4})_/g, (_, code) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  )
}
