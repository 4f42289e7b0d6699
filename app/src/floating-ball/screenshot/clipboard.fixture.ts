/** A clipboard for the monitors' tests, and a record of what a monitor has made of it. */
import type { ClipboardImage } from './image-store'

/** Enough of a PNG to tell its size. */
export function pngOf(width: number, height = 1, length = 24): Buffer {
  const png = Buffer.alloc(length)
  png.write('89504e470d0a1a0a0000000d49484452', 'hex')
  png.writeUInt32BE(width, 16)
  png.writeUInt32BE(height, 20)
  return png
}

export function sampleClipboard() {
  let content: Buffer | string = pngOf(999)
  const board = {
    sequence: 1,
    reads: 0,
    /** Runs once, in the middle of the next read. */
    duringRead: undefined as (() => void) | undefined,
    /** The statuses, and the width of each image. */
    heard: [] as (string | number)[],
    lent: [] as Buffer[],

    copy(next: Buffer | string) {
      content = next
      board.sequence++
    },
    onStatus: (status: string) => void board.heard.push(status),
    onImage({ bytes, width }: ClipboardImage) {
      board.heard.push(width)
      board.lent.push(bytes)
    },
    clipboard: {
      async read() {
        const [found, interruption] = [content, board.duringRead]
        board.reads++
        board.duringRead = undefined
        interruption?.()
        const types = [typeof found === 'string' ? 'text/plain' : 'image/png']
        const arrayBuffer = async () => new Uint8Array(Buffer.from(found)).buffer
        return [{ types, getType: async () => ({ arrayBuffer }) }] as never
      },
    },
  }
  return board
}
