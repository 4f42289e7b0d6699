/*
 * Runs `openSheets` against a small script in a temporary folder that takes the place of the real
 * sidecar. The script finds its order in the bytes on its standard input, so a test picks the
 * behaviour by the text it passes as workbook or draft. A draft goes before the file, which lets a
 * sound workbook meet a failing save.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openSheets } from './backend'
import { REFUSED } from './refusal'

/** Stands in for the sidecar: it behaves as the draft, or else the file, says. */
const SIDECAR = `
  const input = require('node:fs').readFileSync(0)
  const file = input.subarray(0, process.argv[3])
  const order = String(input.subarray(file.length)) || String(file)
  if (order === 'throw') throw new Error('broken')
  if (order === 'fill') for (const all = []; ; ) all.push(Array(1000).fill(all.length))
  if (order === 'split') 'A1 '.repeat(1e7).split(' ')
  while (order === 'hang');
  if (order === 'refuse') process.exitCode = ${REFUSED}
  process.stdout.write(order === 'refuse' ? '{"code":"corrupted","message":""}' : file)`

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sidecar-'))
const sidecar = path.join(folder, 'xlsx-sidecar.exe')
fs.writeFileSync(sidecar, SIDECAR)
afterAll(() => fs.rmSync(folder, { recursive: true }))

const bytesOf = (text: string) => new TextEncoder().encode(text)
/**
 * The heap is small so that `fill` and `split` soon exhaust it.
 */
const open = (order: string, ms = 60_000) =>
  openSheets(
    { bytes: bytesOf(order), extension: 'xlsx', editable: true, runInPage: async () => {} },
    sidecar,
    { limits: { ms, heapMib: 64 } },
  )

test.each([
  ['throw', { message: 'the sidecar ended early' }],
  ['fill', { code: 'too_large' }],
  ['split', { code: 'too_large' }],
  ['refuse', { code: 'corrupted' }],
])('a sidecar that does "%s" fails that open or save alone', async (order, error) => {
  await expect((await open(order)).content()).rejects.toMatchObject(error)
  const backend = await open('sound')
  await expect(backend.serialize(bytesOf(order))).rejects.toMatchObject(error)
  // The script returns the file for any order it doesn't know, so the draft 'again' yields
  // 'sound'.
  expect((await backend.serialize(bytesOf('again'))).bytes).toEqual(bytesOf('sound'))
})

test('the page gets a large workbook in messages of limited size', async () => {
  const workbook = 'a'.repeat(5_000_000)
  const backend = await open(workbook)
  await backend.content()
  const messages: Uint8Array[] = []
  do messages.push(backend.answer!(null) as Uint8Array)
  while (messages.at(-1)!.length)
  // 32 pieces of 64 KiB make 2,097,152 bytes, so this workbook needs at least three messages.
  expect(Math.max(...messages.map(one => one.length))).toBeLessThan(3_000_000)
  expect(Buffer.concat(messages).toString() === workbook).toBe(true)
})

test('a sidecar that never ends is ended', async () => {
  // A killed process closes with a null status, which is neither 0, 1 nor `REFUSED` and so counts
  // as a reached limit.
  await expect((await open('hang', 1000)).content()).rejects.toMatchObject({ code: 'too_large' })
})

test('a sidecar at work ends with the view', async () => {
  const backend = await open('hang')
  const reading = backend.content()
  backend.dispose!()
  await expect(reading).rejects.toThrow()
  await expect(backend.serialize(bytesOf('late'))).rejects.toThrow('closed')
})
