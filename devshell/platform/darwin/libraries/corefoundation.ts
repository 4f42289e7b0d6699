/** CoreFoundation's strings, numbers, arrays and dictionaries. */
import { objectAt, ownedPointerTo, release } from '../objects.ts'

export { countRetained } from '../objects.ts'

const kCFNumberSInt64Type = 4

export const CFRelease = release
export const CFStringCreateWithCString = (_allocator: 0, text: string) => ownedPointerTo(text)
/**
 * The UUID's value is the display's id, so this "string" holds a number, which the Space functions
 * then take as the current Space.
 */
export const CFUUIDCreateString = (_allocator: 0, uuid: number) => ownedPointerTo(objectAt(uuid))
export const CFArrayGetCount = (array: number) => objectAt<number[]>(array).length
/**
 * The element stays the array's own: it must not be released, and may be freed with the array.
 */
export const CFArrayGetValueAtIndex = (array: number, index: number) =>
  objectAt<number[]>(array)[index]

/**
 * Keys are compared by their text, not by pointer. A missing key gives 0, and a found value is
 * only borrowed.
 */
export const CFDictionaryGetValue = (dictionary: number, key: number) =>
  objectAt<Record<string, number>>(dictionary)[objectAt<string>(key)] ?? 0

export function CFNumberGetValue(number: number, type: number, value: BigInt64Array) {
  if (type !== kCFNumberSInt64Type)
    throw new Error(`not available in devshell: CFNumber type ${type}`)
  // BigInt throws for a fraction, so only whole numbers can be read.
  value[0] = BigInt(objectAt<number>(number))
  return true
}

/** A reference of its own, which outlives the container that the object came from. */
export const CFRetain = (object: number) => ownedPointerTo(objectAt(object))

/**
 * Strings, numbers and dictionaries share "other", so a type id can tell apart only arrays and
 * booleans from the rest.
 */
const TYPE_IDS = { other: 1, array: 19, boolean: 21 }
export const CFArrayGetTypeID = () => TYPE_IDS.array
export const CFBooleanGetTypeID = () => TYPE_IDS.boolean
export const CFBooleanGetValue = (flag: number) => objectAt<boolean>(flag)

export function CFGetTypeID(object: number) {
  const value = objectAt(object)
  if (Array.isArray(value)) return TYPE_IDS.array
  return typeof value === 'boolean' ? TYPE_IDS.boolean : TYPE_IDS.other
}
