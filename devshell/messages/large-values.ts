/**
 * Carries the bytes of large values between the main process and pages. In messages of the DevTools protocol they would
 * be text, for which Chromium needs up to a second a megabyte, and at 100 MB it closes the connection. No network is
 * involved, so that a page's content security policy has no say.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { messageFolder } from '../chromium/browser.ts'
import type { Page } from '../page/page.ts'

/** Chromium gets slower with larger pieces, which it hands from process to process in a way of their own. */
const PIECE_BYTES = 48 * 1024

/** Chromium reads the bytes itself, from files that are there until `use` has ended. */
export async function lendFiles(
  bytes: Uint8Array[],
  use: (files: string[]) => Promise<unknown>,
): Promise<void> {
  const folder = messageFolder()
  const files = bytes.map(() => path.join(folder, randomUUID()))
  try {
    // Written at once, since the client may change its values as soon as it has sent them.
    fs.mkdirSync(folder, { recursive: true, mode: 0o700 })
    for (const [index, file] of files.entries()) fs.writeFileSync(file, bytes[index]!)
    await use(files.map(toLinuxPath))
  } finally {
    for (const file of files) fs.rmSync(file, { force: true })
  }
}

/** Under Wine the client sees Chromium's files on a drive of their own. */
const toLinuxPath = (file: string) =>
  /^Z:/i.test(file) ? file.slice('Z:'.length).replaceAll('\\', '/') : file

/** Reads a page's Blob, which holds values of these sizes. The page may do something else meanwhile. */
export async function readBytes(
  page: Page,
  objectId: string,
  sizes: number[],
): Promise<Uint8Array[]> {
  const { uuid } = await page.send('IO.resolveBlob', { objectId })
  const handle = `blob:${uuid}`
  const all: Uint8Array[] = []
  for (const size of sizes) {
    const bytes = new Uint8Array(size)
    for (let at = 0; at < size; ) {
      const piece = { handle, size: Math.min(PIECE_BYTES, size - at) }
      const { data } = await page.send('IO.read', piece)
      if (!data) throw new Error('The page has ended before all of its message was there')
      at += Buffer.from(bytes.buffer, at).write(data, 'base64')
    }
    all.push(bytes)
  }
  page.order('IO.close', { handle })
  page.order('Runtime.releaseObject', { objectId })
  return all
}
