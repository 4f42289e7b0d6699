import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { openDocumentFile } from './document-file'

const isWindows = process.platform === 'win32'
const bytesOf = (text: string) => new TextEncoder().encode(text)
const LARGE = 11 * 1024 * 1024

async function openFile(content = 'old') {
  const folder = path.join(scratchFolder(), 'folder')
  const file = path.join(folder, 'a.docx')
  fs.mkdirSync(folder)
  fs.writeFileSync(file, content, { mode: 0o640 })
  const session = await openDocumentFile(file, { maxBytes: 2 * LARGE, editable: true })
  const onResult = vi.fn()
  return {
    file,
    session,
    onResult,
    save: (text: string, isWanted = () => true) =>
      session.save(bytesOf(text), { isWanted, onResult }),
    /** Every file in the folder, with its content. */
    folder: () =>
      fs.readdirSync(folder).map(name => [name, fs.readFileSync(path.join(folder, name), 'utf8')]),
  }
}

/** Replaces the file by an equal one, as a sync client does. */
function swapForEqual(file: string) {
  fs.copyFileSync(file, `${file}.equal`)
  fs.renameSync(`${file}.equal`, file)
}

function refuseReading() {
  const error = Object.assign(new Error('held'), { code: 'EBUSY' })
  vi.spyOn(fs.promises, 'readFile').mockRejectedValue(error)
}

/** Runs `work` in the middle of a save, which calls `isWanted` first and again once the new file is written. */
function duringWrite(work: () => void) {
  const isWanted = vi.fn(() => true).mockReturnValueOnce(true)
  return isWanted.mockImplementationOnce(() => {
    work()
    return true
  })
}

afterEach(() => void vi.restoreAllMocks())

test('saves again and again with the mode that it finds, and never writes the same bytes', async () => {
  const { file, save, folder } = await openFile()
  await save('one')
  fs.chmodSync(file, 0o600)
  const { mode } = fs.statSync(file)
  await save('two')
  const saved = fs.statSync(file, { bigint: true })
  await save('two')
  expect([folder(), fs.statSync(file).mode]).toEqual([[['a.docx', 'two']], mode])
  expect(fs.statSync(file, { bigint: true }).mtimeNs).toBe(saved.mtimeNs)
})

test.each([
  ['before the save', false],
  ['during the write', true],
])('a file that is swapped for its equal %s is still the same', async (_when, isLate) => {
  const { file, save, folder } = await openFile()
  if (!isLate) swapForEqual(file)
  await save(
    'new',
    duringWrite(() => isLate && swapForEqual(file)),
  )
  expect(folder()).toEqual([['a.docx', 'new']])
})

test.each<[string, (file: string) => void, string, string[]]>([
  ['changed, with the same size', file => fs.writeFileSync(file, 'odd'), 'conflict', ['odd']],
  ['removed', file => fs.rmSync(file), 'ENOENT', []],
  ['read-only', file => fs.chmodSync(file, 0o444), 'readOnly', ['old']],
  ['open in Word on Windows', refuseReading, 'readOnly', ['old']],
])('a file that is now %s is left alone', async (_, change, code, left) => {
  const { file, save, folder, onResult } = await openFile()
  change(file)
  await expect(save('new')).rejects.toMatchObject({ code })
  expect([folder().map(([, text]) => text), onResult.mock.calls]).toEqual([left, []])
})

test.skipIf(isWindows)('a link in its place is never followed (needs POSIX)', async () => {
  const { file, save, folder } = await openFile()
  fs.renameSync(file, `${file}.moved`)
  fs.symlinkSync(`${file}.moved`, file)
  await expect(save('new')).rejects.toThrow('unavailable')
  await expect(openDocumentFile(file, { maxBytes: 9, editable: true })).rejects.toThrow(
    'unavailable',
  )
  expect(folder().map(([, text]) => text)).toEqual(['old', 'old'])
})

test.each([
  ['small', 'old', 'odd'],
  ['large', 'a'.repeat(LARGE), 'theirs'],
])('in a %s file a change from outside during the write wins', async (_size, old, theirs) => {
  const { file, save, folder, onResult } = await openFile(old)
  const change = duringWrite(() => fs.writeFileSync(file, theirs))
  await expect(save('new', change)).rejects.toMatchObject({ code: 'conflict' })
  expect([folder(), onResult.mock.calls]).toEqual([[['a.docx', theirs]], [['fail']]])
})

test('a full disk, or a save that is no longer wanted, leaves nothing behind', async () => {
  const { save, folder, onResult } = await openFile()
  const isWanted = vi.fn(() => false).mockReturnValueOnce(true)
  await expect(save('new', isWanted)).rejects.toThrow('unavailable')
  expect(onResult).not.toHaveBeenCalled()
  const { open } = fs.promises
  vi.spyOn(fs.promises, 'open').mockImplementationOnce(async (...how) => {
    const handle = await open(...how)
    return Object.assign(handle, { sync: () => Promise.reject({ code: 'ENOSPC' }) })
  })
  await expect(save('new')).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(folder()).toEqual([['a.docx', 'old']])
  await save('new')
  expect([folder(), onResult.mock.calls]).toEqual([[['a.docx', 'new']], [['fail'], ['success']]])
})

test('a copy gets a free name, and is the file of the later saves', async () => {
  const { file, session, save, folder } = await openFile()
  fs.writeFileSync(file, 'theirs')
  fs.writeFileSync(file.replace('a.', 'a (2).'), 'taken')
  await session.saveCopy(bytesOf('mine'))
  await save('mine, later')
  expect(folder()).toEqual([
    ['a (2).docx', 'taken'],
    ['a (3).docx', 'mine, later'],
    ['a.docx', 'theirs'],
  ])
  fs.rmSync(path.dirname(file), { recursive: true })
  await expect(session.saveCopy(bytesOf('mine'))).rejects.toMatchObject({ code: 'ENOENT' })
  const chosen = path.join(path.dirname(file), '..', 'chosen.docx')
  fs.writeFileSync(chosen, 'to be replaced')
  await session.saveCopy(bytesOf('mine'), chosen)
  expect(fs.readFileSync(chosen, 'utf8')).toBe('mine')
})

test('what a killed save left behind is removed after a day', async () => {
  const { file, folder } = await openFile()
  const leave = (name: string, hours: number) => {
    const leftover = path.join(path.dirname(file), name)
    const time = Date.now() / 1000 - hours * 3600
    fs.writeFileSync(leftover, '')
    fs.utimesSync(leftover, time, time)
  }
  const nameOf = (digit: string) => `.orvo-txt-${crypto.randomUUID().replace(/^./, digit)}.tmp`
  const [old, young] = [nameOf('0'), nameOf('1')]
  leave(old, 25)
  leave(young, 23)
  leave('.orvo-txt-mine.tmp', 25)
  await openDocumentFile(file, { maxBytes: 9, editable: true })
  await vi.waitFor(() => expect(folder().map(([name]) => name)).not.toContain(old))
  expect(folder().map(([name]) => name)).toEqual([young, '.orvo-txt-mine.tmp', 'a.docx'])
})

test.each([
  ['save', 'open'],
  ['exportCopy', 'open'],
  ['saveCopy', 'writeFile'],
  ['saveCopy', 'open'],
] as const)(
  'a %s that the system holds up fails, changes nothing later, and leaves the next save its turn',
  async (name, call) => {
    const { file, session, save, folder } = await openFile()
    const chosen = path.join(path.dirname(file), 'chosen.docx')
    fs.writeFileSync(chosen, 'theirs')
    const { promise: answered, resolve: answer } = Promise.withResolvers<void>()
    const real = fs.promises[call] as (...args: unknown[]) => Promise<unknown>
    const held = vi.spyOn(fs.promises, call).mockImplementationOnce(async (...args: unknown[]) => {
      await answered
      return real(...args) as never
    })
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const saving = session[name](
      bytesOf('late'),
      name === 'exportCopy' ? chosen : (undefined as never),
    )
    const failure = expect(saving).rejects.toMatchObject({ code: 'unavailable' })
    while (!held.mock.calls.length) await new Promise(setImmediate)
    await vi.advanceTimersByTimeAsync(21_000)
    await failure
    await expect(save('too soon')).rejects.toMatchObject({ code: 'unavailable' })
    const elsewhere = path.join(scratchFolder(), 'copy.docx')
    await session.exportCopy(bytesOf('kept'), elsewhere)
    expect(fs.readFileSync(elsewhere, 'utf8')).toBe('kept')
    vi.useRealTimers()
    answer()
    await vi.waitFor(() => save('next'))
    expect(folder()).toEqual([
      ['a.docx', 'next'],
      ['chosen.docx', 'theirs'],
    ])
  },
)
