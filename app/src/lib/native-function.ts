/** Functions of native libraries. A library is loaded with the first call: most starts never make one. */
import type koffiLibrary from 'koffi'

/** The call takes the library's path before the function's own arguments. */
export function nativeFunction<Arguments extends unknown[], Result>(declaration: string) {
  let bound: ((...args: Arguments) => Result) | undefined
  return (libraryPath: string, ...args: Arguments): Result => {
    if (!bound) {
      const koffi: typeof koffiLibrary = require('koffi')
      bound = koffi.load(libraryPath).func(declaration)
    }
    return bound(...args)
  }
}
