/**
 * Reads ranges of a file through a small cache of blocks, so that thousands of short reads that
 * lie close together cost a few system calls.
 */
import fs from 'node:fs'

const BLOCK_BYTES = 256 * 1024
const CACHED_BLOCKS = 8

export type BlockReader = Awaited<ReturnType<typeof openBlockReader>>

export async function openBlockReader(filePath: string) {
  const file = await fs.promises.open(filePath)
  const { size } = await file.stat().catch(async error => {
    await file.close()
    throw error
  })
  const blocks = new Map<number, Promise<Buffer>>()

  /** The range in pieces. They share memory with the cache and must not be changed. */
  async function* pieces(start: number, length: number): AsyncGenerator<Buffer> {
    const end = start + length
    for (let position = start; position < end; ) {
      const offset = position % BLOCK_BYTES
      const piece = (await blockAt(position - offset)).subarray(offset, offset + end - position)
      if (piece.length === 0) throw new Error('unexpected end of file')
      position += piece.length
      yield piece
    }
  }

  async function read(start: number, length: number): Promise<Buffer> {
    const all = []
    for await (const piece of pieces(start, length)) all.push(piece)
    return all.length === 1 ? all[0]! : Buffer.concat(all)
  }

  function blockAt(position: number): Promise<Buffer> {
    const cached = blocks.get(position)
    if (cached) return cached
    if (blocks.size === CACHED_BLOCKS) blocks.delete(blocks.keys().next().value!)
    const block = load(position)
    blocks.set(position, block)
    block.catch(() => blocks.delete(position)) // the caller gets the error, and may try again
    return block
  }

  async function load(position: number): Promise<Buffer> {
    if (position >= size) return Buffer.alloc(0)
    const block = Buffer.allocUnsafe(BLOCK_BYTES)
    const { bytesRead } = await file.read(block, 0, BLOCK_BYTES, position)
    return block.subarray(0, bytesRead)
  }

  return { size, pieces, read, close: () => file.close() }
}

/** The same interface for a file that is in memory already. */
export function memoryReader(bytes: Buffer): BlockReader {
  async function read(start: number, length: number) {
    if (start + length > bytes.length) throw new Error('unexpected end of file')
    return bytes.subarray(start, start + length)
  }

  async function* pieces(start: number, length: number) {
    for (let done = 0; done < length; done += BLOCK_BYTES) {
      yield await read(start + done, Math.min(BLOCK_BYTES, length - done))
    }
  }

  return { size: bytes.length, pieces, read, close: async () => {} }
}
