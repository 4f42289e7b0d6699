/** Functions of native libraries. A library is loaded with the first call: most starts never make one. */
import type koffiLibrary from 'koffi'

/** The call takes the library's path before the function's own arguments. */
export function nativeFunction<Arguments extends unknown[], Result>(declaration: string) {
  const bind = binder(declaration)
  return (libraryPath: string, ...args: Arguments): Result => bind(libraryPath)(...args)
}

/** For a call that can block: it runs on one of koffi's worker threads. */
export function nativeFunctionOnWorker<Arguments extends unknown[], Result>(declaration: string) {
  const bind = binder(declaration)
  return (libraryPath: string, ...args: Arguments) =>
    new Promise<Result>((resolve, reject) => {
      bind(libraryPath).async(...args, (error: unknown, result: Result) =>
        error ? reject(error) : resolve(result),
      )
    })
}

function binder(declaration: string) {
  let bound: ReturnType<ReturnType<typeof koffiLibrary.load>['func']> | undefined
  return (libraryPath: string) => {
    bound ??= (require('koffi') as typeof koffiLibrary).load(libraryPath).func(declaration)
    return bound
  }
}
