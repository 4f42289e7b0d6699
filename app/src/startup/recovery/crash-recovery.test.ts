import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { attachRendererCrashRecovery } from './crash-recovery'
import { createGpuCrashPolicy, readGpuDisabled, writeGpuDisabled } from './gpu-policy'

test('a crashed page is reloaded three times in a minute, then given up', () => {
  const reload = vi.fn()
  const webContents = Object.assign(new EventEmitter(), { reload })
  const window = { isDestroyed: () => false, webContents } as unknown as BrowserWindow
  const onGiveUp = vi.fn()
  let now = 0
  attachRendererCrashRecovery(window, { now: () => now, onGiveUp })
  const crash = (seconds: number, reason = 'crashed') => {
    now = seconds * 1000
    webContents.emit('render-process-gone', {}, { reason, exitCode: 1 })
    return reload.mock.calls.length
  }
  expect([crash(0), crash(5, 'clean-exit'), crash(10), crash(20)]).toEqual([1, 1, 2, 3])
  expect(crash(30)).toBe(3)
  expect(onGiveUp).toHaveBeenCalledExactlyOnceWith({ reason: 'crashed', exitCode: 1 })
  expect(crash(61)).toBe(4)
})

test('the third crash of the graphics process turns it off for the next launch', () => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'gpu-policy-'))
  const filePath = path.join(folder, 'new', 'gpu-state.json')
  const policy = createGpuCrashPolicy()
  const record = (...exitCodes: number[]) => exitCodes.map(policy.record)
  expect(record(5, 5)).toEqual(['continue', 'continue'])
  expect(record(34, 34)).toEqual(['continue', 'continue']) // the driver was replaced
  expect(record(5, 5)).toEqual(['disable-next-launch', 'disable-next-launch'])

  expect(readGpuDisabled(filePath)).toBe(false)
  writeGpuDisabled(filePath, true)
  expect(fs.readFileSync(filePath, 'utf8')).toBe('{"disabled":true}')
  expect(readGpuDisabled(filePath)).toBe(true)
  for (const damaged of ['{"disabled":"true"}', '{"disabled":', 'null']) {
    fs.writeFileSync(filePath, damaged)
    expect(readGpuDisabled(filePath)).toBe(false)
  }
  writeGpuDisabled(path.join(filePath, 'below-a-file'), true)
  fs.rmSync(folder, { recursive: true })
})
