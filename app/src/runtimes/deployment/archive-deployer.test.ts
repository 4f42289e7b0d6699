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

function setUp(deploymentMode: 'atomic' | 'direct', options?: ArchiveDeployerOptions) {
  const scratch = scratchFolder()
  const report = vi.fn()
  const deployer = createArchiveDeployer({
    log: () => {},
    report,
    renameRetryDelayMs: 1,
    ...options,
  })
  for (const version of ['1', '2']) {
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
      deploymentMode,
      ...spec,
    })
  return { ...scratch, deploy, report, tree: () => scratch.list('managed/rt') }
}

/** Every removal of this path fails, as for a file that security software holds. */
function hold(file: string) {
  const remove = fs.promises.rm
  vi.spyOn(fs.promises, 'rm').mockImplementation((target, options) =>
    target === file ? Promise.reject(systemError('EBUSY')) : remove(target, options),
  )
}

test.each(['atomic', 'direct'] as const)('%s: replaces, and reuses without archive', async mode => {
  const { deploy, tree, at, read, list } = setUp(mode, { now: () => 0 })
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
  fs.truncateSync(at('managed/rt/only-2'))
  await expect(deploy('2')).rejects.toMatchObject({ code: 'ARCHIVE_MISSING' })
})

test.each<[string, Partial<ArchiveDeploySpec>]>([
  ['ARCHIVE_HASH_MISMATCH', { expectedMd5: 'A'.repeat(32) }],
  ['ARCHIVE_SPEC_INVALID', { expectedMd5: 'a'.repeat(31) }],
  ['ARCHIVE_SPEC_INVALID', { forceReplace: true, deploymentMode: 'atomic' }],
  ['ARCHIVE_SPEC_INVALID', { requiredFiles: ['a/../b'] }],
  ['ARCHIVE_SPEC_INVALID', { archiveRoot: '..\\x' }],
  ['ARCHIVE_SPEC_INVALID', { markerFile: '/marker' }],
  ['ARCHIVE_CONTENT_INVALID', { deploymentMode: 'atomic', archiveRoot: 'other' }],
  ['ARCHIVE_CONTENT_INVALID', { deploymentMode: 'atomic', validate: () => false }],
])('%s for %j leaves what was deployed', async (code, spec) => {
  const { deploy, tree, list } = setUp('direct')
  await deploy('1')
  await expect(deploy('2', spec)).rejects.toMatchObject({ code })
  expect([list('managed'), tree()]).toEqual([['rt'], [MARKER, 'manifest.json', 'only-1']])
})

test('direct: a failure leaves no marker, and a started clearing is repeated', async () => {
  const { deploy, tree, write } = setUp('direct')
  await deploy('1')
  await expect(deploy('2', { requiredFiles: ['absent'] })).rejects.toMatchObject({
    code: 'ARCHIVE_CONTENT_INVALID',
  })
  expect(tree()).toEqual([SENTINEL, 'manifest.json', 'only-2'])
  write('managed/rt/stale', '')
  await deploy('2')
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-2'])
})

test.each([
  ['of the same version is overwritten', '1', {}, true],
  ['of another version is cleared', '2', {}, false],
  ['that is not trusted is cleared', '1', { forceReplace: true }, false],
])('direct: a half tree %s', async (_name, version, spec, survives) => {
  const { deploy, tree, write } = setUp('direct')
  write('managed/rt/manifest.json', JSON.stringify(identityOf('1')))
  write('managed/rt/left', '')
  await deploy(version, spec)
  expect(tree().includes('left')).toBe(survives)
})

test('direct: a held old file is reported, and stops only a forced replacement', async () => {
  const { deploy, tree, at, report } = setUp('direct')
  await deploy('1')
  hold(at('managed/rt/only-1'))
  await expect(deploy('2', { forceReplace: true })).rejects.toMatchObject({
    code: 'ARCHIVE_FORCE_REPLACE_FAILED',
  })
  expect(tree()).toEqual([SENTINEL, 'only-1'])
  await deploy('2')
  expect(tree()).toEqual([MARKER, 'manifest.json', 'only-1', 'only-2'])
  expect(report.mock.calls).toMatchObject([
    ['prune_deferred_commit', { identity: '2+0', error: 'EBUSY' }],
  ])
})

test('atomic: waits for a held folder on Windows, and rolls back after another failure', async () => {
  const { deploy, tree, list } = setUp('atomic', { platform: 'win32' })
  const rename = fs.promises.rename
  const renames = vi.spyOn(fs.promises, 'rename').mockRejectedValueOnce(systemError('EBUSY'))
  await deploy('1')
  renames.mockImplementationOnce(rename).mockRejectedValueOnce(systemError('EIO'))
  await expect(deploy('2')).rejects.toMatchObject({ code: 'ARCHIVE_DEPLOY_FAILED' })
  expect([list('managed'), tree()]).toEqual([['rt'], [MARKER, 'manifest.json', 'only-1']])
})

test('atomic: accepts the same tree from a deployer that was quicker', async () => {
  const { deploy, at, list } = setUp('atomic')
  const quicker = setUp('direct')
  const extract: ArchiveDeploySpec['extract'] = async job => {
    await runArchiveExtract(job)
    await quicker.deploy('1', { destinationDir: at('managed/rt') })
  }
  expect(await deploy('1', { extract })).toMatchObject({ changed: false })
  expect(list('managed')).toEqual(['rt'])
})

test('calls for one folder share one operation, on Windows in any case', async () => {
  const { deploy, at } = setUp('direct', { platform: 'win32' })
  const both = [deploy('1'), deploy('2', { destinationDir: at('managed/RT') })]
  const [first, second] = await Promise.all(both)
  expect(second).toBe(first)
})
