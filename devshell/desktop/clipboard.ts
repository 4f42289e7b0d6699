/** The played system's clipboard. A test copies something as the client would, with `clipboard.write`. */
import { EventEmitter } from 'node:events'
import type { Clipboard } from 'electron'
import { shellObject } from '../shell-object.ts'

type Payload = string | Blob | Promise<string | Blob>

export const ClipboardItem = class {
  readonly #payloads: Record<string, Payload>
  readonly types: string[]

  constructor(payloads: Record<string, Payload>) {
    this.#payloads = payloads
    this.types = Object.keys(payloads)
  }

  async getType(type: string) {
    if (!this.types.includes(type)) throw new Error(`The type '${type}' was not found`)
    return new Blob([await this.#payloads[type]!], { type })
  }
} as unknown as typeof import('electron').ClipboardItem

/** For the stand-ins of the system's libraries: emits `change` after each copy. */
export const clipboardEvents = new EventEmitter()
export const clipboardSequence = () => sequence

let sequence = 1
let items: Electron.ClipboardItem[] = []

export const clipboard: Clipboard = shellObject<Clipboard>('clipboard', {
  clear: () => copy([]),
  has: async type => holderOf(type) !== undefined,
  read: async () => [...items],
  readText: async () => (await holderOf('text/plain')?.getType('text/plain'))?.text() ?? '',
  write: async data => copy(data),
  writeText: async text => copy([new ClipboardItem({ 'text/plain': text })]),
})

function holderOf(type: string) {
  return items.find(({ types }) => types.includes(type))
}

function copy(data: Electron.ClipboardItem[]) {
  items = [...data]
  sequence++
  clipboardEvents.emit('change')
}
