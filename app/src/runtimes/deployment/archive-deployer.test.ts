/*
 * Deploys two tiny archives, versions 1 and 2, into one scratch folder and judges the deployer by
 * the files it leaves there. setUp writes both archives and passes the real extractor, and a test
 * overrides parts of the spec to inject a failure. In the listings the marker stands for a
 * finished deployment, the sentinel for a clearing whose deployment has not finished. Replaced
 * fs.promises functions imitate held files and a full disk.
 */
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { buildZip } from '../../lib/zip.fixture'
import { runArchiveExtract } from '../archives/extractor'
import { scratchFolder, systemError } from '../archives/folder.fixture'
import { type ArchiveDeployerOptions, createArchiveDeployer } from './archive-deployer'
import type { ArchiveDeploySpec } from './deploy-spec'

const MARKER = '.archive-ready.json'
const SENTINEL = '.archive-pruning.json'
const identityOf = (version: string) => ({ artifact: 'rt', version, revision: 0 })

function setUp(options?: ArchiveDeployerOptions) {
  const scratch = scratchFolder()
  const report = vi.fn()
  const deployer = createArchiveDeployer({ log: () => {}, report, ...options })
  for (const version of ['1', '2']) {
    // The file only-1 or only-2 tells in a listing which version a tree came from and whether old
    // files were left in it.
    const members = [
      { name: 'rt/manifest.json', content: JSON.stringify(identityOf(version)) },
      { name: `rt/only-${version}`, content: version },
    ]
    scratch.write(`${version}.zip`, buildZip(members))
  }
  const deploy = (version: string, spec?: Partial<ArchiveDeploySpec>) =>
    deployer.deploy({
      archivePath: scratch.at(`${version}.zip`),
      destinationDir: scratch.at('managed/rt'),
      archiveRoot: 'rt',
      expectedIdentity: identityOf(version),
      requiredFiles: [`only-${version}`],
      extract: runArchiveExtract,
      ...spec,
    })
  return { ...scratch, deploy, report, tree: () => scratch.list('managed/rt') }
}

/** Every removal of this path fails, as for a file that security software holds. */
function hold(file: string) {
  // Taken before the spy is set, so that removals of other paths still reach the real function.
  const remove = fs.promises.rm
  vi.spyOn(fs.promises, 'rm').mockImplementation((target, options) =>
    target === file ? Promise.reject(systemError('EBUSY')) : remove(target, options),
  )
}

test('replaces an older deployment, and keeps a current one even without its archive', async () => {
  const { deploy, tree, at, read, list } = setUp({ now: () => 0 })
  await deploy('1')
  expect(await deploy('2', { source: 'pending' })).toMatchObject({ changed: true })
  expect([list('managed'), tree()]).toEqual([['rt'], [MARKER, 'manifest.json', 'only-2']])
  expect(JSON.parse(read(`managed/rt/${MARKER}`))).toEqual({
    ...identityOf('2'),
    source: 'pending',
    deploymentId: 'rt',
    preparedAt: '1970-01-01T00:00:00.000Z',
  })
  fs.rmSync(at('2.zip'))
  expect(await deploy('2')).toMatchObject({ changed: false })
  // An emptied required file makes the tree count as not current, so the deployer now needs the
  // archive that was deleted above.
  fs.truncateSync(at('managed/rt/only-2'))
  await expect(deploy('2')).rejects.toMatchObject({ code: 'ARCHIVE_MISSING' })
})

// Thirty-two capital letters pass as a well-formed digest and fail only when compared, whereas 31
// characters are refused along with the spec.
test.each<[string, Partial<ArchiveDeploySpec>]>([
  ['ARCHIVE_HASH_MISMATCH', { expectedMd5: 'A'.repeat(32) }],
  ['ARCHIVE_SPEC_INVALID', { expectedMd5: 'a'.repeat(31) }],
  ['ARCHIVE_SPEC_INVALID', { requiredFiles: ['a/../b'] }],
  ['ARCHIVE_SPEC_INVALID', { archiveRoot: '..\\x' }],
  ['ARCHIVE_SPEC_INVALID', { markerFile: '/marker' }],
  ['ARCHIVE_ENTRY_INVALID', { archiveRoot: 'other' }],
  ['ARCHIVE_CONTENT_INVALID', { requiredFiles: ['absent'] }],
])('%s for %j leaves what was deployed', async (code, spec) => {
  const { deploy, tree, list } = setUp()
  await deploy('1')
  await expect(deploy('2', spec)).rejects.toMatchObject({ code })
  expect([list('managed'), tree()]).toEqual([['rt'], [MARKER, 'manifest.json', 'only-1']])
})

test('a failure leaves no marker, and a started clearing is repeated', async () => {
  const { deploy, tree, write } = setUp()
  await deploy('1')
  await expect(deploy('2', { validate: () => false })).rejects.toMatchObject({
    code: 'ARCHIVE_CONTENT_INVALID',
  })
  expect(tree()).toEqual([SENTINEL, 'manifest.json', 'only-2'])
  // The tree already holds version 2, and without the sentinel its extra files would survive the
  // next deployment of that version. The sentinel makes that call clear the folder again, so
  // 'stale' goes.
  write('managed/rt/stale', '')
  await deploy('2')
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-2'])
})

test.each([
  ['of the same version is overwritten', '1', {}, true],
  ['of another version is cleared', '2', {}, false],
  ['that is not trusted is cleared', '1', { forceReplace: true }, false],
])('a half tree %s', async (_name, version, spec, survives) => {
  const { deploy, tree, write } = setUp()
  // There is a manifest but no marker, so the tree looks like an extraction of version 1 that was
  // cut short.
  write('managed/rt/manifest.json', JSON.stringify(identityOf('1')))
  write('managed/rt/left', '')
  await deploy(version, spec)
  expect(tree().includes('left')).toBe(survives)
})

test('a held old file is reported, and stops only a forced replacement', async () => {
  const { deploy, tree, at, report } = setUp()
  await deploy('1')
  hold(at('managed/rt/only-1'))
  await expect(deploy('2', { forceReplace: true })).rejects.toMatchObject({
    code: 'ARCHIVE_FORCE_REPLACE_FAILED',
  })
  // Marker and manifest are gone although the clearing failed, so what remains cannot pass for a
  // finished deployment.
  expect(tree()).toEqual([SENTINEL, 'only-1'])
  await deploy('2')
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-1', 'only-2'])
  // Two calls met the held file but only one event is expected: the forced call tells of it by
  // rejecting.
  expect(report.mock.calls).toMatchObject([
    ['prune_deferred_commit', { identity: '2+0', error: 'EBUSY' }],
  ])
})

test('a first deployment that was cut off before its manifest never mixes with another version', async () => {
  const { deploy, tree, write, at } = setUp()
  const extract: ArchiveDeploySpec['extract'] = async job => {
    // This hook gives the deployer its turn just before the first write, so a fake extractor has
    // to call it too.
    await job.beforeWriting?.([])
    write('managed/rt/left', '')
    throw new Error('cut off')
  }
  await expect(deploy('1', { extract })).rejects.toThrow('cut off')
  // No manifest says which version the cut-off attempt was for, yet it has to be known: the same
  // version keeps 'left', while another one clears it.
  await deploy('1')
  expect(tree()).toEqual([MARKER, 'left', 'manifest.json', 'only-1'])

  fs.rmSync(at('managed/rt'), { recursive: true })
  await expect(deploy('1', { extract })).rejects.toThrow('cut off')
  await deploy('2')
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-2'])
})

test('a full disk leaves what was deployed, unless clearing that makes room', async () => {
  const { deploy, tree } = setUp()
  await deploy('1')
  const full = { bavail: 0, bsize: 4096 } as fs.StatsFs
  vi.spyOn(fs.promises, 'statfs').mockResolvedValue(full)
  const extract: ArchiveDeploySpec['extract'] = job =>
    runArchiveExtract({
      ...job,
      // Free space is 0, so only what clearing version 1 gives back can be used. That is enough
      // for the archive's two small files, but not with nine more.
      beforeWriting: sizes => job.beforeWriting!([...sizes, ...Array(9).fill(1)]),
    })
  await expect(deploy('2', { extract })).rejects.toMatchObject({ code: 'ARCHIVE_DISK_FULL' })
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-1'])
  await deploy('2')
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-2'])
})

test('calls for one folder share one operation, on Windows in any case', async () => {
  const { deploy, at } = setUp({ platform: 'win32' })
  const both = [deploy('1'), deploy('2', { destinationDir: at('managed/RT') })]
  const [first, second] = await Promise.all(both)
  // Both calls get the same result object, so the second did not deploy version 2 but received the
  // outcome for version 1. This works because deploy registers the lower-cased path before it
  // first waits.
  expect(second).toBe(first)
})
