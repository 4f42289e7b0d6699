import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createUserConfigManager } from './user-config'

let settingsPath: string
let lines: string[]
beforeEach(() => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'user-config-'))
  settingsPath = path.join(folder, 'desktop', 'user-config.json')
  lines = []
  return () => fs.rmSync(folder, { recursive: true })
})

const open = () => createUserConfigManager({ settingsPath, log: line => lines.push(line) })

function storeFile(content: string) {
  fs.mkdirSync(path.dirname(settingsPath), { recursive: true })
  fs.writeFileSync(settingsPath, content)
}

test('settings outlive the client, and only accepted ones are stored', () => {
  const config = open()
  expect(config.merge({ locale: 'de', lastVMId: '', theme: 'dark' })).toBe(true)
  expect(config.set('lastVMId', 'vm-1')).toBe(true)
  expect(config.set('theme', 'dark')).toBe(false)
  expect(config.set('locale', 7)).toBe(false)

  expect(open().getAll()).toEqual({ locale: 'de', lastVMId: 'vm-1' })
  expect(JSON.parse(fs.readFileSync(settingsPath, 'utf8'))).toEqual({
    version: 1,
    config: { locale: 'de', lastVMId: 'vm-1' },
  })
  expect(lines).toEqual([
    'set ok key=lastVMId',
    'set rejected key=theme',
    'set rejected key=locale',
  ])
})

test.each([null, 'locale', ['de'], {}, { lastVMId: '' }, { theme: 'dark' }])(
  'a patch without anything acceptable writes nothing: %j',
  patch => {
    expect(open().merge(patch)).toBe(false)
    expect(fs.existsSync(settingsPath)).toBe(false)
  },
)

test.each([
  [
    '{"version":1,"config":{"lastVMId":"","locale":"de","theme":"x"}}',
    { lastVMId: '', locale: 'de' },
  ],
  ['{"version":1,"config":{"lastVMId":7}}', {}],
  ['{"version":2,"config":{"locale":"de"}}', {}],
  ['{"version":1,"config":["de"]}', {}],
  ['{"version":1,"config":null}', {}],
  ['null', {}],
])('reads %s', (content, expected) => {
  storeFile(content)
  expect(open().getAll()).toEqual(expected)
  expect(lines).toEqual([])
})

test('a damaged file reads as empty, with a line in the log', () => {
  storeFile('{"version":1,')
  expect(open().get('locale')).toBeUndefined()
  expect(lines).toEqual([expect.stringMatching(/^read failed, fallback empty: ./)])
})

test('a failed write keeps the settings from before', () => {
  const config = open()
  config.merge({ locale: 'de' })
  fs.rmSync(settingsPath)
  fs.mkdirSync(path.join(settingsPath, 'in the way'), { recursive: true })

  expect(config.merge({ locale: 'fr' })).toBe(false)
  expect(config.set('locale', 'fr')).toBe(false)
  expect(config.getAll()).toEqual({ locale: 'de' })
  expect(lines).toEqual([
    expect.stringMatching(/^merge failed: ./),
    expect.stringMatching(/^set failed key=locale: ./),
  ])
})
