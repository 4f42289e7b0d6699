import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { buildSync } from 'esbuild'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import {
  installChannelHeaders,
  normalizeInstallChannel,
  type RegistryQuery,
  resolveInstallChannelDetails,
  resolveInstallChannelDetailsAsync,
} from './install-channel'
import { parseInstallerChannel, parseMountedDmgPaths } from './install-channel-names'

let folder: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'channel-'))
  return () => fs.rmSync(folder, { recursive: true })
})

test('everything but a valid channel becomes the official one', () => {
  expect(normalizeInstallChannel(` ${'a'.repeat(64)}\n`)).toBe('a'.repeat(64))
  for (const value of ['a'.repeat(65), '', '.a', 'a b', undefined, ['partner01']]) {
    expect(normalizeInstallChannel(value)).toBe('official')
  }
  expect(installChannelHeaders('a\r\nb')).toEqual({ 'X-Orvodesk-Channel': 'official' })
})

test.each([
  [String.raw`C:\Users\张三\Orvodesk_setup_3.35.0_partner01 (2).exe`, 'partner01'],
  ['ORVODESK_SETUP_3.35_a_B.c（17）.EXE', 'a_B.c'],
  ['Orvodesk_setup_3.35.0.1_partner01-copy.exe', 'partner01-copy'],
  ['Orvodesk_setup_3.35.0_partner01 (02).exe', ''],
  ['Orvodesk_setup_3.35.0_partner01(2）.exe', ''],
  ['Orvodesk_setup_1.2.3.4.5_partner01.exe', ''],
  ['Orvodesk_setup_3.35.0_partner01.exe.zip', ''],
])('the installer %s names the channel "%s"', (installer, channel) => {
  expect(parseInstallerChannel(installer)).toBe(channel)
})

const INSTALLER = 'D:\\Orvodesk_setup_3.35.0_partner02.exe'

test.each<[Record<string, string>, string]>([
  [
    { InstallChannel: ' partner01 ', InstallSource: INSTALLER },
    'partner01 install_channel ok current_channel_valid',
  ],
  [
    { InstallChannel: 'a b', InstallSource: INSTALLER, Installpid: 'c' },
    'partner02 install_source ok installer_name_matched',
  ],
  [
    { InstallSource: 'D:\\setup.exe', Installpid2: 'c', Installpid: 'd' },
    'c installpid2 ok install_source_invalid',
  ],
  [{ Installpid2: 'c c', Installpid: 'd' }, 'd installpid ok install_source_missing'],
  [{ Installpid: 'd d' }, 'official default fallback registry_value_invalid'],
  [{}, 'official default fallback registry_value_missing'],
])('the registry values %j give %s', (values, expected) => {
  const details = resolveInstallChannelDetails({
    stateFile: '',
    platform: 'win32',
    readRegistryValue: name => values[name] ?? '',
  })
  expect(Object.values(details).join(' ')).toBe(expected)
})

test('macOS remembers the channel of the newest disk image', () => {
  const stateFile = path.join(folder, 'install-channel.json')
  const resolve = (images: string[], file = stateFile) =>
    Object.values(
      resolveInstallChannelDetails({
        stateFile: file,
        platform: 'darwin',
        readDmgPaths: () => images.map(name => `/Users/me/Downloads/Orvodesk-${name}.dmg`),
      }),
    ).join(' ')
  const twoChannels = ['3.35.0-arm64_alpha', '3.35-x64_beta']

  expect(resolve([])).toBe('official default fallback install_state_missing')
  expect(resolve(twoChannels)).toBe('official default fallback mounted_dmg_ambiguous')
  expect(resolve(['3.9.9-x64_beta', '3.35.0-arm64_alpha', '3.35-x64_alpha (2)'])).toBe(
    'alpha mounted_dmg ok dmg_name_matched_persisted',
  )
  expect(fs.readFileSync(stateFile, 'utf8')).toBe('{\n  "channel": "alpha"\n}\n')
  expect(resolve([])).toBe('alpha install_state ok mounted_dmg_missing')
  expect(resolve(twoChannels)).toBe('alpha install_state ok mounted_dmg_ambiguous')
  expect(resolve(['3.35.0-arm64_beta'], path.join(stateFile, 'below-a-file'))).toBe(
    'beta mounted_dmg degraded dmg_name_matched_persist_failed',
  )
})

test('finds the mounted images in what the system tool prints', () => {
  const listing =
    'framework : 671\nimage-path      : /a/b c.dmg \nimage-alias : /x.dmg\nimage-path:\n'
  expect(parseMountedDmgPaths(listing)).toEqual(['/a/b c.dmg'])
})

describe('the query in the worker thread', () => {
  const resolve = (createWorker: (query: RegistryQuery) => Worker, timeoutMs?: number) =>
    resolveInstallChannelDetailsAsync({ stateFile: '', platform: 'win32', timeoutMs, createWorker })

  const withShell = test.skipIf(process.platform === 'win32')

  /** The real worker with a shell script in place of the system's registry tool. */
  function workerWith(script: string) {
    const registryTool = path.join(folder, 'registry-tool')
    fs.writeFileSync(registryTool, `#!/bin/sh\ncd '${folder}'\n${script}\n`, { mode: 0o700 })
    const outfile = path.join(folder, 'worker.cjs')
    const entry = path.join(__dirname, 'install-channel.worker.ts')
    buildSync({ entryPoints: [entry], outfile, bundle: true, platform: 'node' })
    return (query: RegistryQuery) => new Worker(outfile, { workerData: { ...query, registryTool } })
  }

  withShell('reads the whole key in the code page of the system', async () => {
    const head = 'HKEY_CURRENT_USER\\Software\\Orvodesk\r\n    InstallChannel    REG_SZ    \r\n'
    const installer =
      '    InstallSource    REG_SZ    D:\\\xcf\xc2\xd4\xd8\\Orvodesk_setup_3.35.0_partner01'
    const output = Buffer.from(`${head}${installer}\xa3\xa82\xa3\xa9.exe\r\n`, 'latin1')
    fs.writeFileSync(path.join(folder, 'output'), output)
    const createWorker = workerWith(
      String.raw`[ "$*" = 'query HKCU\Software\Orvodesk' ] && cat output`,
    )
    expect(await resolve(createWorker, 20_000)).toMatchObject({
      channel: 'partner01',
      source: 'install_source',
    })
  })

  withShell(
    'a missing key and a worker that cannot start or breaks give the official channel',
    async () => {
      const failed = { channel: 'official', result: 'fallback', reason: 'registry_query_failed' }
      expect(await resolve(workerWith('exit 1'), 20_000)).toMatchObject(failed)
      expect(await resolve(() => new Worker('throw 1', { eval: true }), 20_000)).toMatchObject(
        failed,
      )
      expect(await resolve(() => new Worker('relative.js'))).toMatchObject(failed)
    },
  )

  test('nobody waits longer than the time limit, and the worker is told through shared memory', async () => {
    let exited: Promise<unknown[]> | undefined
    const details = await resolve(({ cancelFlag }) => {
      // Busy like a worker whose process start hangs: no message reaches it.
      const script = 'while (!Atomics.load(require("worker_threads").workerData, 0));'
      const worker = new Worker(script, { eval: true, workerData: cancelFlag })
      exited = once(worker, 'exit')
      return worker
    }, 50)
    expect(details).toMatchObject({ channel: 'official', reason: 'registry_query_timeout' })
    expect(await exited).toEqual([0])
  })

  withShell('a cancelled query ends its process and the worker', async () => {
    const worker = workerWith('echo $$ > started; exec sleep 60')({
      registryTool: '',
      timeoutMs: 60_000,
      cancelFlag: new Int32Array(new SharedArrayBuffer(4)),
    })
    const pid = await vi.waitFor(() =>
      Number(/^\d+\n/.exec(fs.readFileSync(path.join(folder, 'started'), 'utf8'))![0]),
    )
    const ended = once(worker, 'exit')
    worker.postMessage({ type: 'cancel' })
    expect((await once(worker, 'message'))[0]).toMatchObject({ reason: 'registry_query_timeout' })
    expect(() => process.kill(pid, 0)).toThrow('ESRCH')
    expect(await ended).toEqual([0])
  })
})
