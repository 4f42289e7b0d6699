/**
 * Native libraries of the played system. `koffi.load('user32.dll')` gets the exports of `libraries/user32.ts` and of
 * every `libraries/user32.SUBJECT.ts`, each under its C name. Everything else is the real koffi, so that callbacks, types
 * and memory are real, and a library without a stand-in is really loaded.
 */
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import type * as Koffi from 'koffi'
import { trackCallbacks } from './callbacks.ts'
import { hostPlatform } from './machine.ts'

type Exports = Record<string, unknown>

const require = createRequire(import.meta.url)
const FOLDER = path.join(import.meta.dirname, process.platform, 'libraries')

export function withStandIns(koffi: typeof Koffi): typeof Koffi {
  const load: typeof koffi.load = (file, ...options) => {
    const files = standInsOf(file ?? '')
    if (files.length === 0) return koffi.load(file, ...options)
    return createLibrary(koffi, file!, Object.assign({}, ...files.map(file => require(file))))
  }
  const played = { ...koffi, ...trackCallbacks(koffi), load }
  return Object.assign(played, { default: played })
}

/** "/usr/lib/libobjc.A.dylib" is the library "objc". */
function standInsOf(libraryPath: string): string[] {
  const nameOf = (file: string) => path.win32.basename(file).toLowerCase().split('.')[0]!
  const library = nameOf(libraryPath).replace(/^lib/, '')
  // A real Windows has its own libraries, but not those that only the client's maker can build.
  if (hostPlatform === 'win32' && !library.startsWith('orvo_')) return []
  return fs
    .readdirSync(FOLDER)
    .filter(file => nameOf(file) === library && !file.endsWith('.test.ts'))
    .map(file => path.join(FOLDER, file))
}

function createLibrary(koffi: typeof Koffi, file: string, exports: Exports): Koffi.LibraryHandle {
  function symbol(name: string) {
    if (name in exports) return exports[name]
    throw new Error(`not available in devshell: ${name} of ${file}`)
  }

  function func(...declaration: unknown[]) {
    const { name, info } = readDeclaration(koffi, declaration)
    const standIn = symbol(name) as (...args: unknown[]) => unknown
    const call = (...args: unknown[]) => {
      const wanted = info.arguments.length
      if (args.length < wanted)
        throw new TypeError(`Expected ${wanted} arguments, got ${args.length}`)
      return standIn(...args)
    }
    const callLater = (...args: unknown[]) => {
      const done = args.pop() as (error: unknown, result?: unknown) => void
      new Promise(setImmediate).then(() => call(...args)).then(result => done(null, result), done)
    }
    return Object.assign(call, { async: callLater, info: { ...info, name } })
  }

  return { func, symbol, unload() {} } as unknown as Koffi.LibraryHandle
}

/** The real koffi checks the declaration, as one of a C function that the system has. It is never called. */
function readDeclaration(koffi: typeof Koffi, declaration: unknown[]) {
  const [library, harmless] =
    hostPlatform === 'win32' ? ['kernel32.dll', 'GetLastError'] : [null, 'getpid']
  const isPrototype = declaration.length === 1
  const nameAt = isPrototype ? 0 : declaration.length - 3
  const text = declaration[nameAt] as string
  const pattern = isPrototype ? /\w+(?=\s*\()/ : /.+/
  const checked = declaration.with(nameAt, text.replace(pattern, harmless))
  const { info } = koffi.load(library).func(...(checked as [string]))
  return { name: pattern.exec(text)![0], info }
}
