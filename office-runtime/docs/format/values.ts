/** Reads the simple values of Word's XML. */
import { child, type XmlNode } from '../../package/xml'

const TWIPS_PER_UNIT: Record<string, number> = {
  pt: 20,
  in: 1440,
  cm: 567,
  mm: 56.7,
  pc: 240,
  pi: 240,
}

export const val = (node: XmlNode | undefined, ...path: string[]) =>
  child(node, ...path)?.attributes['w:val']

/** Undefined when the element is absent; without a value it means on. */
export function flag(node: XmlNode | undefined, name: string): boolean | undefined {
  const element = child(node, name)
  return element && isOn(val(element) ?? '1')
}

export const isOn = (value: string | undefined) => ['1', 'true', 'on'].includes(value ?? '')

export function numberOf(text: string | undefined): number | undefined {
  const number = Number.parseFloat(text ?? '')
  return Number.isFinite(number) ? number : undefined
}

/** The first of these attributes that holds a length, in points. Without a unit it counts twentieths. */
export function points(node: XmlNode | undefined, ...names: string[]): number | undefined {
  const text = names.map(name => node?.attributes[name]).find(Boolean)
  const number = numberOf(text)
  return number && (number * (TWIPS_PER_UNIT[text!.slice(-2)] ?? 1)) / 20
}

/** Font sizes count half points. */
export const half = (number: number | undefined) => number && number / 2

export const hexColor = (text: string | undefined) =>
  /^[0-9a-f]{6}$/i.test(text ?? '') ? `#${text!.toUpperCase()}` : undefined

/** All the text below an element, tracked deletions and formulas included. */
export function textIn(node: XmlNode): string {
  const isText = ['w:t', 'w:delText', 'm:t'].includes(node.name)
  return isText ? node.text : node.children.map(textIn).join('')
}
