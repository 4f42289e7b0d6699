/**
 * The Node.js modules of an unsandboxed preload script. A Chromium page has none, so these ask the main process
 * (node-calls.ts). Sent into frames as text: each function uses nothing from outside but its arguments.
 */
import type { nameGaps } from '../shell-object.ts'

/** What node-calls.ts returns. Messages drop an error's `code`, so a failure travels as plain fields. */
export type NodeResult = { value: unknown } | { failure: { message: string } }

interface NodeModulesOptions {
  nameGaps: typeof nameGaps
  createBuffer: typeof createBuffer
  /** The source of Node.js's own `path` module. */
  loadPath: (primordials: object, require: () => object, module: object) => void
  isWindows: boolean
}

interface MainProcess {
  callNow: (name: string, args: unknown[]) => NodeResult
  call: (name: string, args: unknown[]) => Promise<NodeResult>
  /** The value of an expression, whatever the page's content security policy says. */
  evaluate: (expression: string) => unknown
}

/** Each module is built when it is first required. */
export function createNodeModules(options: NodeModulesOptions, main: MainProcess) {
  const { nameGaps } = options
  const Buffer = options.createBuffer(nameGaps)

  const same = (value: never): unknown => value
  const toContent = (value: string | Uint8Array) =>
    typeof value === 'string' ? value : Buffer.from(value.buffer as ArrayBuffer)
  const toStats = (stats?: { mode: number }) => {
    const is = (type: number) => () => (stats!.mode & 0o170000) === type
    const kinds = {
      isFile: is(0o100000),
      isDirectory: is(0o040000),
      isSymbolicLink: is(0o120000),
    }
    return stats && { ...stats, ...kinds }
  }
  /** The file functions, each with what rebuilds its result. */
  const files = { stat: toStats, lstat: toStats, readFile: toContent, realpath: same, access: same }

  function unwrap(result: NodeResult): never {
    if ('failure' in result) throw Object.assign(new Error(), result.failure)
    return result.value as never
  }

  const blocking =
    (name: string, rebuild = same) =>
    (...args: unknown[]) =>
      rebuild(unwrap(main.callNow(name, args)))

  const promised =
    (name: string, rebuild = same) =>
    async (...args: unknown[]) =>
      rebuild(unwrap(await main.call(name, args)))

  const builders: Record<string, () => object> = {
    'fs/promises': () =>
      Object.fromEntries(
        Object.entries(files).map(([name, as]) => [name, promised(`fs.promises.${name}`, as)]),
      ),
    fs: () => ({
      ...Object.fromEntries(
        Object.entries(files).map(([name, as]) => [`${name}Sync`, blocking(`fs.${name}Sync`, as)]),
      ),
      existsSync: blocking('fs.existsSync'),
      promises: load('fs/promises'),
    }),
    os: () => ({ homedir: blocking('os.homedir'), tmpdir: blocking('os.tmpdir') }),
    path: buildPath,
    crypto: () => ({ randomUUID, createHash }),
    vm: () => ({
      runInThisContext: (code: string) => main.evaluate(code.replace(/[;\s]+$/, '')),
    }),
    buffer: () => ({ Buffer }),
  }
  const built = new Map<string, object>()

  function load(name: string): object {
    const build = builders[name]
    if (!build) throw new Error(`not available in devshell: require('${name}') in a preload script`)
    if (!built.has(name)) built.set(name, nameGaps(name, build()))
    return built.get(name)!
  }

  /** Gives that source what Node.js's internals would: "StringPrototypeSlice", "CHAR_DOT" and the like. */
  function buildPath(): object {
    const primordials = new Proxy(
      {},
      {
        get(_target, key: string) {
          const [type, method] = key.split('Prototype') as ['String', string]
          const name = method.replace(/^./, first => first.toLowerCase()) as 'slice'
          return Function.prototype.call.bind(globalThis[type].prototype[name])
        },
      },
    )
    const characters = {
      UPPERCASE_A: 'A',
      UPPERCASE_Z: 'Z',
      LOWERCASE_A: 'a',
      LOWERCASE_Z: 'z',
      DOT: '.',
      FORWARD_SLASH: '/',
      BACKWARD_SLASH: '\\',
      COLON: ':',
      QUESTION_MARK: '?',
    }
    const validate = (type: string) => (value: unknown, name: string) => {
      if (typeof value !== type) throw new TypeError(`"${name}" must be of type ${type}`)
    }
    const internals = {
      ...Object.fromEntries(
        Object.entries(characters).map(([name, text]) => [`CHAR_${name}`, text.charCodeAt(0)]),
      ),
      validateString: validate('string'),
      validateObject: validate('object'),
      isWindows: options.isWindows,
      getLazy: () => undefined,
    }
    const module = { exports: {} }
    options.loadPath(primordials, () => internals, module)
    return module.exports
  }

  /** For UTF-8 text only. */
  function createHash(algorithm: string, text = ''): object {
    return nameGaps('Hash', {
      update(more: string) {
        text += more
        return this
      },
      digest: (encoding: string) => blocking('crypto.hash')(algorithm, text, encoding),
    })
  }

  /** The page's own `crypto.randomUUID` is missing on http pages. */
  function randomUUID(): string {
    const digit = () => crypto.getRandomValues(new Uint8Array(1))[0]! % 16
    return 'xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx'.replace(/[xy]/g, place =>
      (place === 'x' ? digit() : 8 + (digit() % 4)).toString(16),
    )
  }

  return { Buffer, require: (name: string) => load(name.replace(/^node:/, '')) }
}

interface Encodings {
  toBase64(): string
  toHex(): string
  fromBase64(text: string): Uint8Array
  fromHex(text: string): Uint8Array
}

/** Node.js's `Buffer`, as far as bytes and their usual encodings go. */
export function createBuffer(named: typeof nameGaps) {
  const encodings = (value: object) => value as Encodings
  const decoders: Record<string, (bytes: Uint8Array) => string> = {
    utf8: bytes => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes),
    base64: bytes => encodings(bytes).toBase64(),
    hex: bytes => encodings(bytes).toHex(),
  }
  const encoders: Record<string, (text: string) => Uint8Array> = {
    utf8: text => new TextEncoder().encode(text),
    base64: text => encodings(Uint8Array).fromBase64(text),
    hex: text => encodings(Uint8Array).fromHex(text),
  }
  const pick = <T>(table: Record<string, T>, name = 'utf8') =>
    named('Buffer encodings', table)[name.replace('-', '')]!

  class Buffer extends Uint8Array {
    override toString(encoding?: string) {
      return pick(decoders, encoding)(this)
    }
  }

  function from(source: string | ArrayBuffer | ArrayLike<number>, ...rest: unknown[]): Buffer {
    const bytes = typeof source === 'string' ? pick(encoders, rest[0] as string)(source) : source
    return Reflect.construct(Buffer, [bytes, ...rest])
  }

  return Object.assign(Buffer, {
    from,
    isBuffer: (value: unknown) => value instanceof Buffer,
    byteLength: (text: string, encoding?: string) => from(text, encoding).length,
  })
}
