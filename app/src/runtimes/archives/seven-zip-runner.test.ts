import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { copySevenZip } from '../../../../sandbox/runtimes/launcher.ts'
import { readArchiveJson, runArchiveExtract, runArchiveTest } from './extractor'
import { scratchFolder } from './folder.fixture'
import {
  limitSevenZipThreads,
  listSevenZipMembers,
  resolveSevenZipExecutable,
  runSevenZipCommand,
} from './seven-zip-runner'

/** An archive made by the real 7-Zip, which lies where an installation has it. */
function setUp(files: Record<string, string> = { 'rt/m.json': '\uFEFF{"a":1}', 'rt/b/工具': 'x' }) {
  const scratch = scratchFolder()
  const { at } = scratch
  const program = copySevenZip(at('7zip/7z.exe'))
  const env = { ...process.env, LC_ALL: 'C.UTF-8' }
  vi.stubEnv('LC_ALL', env.LC_ALL)
  const sevenZip = (...args: string[]) => execFileSync(program, args, { cwd: at('source'), env })
  for (const [name, content] of Object.entries(files)) scratch.write(`source/${name}`, content)
  sevenZip('a', '-t7z', at('download.zip'), '*')
  const archive = { archivePath: at('download.zip'), platform: 'win32' }
  return {
    ...scratch,
    archive,
    sevenZip,
    extract: (folder = 'rt') =>
      runArchiveExtract({ ...archive, destination: at('out', folder), stripRoot: 'rt' }),
    readMember: (memberPath: string) => readArchiveJson({ ...archive, memberPath }),
  }
}

const codeOf = (operation: Promise<unknown>) => operation.catch(error => error.code)

test('tests, reads and extracts an archive that only its signature shows to be 7z', async () => {
  const { archive, extract, readMember, read, write } = setUp()
  await runArchiveTest(archive)
  expect(await readMember('rt\\m.json')).toEqual({ a: 1 })
  write('out/rt/b/工具', 'half')
  await extract()
  expect(read('out/rt/b/工具')).toBe('x')
  expect(await codeOf(extract('runtime'))).toBe('ARCHIVE_SPEC_INVALID')
  expect(await codeOf(readMember('rt/absent.json'))).toBe('ARCHIVE_MANIFEST_INVALID')
  const onMac = runArchiveTest({ ...archive, platform: 'darwin' })
  expect(await codeOf(onMac)).toBe('ARCHIVE_FORMAT_UNSUPPORTED')
})

test.each(['rt/../../evil', 'other/x'])('refuses the member %s before extracting', async name => {
  const { archive, sevenZip, extract, list } = setUp()
  sevenZip('rn', '-t7z', archive.archivePath, 'rt/m.json', name)
  expect(await codeOf(extract())).toBe('ARCHIVE_ENTRY_INVALID')
  expect(list()).not.toContain('out')
})

test('an archive that could not be extracted is refused before anything is lost', async () => {
  const { archive, sevenZip, extract, at, list } = setUp()
  const beforeWriting = vi.fn()
  fs.symlinkSync('m.json', at('source/rt/link'))
  sevenZip('a', '-t7z', '-snl', archive.archivePath, 'rt')
  await runArchiveTest(archive)
  const layout = { stripRoot: 'rt' }
  expect(await codeOf(runArchiveTest({ ...archive, layout }))).toBe(
    'ARCHIVE_INTEGRITY_CHECK_FAILED',
  )
  const job = { ...archive, ...layout, destination: at('out/rt'), beforeWriting }
  expect(await codeOf(runArchiveExtract(job))).toBe('ARCHIVE_SYMLINK_UNSUPPORTED')
  sevenZip('d', '-t7z', archive.archivePath, 'rt/link')
  sevenZip('rn', '-t7z', archive.archivePath, 'rt/m.json', 'rt/b/工具/x')
  expect(await codeOf(extract())).toBe('ARCHIVE_ENTRY_INVALID')
  expect(list()).not.toContain('out')
  expect(beforeWriting).not.toHaveBeenCalled()
})

test('a cut archive fails each operation with its own code', async () => {
  const { archive, extract, readMember } = setUp()
  fs.truncateSync(archive.archivePath, 60)
  await expect(extract()).rejects.toMatchObject({
    code: 'ARCHIVE_EXTRACT_FAILED',
    detail: { exitCode: 2 },
  })
  expect(await codeOf(runArchiveTest(archive))).toBe('ARCHIVE_INTEGRITY_CHECK_FAILED')
  expect(await codeOf(readMember('rt/m.json'))).toBe('ARCHIVE_MANIFEST_READ_FAILED')
})

test('a member above the limit ends the run', async () => {
  const { readMember } = setUp({ 'm.json': '1'.padEnd(1024 * 1024 + 1) })
  expect(await codeOf(readMember('m.json'))).toBe('ARCHIVE_OUTPUT_TOO_LARGE')
})

test('a missing 7-Zip program is not reported as a damaged archive', async () => {
  const { archive, at, extract, readMember } = setUp()
  vi.stubEnv('ORVODESK_7Z_PATH', at('source'))
  expect(resolveSevenZipExecutable(archive.archivePath, archive)).toBe(at('7zip/7z.exe'))
  fs.rmSync(at('7zip/7z.exe'))
  vi.stubEnv('PATH', at('source'))
  for (const operation of [extract, () => runArchiveTest(archive), () => readMember('m.json')]) {
    await expect(operation()).rejects.toMatchObject({
      code: 'ARCHIVE_TOOL_MISSING',
      detail: { executable: '7z' },
    })
  }
})

test('a cancelled run fails only when its process is gone', async () => {
  const { at, list, read } = scratchFolder()
  const script = `fs.writeFileSync(process.argv[1], String(process.pid)); setInterval(() => {}, 1000)`
  const controller = new AbortController()
  const run = runSevenZipCommand({
    archivePath: at('a.7z'),
    platform: 'win32',
    sevenZipPath: process.execPath,
    args: ['-e', script, at('pid')],
    signal: controller.signal,
  })
  await expect.poll(() => list().length && read('pid')).toBeTruthy()
  controller.abort(new Error('exiting'))
  await expect(run).rejects.toBe(controller.signal.reason)
  expect(() => process.kill(Number(read('pid')), 0)).toThrow('ESRCH')
})

test('leaves one core free, and a given limit alone', () => {
  const limits = [0, 2.5, 2, 4, 16].map(cores => limitSevenZipThreads([], cores)[0])
  expect(limits).toEqual(['-mmt=1', '-mmt=1', '-mmt=1', '-mmt=3', '-mmt=4'])
  expect(limitSevenZipThreads(['x', '-mmt=2'], 16)).toEqual(['x', '-mmt=2'])
})

test('reads a listing with the line ends of Windows', () => {
  const listing = Buffer.from('Path = rt\\a \r\nSize = 1\r\n\r\nSize = 2\r\nPath = b\r\n\r\n')
  expect(listSevenZipMembers(listing, 'a.7z')).toMatchObject([
    { path: 'rt\\a ', size: 1 },
    { path: 'b', size: 2 },
  ])
  expect(() => listSevenZipMembers(Buffer.from('\r\n\r\n'), 'a.7z')).toThrow('no readable entries')
})
