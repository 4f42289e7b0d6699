import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { WindowsTarnEntryConfig } from '../../../foundation/cloud-config'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { FILE_DROP_CONFIG_FILENAME, HOOK_FILENAME } from './contract'
import { cleanupFileDropHookBackups } from './hook-backups'
import { createNativeConfig } from './native-config'

const HOUR_MS = 3_600_000

test('the hook stays off while the cloud is away, and its file is renewed before it runs out', async () => {
  const nativeRoot = path.join(scratchFolder(), 'native')
  const read = () =>
    JSON.parse(fs.readFileSync(path.join(nativeRoot, FILE_DROP_CONFIG_FILENAME), 'utf8'))
  let cloud: WindowsTarnEntryConfig | null = null
  const schedule = vi.fn()
  const config = createNativeConfig({
    nativeRoot,
    schedule,
    resolveConfig: async () => cloud,
    isQuitting: () => false,
  })
  const runNext = () => schedule.mock.lastCall![0]()

  await config.disable()
  await config.refreshFileDropConfig()
  for (let attempt = 0; attempt < 4; attempt++) await runNext()
  expect(read()).toMatchObject({
    enabled: false,
    allowedExtensions: [],
    configExpiresAt: read().configUpdatedAt,
  })
  expect(config.current()).toBeUndefined()

  cloud = {
    enabled: true,
    allowedExtensions: ['pdf'],
    quickIssues: [],
    speedBallTrigger: '',
    smallWindowMode: '',
  }
  await runNext()
  cloud = null
  await runNext()
  const configExpiresAt = read().configUpdatedAt + 24 * HOUR_MS
  expect(read()).toMatchObject({ enabled: true, allowedExtensions: ['pdf'], configExpiresAt })
  expect(config.current()).toBeDefined()
  expect(schedule.mock.calls.map(([, delay]) => delay)).toEqual([
    5000,
    10_000,
    20_000,
    30_000,
    30_000,
    12 * HOUR_MS,
    5000,
  ])
  expect(fs.readdirSync(nativeRoot)).toEqual([FILE_DROP_CONFIG_FILENAME])
})

test('backups of the hook go only once the library itself is in place', async () => {
  const folder = scratchFolder()
  const id = '0A1B2C3D-0000-4000-8000-00000000000F'
  const others = [`${HOOK_FILENAME}.old.${id}`, `${HOOK_FILENAME}.old.{${id}}.keep`]
  for (const name of [...others, `${HOOK_FILENAME}.old.{${id}}`])
    fs.writeFileSync(path.join(folder, name), '')
  await expect(cleanupFileDropHookBackups(folder, () => {})).rejects.toThrow('ENOENT')
  expect(fs.readdirSync(folder)).toHaveLength(3)

  fs.writeFileSync(path.join(folder, HOOK_FILENAME), '')
  await cleanupFileDropHookBackups(folder, () => {})
  expect(fs.readdirSync(folder).sort()).toEqual([HOOK_FILENAME, ...others])
})
