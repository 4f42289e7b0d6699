import fs from 'node:fs'
import { expect, test } from 'vitest'
import { createFolder } from '../folder.fixture'
import { createCoreRuntimeStager, SHARED_ASSETS } from './runtime-stager'

const MARKER = 'stable/current/.runtime-ready.json'
const STAGED = 'stable/current/win32-x64'
const BINARIES = [
  'crashpad_handler.exe',
  'orvo-crash-uploader.exe',
  'ovcore.exe',
  'vcruntime140.dll',
]

function setUp(arch: NodeJS.Architecture = 'x64') {
  const folder = createFolder()
  const names = [...BINARIES.map(name => `win32-x64/${name}`), ...SHARED_ASSETS]
  folder.write(Object.fromEntries(names.map(name => [`bundle/${name}`, name])))
  const corePath = folder.at('bundle/win32-x64/ovcore.exe')
  const source = {
    corePath,
    portableDir: '/managed',
    pipCacheDir: '/pip',
    runtimeArchivesDisposable: true,
  }
  const stager = createCoreRuntimeStager({
    runtimeRoot: folder.at('stable'),
    platform: 'win32',
    arch,
  })
  return { ...folder, stage: () => stager.stage(source), isCurrent: () => stager.isCurrent(source) }
}

test('stages the core with what it needs, as a new file, and leaves the runtimes where they are', async () => {
  const { at, write, read, stage, isCurrent } = setUp()
  write({ [`${STAGED}/pelqo.exe`]: 'legacy', [`${STAGED}/ovcore.exe`]: 'has run' })
  fs.linkSync(at(`${STAGED}/ovcore.exe`), at('same-inode'))
  expect(await isCurrent()).toBe(false)
  expect(await stage()).toEqual({
    corePath: at(`${STAGED}/ovcore.exe`),
    coreArgs: ['daemon'],
    pipCacheDir: '/pip',
    runtimeDir: '/managed',
    portableDir: '/managed',
    portableRuntimeId: null,
  })
  expect(fs.readdirSync(at(STAGED))).toEqual(BINARIES)
  expect(read('same-inode')).toBe('has run')
  expect(await isCurrent()).toBe(true)
})

test('a platform without companions gets none, and a marker that names one is not its own', async () => {
  const { write, read, stage, isCurrent } = setUp('arm64')
  await stage()
  const marker = JSON.parse(read(MARKER))
  expect(marker.binaries).toMatchObject({
    crashpad: null,
    crashUploader: null,
    appLocalRuntime: null,
  })
  expect(await isCurrent()).toBe(true)
  write({ [MARKER]: { ...marker, binaries: { ...marker.binaries, crashpad: {} } } })
  expect(await isCurrent()).toBe(false)
})

const CHANGES: [string, (folder: ReturnType<typeof setUp>) => void][] = [
  ['a touched core', ({ at }) => fs.utimesSync(at('bundle/win32-x64/ovcore.exe'), 1, 1)],
  ['a damaged copy', ({ write }) => write({ 'stable/current/builtin_skills.zip': 'x' })],
  ['a deleted copy', ({ at }) => fs.rmSync(at(`${STAGED}/vcruntime140.dll`))],
  [
    'an older marker',
    ({ read, write }) => write({ [MARKER]: { ...JSON.parse(read(MARKER)), schemaVersion: 4 } }),
  ],
]

test.for(CHANGES)('%s is not current', async ([, change]) => {
  const folder = setUp()
  await folder.stage()
  change(folder)
  expect(await folder.isCurrent()).toBe(false)
})

test.for([
  [
    'win32-x64/crashpad_handler.exe',
    'missing or invalid Crashpad handler: crashpad_handler.exe',
    true,
  ],
  ['builtin_skills.zip', 'missing core shared asset or invalid file: builtin_skills.zip', false],
] as const)('an empty %s fails the staging', async ([file, message, isUntouched]) => {
  const { at, write, stage } = setUp()
  await stage()
  write({ [`bundle/${file}`]: '' })
  await expect(stage()).rejects.toThrow(message)
  expect(fs.existsSync(at(MARKER))).toBe(isUntouched)
})
