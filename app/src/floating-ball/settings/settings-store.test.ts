/*
 * Exercises the settings rules and the store against real files, with a scratch folder for each
 * store. The first tests check normalization in memory; the later ones change settings through the
 * store and compare its answer with what lies on disk. Failures are provoked by putting a
 * directory where the file belongs, which blocks both reading and replacing it.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import {
  DEFAULT_PROFILE,
  DEFAULT_SETTINGS,
  ensureProfile,
  normalizeFloatingBallSettings,
} from './profiles'
import { createFloatingBallSettings } from './settings-store'

/**
 * Pads with 'a', so index 0 gives 63 letters and a '0'. The letters matter: the upper-case row
 * needs a key that changes with its case.
 */
const keyOf = (index: number) => index.toString(16).padStart(64, 'a')
const KEY = keyOf(0)
/**
 * Just the fields for which acceptProfile has no default.
 */
const LEAST = { enabled: false, screenshotPrompt: null, position: null }
const POSITION = { displayId: '1', edge: 'left', yRatio: 0.5 }
const fileWith = (profile: object, version = 4) => ({
  version,
  profiles: { [KEY]: { ...LEAST, ...profile } },
})
/**
 * Zero-padded keys never equal KEY, so a change to KEY on top of 128 of them adds the 129th.
 */
const profiles = (count: number) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, index) => [String(index).padStart(64, '0'), LEAST]),
  )

/**
 * Without content even the 'desktop' folder is missing, and the first write has to create it.
 */
function openStore(content?: object) {
  const file = path.join(scratchFolder(), 'desktop', 'floating-ball.json')
  if (content) {
    fs.mkdirSync(path.dirname(file))
    fs.writeFileSync(file, JSON.stringify(content))
  }
  const store = createFloatingBallSettings(file)
  // The void matters: Object.assign returns the profile, which the store would otherwise take for
  // replacement settings.
  const change = (fields: object, key = KEY, trace?: (line: string) => void) =>
    store.update(settings => void Object.assign(ensureProfile(settings, key), fields), { trace })
  // Reads the disk, not the store's memory.
  return { file, store, change, stored: () => JSON.parse(fs.readFileSync(file, 'utf8')) }
}

test.each([
  ['an unknown version', fileWith({}, 5)],
  ['a profile without its switch', fileWith({ enabled: undefined })],
  ['a profile without a position', fileWith({ position: undefined })],
  ['a ratio above 1', fileWith({ position: { ...POSITION, xRatio: 1.5 } })],
  ['a pet id that is a path', fileWith({ selectedPetId: '../pet' })],
  ['half a channel pet', fileWith({ channelPetDefault: { petId: 'cat' } })],
  ['a key in upper case', { version: 4, profiles: { [KEY.toUpperCase()]: LEAST } }],
  ['129 profiles', { version: 4, profiles: profiles(129) }],
])('settings with %s read as the defaults', (_case, value) => {
  expect(normalizeFloatingBallSettings(value)).toEqual(DEFAULT_SETTINGS)
})

test.each([
  [{ petSizePx: 150, unknown: 1 }, {}],
  [
    { petSizePx: 232, petSelectionSource: null },
    { petSizePx: 232, petSelectionSource: null },
  ],
  [{ position: { ...POSITION, unknown: 1 } }, { position: POSITION }],
])('the profile %j is completed', (given, expected) => {
  // The strict comparison would also fail on an xRatio that is present but undefined.
  expect(normalizeFloatingBallSettings(fileWith(given)).profiles[KEY]).toStrictEqual({
    ...DEFAULT_PROFILE,
    enabled: false,
    petSelectionSource: 'user',
    ...expected,
  })
})

test('updates build on each other, and the first one creates the file', async () => {
  const { file, change, stored } = openStore()
  // Both changes are requested before either is written. If they started from the same settings,
  // the second write would lose petCollapsed.
  await Promise.all([change({ enabled: true, petCollapsed: true }), change({ enabled: false })])
  expect(stored().profiles[KEY]).toMatchObject({ enabled: false, petCollapsed: true })
  expect(fs.readdirSync(path.dirname(file))).toEqual(['floating-ball.json'])
})

test('an older file is backed up once, as it was read', async () => {
  const old = fileWith({ petSelectionSource: null }, 3)
  const { file, change, stored } = openStore(old)
  await change({ enabled: true })
  await change({ enabled: false })
  // The old file is compact JSON while the store writes indented text, so equality shows that the
  // bytes were kept. The second change must not replace the backup.
  expect(fs.readFileSync(`${file}.v3-backup`, 'utf8')).toBe(JSON.stringify(old))
  expect(stored()).toMatchObject({
    version: 4,
    profiles: { [KEY]: { petSelectionSource: 'user' } },
  })
})

// Three ways to a refusal: acceptSettings counts 129 profiles, 'yes' is no override, and 'someone'
// makes ensureProfile throw inside the mutator.
test.each([
  ['a 129th profile', 128, {}, KEY],
  ['a bad value', 1, { enabled: 'yes' }, KEY],
  ['a bad key', 1, {}, 'someone'],
])('%s is refused, and costs no other profile', async (_case, count, fields, key) => {
  const content = { version: 4, profiles: profiles(count) }
  const { change, stored } = openStore(content)
  expect(await change(fields, key)).toEqual({ ok: false, code: 'INVALID_ARGUMENT' })
  expect(stored()).toEqual(content)
})

test('a file that cannot be read at the start is never overwritten, and counts again once it can', async () => {
  const { file, store, change, stored } = openStore(fileWith({}))
  fs.renameSync(file, `${file}.held`)
  // Reading a directory fails with a code other than ENOENT, so the store stays unloaded instead
  // of taking the file for missing.
  fs.mkdirSync(file)
  const lines: string[] = []
  expect(await store.read()).toEqual(DEFAULT_SETTINGS)
  expect(await change({}, keyOf(1), line => lines.push(line))).toEqual({
    ok: false,
    code: 'INTERNAL',
  })
  // The update ended before any temporary file was opened.
  expect(lines.join()).not.toContain('stage=open')

  fs.rmdirSync(file)
  fs.renameSync(`${file}.held`, file)
  // An unloaded store tries to load again at each update, so the profile in the file survives
  // beside the new one.
  await change({}, keyOf(1))
  expect(Object.keys(stored().profiles)).toEqual([KEY, keyOf(1)])
})

test('a failed write names its stage, leaves nothing behind and changes nothing', async () => {
  const { file, store, change } = openStore()
  // Loads the defaults while the file is still missing; otherwise the directory made next would
  // stop the update at loading, before the rename.
  await store.read()
  fs.mkdirSync(path.join(file, 'in-the-way'), { recursive: true })
  const lines: string[] = []
  expect(await change({ enabled: false }, KEY, line => lines.push(line))).toEqual({
    ok: false,
    code: 'INTERNAL',
  })
  // The pattern leaves the error code open because it differs between systems.
  expect(lines.at(-1)).toMatch(
    /^persist stage=rename outcome=failed os_code=E[A-Z]+ syscall=rename$/,
  )
  expect(fs.readdirSync(path.dirname(file))).toEqual(['floating-ball.json'])

  fs.rmSync(file, { recursive: true })
  // An enabled of null, not false, shows that the failed change never reached the store's memory.
  expect(await change({})).toMatchObject({ value: { profiles: { [KEY]: { enabled: null } } } })
})
