import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openSheets } from './backend'

/** Stands in for the sidecar: it behaves as the draft, or else the file, says. */
const SIDECAR = `
  const { parentPort, workerData: { file, draft } } = require('node:worker_threads')
  const order = Buffer.from(draft ?? file).toString()
  if (order === 'throw') throw new Error('broken')
  if (order === 'exit') process.exit(1)
  if (order === 'fill') for (const all = []; ; ) all.push(Array(1000).fill(all.length))
  while (order === 'hang');
  parentPort.postMessage(order === 'refuse' ? { code: 'corrupted', message: '' } : { bytes: file })`

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sidecar-'))
const sidecar = path.join(folder, 'xlsx-sidecar.exe')
fs.writeFileSync(sidecar, SIDECAR)
afterAll(() => fs.rmSync(folder, { recursive: true }))

const bytesOf = (text: string) => new TextEncoder().encode(text)
const open = (order: string) =>
  openSheets({ bytes: bytesOf(order), extension: 'xlsx', editable: true, tellPage() {} }, sidecar, {
    maxOldGenerationSizeMb: 32,
    maxYoungGenerationSizeMb: 8,
  })

test.each([
  ['throw', { message: 'broken' }],
  ['exit', { message: 'the sidecar ended early' }],
  ['fill', { code: 'too_large' }],
  ['refuse', { code: 'corrupted' }],
])('a sidecar that does "%s" fails that open or save alone', async (order, error) => {
  await expect((await open(order)).content()).rejects.toMatchObject(error)
  const backend = await open('sound')
  await expect(backend.serialize(bytesOf(order))).rejects.toMatchObject(error)
  expect((await backend.serialize(bytesOf('again'))).bytes).toEqual(bytesOf('sound'))
})

test('a sidecar at work ends with the view', async () => {
  const backend = await open('hang')
  const reading = backend.content()
  backend.dispose!()
  await expect(reading).rejects.toThrow('ended early')
  await expect(backend.serialize(bytesOf('late'))).rejects.toThrow('closed')
})
