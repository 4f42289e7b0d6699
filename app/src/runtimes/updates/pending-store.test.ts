/*
 * Runs the pending store on real files in a scratch folder. Each test writes downloads as the
 * store expects to find them, next to an installed archive, and then looks at which pending is
 * chosen and what finalizing or discarding leaves on disk. Failing renames stand in for files that
 * another program holds open.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createPendingStore } from './pending-store'

const IDENTITY = { artifact: 'node', version: '1.2.3', revision: 2 }

// The mocks must go first of all because a blocked renameSync would otherwise carry over into the
// next test.
afterEach(() => void vi.restoreAllMocks().unstubAllEnvs())

function setUp(platform = 'win32') {
  const stateDir = scratchFolder()
  const store = createPendingStore({ stateDir, platform, arch: 'x64', log() {} })
  const canonical = path.join(stateDir, 'installed', 'node.zip')
  fs.mkdirSync(path.dirname(canonical))
  fs.writeFileSync(canonical, 'old')

  // Writes one pending download with its archive. The change can spoil any field of the record,
  // and entry gives the folder a name other than the version. The size of 3 fits the content
  // 'new', while the MD5 only has the right form.
  function put(version: string, change: object = {}, entry = version) {
    const folder = path.join(store.updateRoot, 'node', entry)
    const archivePath = path.join(folder, 'node.zip')
    const record = { schemaVersion: 1, artifact: 'node', version, md5: 'a'.repeat(32), size: 3 }
    const pending = { ...record, archivePath, state: 'ready', ...change }
    fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(archivePath, 'new')
    fs.writeFileSync(path.join(folder, 'pending.json'), JSON.stringify(pending))
    return pending
  }
  // The number of files shows whether a staging or backup file was left beside the archive.
  const installed = () => ({
    content: fs.readFileSync(canonical, 'utf8'),
    files: fs.readdirSync(path.dirname(canonical)).length,
  })
  return { store, canonical, put, installed }
}

/**
 * Every rename through fs fails from this call until the mocks are restored, so a test must do its
 * own preparation before it.
 */
const holdFiles = () =>
  vi.spyOn(fs, 'renameSync').mockImplementation(() => {
    throw Object.assign(new Error('held by a scanner'), { code: 'EPERM' })
  })

test("the store lies in the user's profile, whatever HOME says", () => {
  vi.stubEnv('ORVODESK_STATE_DIR', '')
  vi.stubEnv('HOME', '/git/home')
  // HOME and USERPROFILE point to different places, so the expected path shows which one was used.
  vi.stubEnv('USERPROFILE', '/users/ada')
  expect(createPendingStore().updateRoot).toBe('/users/ada/.orvodesk/desktop/resource-updates')
})

test('the highest valid version wins, and among equals the folder of its name', () => {
  const { store, canonical, put } = setUp()
  put('1.2.3')
  // The folder '0-copy' sorts before '1.10.0', so taking the first match would pick the copy. As
  // text '1.10.0' would also sort below '1.2.3', which shows that versions are compared by number.
  put('1.10.0', {}, '0-copy')
  const winner = put('1.10.0')
  // Except for the one whose version is itself spoilt, these records are all higher than the
  // winner, so a single fault that went unnoticed would change the result.
  const faults = [
    { archivePath: canonical },
    { archivePath: winner.archivePath },
    { state: 'downloading' },
    { md5: 'A'.repeat(32) },
    { artifact: 'python' },
    { schemaVersion: 2 },
    { version: 'next' },
  ]
  for (const [index, fault] of faults.entries()) put(`2.0.${index}`, fault)
  // The highest version of all has a valid record but no archive, and must be passed over.
  fs.rmSync(put('3.0.0').archivePath)
  expect(store.getPending('node')).toEqual(winner)
  expect(store.hasPendingUpdates()).toBe(false)
})

test.each([{ revision: -1 }, { revision: '2' }, { version: '9.0.0' }])(
  'an identity with %j is dropped, and can be mended',
  fault => {
    const { store, put } = setUp()
    put('1.2.3', { identity: { ...IDENTITY, ...fault } })
    expect(store.getPending('node')).not.toHaveProperty('identity')
    expect(store.backfillPendingIdentity('node', { ...IDENTITY, ...fault })).toBe(false)
    expect(store.backfillPendingIdentity('node', IDENTITY)).toBe(true)
    holdFiles()
    // Renaming is blocked by now, so the true shows that an identity already stored is not written
    // again.
    expect(store.backfillPendingIdentity('node', IDENTITY)).toBe(true)
  },
)

test('held files cost neither the record nor the installed archive', async () => {
  const { store, canonical, put, installed } = setUp()
  const pending = put('1.2.3')
  holdFiles()
  expect(store.backfillPendingIdentity('node', IDENTITY)).toBe(false)
  await expect(store.finalizePending(pending, canonical)).rejects.toThrow('held')
  // The record is unchanged, the old archive is still in place, and no extra file lies beside it.
  expect([store.getPending('node'), installed()]).toEqual([pending, { content: 'old', files: 1 }])
})

test.each([
  ['win32', 'new'],
  ['darwin', 'old'],
])('on %s finalizing leaves the %s archive, and no pending', async (platform, content) => {
  const { store, canonical, put, installed } = setUp(platform)
  await store.finalizePending(put('1.2.3'), canonical)
  // On macOS the pending is dropped without touching the installed archive.
  expect([store.getPending('node'), installed()]).toEqual([null, { content, files: 1 }])
})

test('only the very pending that the caller saw is finalized or discarded', async () => {
  const { store, canonical, put, installed } = setUp()
  const seen = put('1.2.3')
  // This overwrites the same folder with another MD5, so the version alone no longer identifies
  // what the caller saw.
  put('1.2.3', { md5: 'b'.repeat(32) })
  await expect(store.finalizePending(seen, canonical)).rejects.toThrow('pending state changed')
  put('1.2.4')
  // The highest pending is now 1.2.4, so a request that names 1.2.3 removes nothing.
  expect(await store.discardPending('node', '1.2.3')).toBe(false)
  expect(await store.discardPending('node', '1.2.4')).toBe(true)
  // With 1.2.4 gone, the lower version that was still on disk is found again.
  expect([store.getPending('node')?.version, installed().content]).toEqual(['1.2.3', 'old'])
})
