import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createCurrentVmStore } from './current-vm'

const VM = '0123456789abcdef0123456789abcdef'

let storeFile: string
beforeEach(() => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'current-vm-'))
  storeFile = path.join(folder, 'identity', 'current-vm.json')
  return () => fs.rmSync(folder, { recursive: true })
})

test('the file holds the latest VM, and refused values leave it alone', () => {
  const store = createCurrentVmStore({ storeFile, now: () => Date.UTC(2026, 4, 4, 3, 2, 1) })
  expect(store.record(VM.replace('0', 'f'), false)).toBe(true)
  expect(store.record(VM, true)).toBe(true)
  for (const vmId of [VM.toUpperCase(), VM.slice(1), `${VM}\n`, [VM], undefined]) {
    expect(store.record(vmId, false)).toBe(false)
  }
  expect(store.record(VM, 'true')).toBe(false)

  expect(JSON.parse(fs.readFileSync(storeFile, 'utf8'))).toEqual({
    version: 2,
    vmId: VM,
    isProd: true,
    connectedAt: '2026-05-04T03:02:01.000Z',
  })
})

test('a write that fails is false, never an exception', () => {
  fs.mkdirSync(path.join(storeFile, 'in the way'), { recursive: true })
  expect(createCurrentVmStore({ storeFile }).record(VM, true)).toBe(false)
})
