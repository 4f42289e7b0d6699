/** The native library that finds boxes on the local network and talks to their gateways. */
import type koffiLibrary from 'koffi'
import {
  type NativeLibraryOptions,
  resolveBundledNativeLib,
} from '../../foundation/core/native-library'

const LIBRARY_FILES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'liblan_discovery.1.0.0.dylib',
  win32: 'lan_discovery.dll',
}

interface ResultListener {
  /** Runs on the main thread, during the call or long after it. */
  onResult(text: string): void
  /** Whether the library calls back only once. */
  isOneShot: boolean
}

export type LanLibrary = ReturnType<typeof loadLanLibrary>

/** Throws when this platform has no such library, or it cannot be loaded. */
export function loadLanLibrary(options: NativeLibraryOptions = {}) {
  const { platform = process.platform } = options
  const fileName = LIBRARY_FILES[platform]
  const path = fileName && resolveBundledNativeLib(fileName, options)
  if (!path) throw new Error(`lan_discovery 不支持当前平台: ${platform}`)

  const koffi: typeof koffiLibrary = require('koffi')
  const callbackType = koffi.pointer(koffi.proto('void', ['const char *', 'const char *']))
  const lanInvoke = koffi.load(path).func('lan_invoke', 'int', ['const char *', callbackType])

  return { path, invoke }

  /** Runs the call on a worker thread and resolves with its result. Throws when it cannot be dispatched. */
  function invoke(requestJson: string, { onResult, isOneShot }: ResultListener): Promise<number> {
    const returned = Promise.withResolvers<number>()
    const calledBack = Promise.withResolvers<void>()
    // koffi keeps a registered callback alive until it is unregistered.
    const callback = koffi.register((_name: unknown, text: string | null) => {
      try {
        onResult(text ?? '')
      } catch {
        // An exception must not reach the native library.
      }
      if (isOneShot) setImmediate(calledBack.resolve)
    }, callbackType)
    const release = () => koffi.unregister(callback)

    try {
      lanInvoke.async(requestJson, callback, (error: unknown, rc: number) =>
        error ? returned.reject(error) : returned.resolve(rc),
      )
    } catch (error) {
      release()
      throw error
    }
    // Calling a freed callback crashes the process. So one is freed only when the call and its one invocation
    // have both returned, and a discovery's never: the library may still be reporting a box.
    Promise.all([returned.promise, calledBack.promise]).then(release, release)
    return returned.promise
  }
}
