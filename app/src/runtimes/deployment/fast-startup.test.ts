/*
 * Takes an installation through one first start and then asks the fast start to accept it after a
 * single change on disk or in the index. A shared helper prepares that state, and small editors
 * rewrite parts of the index file in place. The tests cover hits, the reason given for each kind
 * of miss, the catalog's part when an archive has a new time, and what is written back to the
 * index. Installation and index live on disk, so the calls within a test build on one another.
 */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import { createInstallation, type Installation, specOf } from './installation.fixture'
import type { StartupIndex } from './startup-index'

/** After a first start, with an online update ahead of the shipped archive. */
async function afterFirstStart() {
  // The deployed 2.0.0 and the shipped 1.0.0 differ on purpose: a check that compared the wrong
  // one of the two identities would show.
  const site = createInstallation()
  site.ship('node', '1.0.0')
  const download = site.download('node', '2.0.0')
  const deployment = await site.deploy()
  // A download still on record would make the later starts miss with `pending-present` before
  // anything else about the runtime is examined.
  download.forget()
  site.persistStartupIndex(site.binaries, [deployment], { complete: true })
  site.readArchiveManifest.mockClear()
  return { ...site, deployment }
}

const readIndex = (site: Installation): StartupIndex =>
  JSON.parse(fs.readFileSync(site.startupIndexPath(), 'utf8'))

/**
 * The merge is shallow, so a given `resources` replaces the whole map. A value of undefined drops
 * its key, because JSON has no such value.
 */
const editIndex = (changes: object) => (site: Installation) =>
  fs.writeFileSync(site.startupIndexPath(), JSON.stringify({ ...readIndex(site), ...changes }))

const editRecord = (changes: object) => (site: Installation) =>
  editIndex({ resources: { node: { ...readIndex(site).resources.node, ...changes } } })(site)

/**
 * Size and name stay as they were, so the modification time is the only difference.
 */
const touchArchive = (site: Installation) => fs.utimesSync(site.at('bundle/node.zip'), 5, 5)

test('a second start opens no archive, also after the installation was moved', async () => {
  const site = await afterFirstStart()
  // The recorded path differs from the real one in letter case alone and must still match.
  editRecord({ activePath: site.at('MANAGED/node') })(site)
  fs.renameSync(site.at('bundle'), site.at('moved'))
  const moved = { ...site.binaries, corePath: site.at('moved/ovcore.exe') }
  expect(await site.tryFastStartup(moved)).toMatchObject({
    ready: [{ version: '2.0.0', changed: false }],
    hits: 1,
    total: 2,
  })
  expect(site.readArchiveManifest).not.toHaveBeenCalled()
  // The hit wrote the index again: the folder is the new one, while the identity is still that of
  // the shipped archive and not the deployed 2.0.0.
  expect(readIndex(site).resources.node!.bundledArchive).toMatchObject({
    dir: site.at('moved'),
    identity: { version: '1.0.0' },
  })
})

// The reason is that of the first check to fail, so the order of checks matters here. A new git
// archive yields `active-incomplete`, because an optional runtime with an archive but no
// deployment no longer counts as absent.
test.each<[string, (site: Installation) => unknown]>([
  ['index-missing', site => fs.rmSync(site.startupIndexPath())],
  ['index-unreadable', site => fs.truncateSync(site.startupIndexPath(), 40)],
  ['index-schema-unsupported', editIndex({ schemaVersion: 6 })],
  ['index-platform-mismatch', editIndex({ arch: 'arm64' })],
  ['index-incomplete', editIndex({ complete: false })],
  ['index-resource-missing', editIndex({ resources: {} })],
  ['pending-present', site => site.download('node', '3.0.0')],
  ['active-incomplete', site => fs.rmSync(site.at('managed/node/node.exe'))],
  ['active-incomplete', site => site.write('bundle/git.7z', 'the optional runtime is new')],
  ['active-path-mismatch', editRecord({ activePath: undefined })],
  ['active-identity-mismatch', editRecord({ identity: { artifact: 'node', version: '2.0.0' } })],
  ['archive-missing', site => fs.rmSync(site.at('bundle/node.zip'))],
  ['archive-name-mismatch', site => site.write('bundle/node.7z', 'is preferred')],
  ['archive-name-mismatch', editRecord({ archiveRemoved: true })],
  ['archive-size-mismatch', site => site.ship('node', '10.0.0')],
])('misses with %s', async (fallbackReason, change) => {
  const site = await afterFirstStart()
  change(site)
  expect(await site.tryFastStartup(site.binaries)).toMatchObject({ fallbackReason })
})

test('an archive with only a new time is accepted when the catalog confirms its identity', async () => {
  const site = await afterFirstStart()
  const start = () => site.tryFastStartup(site.binaries)
  const miss = { fallbackReason: 'archive-mtime-mismatch', artifact: 'node' }
  touchArchive(site)
  expect(await start()).toEqual({ ...miss, catalogReason: 'catalog-missing' })
  // 2.0.0 is what is deployed, yet it must not vouch for an archive that holds 1.0.0.
  site.catalog('2.0.0')
  expect(await start()).toEqual({ ...miss, catalogReason: 'catalog-identity-mismatch' })
  site.catalog('1.0.0')
  expect(await start()).toMatchObject({ observations: [{ catalogHit: true }] })
  // The start before it stored the new time, so the catalog is not needed again.
  expect(await start()).toMatchObject({ observations: [{ catalogHit: false }] })
})

test('an unfinished index of version 4 still serves the slow path, but accepts no archive with a new time', async () => {
  const site = await afterFirstStart()
  const { size, mtimeMs } = site.deployment.bundledArchiveState!
  editRecord({ bundledArchive: { path: site.at('bundle/node.zip'), size, mtimeMs } })(site)
  editIndex({ schemaVersion: 4, complete: false })(site)
  const reuse = () => site.reuseIndexedDeployment(site.binaries, specOf('node'), readIndex(site))
  expect(await reuse()).toMatchObject({ deployment: { version: '2.0.0', bundledIdentity: null } })
  touchArchive(site)
  site.catalog('1.0.0')
  // The record holds no archive identity to compare with, so the catalog is not asked although it
  // lists 1.0.0, and its reason stays null.
  expect(await reuse()).toEqual({ fallbackReason: 'archive-mtime-mismatch', catalogReason: null })
})

test('the index keeps no identity of an archive that was replaced or is gone', async () => {
  const site = await afterFirstStart()
  const persist = (binaries = site.binaries) =>
    site.persistStartupIndex(binaries, [site.deployment], { complete: true })
  site.ship('node', '20.0.0')
  persist()
  expect(readIndex(site).resources.node!.bundledArchive!.identity).toBeNull()

  fs.rmSync(site.at('bundle/node.zip'))
  // The index is still written, but as incomplete, since the one deployment got no record.
  expect([persist(), readIndex(site).complete]).toEqual([false, false])
  const installed = { ...site.binaries, runtimeArchivesDisposable: true }
  expect(persist(installed)).toBe(true)
  expect(await site.tryFastStartup(installed)).toMatchObject({
    observations: [{ identitySource: 'index' }],
  })

  fs.rmSync(site.at('state'), { recursive: true })
  site.write('state', 'a file in the way')
  expect(persist(installed)).toBe(false)
})
