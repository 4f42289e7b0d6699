/** Binds the system's functions for the key adapters, and lets the system call back. */
import koffi from 'koffi'
import { nativeFunction } from '../../lib/native-function'

/** A pointer or a handle; 0 is none. */
export type Ref = number | bigint

export const macFramework = (name: string) => `/System/Library/Frameworks/${name}.framework/${name}`

/** The library is loaded with the first call. */
export function functionsOf(library: string) {
  return <Result = number>(declaration: string) => {
    const call = nativeFunction<unknown[], Result>(declaration)
    return (...args: unknown[]) => call(library, ...args)
  }
}

/** Returns how to make callbacks of this shape. Each must be given to `koffi.unregister`: koffi has only so many. */
export function callbackType(result: string, parameters: string[]) {
  const type = koffi.pointer(koffi.proto(result, parameters))
  return (callback: (...args: Ref[]) => unknown) => koffi.register(callback, type)
}
