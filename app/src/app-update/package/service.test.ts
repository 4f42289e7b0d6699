import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startSandboxService } from '../../../../sandbox/service'
import updates from '../../../../sandbox/services/updates'
import { md5Of, placeFile, placePending, scratchChain } from '../chain.fixture'
import { getPending, markInstalling, restoreReady } from '../pending'
import { parseAppUpdateResponse } from './offer'
import { createAppUpdateService } from './service'

/** Larger than the download's buffers, so that a cut one has reached the disk. */
const INSTALLER = randomBytes(8_000_000)
const MD5 = 'ab'.repeat(16)
const ENTRY = { version: '1.1.0', md5: MD5, size: 5, url: 'https://files.test/setup' }

function parse(payload: object) {
  const context = { appName: 'orvodesk', platform: 'win32', arch: 'x64' }
  try {
    return parseAppUpdateResponse(payload, { ...context, allowedDownloadProtocols: ['https:'] })
  } catch (error) {
    return (error as { code: string }).code
  }
}

test.each<[object, object | string | null]>([
  [{}, { ...ENTRY, appName: 'orvodesk', platform: 'win32', arch: 'x64', force: false }],
  [{ exists: false }, null],
  [{ url: '' }, null],
  [
    { component: 'orvodesk', force: true, size: '123' },
    { force: true, size: 123 },
  ],
  [
    { vude_version: '2.0.0', force: 'true' },
    { version: '2.0.0', force: false },
  ],
  [{ md5: MD5.toUpperCase(), size: 2 ** 32 }, { md5: MD5 }],
  [{ resources: [{}, ENTRY, { ...ENTRY, version: '9.0.0' }] }, { version: '1.1.0' }],
  [{ resources: [{ ...ENTRY, md5: 'x' }, ENTRY] }, 'APP_UPDATE_HASH_INVALID'],
  [{ artifact: 'ovdesktop' }, 'APP_UPDATE_ARTIFACT_INVALID'],
  [{ version: '03.1.0' }, 'APP_UPDATE_VERSION_INVALID'],
  [{ version: '../1.1.0' }, 'APP_UPDATE_VERSION_INVALID'],
  [{ size: 2 ** 32 + 1 }, 'APP_UPDATE_SIZE_INVALID'],
  [{ size: 1.5 }, 'APP_UPDATE_SIZE_INVALID'],
  [{ platform: 'all' }, 'APP_UPDATE_PLATFORM_MISMATCH'],
  [{ arch: 'arm64' }, 'APP_UPDATE_PLATFORM_MISMATCH'],
  [{ url: 'http://files.test/setup' }, 'APP_UPDATE_URL_INVALID'],
  [{ url: '/setup' }, 'APP_UPDATE_URL_INVALID'],
])('an offer with %j gives %j', (changes, expected) => {
  const answer = parse({ code: 0, data: { ...ENTRY, ...changes } })
  if (expected && typeof expected === 'object') expect(answer).toMatchObject(expected)
  else expect(answer).toBe(expected)
})

test('an answer with the code "0" as text counts as a failure', () => {
  expect(parse({ code: '0', data: ENTRY })).toBe('APP_UPDATE_SERVER_ERROR')
})

async function setUp() {
  const server = await startSandboxService()
  onTestFinished(server.close)
  const scratch = scratchChain()
  const service = createAppUpdateService({
    ...scratch,
    baseUrl: `http://127.0.0.1:${server.plainPort}`,
    allowedDownloadProtocols: ['http:'],
    mid: 'secret-mid',
    requestHeaders: { 'X-Orvodesk-Channel': 'beta' },
  })
  const offers = server.stateOf(updates)
  const offer = (entry = {}) => offers.offer('orvodesk', INSTALLER, { version: '1.2.0', ...entry })
  /** The range of each download so far. */
  const fetches = () =>
    server.requests
      .filter(({ url }) => String(url).includes('/updates/'))
      .map(({ headers }) => headers.range ?? 'whole')
  const update = () => service.checkAndDownload('1.0.0')
  return { ...scratch, server, service, offers, offer, fetches, update }
}

test('a check names the client, finds only what is newer, and reports each outcome', async () => {
  const { service, server, offer, counted, diagnosed, lines } = await setUp()
  expect(await service.check('1.0.0')).toBeNull()
  offer({ force: true })
  expect(await service.check('1.2.0')).toBeNull()
  expect(await service.check('1.0.0')).toMatchObject({ version: '1.2.0', force: true })
  offer({ md5: 'x' })
  await expect(service.check('1.0.0')).rejects.toThrow('app update MD5 is invalid')
  server.behaviour.answers['/api/upgrade/check'] = { status: 503 }
  await expect(service.check('1.0.0')).rejects.toThrow('HTTP 503')
  await expect(service.check('1.0')).rejects.toThrow('current app version 1.0 is invalid')

  expect(server.requests).toHaveLength(5)
  expect(String(server.requests[0]!.url)).toContain('app_name=orvodesk&mid=secret-mid')
  expect(server.requests[0]!.headers['x-orvodesk-channel']).toBe('beta')
  expect(counted.map(fields => Object.values(fields).slice(3).join(' '))).toEqual([
    '1.0.0 none',
    '1.2.0 1.2.0 1 none',
    '1.0.0 1.2.0 1 found',
    '1.0.0 APP_UPDATE_HASH_INVALID fail',
    '1.0.0 UPDATE_HTTP_FAILED fail',
    '1.0 APP_UPDATE_CURRENT_VERSION_INVALID fail',
  ])
  expect(diagnosed.map(({ attr }) => attr)).toEqual(['found', 'fail'])
  expect(lines.join()).not.toContain('secret-mid')
})

test('an installer is fetched once, and again only when it has changed on disk', async () => {
  const { chain, service, offer, fetches, update, files } = await setUp()
  offer()
  const remote = (await service.check('1.0.0'))!
  const [first, second] = await Promise.all(
    [0, 1].map(() => service.downloadOrReuse(remote, '1.0.0')),
  )
  expect(second).toBe(first)
  expect(files()).toEqual(['Orvodesk_setup_1.2.0.exe', 'pending.json'])

  offer({ force: true })
  expect(await update()).toEqual({ state: 'reused', pending: { ...first!.pending, force: true } })
  expect(getPending(chain)?.force).toBe(true)
  expect(fetches()).toEqual(['whole'])

  fs.writeFileSync(first!.pending.installerPath, randomBytes(INSTALLER.length))
  await expect(service.validatePending(first!.pending)).rejects.toThrow('installer MD5 changed')
  expect((await update()).state).toBe('downloaded')
})

test('a cut download is continued, and the earlier installer stays until it is complete', async () => {
  const { chain, offers, offer, fetches, update, files } = await setUp()
  const earlier = placePending(chain)
  offer()
  offers.trouble = 'cut'
  await expect(update()).rejects.toMatchObject({ code: 'UPDATE_DOWNLOAD_INTERRUPTED' })
  expect(getPending(chain)).toEqual(earlier)
  const arrived = fs.statSync(`${chain.installerPath('1.2.0')}.partial`).size

  offers.trouble = null
  await update()
  expect(fetches()).toEqual(['whole', `bytes=${arrived}-`])
  expect(md5Of(fs.readFileSync(getPending(chain)!.installerPath))).toBe(md5Of(INSTALLER))
  expect(files()).toEqual(['Orvodesk_setup_1.2.0.exe', 'pending.json'])
})

test('a finished download removes what older installers and their helpers have left', async () => {
  const { chain, offer, update, files } = await setUp()
  const kept = ['Orvodesk_setup_1.3.0.exe.partial', 'install-helper.log', 'other_1.0.0.exe']
  const old = ['Orvodesk_setup_1.1.0.exe.partial', 'Orvodesk_setup_1.1.0.exe.partial.meta']
  const helpers = ['node-op-0.exe', 'pending.json.completed-op-0-1-2']
  for (const name of [...kept, ...old, ...helpers]) placeFile(path.join(chain.updateRoot, name))
  offer()
  await update()
  expect(files()).toEqual(['Orvodesk_setup_1.2.0.exe', ...kept, 'pending.json'])
})

test('a download that meets a running install leaves it alone, and goes on later', async () => {
  const { chain, service, offer } = await setUp()
  const earlier = placePending(chain)
  offer()
  const remote = (await service.check('1.0.0'))!
  const download = service.downloadOrReuse(remote, '1.0.0')
  await nextTurn()
  markInstalling(chain, earlier.operationId, { pid: 1 } as never)
  await expect(download).rejects.toMatchObject({ code: 'APP_UPDATE_INSTALLING' })
  expect(getPending(chain)).toMatchObject({ operationId: earlier.operationId, state: 'installing' })
  expect(fs.existsSync(earlier.installerPath)).toBe(true)
  restoreReady(chain, earlier.operationId)
  await service.downloadOrReuse(remote, '1.0.0')
  expect(getPending(chain)).toMatchObject({ targetVersion: remote.version, state: 'ready' })
})

test('a partial download of another file is not continued', async () => {
  const { chain, offer, fetches, update } = await setUp()
  const partial = placeFile(`${chain.installerPath('1.2.0')}.partial`, 'other bytes')
  placeFile(`${partial}.meta`, { md5: MD5, size: INSTALLER.length })
  offer()
  await update()
  expect(fetches()).toEqual(['whole'])
})

test.each([
  [{ md5: MD5 }, 'APP_UPDATE_HASH_MISMATCH'],
  [{ size: INSTALLER.length + 1 }, 'APP_UPDATE_SIZE_MISMATCH'],
  [{ size: 1_000_000 }, 'APP_UPDATE_SIZE_MISMATCH'],
])('bytes that do not match %j are not kept', async (entry, code) => {
  const { offer, update, files, counted } = await setUp()
  offer(entry)
  await expect(update()).rejects.toMatchObject({ code })
  expect(files()).toEqual([])
  expect(counted.at(-1)).toMatchObject({ action: 'app_update_download', error_code: code })
})

test.each([
  { installerPath: path.resolve('/elsewhere/Orvodesk_setup_1.1.0.exe') },
  { appName: 'ovdesktop' },
  { arch: 'arm64' },
  { schemaVersion: 2 },
  { md5: 'x' },
  { size: 0 },
])('a record with %j is none', changes => {
  const { chain } = scratchChain()
  placePending(chain, { state: 'installing', ...changes } as never)
  expect(getPending(chain)).toBeNull()
})

test('a record is changed only by its own operation, and without its installer it counts only while installing', () => {
  const { chain } = scratchChain()
  const ready = placePending(chain)
  expect(() => markInstalling(chain, 'other', { pid: 1 } as never)).toThrow('not ready')
  const installing = markInstalling(chain, 'op-1', { pid: 1 } as never)
  fs.rmSync(ready.installerPath)
  expect(restoreReady(chain, 'other')).toBeNull()
  expect(getPending(chain)).toEqual(installing)
  expect(restoreReady(chain, 'op-1')).toStrictEqual(ready)
  expect(getPending(chain)).toBeNull()
})
