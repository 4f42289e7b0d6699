/** The objects of the played macOS, behind numbers that stand for pointers. A use after release throws, as it would crash. */

/** An Objective-C object or class: its methods by selector. */
export type Methods = Record<string, (...args: never[]) => unknown>

interface Slot {
  value: unknown
  /** The objects that this one holds, which are freed with it. */
  parts: number[]
}

const slots = new Map<number, Slot>()
const owned = new Set<number>()
const classes = new Map<string, number>()
let lastPointer = 0x6000_0000

/** An object that the caller only borrows. */
export function pointerTo(value: unknown, parts: number[] = []): number {
  lastPointer += 16
  slots.set(lastPointer, { value, parts })
  return lastPointer
}

/** The result of a function with Create or Copy in its name, which the caller must release. */
export function ownedPointerTo(value: unknown, parts: number[] = []): number {
  const pointer = pointerTo(value, parts)
  owned.add(pointer)
  return pointer
}

export function objectAt<Value>(pointer: number | bigint): Value {
  const slot = slots.get(Number(pointer))
  if (!slot) throw new Error(`no object at ${pointer}`)
  return slot.value as Value
}

export function release(pointer: number | bigint) {
  if (!owned.delete(Number(pointer)))
    throw new Error(`released an object that is not owned: ${pointer}`)
  free(Number(pointer))
}

/** For tests: how many objects the client has yet to release. */
export const countRetained = () => owned.size

/** Called by a framework's stand-in as it loads. A method returns an object as `pointerTo(methods)`. */
export const defineClass = (name: string, methods: Methods) =>
  void classes.set(name, pointerTo(methods))

export const classNamed = (name: string) => classes.get(name) ?? 0

function free(pointer: number) {
  for (const part of slots.get(pointer)?.parts ?? []) free(part)
  slots.delete(pointer)
}
