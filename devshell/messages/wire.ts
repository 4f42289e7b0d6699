/**
 * How values cross between the main process and a page: as text, with the bytes of large ones beside it. Like Electron's
 * cloning, except for cycles.
 */

/** What large-values.ts carries. */
export interface Message {
  text: string
  bytes: Uint8Array[]
}

/** Bytes as base64, or their number among those beside the text. */
type Place = string | number
type Kind = [pack: (value: never) => unknown, unpack: (data: never) => unknown]

/**
 * Makes and reads one message; `beside` has its bytes. Without it everything is in the text, as synchronous messages need.
 * Also sent into pages as text, so it uses nothing from outside.
 */
export function createWire(beside?: Uint8Array[]) {
  /** From here on, the bytes alone are quicker in spite of the longer way. */
  const LONGEST_TEXT = 100 * 1024
  const kinds: Record<string, Kind> = {
    Undefined: [() => null, () => undefined],
    Number: [String, Number], // NaN and the infinities, which JSON lacks
    BigInt: [String, BigInt],
    Date: [(date: Date) => date.getTime(), (time: number) => new Date(time)],
    RegExp: [
      ({ source, flags }: RegExp) => [source, flags],
      ([source, flags]: [string, string]) => new RegExp(source, flags),
    ],
    Error: [
      ({ name, message, stack }: Error) => ({ name, message, stack }),
      ({ message, ...rest }: Error) => Object.assign(new Error(message), rest),
    ],
    Array: [(list: unknown[]) => list.map(pack), (list: unknown[]) => list.map(unpack)],
    Object: [
      (object: object) => Object.entries(object).map(([name, value]) => [name, pack(value)]),
      (list: [string, unknown][]) =>
        Object.fromEntries(list.map(([name, data]) => [name, unpack(data)])),
    ],
    Map: [(map: Map<unknown, unknown>) => pack([...map]), data => new Map(unpack(data) as [])],
    Set: [(set: Set<unknown>) => pack([...set]), data => new Set(unpack(data) as [])],
    ArrayBuffer: [
      (buffer: ArrayBuffer) => put(new Uint8Array(buffer)),
      (place: Place) => take(place).buffer,
    ],
  }

  function pack(value: unknown): unknown {
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value
    if (Number.isFinite(value)) return value
    const name = Object.prototype.toString.call(value).slice(8, -1)
    if (ArrayBuffer.isView(value))
      return [name, put(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))]
    if (!kinds[name]) throw new Error('An object could not be cloned.')
    return [name, kinds[name][0](value as never)]
  }

  function unpack(data: unknown): unknown {
    if (!Array.isArray(data)) return data
    const [name, packed] = data
    if (kinds[name]) return kinds[name][1](packed as never)
    const View = globalThis[name as 'Uint8Array']
    return new View(take(packed).buffer)
  }

  function put(bytes: Uint8Array): Place {
    if (!beside || bytes.length <= LONGEST_TEXT) return toBase64(bytes)
    return beside.push(bytes) - 1
  }
  const take = (place: Place) => (typeof place === 'string' ? fromBase64(place) : beside![place]!)

  // Chromium has `Uint8Array.toBase64`; Node.js 24 does not.
  function toBase64(bytes: Uint8Array): string {
    const { buffer, byteOffset, byteLength } = bytes
    if (!globalThis.Buffer) return (bytes as unknown as { toBase64(): string }).toBase64()
    return Buffer.from(buffer, byteOffset, byteLength).toString('base64')
  }
  function fromBase64(text: string): Uint8Array {
    if (globalThis.Buffer) return new Uint8Array(Buffer.from(text, 'base64'))
    return (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(text)
  }

  return {
    /** `change` gets every text in the value. */
    toText(value: unknown, change?: (text: string) => string): string {
      const text = JSON.stringify(
        pack(value),
        change && ((_name, part) => (typeof part === 'string' ? change(part) : part)),
      )
      if (!beside || text.length <= LONGEST_TEXT) return text
      beside.push(new TextEncoder().encode(text))
      return ''
    },
    fromText: (text: string) => unpack(JSON.parse(text || new TextDecoder().decode(beside!.pop()))),
  }
}

export const { toText, fromText } = createWire()

export function toMessage(value: unknown, change?: (text: string) => string): Message {
  const bytes: Uint8Array[] = []
  return { text: createWire(bytes).toText(value, change), bytes }
}

export const fromMessage = ({ text, bytes }: Pick<Message, 'text'> & Partial<Message>) =>
  createWire(bytes).fromText(text)
