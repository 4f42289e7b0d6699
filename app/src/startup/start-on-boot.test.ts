/*
 * Runs the start-on-boot manager against a fake Electron app whose login item is a plain object,
 * and a preference file in a temporary folder. A test sets up the item or the file, calls the
 * manager, and then compares what it returns with what the item and the file hold. Those two are
 * deliberately separate: the item is what the system does, the file is what was decided earlier.
 * Each call to manager builds a new one, so whatever carries over between calls has gone through
 * the item or the file.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createStartOnBootManager, type StartOnBootOptions } from './start-on-boot'

let settingsPath: string
/** The system's login item as last set; `stuck` keeps it as it is. */
let item: {
  openAtLogin: boolean
  path?: string
  stuck?: boolean
  /**
   * When false it overrules openAtLogin on Windows: the entry exists but will not be run.
   */
  executableWillLaunchAtLogin?: boolean
}

beforeEach(() => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'boot-'))
  // The desktop folder is not created here, so saving a preference has to create it first.
  settingsPath = path.join(folder, 'desktop', 'app-preferences.json')
  item = { openAtLogin: false }
  // Vitest runs a function returned from beforeEach as the cleanup after that test.
  return () => fs.rmSync(folder, { recursive: true })
})

function manager(options: Partial<StartOnBootOptions> = {}, isPackaged = true) {
  const app = {
    isPackaged,
    getLoginItemSettings: () => ({ ...item, status: 'enabled' }),
    // Merges into the shared item, so a test can inspect what was set. A stuck item drops the
    // settings without an error, which the manager can notice only by reading the item back.
    setLoginItemSettings: (settings: object) => void (item.stuck || Object.assign(item, settings)),
  } as unknown as StartOnBootOptions['app']
  // The options come last, so a test can replace the macOS default.
  return createStartOnBootManager({ app, settingsPath, platform: 'darwin', ...options })
}

const preference = () => JSON.parse(fs.readFileSync(settingsPath, 'utf8')).startOnBoot

test('the user switches it on and the choice is remembered', async () => {
  const windows = manager({ platform: 'win32', execPath: 'C:\\Program Files\\Orvodesk.exe' })
  expect(await windows.setEnabled(true)).toEqual({
    supported: true,
    enabled: true,
    platform: 'win32',
  })
  // The quotes are part of the registered path, which contains a space and would otherwise be
  // split there when run as a command line.
  expect(item).toMatchObject({
    path: '"C:\\Program Files\\Orvodesk.exe"',
    name: 'Orvodesk',
    args: [],
    enabled: true,
  })
  expect(preference()).toEqual({ initialized: true, userConfigured: true, source: 'user' })
})

test('an item that the user switched off in the Task Manager counts as off', () => {
  item = { openAtLogin: true, executableWillLaunchAtLogin: false }
  expect(manager({ platform: 'win32' }).getStatus().enabled).toBe(false)
})

test('a system that keeps its own mind is reported and nothing is remembered', async () => {
  item.stuck = true
  await expect(manager().setEnabled(true)).rejects.toMatchObject({
    code: 'START_ON_BOOT_UPDATE_FAILED',
    status: { enabled: false },
  })
  // The choice is saved only once the system has accepted it, so a refused change leaves no file
  // that claims otherwise.
  expect(fs.existsSync(settingsPath)).toBe(false)
})

// The development run keeps the supported macOS default, so being unpackaged is the sole reason
// for its refusal.
test.each([
  ['Linux', { platform: 'linux' as const }, true, 'UNSUPPORTED_PLATFORM'],
  ['a development run', {}, false, 'UNPACKAGED_APP'],
])('%s has no such switch', async (_, options, isPackaged, reason) => {
  const unsupported = manager(options, isPackaged)
  expect(unsupported.getStatus()).toMatchObject({ supported: false, reason })
  await expect(unsupported.setEnabled(true)).rejects.toMatchObject({ code: reason })
  // Setting the switch rejects, but the default at launch is passed over quietly, so that start-up
  // can go on.
  expect(unsupported.initializeDefault({ hadExistingIdentity: false })).toEqual({
    action: 'skipped',
  })
})

test('only true and false are accepted', async () => {
  await expect(manager().setEnabled('true')).rejects.toMatchObject({ code: 'INVALID_ARGUMENT' })
})

test('a fresh installation on macOS starts with the computer, once', () => {
  expect(manager().initializeDefault({ hadExistingIdentity: false })).toMatchObject({
    action: 'default-enabled',
    status: { enabled: true, systemStatus: 'enabled' },
  })
  // Stands for the user removing the item in the system settings. The saved preference says the
  // default was already applied, so the next launch does not switch it on again.
  item.openAtLogin = false
  const again = manager().initializeDefault({ hadExistingIdentity: true })
  expect([again.action, item.openAtLogin]).toEqual(['already-initialized', false])
})

test('an older installation keeps what the user had', () => {
  // With an existing identity and no preference file, the item is left alone and just the decision
  // is saved, so that later launches do not treat this as a fresh installation.
  const { action } = manager().initializeDefault({ hadExistingIdentity: true })
  expect([action, item.openAtLogin, preference().source]).toEqual([
    'legacy-preserved',
    false,
    'legacy-migration',
  ])
})

// A version that is not known, broken JSON, and valid JSON that is not an object. All three run as
// a fresh installation, which would otherwise switch the item on.
test.each(['{"version":2,"startOnBoot":{"initialized":true,"userConfigured":true}}', '{', 'null'])(
  'an unknown preference file %s changes nothing',
  content => {
    fs.mkdirSync(path.dirname(settingsPath))
    fs.writeFileSync(settingsPath, content)
    const { action } = manager().initializeDefault({ hadExistingIdentity: false })
    expect([action, item.openAtLogin]).toEqual(['invalid-preference', false])
    // The file is compared as text, so even rewriting the same data in another form would fail.
    expect(fs.readFileSync(settingsPath, 'utf8')).toBe(content)
  },
)
