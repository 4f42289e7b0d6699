import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import {
  CORE_EXE,
  parseCoreAddr,
  resolveCoreBinaries,
  resolveCoreDir,
  resolveOrvodeskStateDir,
} from './core-paths'
import { resolveBundledNativeLib, runtimeKey } from './native-library'

const here = process.cwd()

test.each([
  [{ HOME: '/home/ada' }, '/home/ada/.orvodesk'],
  [{ ORVODESK_HOME: ' /srv/ada ', HOME: '/home/ada' }, '/srv/ada/.orvodesk'],
  [{ HOME: ' ', USERPROFILE: '/users/ada' }, '/users/ada/.orvodesk'],
  [{}, `${here}/.orvodesk`],
  [{ HOME: '/home/ada', ORVODESK_STATE_DIR: '  ' }, '/home/ada/.orvodesk'],
  [{ HOME: '/home/ada', ORVODESK_STATE_DIR: ' ~ ' }, '/home/ada'],
  [{ HOME: '/home/ada', ORVODESK_STATE_DIR: '~/x/y' }, '/home/ada/x/y'],
  [{ HOME: '/home/ada', ORVODESK_STATE_DIR: '~x' }, `${here}/~x`],
  [{ HOME: '/home/ada', ORVODESK_STATE_DIR: 'state' }, `${here}/state`],
])('the state directory of %j', (env, expected) => {
  expect(resolveOrvodeskStateDir({ env })).toBe(path.resolve(expected))
})

test('the state directory in the form of Windows, and a given one', () => {
  const env = { USERPROFILE: 'C:\\Users\\ada', ORVODESK_STATE_DIR: '~/state' }
  expect(resolveOrvodeskStateDir({ env, pathModule: path.win32 })).toBe('C:\\Users\\ada\\state')
  expect(resolveOrvodeskStateDir({ env, homeDir: '/home/ada' })).toBe(
    path.resolve('/home/ada/state'),
  )
  expect(resolveOrvodeskStateDir({ env, stateRoot: 'given' })).toBe(path.resolve('given'))
})

test.each([
  [undefined, '127.0.0.1', 19798],
  ['  ', '127.0.0.1', 19798],
  [' localhost:1234 ', 'localhost', 1234],
  ['localhost', '127.0.0.1', 19798],
  [':1234', '127.0.0.1', 19798],
  ['localhost:http', 'localhost', 19798],
  ['LocalHost:1234', 'localhost', 1234],
  ['[::1]:1234', '::1', 1234],
  ['::1:1234', '::1', 1234],
])('the core address %j', (text, host, port) => {
  const core = parseCoreAddr({ ORVODESK_CORE_ADDR: text })
  expect(core).toEqual({ host, port, addr: new URL(`ws://${core.addr}`).host })
})

let folder: string
let locations: Parameters<typeof resolveCoreBinaries>[0] & object
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'core-paths-'))
  locations = {
    resourcesFolder: path.join(folder, 'installed'),
    applicationFolder: path.join(folder, 'app'),
    homeDir: path.join(folder, 'home'),
    env: { ORVODESK_HOME: path.join(folder, 'elsewhere') },
  }
  return () => fs.rmSync(folder, { recursive: true })
})

function addFile(...parts: string[]): string {
  const file = path.join(folder, ...parts)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, '')
  return file
}

test('the installed core wins over the staged one, and the developer’s own over both', () => {
  const installedRoot = path.join(folder, 'installed', 'bundled-ovcore')
  expect(resolveCoreBinaries(locations)).toBeNull()
  expect(resolveCoreDir(locations)).toBe(path.join(installedRoot, runtimeKey()))
  expect(resolveCoreDir({ ...locations, resourcesFolder: '' })).toBeNull()

  const staged = addFile('app', 'resources', 'bundled-ovcore', runtimeKey(), CORE_EXE)
  expect(resolveCoreBinaries(locations)).toMatchObject({
    corePath: staged,
    platformDir: path.dirname(staged),
    runtimeArchivesDisposable: false,
  })

  const installed = addFile('installed', 'bundled-ovcore', runtimeKey(), CORE_EXE)
  const runtimeHome = path.join(folder, 'home', '.orvodesk', 'runtime', runtimeKey())
  expect(resolveCoreBinaries(locations)).toEqual({
    corePath: installed,
    coreArgs: ['daemon'],
    bundleRoot: installedRoot,
    platformDir: path.dirname(installed),
    runtimeHome,
    runtimeDir: path.join(runtimeHome, 'managed'),
    portableDir: path.join(runtimeHome, 'managed'),
    runtimeArchivesDisposable: true,
    codexDir: path.join(runtimeHome, 'managed', 'orvo-harness'),
    bundledCodexDir: path.join(path.dirname(installed), 'orvo-harness'),
  })

  const own = addFile('build', 'ovcore-debug')
  const withOwn = (file: string) => ({
    ...locations,
    env: { ORVODESK_CORE_BIN: file, ORVODESK_STATE_DIR: '~/state' },
  })
  expect(resolveCoreBinaries(withOwn(` ${own} `))).toMatchObject({
    corePath: own,
    platformDir: path.dirname(staged),
    runtimeHome: path.join(folder, 'home', 'state', 'runtime', runtimeKey()),
    runtimeArchivesDisposable: false,
  })
  expect(resolveCoreDir(withOwn(own))).toBe(path.dirname(own))
  expect(resolveCoreBinaries(withOwn(`${own}-missing`))?.corePath).toBe(installed)
})

test('a native library is looked up for the platform asked for', () => {
  const staged = addFile('app', 'resources', 'bundled-ovcore', 'darwin-arm64', 'lib.dylib')
  const target = { ...locations, platform: 'darwin', arch: 'arm64' } as const
  expect(resolveBundledNativeLib('lib.dylib', target)).toBe(staged)
  const installed = addFile('installed', 'bundled-ovcore', 'darwin-arm64', 'lib.dylib')
  expect(resolveBundledNativeLib('lib.dylib', target)).toBe(installed)
  expect(resolveBundledNativeLib('lib.dylib', { ...target, arch: 'x64' })).toBeNull()
})
