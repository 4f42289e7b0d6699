/*
 * Deploys real archives into a scratch installation and checks which candidate wins: the deployed
 * tree, the shipped archive or a download. Each test sets up its own installation, so no records
 * or mock calls carry over through it. A test ships or downloads first, deploys, and then compares
 * the result with the files on disk and the calls that the mocks recorded. Later deployments in
 * one test build on the tree that the earlier ones left.
 */
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createInstallation } from './installation.fixture'

test("an archive's manifest is read before its extraction, and not when there is nothing to extract", async () => {
  const site = createInstallation()
  site.ship('node', '1.0.0')
  site.catalog('1.0.0')
  const first = await site.deploy()
  expect(first).toMatchObject({ source: 'bundled', changed: true, identitySource: 'manifest' })
  // The sample's node.exe is no program, which is reported and stops nothing.
  expect(site.eventsOf('resource_probe')).toMatchObject([{ ext: 'node', ext2: 'fail' }])
  expect(site.emitProgress.mock.calls.map(([{ progress }]) => progress)).toEqual([5, 9, 31])

  expect(await site.deploy()).toMatchObject({ source: 'active', changed: false, catalogHit: true })
  // The state must be that of the unchanged archive. Its fingerprint then matches, and the
  // remembered identity is used before the catalog is asked.
  const indexed = { bundledArchive: { ...first.bundledArchiveState, identity: first.identity } }
  expect(await site.deploy('node', indexed)).toMatchObject({ identitySource: 'index' })
  // Counts all three deployments. Only the first had something to extract; the other two were
  // decided by claims alone.
  expect(site.readArchiveManifest).toHaveBeenCalledTimes(1)
})

// The claim of 3.0.0 beats the deployed 2.0.0, so the manifest is read before extraction. It says
// 1.0.0, the choice is made again with that, and the deployed tree wins.
test('a catalog that names a wrong, newer version replaces nothing', async () => {
  const site = createInstallation()
  site.ship('node', '2.0.0')
  await site.deploy()
  site.ship('node', '1.0.0')
  site.catalog('3.0.0')
  expect(await site.deploy()).toMatchObject({
    version: '2.0.0',
    changed: false,
    catalogHit: false,
    bundledIdentity: { version: '1.0.0' },
  })
  // The catalog's claim is ext2 and the manifest's word is ext3, each with revision 1 behind the
  // plus sign.
  expect(site.emitSls).toHaveBeenLastCalledWith('archive_identity_untrusted', {
    ext: 'node',
    ext1: 'catalog',
    ext2: '3.0.0+1',
    ext3: '1.0.0+1',
    ext4: 'node.zip',
  })
})

// Revision 2 gives way to revision 1: revisions are compared for being equal, not for which is
// higher.
test('another build of the same version replaces the deployed one', async () => {
  const site = createInstallation()
  site.ship('node', '1.0.0', 2)
  await site.deploy()
  site.ship('node', '1.0.0', 1)
  expect(await site.deploy()).toMatchObject({ changed: true, identity: { revision: 1 } })
  expect(site.eventsOf('resource_content_conflict')).toHaveLength(1)
})

// The last column counts the fallback reports. A false revision is still a claim and causes none;
// its 7 is corrected to 1 by the manifest. Without an identity the archive has to be opened while
// candidates are still being gathered, which is reported once.
test.each([
  ['a true identity', {}, 0],
  ['a false revision', { identity: { artifact: 'node', version: '2.0.0', revision: 7 } }, 0],
  ['no identity', { identity: undefined }, 1],
])('a download with %s is read once, deployed, and finalized', async (_name, record, fallbacks) => {
  const site = createInstallation()
  site.ship('node', '1.0.0')
  site.catalog('1.0.0')
  site.download('node', '2.0.0', record)
  const identity = { artifact: 'node', version: '2.0.0', revision: 1 }
  expect(await site.deploy()).toMatchObject({ source: 'pending', identity })
  expect(site.readArchiveManifest).toHaveBeenCalledTimes(1)
  expect(site.emitFallback).toHaveBeenCalledTimes(fallbacks)
  expect(site.backfillPendingIdentity).toHaveBeenCalledWith('node', identity)

  // As after a start that ended before it could finalize.
  site.download('node', '2.0.0')
  // The tree already holds 2.0.0+1, so nothing is extracted, yet finalize must still be offered,
  // or the download would stay pending.
  const { changed, finalize, pending } = await site.deploy()
  finalize!()
  expect(changed).toBe(false)
  expect(site.finalizePending.mock.calls).toEqual([[pending, site.at('bundle/node.zip')]])
})

// A well-formed but wrong digest shows only when the archive is to be deployed, so it ends as a
// deployError. The last two rows have no code, because the download is dropped during the choice,
// with nothing tried.
test.each([
  ['digest', { md5: 'a'.repeat(32) }, 'ARCHIVE_HASH_MISMATCH'],
  ['digest and no identity', { md5: 'a'.repeat(32), identity: null }, 'ARCHIVE_HASH_MISMATCH'],
  ['form of digest', { md5: '' }, undefined],
  ['version', { version: '3.0.0', identity: { artifact: 'node', version: '3.0.0' } }, undefined],
])('a download with a wrong %s leaves what was deployed', async (_name, record, code) => {
  const site = createInstallation()
  site.ship('node', '1.0.0')
  await site.deploy()
  site.download('node', '2.0.0', record)
  const { version, finalize, deployError } = await site.deploy()
  expect([version, site.read('managed/node/node.exe')]).toEqual(['1.0.0', '1.0.0'])
  expect(finalize).toBeUndefined()
  // For rows without a code this expects undefined, so it also proves that no error was reported.
  expect(deployError).toEqual(code && expect.objectContaining({ code }))
})

test('a damaged online update is repaired from its archive behind the shipped one', async () => {
  const site = createInstallation()
  site.ship('node', '2.0.0')
  await site.deploy()
  const shipped = site.writeArchive('bundle/node.7z', 'node', '1.0.0')
  const read = site.readArchiveManifest.getMockImplementation()!
  // The file named node.7z holds zip bytes, so its manifest is answered here; other archives still
  // go through the real reader.
  site.readArchiveManifest.mockImplementation(async member =>
    member.archivePath === shipped
      ? { schemaVersion: 1, artifact: 'node', version: '1.0.0' }
      : read(member),
  )
  fs.rmSync(site.at('managed/node/node.exe'))
  // The shipped 1.0.0 is older than the damaged 2.0.0, which makes the choice look at node.zip as
  // well. The trace still describes node.7z, as that is the shipped archive.
  expect(await site.deploy()).toMatchObject({
    version: '2.0.0',
    changed: true,
    bundledIdentity: { version: '1.0.0' },
    bundledArchiveState: { name: 'node.7z' },
  })

  for (const archive of ['node.7z', 'node.zip']) fs.rmSync(site.at('bundle', archive))
  fs.rmSync(site.at('managed/node/node.exe'))
  await expect(site.deploy()).rejects.toMatchObject({ code: 'RESOURCE_LOCAL_INVALID' })
  expect(site.eventsOf('resource_local_invalid')).toMatchObject([{ ext2: '["node.exe"]' }])
})

test('a damaged runtime is replaced even by an older archive', async () => {
  const site = createInstallation()
  site.ship('node', '2.0.0')
  await site.deploy()
  // Overwrites node.zip, so no archive of 2.0.0 is left to repair from.
  site.ship('node', '1.0.0')
  fs.rmSync(site.at('managed/node/node.exe'))
  expect(await site.deploy()).toMatchObject({ version: '1.0.0', source: 'bundled', changed: true })
})

const LINK = { name: 'node/lib', linkTo: '../outside' }
const OUTSIDE = { name: 'evil/x' }
/**
 * node.exe is a required file of the archive already, so it would have to be file and folder at
 * once.
 */
const BLOCKED = { name: 'node/node.exe/x' }
const DAMAGED = { name: 'node/x', crc32: 1 }

// The last column is the version that remains. The first three are refused before the deployed
// 2.0.0 is given up. A wrong checksum shows only while content is unpacked, when that tree is
// already lost, so the shipped 1.0.0 takes its place.
test.each([
  ['a link that leads out', LINK, '2.0.0'],
  ['a name outside its root', OUTSIDE, '2.0.0'],
  ['a file where a folder must be', BLOCKED, '2.0.0'],
  ['a damaged member', DAMAGED, '1.0.0'],
])(
  'a download with %s goes, and the start has the best that is left',
  async (_name, member, left) => {
    const site = createInstallation()
    site.ship('node', '2.0.0')
    await site.deploy()
    site.ship('node', '1.0.0')
    site.download('node', '3.0.0', {}, [member])
    const { version, deployError } = await site.deploy()
    expect([version, site.read('managed/node/node.exe')]).toEqual([left, left])
    expect(deployError).toBeInstanceOf(Error)
    expect(site.discardPending).toHaveBeenCalledWith('node', '3.0.0')
    expect(await site.deploy()).toMatchObject({ version: left, changed: false })
  },
)

test('a full disk costs neither the download nor what is deployed', async () => {
  const site = createInstallation()
  site.ship('node', '1.0.0')
  await site.deploy()
  // The member declares 2 GiB, or 524288 blocks of 4096 bytes. The present tree counts as free
  // space, so a download of the usual few small files could fit even with no free blocks.
  site.download('node', '2.0.0', {}, [{ name: 'node/large', content: 'large', size: 2 ** 31 }])
  vi.spyOn(fs.promises, 'statfs').mockResolvedValue({ bavail: 0, bsize: 4096 } as fs.StatsFs)
  const deployError = expect.objectContaining({ code: 'ARCHIVE_DISK_FULL' })
  expect(await site.deploy()).toMatchObject({ version: '1.0.0', changed: false, deployError })
  expect(site.discardPending).not.toHaveBeenCalled()
})

test('a newer installation that has no room for its runtime goes on with the deployed one', async () => {
  const site = createInstallation()
  site.ship('node', '1.0.0')
  await site.deploy()
  const large = { name: 'node/large', content: 'large', size: 2 ** 31 }
  site.writeArchive('bundle/node.zip', 'node', '2.0.0', 1, [large])
  const disk = vi.spyOn(fs.promises, 'statfs')
  disk.mockResolvedValue({ bavail: 0, bsize: 4096 } as fs.StatsFs)
  const kept = await site.deploy()
  expect(kept).toMatchObject({ version: '1.0.0', changed: false })
  // Without a record, the next start looks at the archive again.
  expect(site.persistStartupIndex(site.binaries, [kept], { complete: true })).toBe(false)
})

test('a download that no longer fits gives way to the shipped archive, and waits', async () => {
  const site = createInstallation()
  site.ship('node', '1.0.0')
  // One byte takes a whole block, so these need 4000 blocks where 3000 are free, though their
  // bytes would fit into one.
  const small = Array.from({ length: 4000 }, (_, n) => ({ name: `node/small-${n}`, content: 'x' }))
  site.download('node', '2.0.0', {}, small)
  vi.spyOn(fs.promises, 'statfs').mockResolvedValue({ bavail: 3000, bsize: 4096 } as fs.StatsFs)
  const deployError = expect.objectContaining({ code: 'ARCHIVE_DISK_FULL' })
  expect(await site.deploy()).toMatchObject({ version: '1.0.0', changed: true, deployError })
  expect(site.discardPending).not.toHaveBeenCalled()
  expect(site.list('managed/node')).not.toContain('small-0')
})

test('without another archive a full disk is reported as what it is', async () => {
  const site = createInstallation()
  site.download('node', '2.0.0')
  vi.spyOn(fs.promises, 'statfs').mockResolvedValue({ bavail: 0, bsize: 4096 } as fs.StatsFs)
  await expect(site.deploy()).rejects.toMatchObject({ code: 'ARCHIVE_DISK_FULL' })
  expect(site.discardPending).not.toHaveBeenCalled()
})

test('the coder runtime comes only from the installation', async () => {
  const site = createInstallation()
  site.ship('codex', '1.0.0')
  await site.deploy('codex')
  const marker = 'managed/orvo-harness/.archive-ready.json'
  // Makes the marker say that the tree came from a download. The version stays the same, so only
  // this origin can be why the tree is replaced.
  site.write(marker, site.read(marker).replace('bundled', 'pending'))
  site.write('managed/orvo-harness/left', '')
  site.download('codex', '2.0.0')
  expect(await site.deploy('codex')).toMatchObject({ version: '1.0.0', changed: true })
  // The stray file shows that the folder was cleared, not just extracted over.
  expect(site.list('managed/orvo-harness')).not.toContain('left')
  expect(site.emitSls).not.toHaveBeenCalled()
})

test('fails with a code that tells the repair whether to try', async () => {
  const site = createInstallation()
  await expect(site.deploy()).rejects.toMatchObject({ code: 'RESOURCE_ARCHIVE_MISSING' })
  site.download('node', '2.0.0')
  // An abort is thrown on instead of dropping the download, which would otherwise end as a missing
  // archive.
  await expect(site.deploy('node', null, AbortSignal.abort())).rejects.toMatchObject({
    code: 'ARCHIVE_EXTRACT_ABORTED',
  })
  // Without a catalog the shipped manifest is read at once, before the choice gets to any
  // download, and its failure is not caught there.
  site.ship('node', '1.0')
  await expect(site.deploy()).rejects.toMatchObject({ code: 'RESOURCE_MANIFEST_INVALID' })
})
