/** What a HID manager needs of CoreFoundation: the run loop, sets, and property lists of integer dictionaries. */
import { objectAt, ownedPointerTo, pointerTo } from '../objects.ts'

const MAIN_RUN_LOOP = pointerTo('main run loop')

/**
 * The symbol is a variable, not a function, hence a cell that holds the pointer.
 */
export const kCFRunLoopDefaultMode = BigUint64Array.of(BigInt(pointerTo('default mode')))
export const CFRunLoopGetMain = () => MAIN_RUN_LOOP
export const CFSetGetCount = (set: number) => objectAt<number[]>(set).length
export const CFSetGetValues = (set: number, values: BigUint64Array) =>
  values.set(objectAt<number[]>(set).map(BigInt))

/**
 * Kept as text, because the property list is parsed from a string.
 */
export const CFDataCreate = (_allocator: 0, bytes: Buffer, length: number) =>
  ownedPointerTo(bytes.toString('utf8', 0, length))

export function CFPropertyListCreateWithData(_allocator: 0, data: number) {
  // The dot matches no line break, so the list must be written on one line; anything else gives 0,
  // a null pointer.
  const list = /<plist version="1.0"><array>(.*)<\/array><\/plist>/.exec(objectAt<string>(data))
  if (!list) return 0
  // For example, <key>Usage</key><integer>6</integer> becomes { Usage: 6 }. Pairs whose value is
  // not a plain integer are left out.
  const dictionaries = [...list[1]!.matchAll(/<dict>(.*?)<\/dict>/g)].map(([, pairs]) =>
    Object.fromEntries(
      [...pairs!.matchAll(/<key>(\w+)<\/key><integer>(\d+)</g)].map(([, key, n]) => [
        key,
        Number(n),
      ]),
    ),
  )
  return ownedPointerTo(dictionaries)
}
