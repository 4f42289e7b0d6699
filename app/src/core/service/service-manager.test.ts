import path from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { CLIENT_VERSION, PACKAGE_VERSION } from '../../foundation/version'
import { createFolder, MANAGED_GIT } from '../folder.fixture'
import { quoteWindowsArg, runElevatedWindows } from './elevation'
import { type CommandResult, createCoreServiceManager, execCore } from './service-manager'
import { injectPortableRuntimeIntoWindowsServiceWrapper as inject } from './wrapper-script'

const BEGIN = 'rem ORVODESK_PORTABLE_RUNTIME_BEGIN'
const END = 'rem ORVODESK_PORTABLE_RUNTIME_END'
const ELEVATED = { allowElevation: true }
const DENIED = { ok: false, code: 5 }

beforeEach(() => {
  for (const key of ['ORVODESK_INSTALL_CHANNEL', 'CLAUDE_CODE_GIT_BASH_PATH']) vi.stubEnv(key, '')
  return () => vi.unstubAllEnvs()
})

/** The core gives these results in turn, and the last one from then on. */
function setUp(
  results: CommandResult[],
  { platform = 'win32' as NodeJS.Platform, prompt = 42 } = {},
) {
  const folder = createFolder()
  vi.stubEnv('OVCORE_CONFIG_DIR', folder.root)
  const runCoreImpl = vi.fn(async () => (results.length > 1 ? results.shift()! : results[0]!))
  const execute = vi.fn(async (..._call: string[]) => prompt)
  const manager = createCoreServiceManager({
    platform,
    runCoreImpl,
    resolveBinaries: () => ({ corePath: folder.at('ovcore.exe'), portableDir: folder.root }),
    elevateImpl: (file, args) => runElevatedWindows(file, args, { platform, execute }),
    delay: async () => {},
  })
  return { ...folder, manager, runCoreImpl, execute }
}

const printed = (stdout: string) => ({ ok: true, code: 0, stdout })

test.for([
  [printed(' {"installed":true,"running":false}\n'), { ok: true, installed: true, running: false }],
  [printed('{"installed":"true"}'), { ok: true, installed: false }],
  [printed('null'), { ok: false, code: 'INVALID_STATUS_JSON' }],
  [printed('usage'), { ok: false, code: 'INVALID_STATUS_JSON' }],
  [DENIED, { ok: false, installed: false, code: 5 }],
] as const)('the status after %j', async ([result, expected]) => {
  expect(await setUp([result]).manager.status()).toMatchObject(expected)
})

test('a command’s exit status and output, and a program that is not there', async () => {
  const failing = ['-e', 'console.log("out"); console.error("why"); process.exitCode = 3']
  const result = await execCore(process.execPath, failing, process.env)
  expect(result).toEqual({ ok: false, code: 3, stdout: 'out\n', stderr: 'why\n' })
  expect((await execCore('no-such-core', [], {})).code).toBe('ENOENT')
  const without = createCoreServiceManager({ resolveBinaries: () => null })
  expect((await without.start(ELEVATED)).code).toBe('BINARY_MISSING')
})

describe('elevation', () => {
  test('is not asked for unless allowed, off Windows, or for a broken Git', async () => {
    const [windows, mac] = [setUp([DENIED]), setUp([DENIED], { platform: 'darwin' })]
    expect(await windows.manager.install()).toEqual(DENIED)
    expect(await mac.manager.install(ELEVATED)).toEqual(DENIED)
    windows.write({ 'git/manifest.json': '' })
    expect((await windows.manager.stop(ELEVATED)).code).toBe('managed_git_runtime_invalid')
    expect([windows.execute.mock.calls, mac.execute.mock.calls]).toEqual([[], []])
  })

  test.for([
    ['install', 5, { code: 'USER_CANCELLED', needsElevation: false }, 1],
    ['install', 2, { code: 'SHELLEXECUTE_2', needsElevation: true }, 1],
    ['install', 42, { code: 'SERVICE_STATE_TIMEOUT', installed: false }, 31],
    ['uninstall', 42, { ok: true, installed: false }, 2],
    ['start', 42, { ok: true, elevated: true }, 1],
  ] as const)('of %s, with the result %i', async ([action, prompt, expected, runs]) => {
    const { root, at, manager, runCoreImpl, execute } = setUp([DENIED, printed('{}')], { prompt })
    expect(await manager[action](ELEVATED)).toMatchObject(expected)
    expect(execute.mock.calls).toEqual([[at('ovcore.exe'), `service ${action}`, root]])
    expect(runCoreImpl).toHaveBeenCalledTimes(runs)
  })

  test('quotes as Windows programs split', () => {
    const quoted = ['service', 'a b', 'a\\"b', 'C:\\a b\\'].map(quoteWindowsArg)
    expect(quoted).toEqual(['service', '"a b"', '"a\\\\\\"b"', '"C:\\a b\\\\"'])
  })
})

describe('the service script', () => {
  test('is the one that the install names, else the usual one; without it the install has failed', async () => {
    const results = [printed('')]
    const { at, write, read, manager } = setUp(results)
    expect(await manager.install()).toMatchObject({ ok: false, code: 'ENOENT' })
    expect(manager.serviceEnvironmentCurrent()).toMatchObject({ ok: false, current: false })

    write({ 'ovcore-daemon.cmd': 'run', 'else where.cmd': 'run' })
    results[0] = printed(`done\r\n  wrapper:  ${at('else where.cmd')} \r\n`)
    expect((await manager.install()).portableEnvironmentChanged).toBe(true)
    expect(read('else where.cmd')).toContain(BEGIN)
    expect(manager.serviceEnvironmentCurrent()).toEqual({ ok: true, current: false })
    expect(manager.ensureRuntimeEnvironment()).toEqual({ ok: true, changed: true })
    expect(manager.serviceEnvironmentCurrent()).toEqual({ ok: true, current: true })
  })

  test('gets the whole environment', () => {
    const { root, at, write, read } = createFolder()
    const tools = { 'node/node.exe': 'x', 'python/python.exe': 'x', 'python/Scripts/pip.exe': 'x' }
    write({ ...MANAGED_GIT, ...tools, 'run.cmd': '' })
    const shared = {
      sharedPythonBinDir: 'C:\\50%$&',
      nodeGlobalBinDir: 'c:\\50%$&',
      pipCacheDir: 'C:\\pip',
    }
    inject(at('run.cmd'), { portableDir: root, ...shared })
    const folders = 'node python python/Scripts git git/bin git/cmd git/usr/bin orvo-harness/bin'
    const bash = at('git/bin/bash.exe')
    const entries = [
      `PATH=C:\\50%%$&;${folders.split(' ').map(at).join(';')};%PATH%`,
      'CLAUDE_CODE_GIT_BASH_PATH=',
      'ORVO_HARNESS_GIT_BASH_PATH=',
      'ORVO_HARNESS_GIT_BASH_ROOT=',
      'CLAUDE_CODE_USE_POWERSHELL_TOOL=',
      `ORVODESK_BUNDLED_PYTHON_BIN=${path.join(root, 'python', 'python.exe')}`,
      `CLAUDE_CODE_GIT_BASH_PATH=${bash}`,
      `ORVO_HARNESS_GIT_BASH_PATH=${bash}`,
      'CLAUDE_CODE_USE_POWERSHELL_TOOL=0',
      'PIP_CACHE_DIR=C:\\pip',
      'ORVODESK_INSTALL_CHANNEL=official',
      `ORVODESKPC_VERSION=${CLIENT_VERSION}`,
      `ORVODESKPC_VERSION_CODE=${PACKAGE_VERSION}`,
    ]
    const lines = [BEGIN, ...entries.map(entry => `set "${entry}"`), END, '']
    expect(read('run.cmd').replace('chcp 65001 >nul\r\n', '')).toBe(lines.join('\r\n'))
  })

  test.for([
    ['run\n', 'C:\\pip', 'BLOCK\r\nrun\n'],
    ['@ECHO OFF\nrun', 'C:\\pip', '@echo off\r\nBLOCK\r\nrun'],
    [`a\n${BEGIN}\nold\n${END}\nrun`, 'C:\\pip', 'a\nBLOCK\r\nrun'],
    ['@echo off\r\nrun', 'C:\\张三', '@echo off\r\nchcp 65001 >nul\r\nBLOCK\r\nrun'],
  ])('%j with %s gets the block once', ([script, pipCacheDir, expected]) => {
    const { at, write, read } = createFolder()
    write({ 'run.cmd': script! })
    const changes = [1, 2].map(() => inject(at('run.cmd'), { pipCacheDir }).changed)
    expect(changes).toEqual([true, false])
    expect(read('run.cmd').replace(new RegExp(`${BEGIN}[^]*${END}`), 'BLOCK')).toBe(expected)
  })
})
