/*
 * Runs the document service against real files in a scratch folder, with fake frames in the place
 * of Electron's. `setUp` gives each test its own service and owner; files go in through `accept`
 * or `registerSelectedFile`, and the tests look at the state, deliveries and bytes that come out.
 * Asking for the state is more than a look, since it also makes the asking frame an owner of the
 * files. Tests about accounts, announcements and idle reads replace clocks, and some replace just
 * the clock they need so that file work goes on in real time.
 */
import { createHash } from 'node:crypto'
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import type { Owner } from './entries'
import { READ_CHUNK_BYTES } from './reads'
import { createDocumentOpenService, type DocumentOpenOptions } from './service'

const MIB = 1024 ** 2
const LAUNCHER = 'https://work.orvodesk.test/'
/**
 * The host label is `n` and 32 hex digits, the form by which recipient frames recognise a
 * workspace.
 */
const WORKSPACE = `https://n${'ab'.repeat(16)}.work.orvodesk.test/`
const posixTest = test.skipIf(process.platform === 'win32')

/**
 * Each call makes a new frame and new contents. Two owners at the same URL are therefore different
 * owners, which the tests use to play a stranger.
 */
function ownerAt(url: string, isPersistent = true) {
  const frame = { url, detached: false, isDestroyed: () => false, send: vi.fn() }
  const contents = { isDestroyed: () => false, session: { isPersistent: () => isPersistent } }
  return { frame, contents } as unknown as Owner & { frame: typeof frame }
}

function setUp(options: DocumentOpenOptions = {}) {
  const folder = scratchFolder()
  const service = createDocumentOpenService(options)
  const owner = ownerAt(WORKSPACE)
  onTestFinished(service.dispose)

  // A `size` stretches the file after writing, so a test gets a file of many megabytes without
  // building its content in memory.
  function write(name: string, content: string | Uint8Array = 'text', size?: number) {
    const file = path.join(folder, name)
    fs.writeFileSync(file, content)
    if (size) fs.truncateSync(file, size)
    return file
  }
  // Waits until the service is idle, so it suits only tests in which no download or file lookup is
  // held back.
  async function open(...inputs: string[]) {
    service.accept(inputs)
    await service.whenIdle()
    return service.state(owner, 'guest')
  }
  const register = async (file: string) => (await service.registerSelectedFile(file, owner)).fileId
  return { folder, service, owner, write, open, register }
}

// Both callbacks fail on purpose, one by rejecting and one by throwing, to show that the
// deliveries survive it.
test('a mixed batch is one delivery without paths, and what is no document is handed on after it', async () => {
  const handedOn: unknown[] = []
  const { folder, service, owner, write, open } = setUp({
    onDocumentsOpened: () => Promise.reject(new Error('no window')),
    onAttachmentsOpened(paths, [context]) {
      const { deliveries } = service.state(owner, 'guest')
      // The same open is claimed twice, and only the first claim may succeed.
      const claims = [1, 2].map(() => service.claimAttachmentAnalytics(context?.fileOpenId))
      handedOn.push(paths, deliveries.length, claims)
      throw new Error('refused')
    },
  })
  fs.mkdirSync(path.join(folder, 'folder.docx'))
  // `constructor` is a property that plain objects inherit, so a careless lookup of the extension
  // in an object would find something.
  const [document, archive] = [write('a.DOCX'), write('b.constructor')]
  const state = await open(
    ...[document, document, archive, 'relative.txt'],
    ...['missing.pdf', 'folder.docx'].map(name => path.join(folder, name)),
  )

  // The count of 1 was taken inside the callback: the documents' delivery was already there when
  // the archive was handed on.
  expect(handedOn).toEqual([[archive], 1, [true, false]])
  // The document was given twice but is listed once. The second delivery comes from the `refused`
  // error, which turns the archive into an unavailable file.
  expect(state.deliveries).toMatchObject([
    {
      files: [{ name: 'a.DOCX', kind: 'docx', fileType: 'docx', size: 4, previewLimit: 256 * MIB }],
      errors: [
        { name: 'relative.txt', code: 'INVALID_FILE' },
        { name: 'missing.pdf', code: 'FILE_UNAVAILABLE' },
        { name: 'folder.docx', code: 'NOT_A_FILE' },
      ],
    },
    { files: [], errors: [{ name: 'b.constructor', code: 'FILE_UNAVAILABLE' }] },
  ])
  // The first four reasons follow the order of the failing inputs: archive, relative path, missing
  // file, folder. The last comes from the refused handover.
  expect(state.analyticsEvents.flatMap(({ fields }) => fields.fail_reason ?? [])).toEqual([
    ...['unsupported_type', 'other', 'not_found', 'other', 'launch_error'],
  ])
  // The scratch folder's name would appear in the state if any full path leaked into it.
  expect(JSON.stringify(state)).not.toContain(path.basename(folder))
})

posixTest(
  'a file keeps its id through links and opens, and no link takes its place (needs POSIX)',
  async () => {
    const { folder, service, owner, write, open } = setUp()
    const [file, link] = [write('a.txt'), path.join(folder, 'link')]
    fs.symlinkSync(file, link)
    // The link and its target arrive in one batch and must come out as a single file, so `others`
    // is empty.
    const [first, ...others] = (await open(link, file)).deliveries[0]!.files
    const [second] = (await open(file)).files
    expect([others, second!.fileId]).toEqual([[], first!.fileId])
    // The file's id stays, while the ids of the opening itself are new each time.
    expect(second!.defaultOpenId).not.toBe(first!.defaultOpenId)
    expect(second!.fileOpenId).not.toBe(first!.fileOpenId)

    // The path now leads to another file through a link. `resolve` answers with undefined, whereas
    // the reading methods throw.
    fs.rmSync(file)
    fs.symlinkSync(write('secret.txt'), file)
    expect(await service.resolve(first!.fileId, owner)).toBeUndefined()
    await expect(service.snapshot(first!.fileId, owner)).rejects.toThrow('FILE_CHANGED')
    await expect(service.beginRead(first!.fileId, owner)).rejects.toThrow('FILE_CHANGED')
  },
)

test('on Windows a file whose name has only changed its letter case keeps its id, and opens', async () => {
  // The platform is an option, so the Windows rule is tested on other systems too.
  const { folder, service, owner, write, open } = setUp({ platform: 'win32' })
  const file = write('Report.txt')
  const [before] = (await open(file)).files
  const renamed = path.join(folder, 'REPORT.txt')
  fs.renameSync(file, renamed)
  const [after] = (await open(renamed)).files
  expect(after).toMatchObject({ fileId: before!.fileId, name: 'REPORT.txt' })
  expect(await service.resolve(after!.fileId, owner)).toMatchObject({ filePath: renamed })
})

// One download stays pending until the test resolves it, the other fails at once.
test('a download runs beside the local intake, and its failure only prompts', async () => {
  const download = Promise.withResolvers<string>()
  const onDownloadError = vi.fn()
  const { service, owner, write } = setUp({
    downloader: {
      download: url => (url.endsWith('bad') ? Promise.reject(Error('HTTP')) : download.promise),
    },
    // The downloaded archive must become an error in a delivery, not be handed on like a local
    // one.
    onAttachmentsOpened: () => expect.unreachable(),
    onDownloadError,
  })
  service.accept(['https://files.test/a', 'https://files.test/bad'])
  expect(service.hasDocuments()).toBe(true)
  service.accept([write('local.md')])
  // Returns although the download is still pending, so the local file is delivered first.
  await service.flushBatch()
  download.resolve(write('copy.zip'))
  await service.whenIdle()
  expect(service.state(owner, 'guest').deliveries).toMatchObject([
    { files: [{ name: 'local.md' }] },
    { errors: [{ name: 'copy.zip', code: 'UNSUPPORTED_TYPE' }] },
  ])
  // The failed download leaves no delivery; its message goes to the callback together with a limit
  // of 256 MiB.
  expect(onDownloadError.mock.calls).toEqual([['HTTP', 256 * MIB]])
})

test('a download belongs to the account under which it began, also when it ends after that has gone', async () => {
  // Only `performance` is faked. `vi.waitFor` and the file work still need real timers.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const downloads: Record<string, PromiseWithResolvers<string>> = {
    a: Promise.withResolvers(),
    b: Promise.withResolvers(),
    c: Promise.withResolvers(),
  }
  const { service, owner, write } = setUp({
    downloader: { download: url => downloads[url.at(-1)!]!.promise },
  })
  // Settles the downloads even when an assertion fails early, so that none stays pending after the
  // test.
  onTestFinished(() => {
    for (const { resolve } of Object.values(downloads)) resolve('')
  })
  const names = () => service.state(owner, 'guest').files.map(({ name }) => name)
  const begin = async (name: string) => {
    service.accept([`https://files.test/${name}`])
    await service.flushBatch()
  }
  // Polls for the name because `whenIdle` would also wait for the downloads that are still held
  // back.
  const finish = async (name: string) => {
    downloads[name]!.resolve(write(`${name}.txt`))
    await vi.waitFor(() => expect(names()).toContain(`${name}.txt`))
  }
  await begin('a')
  await begin('b')
  // Downloads `a` and `b` began at time 0, the account leaves at 1, and `c` begins at 2.
  vi.advanceTimersByTime(1) // the account leaves
  vi.advanceTimersByTime(1)
  await begin('c')
  await finish('b')
  // Drops `b`, which has already arrived. `a` arrives afterwards and must be dropped as well,
  // since it began at 0; `c` began at 2 and stays.
  service.forgetUntil(1)
  expect(names()).toEqual([])
  downloads.a!.resolve(write('a.txt'))
  await finish('c')
  await service.whenIdle()
  expect(names()).toEqual(['c.txt'])
})

test('a file belongs to the account under which it was last opened, not to the one that its batch reaches', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const onAttachmentsOpened = vi.fn()
  const { service, owner, write } = setUp({ onAttachmentsOpened })
  const [left, again, archive] = ['left.txt', 'again.txt', 'a.zip'].map(name => write(name))
  service.accept([left, again, archive])
  await vi.advanceTimersByTimeAsync(1) // the account leaves
  await vi.advanceTimersByTimeAsync(1)
  await service.flushBatch()
  // The batch was accepted at 0 and flushed at 2. The callback gets 0, the time of acceptance.
  expect(onAttachmentsOpened.mock.lastCall?.[2]).toBe(0)
  // Opened again at time 2, this file outlives `forgetUntil(1)`, while `left.txt` keeps its time 0
  // and goes.
  service.accept([again])
  await service.flushBatch()
  service.forgetUntil(1)
  expect(service.state(owner, 'guest').files.map(({ name }) => name)).toEqual(['again.txt'])
})

test('a server that does not answer holds up no other document, and its own follows', async () => {
  const { service, owner, write } = setUp()
  const names = () =>
    service.state(owner, 'guest').deliveries.flatMap(({ files }) => files.map(({ name }) => name))
  const [remote, beside, later] = ['remote.txt', 'beside.txt', 'later.txt'].map(name => write(name))
  const answer = Promise.withResolvers<void>()
  // The original is taken before the spy is set; otherwise the replacement would call itself.
  const { realpath } = fs.promises
  const asking = vi.spyOn(fs.promises, 'realpath').mockImplementation((async (file: string) => {
    if (file === remote) await answer.promise
    return realpath(file)
  }) as typeof realpath)
  onTestFinished(() => asking.mockRestore())

  service.accept([remote, beside])
  const start = service.flushBatch()
  service.accept([later])
  // Both flushes must finish while the lookup of `remote.txt` still hangs.
  await Promise.all([start, service.flushBatch()])
  // Sorted because the order of the two deliveries is not part of the promise.
  expect(names().sort()).toEqual(['beside.txt', 'later.txt'])
  answer.resolve()
  await vi.waitFor(() => expect(names()).toContain('remote.txt'))
})

test('a delivery is announced to the workspace alone, until it is acknowledged', async () => {
  const { service, owner, write, open } = setUp()
  const launcher = ownerAt(LAUNCHER).frame
  const { deliveries } = await open(write('a.txt'))
  // The clock is faked only after the file has been opened, since that needs real time.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // The launcher comes first in the subtree, so simply taking the first document frame would fail
  // the test.
  const webContents = { ...owner.contents, mainFrame: { framesInSubtree: [launcher, owner.frame] } }
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false, webContents })
  service.attachWindow(window as never)

  vi.advanceTimersByTime(1000)
  // The second acknowledgement of the same delivery returns false.
  expect([1, 2].map(() => service.acknowledge(deliveries[0]!.deliveryId))).toEqual([true, false])
  vi.advanceTimersByTime(1000)
  expect([launcher, owner.frame].map(({ send }) => send.mock.calls.length)).toEqual([0, 2])
})

test('a frame owns a file only on the origin where it asked, and within the preview limit', async () => {
  const { service, owner, write, register } = setUp()
  // The limit depends on the kind of file: 11 MiB is too much for this CSV, while the first test
  // shows 256 MiB for a docx.
  const fileId = await register(write('a.csv', '', 11 * MIB))
  await expect(service.resolve(fileId, owner, { preview: true })).rejects.toThrow(
    'PREVIEW_TOO_LARGE',
  )
  expect(await service.resolve(fileId, ownerAt(WORKSPACE))).toBeUndefined()
  // The same frame loses the file once its URL has another origin. Asking for the state there
  // makes it an owner again.
  owner.frame.url = LAUNCHER
  expect(await service.resolve(fileId, owner)).toBeUndefined()
  service.state(owner, 'guest')
  expect(await service.resolve(fileId, owner)).toMatchObject({ revision: 1 })
})

test('a message waits for the login only with files of its own chat, and returns once to its page', async () => {
  const { service, owner, write, register } = setUp()
  const [fileId, unbound] = [await register(write('a.txt')), await register(write('b.txt'))]
  const chat = { fileIds: [fileId], sessionId: 'id', sessionKey: 'key' }
  const intent = { ...chat, requestId: 'r', message: 'hi', activeFileId: fileId }
  // Starts from a valid message and overrides single fields, so each fault below differs from it
  // in one thing.
  const save = (change: object, scope = 'guest') =>
    service.saveLoginContinuation(
      { ...intent, attachments: [], options: {}, ...change },
      owner,
      scope,
    )
  expect(service.bind(chat, ownerAt(WORKSPACE), 'guest')).toBe(false)
  expect(service.bind(chat, owner, 'guest')).toBe(true)

  // The `extra` field alone has 262144 characters, which tests the size limit; the others break
  // the link to the chat, the text or the options.
  const faults = [
    { sessionKey: 'other' },
    { activeFileId: unbound },
    { guideFileId: unbound },
    { message: ' ' },
    { options: null },
    { extra: 'x'.repeat(256 * 1024) },
  ]
  // `filter` keeps each fault that was saved by mistake, so a failure shows which one.
  expect(faults.filter(fault => save(fault))).toEqual([])
  expect([save({}, 'another account'), save({})]).toEqual([false, true])
  // Refused attempts, by another owner or with a wrong request id, must not use up the message.
  // The first right one does.
  expect(service.consumeLoginContinuation(ownerAt(WORKSPACE), 'guest')).toBeUndefined()
  expect(service.consumeLoginContinuation(owner, 'guest', 'other')).toBeUndefined()
  expect(service.consumeLoginContinuation(owner, 'guest', 'r')).toMatchObject(intent)
  expect(service.consumeLoginContinuation(owner, 'guest')).toBeUndefined()
})

test('chunks and snapshot are exact copies, for their owner alone, and end with the same tag', async () => {
  const { service, owner, write, register } = setUp()
  // The chunk length is no multiple of the five letters, so a chunk read from the wrong offset
  // would not match the hash.
  const content = Buffer.alloc(READ_CHUNK_BYTES + 3, 'abcde')
  const versionTag = createHash('sha256').update(content).digest('hex')
  const fileId = await register(write('a.pdf', content))
  const { readId } = await service.beginRead(fileId, owner)

  await expect(service.readChunk(readId, ownerAt(WORKSPACE))).rejects.toThrow('FORBIDDEN')
  // Deliberately not awaited: the pending chunk occupies the session, so `endRead` is refused and
  // the read goes on unharmed.
  const first = service.readChunk(readId, owner)
  await expect(service.endRead(readId, owner)).rejects.toThrow('READ_BUSY')
  const chunks = [await first]
  for (const _ of [2, 3]) chunks.push(await service.readChunk(readId, owner))
  // Measures the underlying buffers, which must carry no spare bytes. The third chunk, past the
  // end, is empty rather than an error.
  expect(chunks.map(({ bytes }) => bytes.buffer.byteLength)).toEqual([READ_CHUNK_BYTES, 3, 0])
  expect(await service.endRead(readId, owner, true)).toEqual({ versionTag })

  const snapshot = await service.snapshot(fileId, owner)
  expect([snapshot.versionTag, snapshot.bytes.buffer.byteLength]).toEqual([
    versionTag,
    content.length,
  ])
  const large = await register(write('b.pdf', '', 64 * MIB + 1))
  await expect(service.snapshot(large, owner)).rejects.toThrow('SNAPSHOT_TOO_LARGE')
})

posixTest.for([
  ['grows', 'FILE_CHANGED', (file: string) => fs.appendFileSync(file, 'x')],
  ['vanishes', 'ENOENT', (file: string) => fs.rmSync(file)],
  [
    'is swapped',
    'FILE_CHANGED',
    (file: string) => {
      // The copy has the same size and modification time, so those alone would not reveal the
      // swap.
      fs.cpSync(file, `${file}.new`, { preserveTimestamps: true })
      fs.renameSync(`${file}.new`, file)
    },
  ],
] as const)('a read ends when its file %s (needs POSIX)', async ([, code, change]) => {
  const { service, owner, write, register } = setUp()
  // Two chunks long, so that data is still left when the file changes after the first.
  const file = write('a.pdf', '', 2 * READ_CHUNK_BYTES)
  const { readId } = await service.beginRead(await register(file), owner)
  await service.readChunk(readId, owner)
  change(file)
  await expect(service.readChunk(readId, owner)).rejects.toThrow(code)
  // The first failure closed the session, so its id is now unknown.
  await expect(service.readChunk(readId, owner)).rejects.toThrow('FORBIDDEN')
})

test('at most eight reads are open, and an incomplete or abandoned one makes room', async () => {
  const { service, owner, write, register } = setUp()
  const fileId = await register(write('a.pdf'))
  const inMemory = ownerAt(WORKSPACE, false)
  // Makes this owner a rightful one, so that the refusal comes from its in-memory session and not
  // from ownership.
  service.state(inMemory, 'guest')
  await expect(service.beginRead(fileId, inMemory)).rejects.toThrow('DISK_STAGING_UNAVAILABLE')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  // A refused read becomes an empty array that `flat` removes, leaving just the reads that began.
  const beginNine = async () => {
    const reads = Array.from({ length: 9 }, () => service.beginRead(fileId, owner).catch(() => []))
    return (await Promise.all(reads)).flat()
  }

  const reads = await beginNine()
  expect(reads).toHaveLength(8)
  // Nothing was read, so completing fails, yet it frees one place: seven reads stay open and one
  // of the next nine fits.
  await expect(service.endRead(reads[0]!.readId, owner, true)).rejects.toThrow('INCOMPLETE_READ')
  expect(await beginNine()).toHaveLength(1)
  // After a minute without a chunk all eight reads expire, and eight new ones fit.
  vi.advanceTimersByTime(60_000)
  expect(await beginNine()).toHaveLength(8)
})
