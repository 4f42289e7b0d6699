/** Reads the units of a presentation's attributes, and finds properties that an element inherits. */
import { child, firstNamed, type XmlNode } from '../../package/xml'

export const EMU_PER_POINT = 12_700
export const UNITS_PER_DEGREE = 60_000
/** Limited, since the number is parsed again each time that a shape inherits it. */
const MAX_NUMBER_LENGTH = 40

/** An element and those it inherits from, nearest first. */
export type Lineage = (XmlNode | undefined)[]

export function numberOf(value: string | undefined, usual = 0): number {
  const number = Number.parseFloat(value?.slice(0, MAX_NUMBER_LENGTH) ?? '')
  return Number.isFinite(number) ? number : usual
}

export const points = (emu: string | undefined, usual = 0) =>
  numberOf(emu, usual * EMU_PER_POINT) / EMU_PER_POINT

export const degrees = (value: string | undefined) => numberOf(value) / UNITS_PER_DEGREE

/** Strict files write "60%" where the others write 60000. */
export const share = (value: string | undefined, usual = 0) =>
  value === undefined ? usual : numberOf(value) / (value.endsWith('%') ? 100 : 100_000)

export const isOn = (value: string | undefined) => value === '1' || value === 'true'
export const isOff = (value: string | undefined) => value === '0' || value === 'false'

/** The key comes from the file, so it may well be "constructor". */
export function lookUp<Value>(table: Record<string, Value>, key: string | undefined) {
  return key !== undefined && Object.hasOwn(table, key) ? table[key] : undefined
}

export function inheritedAttribute(lineage: Lineage, name: string): string | undefined {
  return lineage.find(node => node?.attributes[name] !== undefined)?.attributes[name]
}

/** The nearest child with one of these names. An element has at most one of them. */
export function inheritedChild(lineage: Lineage, ...names: string[]): XmlNode | undefined {
  for (const node of lineage) {
    const found = firstNamed(node, names)
    if (found) return found
  }
  return undefined
}

export const childOfEach = (lineage: Lineage, ...path: string[]) =>
  lineage.flatMap(node => child(node, ...path) ?? [])
