/*
 * Builds small ZIP archives, many of them broken on purpose, and checks what extracting, testing
 * and reading them yields or rejects with. Each test works in a scratch folder from setUp, whose
 * extract aims at a folder that does not exist yet, so a listing shows whether a refused archive
 * wrote anything. Windows behaviour is reached through the platform option and mocked file calls,
 * while links and permissions need a real POSIX system.
 */
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { buildZip, type ZipMember } from '../../lib/zip.fixture'
import { ArchiveDeployError } from './archive-error'
import {
  type ExtractOptions,
  readArchiveJson,
  runArchiveExtract,
  runArchiveTest,
} from './extractor'
import { scratchFolder, systemError } from './folder.fixture'

const unixTest = test.skipIf(process.platform === 'win32')
/**
 * 800,000 random hex characters, which deflate can shrink only to about half, so even the
 * compressed member is slow to write beside a tiny one.
 */
const LARGE = randomBytes(400_000).toString('hex')

function setUp(members: ZipMember[] | Buffer) {
  const scratch = scratchFolder()
  const archivePath = scratch.write('a.zip', Array.isArray(members) ? buildZip(members) : members)
  const extract = (options?: Partial<ExtractOptions>) =>
    runArchiveExtract({ archivePath, destination: scratch.at('deep/out'), ...options })
  return { ...scratch, archivePath, extract }
}

test('extracts below the dropped root, whatever the method, size or spelling', async () => {
  // 'rt/twice' comes first with the large content: written in parallel, the short one would finish
  // earlier and be overwritten. The pool waits for the earlier write to the same path, so 'later'
  // stays.
  const { extract, read, list, archivePath } = setUp([
    { name: 'rt/' },
    { name: 'rt/empty/' },
    { name: './rt/bin/工具', content: 'tool' },
    { name: 'rt\\bin\\stored', content: LARGE, method: 0 },
    { name: 'rt/twice', content: LARGE },
    { name: 'rt/twice', content: 'later' },
    { name: 'rt/large', content: LARGE },
    { name: 'rt/nothing' },
  ])
  await runArchiveTest({ archivePath })
  await extract({ stripRoot: 'rt' })
  expect(list('deep/out')).toEqual(['bin', 'empty', 'large', 'nothing', 'twice'])
  const contents = ['bin/工具', 'bin/stored', 'large', 'nothing', 'twice'].map(name =>
    read(`deep/out/${name}`),
  )
  expect(contents).toEqual(['tool', LARGE, LARGE, '', 'later'])
})

// 'a/..' stays inside but names the destination itself, 'Rt/x' differs from the root in case
// alone, and 'rt/../x' begins with the root yet leaves it.
test.each([
  ['../x'],
  ['a\\..\\..\\x'],
  ['/x'],
  ['c:/x'],
  ['a/..'],
  ['a\0b'],
  ['other/x', 'rt'],
  ['Rt/x', 'rt'],
  ['rt/../x', 'rt'],
])('refuses the member %j before anything is written', async (name, stripRoot?: string) => {
  // A good member stands first, so checking names one by one while writing would leave 'deep'
  // behind.
  const { extract, list } = setUp([{ name: 'rt/fine' }, { name }])
  await expect(extract({ stripRoot })).rejects.toMatchObject({ code: 'ARCHIVE_ENTRY_INVALID' })
  expect(list()).toEqual(['a.zip'])
})

const ON_WINDOWS = { platform: 'win32' }

test.each<[string, ZipMember[], string, Partial<ExtractOptions>?]>([
  ['a file above a folder', [{ name: 'x' }, { name: 'x/y' }], 'ARCHIVE_ENTRY_INVALID'],
  ['a file in place of a folder', [{ name: 'x/y' }, { name: 'x' }], 'ARCHIVE_ENTRY_INVALID'],
  ['one of another case', [{ name: 'X' }, { name: 'x/y' }], 'ARCHIVE_ENTRY_INVALID', ON_WINDOWS],
  ['a link', [{ name: 'x', linkTo: 'y' }], 'ARCHIVE_SYMLINK_UNSUPPORTED', ON_WINDOWS],
  ['an empty required file', [{ name: 'x' }], 'ARCHIVE_CONTENT_INVALID', { requiredFiles: ['x'] }],
])(
  '%s is found before anything is written, and by the test',
  async (_name, members, code, { platform, requiredFiles } = {}) => {
    const { extract, list, archivePath } = setUp([{ name: 'fine', content: 'fine' }, ...members])
    const archive = { archivePath, platform }
    await expect(extract({ platform, requiredFiles })).rejects.toMatchObject({ code })
    expect(list()).toEqual(['a.zip'])
    // Without a layout the members are tested but not where they would land, so the same archive
    // passes. Giving a layout, even with requiredFiles undefined, brings the plan in, and its
    // error becomes the cause.
    await runArchiveTest(archive)
    await expect(runArchiveTest({ ...archive, layout: { requiredFiles } })).rejects.toMatchObject({
      code: 'ARCHIVE_INTEGRITY_CHECK_FAILED',
      cause: { code },
    })
  },
)

// The CRC of 'abc' is not 0, so the second row fails only if a recorded 0 is compared like other
// values instead of being taken as absent.
test.each([
  ['a wrong CRC', { content: 'abc', crc32: 1 }],
  ['a CRC of 0', { content: 'abc', crc32: 0 }],
  ['a wrong CRC of a large member', { content: LARGE, crc32: 1 }],
  ['more bytes than declared', { content: Buffer.alloc(5_000_000), size: 10 }],
])('%s fails the extraction and the test', async (_name, member) => {
  const { extract, archivePath, at } = setUp([{ name: 'x', ...member }])
  await expect(extract()).rejects.toMatchObject({
    code: 'ARCHIVE_ENTRY_CRC_MISMATCH',
    message: 'archive entry failed CRC check: x',
  })
  // statSync throws for a missing file, so the damaged one is expected to stay. The bound of
  // 800,000 shows that the 5,000,000 bytes were cut off early, not written out and then rejected.
  expect(fs.statSync(at('deep/out/x')).size).toBeLessThanOrEqual(LARGE.length)
  await expect(runArchiveTest({ archivePath })).rejects.toMatchObject({
    code: 'ARCHIVE_INTEGRITY_CHECK_FAILED',
  })
})

test('a damaged or cut file fails with a code wherever the damage lies, and is closed', async () => {
  const content = 'some text '.repeat(20)
  const sound = buildZip([{ name: 'x', content }])
  const { extract, write, read, list, at } = setUp(sound)
  const opened = vi.spyOn(fs.promises, 'open')
  for (let index = 0; index < sound.length; index++) {
    write('a.zip', sound.subarray(0, index))
    await expect(extract()).rejects.toMatchObject({ code: 'ARCHIVE_OPEN_FAILED' })
    write('a.zip', Buffer.from(sound.map((byte, place) => (place === index ? byte ^ 0x55 : byte))))
    fs.rmSync(at('deep'), { recursive: true, force: true })
    // Not each byte matters to the content, so extraction may succeed. A changed name byte can
    // rename the file ('x' is 0x78, and 0x78 ^ 0x55 is 0x2d, '-'), which is why it is found by
    // listing.
    const failure = await extract().catch(error => error)
    if (failure instanceof Error) expect(failure).toBeInstanceOf(ArchiveDeployError)
    else expect(list('deep/out').map(name => read(`deep/out/${name}`))).toEqual([content])
  }
  // A closed FileHandle has -1 as its fd. Extracted files are not seen here, as they are opened
  // with the callback fs.open.
  expect(opened.mock.settledResults.filter(({ value }) => value.fd !== -1)).toEqual([])
})

unixTest(
  'extracts over a half tree, with new files in place of read-only ones and links (needs POSIX)',
  async () => {
    const { extract, at, read, write } = setUp([
      { name: 'python', linkTo: 'lib/here/bin/python3' },
      { name: 'lib/here', linkTo: '..' },
      { name: 'bin/python3', content: 'new', mode: 0o104555 },
      { name: 'was-link', content: 'new', mode: 0o100777 },
    ])
    await extract({ requiredFiles: ['python'] })
    // The second name raises the link count to 2. A count of 1 after the next extraction shows
    // that a new file took the old one's place, since rewriting it would have kept 2.
    fs.linkSync(at('deep/out/bin/python3'), at('running'))
    fs.rmSync(at('deep/out/was-link'))
    fs.symlinkSync(write('outside', 'untouched'), at('deep/out/was-link'))
    await extract()
    const { mode, nlink } = fs.statSync(at('deep/out/python'))
    expect([mode & 0o7777, nlink]).toEqual([0o555, 1])
    expect(fs.statSync(at('deep/out/was-link')).mode & 0o777).toBe(0o777)
    expect(fs.readlinkSync(at('deep/out/lib/here'))).toBe('..')
    expect([read('deep/out/was-link'), read('outside')]).toEqual(['new', 'untouched'])
  },
)

// The last two rows stay inside by their text alone. 'a/b/c' leads to the root, so 'a/b/c/x'
// really lies at 'x' and its '../..' climbs out, though by name it would end at 'a'. 'self' is the
// root too, so 'self/..' is its parent.
unixTest.each([
  ['upwards', [['x', '../../outside']]],
  ['absolute', [['x', '/tmp']]],
  ['empty', [['x', '']]],
  [
    'placed through another link',
    [
      ['a/b/c', '../..'],
      ['a/b/c/x', '../..'],
    ],
  ],
  [
    'pointing through another link',
    [
      ['self', '.'],
      ['x', 'self/..'],
    ],
  ],
])('a link that is %s leads no member out (needs POSIX)', async (_name, links) => {
  const members = links.map(([name, linkTo]) => ({ name: name!, linkTo }))
  const { extract, list } = setUp([...members, { name: 'x/new/evil' }])
  await expect(extract()).rejects.toMatchObject({ code: 'ARCHIVE_ENTRY_INVALID' })
  expect(list()).toEqual(['a.zip'])
})

unixTest('a link left by an interrupted extraction leads no member out (needs POSIX)', async () => {
  const { extract, write, at, list } = setUp([{ name: 'x/evil' }])
  write('deep/out/half', '')
  fs.symlinkSync(at(), at('deep/out/x'))
  await expect(extract()).rejects.toMatchObject({ code: 'ARCHIVE_ENTRY_INVALID' })
  expect(list()).toEqual(['a.zip', 'deep'])
})

test('on Windows a held file is written again from its start', async () => {
  const { extract, read } = setUp([{ name: 'dir/x', content: LARGE }])
  const mkdir = fs.promises.mkdir
  // The first mkdir makes the destination and passes; the second, for 'dir', fails as if held. The
  // retry works only because makeFolder drops a failed attempt from its map.
  vi.spyOn(fs.promises, 'mkdir')
    .mockImplementationOnce(mkdir)
    .mockRejectedValueOnce(systemError('EBUSY'))
  await extract({ platform: 'win32' })
  expect(read('deep/out/dir/x')).toBe(LARGE)
})

test("stops at the time limit, and with the caller's own reason", async () => {
  const { extract } = setUp(Array.from({ length: 3000 }, (_, name) => ({ name: `${name}` })))
  await expect(extract({ timeoutMs: 1 })).rejects.toMatchObject({ code: 'ARCHIVE_EXTRACT_TIMEOUT' })

  const reason = new ArchiveDeployError('ARCHIVE_EXTRACT_ABORTED', 'exiting')
  const controller = new AbortController()
  const extraction = extract({ signal: controller.signal })
  // The extraction has to reject with this very object, unwrapped. A signal aborted without a
  // reason, as below, has to come out under the extractor's own code.
  controller.abort(reason)
  await expect(extraction).rejects.toBe(reason)
  await expect(extract({ signal: AbortSignal.abort() })).rejects.toMatchObject({
    code: 'ARCHIVE_EXTRACT_ABORTED',
  })
})

const MIB = 1024 * 1024
// Trailing spaces keep '1' valid JSON at an exact length, so 1 MiB passes and one byte more does
// not. The row that declares a size of 1 is caught only if the bytes really read are counted.
test.each([
  ['with a byte order mark', { content: '\uFEFF1' }, 1],
  ['of the largest size', { content: '1'.padEnd(MIB) }, 1],
  ['one byte larger', { content: '1'.padEnd(MIB + 1) }, 'ARCHIVE_MANIFEST_INVALID'],
  ['larger than it says', { content: '1'.padEnd(MIB + 1), size: 1 }, 'ARCHIVE_MANIFEST_INVALID'],
  ['that is no JSON', { content: '{' }, 'ARCHIVE_MANIFEST_INVALID'],
  ['under another case', { name: 'rt/M.json' }, 'ARCHIVE_MANIFEST_READ_FAILED'],
  ['of an unknown method', { content: '1', method: 12 }, 'ARCHIVE_MANIFEST_READ_FAILED'],
])('a JSON member %s', async (_name, member, outcome) => {
  const { archivePath } = setUp([{ name: './rt\\m.json', ...member }])
  const reading = readArchiveJson({ archivePath, memberPath: 'rt/m.json' })
  expect(await reading.catch(error => error.code)).toBe(outcome)
})
