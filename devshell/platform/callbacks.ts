/** The callbacks that the client has registered with koffi, so that stand-ins can call them and tests can count them. */
import type * as Koffi from 'koffi'

const registered = new Map<bigint, (...args: unknown[]) => unknown>()

export function trackCallbacks(koffi: typeof Koffi) {
  return {
    register(callback: () => unknown, type: Koffi.TypeObject) {
      const pointer = koffi.register(callback, type)
      const { result, arguments: parameters } = type.proto!
      const shape = () =>
        koffi.proto(
          result,
          (parameters as unknown as { type: Koffi.TypeObject }[]).map(({ type }) => type),
        )
      registered.set(pointer, (...args) => koffi.call(pointer, shape(), ...args))
      return pointer
    },
    unregister(pointer: bigint) {
      koffi.unregister(pointer)
      registered.delete(pointer)
    },
  } as Pick<typeof Koffi, 'register' | 'unregister'>
}

/** Calls the callback through real native code. One that has been unregistered throws, as it would crash. */
export function callBack(pointer: bigint, ...args: unknown[]): unknown {
  const call = registered.get(pointer)
  if (!call) throw new Error(`no callback at ${pointer}`)
  return call(...args)
}

export const countCallbacks = () => registered.size
