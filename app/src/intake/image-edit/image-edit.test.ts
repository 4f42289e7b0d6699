/*
 * Follows an image from the command line to the page that edits it. The parser is tested alone,
 * then the service with real files in a scratch folder, a fake downloader and a clock set by hand,
 * and last the entry that ties an image to a login. The service works in the background after
 * accept returns, so tests wait for whenIdle, or poll where something is deliberately left
 * unfinished. Promises that a test settles itself hold a download, a login or a reload at the
 * chosen moment.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SAMPLE_PNG } from '../../../../sandbox/image-viewer'
import { codedError } from '../../lib/coded-error'
import type { Sender } from '../../lib/message-handlers'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createImageEditEntry, type ImageEditEntryOptions } from './entry'
import { parseImageEditLaunchIntent } from './launch-intent'
import { createImageEditService } from './service'

const PAGE = { contents: {}, url: 'https://a.test/', processId: 1, routingId: 1 } as Sender
const LINK = { ok: true, path: 'https://files.test/a.png' } as const
const LOGIN = { ok: true, kind: 'import', encrypted: 'a' } as const

/**
 * Each test gets its own service and folder, and the service is disposed when the test ends.
 */
function setUp() {
  const folder = scratchFolder()
  const clock = { now: 0 }
  const download = vi.fn()
  const onDownloadError = vi.fn()
  const service = createImageEditService({
    downloader: { download },
    onDownloadError,
    now: () => clock.now,
  })
  onTestFinished(service.dispose)
  function file(name: string, content: Buffer | string = SAMPLE_PNG) {
    fs.writeFileSync(path.join(folder, name), content)
    return { ok: true, path: path.join(folder, name) } as const
  }
  // Shows a delivery as its image name or else its error code. It asks as PAGE, and asking has an
  // effect: the frame that listed last is the one that may read.
  const listed = () => service.state(PAGE).map(each => each.image?.name ?? each.error?.code)
  return { folder, clock, download, onDownloadError, service, file, listed }
}

// Cases without a platform run as win32. Refused there are paths that depend on a current drive or
// folder, such as \pics\a.png and C:a.png, device paths, forward-slash shares and control
// characters. A link must be https without a user name, and exactly one path is allowed.
test.each<[string[], boolean, NodeJS.Platform?]>([
  [['C:\\pics\\a.png'], true],
  [['\\\\server\\share\\a.png'], true],
  [['HTTPS://files.test/a.png'], true],
  [['/pics/a.png'], true, 'darwin'],
  [['a.png'], false, 'darwin'],
  [['\\pics\\a.png'], false],
  [['C:a.png'], false],
  [['\\\\?\\C:\\a.png'], false],
  [['\\\\.\\pipe\\a.png'], false],
  [['//server/share/a.png'], false],
  [['C:\\a\t.png'], false],
  [['http://files.test/a.png'], false],
  [['https://me@files.test/a.png'], false],
  [['C:\\a.png', 'C:\\b.png'], false],
  [[], false],
])('the paths %j are valid: %s', (paths, ok, platform = 'win32') => {
  const argv = ['app', '--launch-intent', 'image-edit', '--', ...paths]
  // A refused path must still give an intent whose ok is false. Undefined would fail here, as it
  // means that the launch was not about an image at all.
  expect(parseImageEditLaunchIntent(argv, platform)?.ok).toBe(ok)
})

test('the intent counts only before the separator, and only alone', () => {
  const parse = (line: string) => parseImageEditLaunchIntent(line.split(' '), 'darwin')
  expect(parse('app -- --launch-intent=image-edit')).toBeUndefined()
  // Two launch intents make the line invalid instead of letting one of them win.
  expect(parse('app --launch-intent=image-edit --launch-intent=x -- /a.png')?.ok).toBe(false)
})

test('every local launch becomes a delivery, in order, with the reason when its image cannot open', async () => {
  const { folder, service, file, listed } = setUp()
  fs.mkdirSync(path.join(folder, 'folder.png'))
  // The odd names have their reasons. The upper-case ending must be accepted, and 'constructor'
  // must not be found as a type through the properties that every plain object inherits. The large
  // file is one byte over 20 MiB, the empty one shares its error code, and wrong.jpg holds PNG
  // bytes under a JPEG name.
  const launches = [
    [file('a.PNG'), 'a.PNG'],
    [{ ok: false, error: 'INVALID_ARGUMENTS' }, 'INVALID_ARGUMENTS'],
    [file('a.constructor'), 'UNSUPPORTED_TYPE'],
    [{ ok: true, path: path.join(folder, 'folder.png') }, 'NOT_A_FILE'],
    [file('empty.png', ''), 'IMAGE_TOO_LARGE'],
    [file('large.png', Buffer.alloc(20 * 1024 * 1024 + 1)), 'IMAGE_TOO_LARGE'],
    [file('wrong.jpg'), 'INVALID_IMAGE'],
    [{ ok: true, path: path.join(folder, 'missing.png') }, 'FILE_UNAVAILABLE'],
  ] as const
  // All launches are accepted without waiting in between, so the expected list also proves that
  // the order of arrival survives checks of different length.
  for (const [intent] of launches) service.accept(intent)
  await service.whenIdle()
  expect(listed()).toEqual(launches.map(([, outcome]) => outcome))
})

test('a file that is touched while it is read is refused', async () => {
  const { service, file, listed } = setUp()
  const intent = file('a.png')
  const handle = await fs.promises.open(intent.path)
  const before = await handle.stat()
  fs.utimesSync(intent.path, 1, 1)
  // The first stat on the handle returns the state from before the times were changed, and later
  // ones are real. The service therefore sees a difference between its stats, as if the file had
  // been touched during the read.
  vi.spyOn(handle, 'stat').mockResolvedValueOnce(before)
  const open = vi.spyOn(fs.promises, 'open').mockResolvedValueOnce(handle)
  // The spy sits on the shared fs module, so it has to be removed before other tests open files.
  onTestFinished(() => open.mockRestore())
  service.accept(intent)
  await service.whenIdle()
  expect(listed()).toEqual(['FILE_CHANGED'])
})

test('a slow download keeps its place but holds no local image back, and its failure is told only to the user', async () => {
  const { clock, service, download, onDownloadError, file, listed } = setUp()
  const slow = Promise.withResolvers()
  download.mockReturnValue(slow.promise)
  // Seven links and one local image fill eight places, so the ninth intent, at index 8, is
  // refused. Unfinished downloads thus count toward the limit.
  const intents = [...Array(7).fill(LINK), file('a.png'), LINK]
  expect(intents.map(intent => service.accept(intent)).indexOf(false)).toBe(8)
  await vi.waitFor(() => expect(listed()).toEqual(['a.png']))
  slow.reject(codedError('DOWNLOAD_TIMEOUT'))
  await service.whenIdle()
  // The second argument is 20 × 1024 × 1024, the largest size in bytes. The failed downloads never
  // appear in the page's list, unlike failed local files.
  expect(onDownloadError).toHaveBeenCalledWith('DOWNLOAD_TIMEOUT', 20_971_520)
  expect(listed()).toEqual(['a.png'])
  // The images were accepted at time 0 and are already gone when the clock reads exactly 600,000.
  clock.now = 600_000
  expect([listed(), service.hasImages()]).toEqual([[], false])
})

test('images go with the account that they came under, but not those that bring a login of their own', async () => {
  const { clock, service, download, file, listed } = setUp()
  const slow = Promise.withResolvers<string>()
  const login = Promise.withResolvers<void>()
  download.mockReturnValue(slow.promise)
  service.accept(file('old.png'))
  service.accept(LINK)
  service.accept(file('with-login.png'), { waitForReady: login.promise })
  await vi.waitFor(() => expect(listed()).toEqual(['old.png']))
  // The first three images came at time 0 and the next comes at 2, so forgetting up to 1 separates
  // them.
  clock.now = 2
  service.accept(file('new.png'))
  // The first call removes old.png and the link that is still downloading. The image that waits
  // for its own login stays although it is just as old, so the second call finds nothing and
  // returns false.
  expect([service.forgetUntil(1), service.forgetUntil(1)]).toEqual([true, false])
  login.resolve()
  // The download now succeeds, but its delivery was forgotten, so slow.png must not turn up.
  slow.resolve(file('slow.png').path)
  await service.whenIdle()
  expect(listed().sort()).toEqual(['new.png', 'with-login.png'])
})

test('a page that may be reloaded gets no image, and the next one gets it', async () => {
  const { service, file, listed } = setUp()
  const reload = Promise.withResolvers<void>()
  // While the hold lasts the list is empty even though the image is ready. The returned promise
  // resolves once the reload has settled and the image can be listed.
  const released = service.holdFor(reload.promise)
  service.accept(file('a.png'))
  await service.whenIdle()
  expect(listed()).toEqual([])
  reload.resolve()
  await released
  expect(listed()).toEqual(['a.png'])
})

test('only the frame that listed a delivery last may read and remove it', async () => {
  const { service, file } = setUp()
  service.accept(file('a.png'))
  await service.whenIdle()
  const { deliveryId } = service.state(PAGE)[0]!
  const other = { ...PAGE, routingId: 2 }
  // Either difference is enough for a refusal: another routing id in the same contents, or another
  // address in the same frame.
  for (const caller of [other, { ...PAGE, url: 'https://b.test/' }])
    expect([
      service.read(deliveryId, caller),
      service.acknowledge(deliveryId, caller, true),
    ]).toEqual([undefined, false])
  // Listing moves the right to this frame, so the same id that was refused above can now be read.
  service.state(other)
  expect(service.read(deliveryId, other)).toEqual({ bytes: SAMPLE_PNG.toString('base64') })
  expect(service.acknowledge(deliveryId, other, true)).toBe(true)
  // After an acknowledgement with opened set to true the delivery leaves the list, yet hasImages
  // still answers true.
  expect([service.state(other), service.hasImages()]).toEqual([[], true])
})

// Each case replaces one step of a login that otherwise succeeds: the import is refused, the
// result carries a code, the sync is only partial, or the wait itself rejects.
test.each<[string | number, Partial<ImageEditEntryOptions>]>([
  ['DECRYPT_FAILED', { acceptLogin: () => ({ ok: false, error: 'DECRYPT_FAILED' }) }],
  [332_003, { waitForLogin: async () => ({ code: 332_003 }) }],
  [
    'LOGIN_SYNC_PARTIAL',
    { waitForLogin: async () => ({ code: 0, data: { loginSync: 'partial' } }) },
  ],
  ['INTERNAL_ERROR', { waitForLogin: () => Promise.reject(new Error('lost')) }],
])(
  'after the login failure %s the image comes once the user has been told',
  async (code, login) => {
    const { service, file, listed } = setUp()
    // Stays unsettled until the end, as if the user were still reading the message, which keeps
    // a.png back.
    const told = Promise.withResolvers()
    const onLoginFailure = vi.fn(() => told.promise)
    const acceptImageEdit = createImageEditEntry({
      service,
      acceptLogin: () => ({ ok: true, status: 'processing' }),
      waitForLogin: async () => ({ code: 0 }),
      onLoginFailure,
      ...login,
    })
    // The import login makes a.png wait for its outcome, while the background login lets b.png
    // through at once.
    acceptImageEdit(file('a.png'), LOGIN)
    acceptImageEdit(file('b.png'), { ok: true, kind: 'background' })
    await service.whenIdle()
    await vi.waitFor(() => expect(onLoginFailure.mock.calls).toEqual([[code]]))
    expect(listed()).toEqual(['b.png'])
    // Even when telling the user fails the image is released, and it takes its place before b.png,
    // in the order of acceptance.
    told.reject(new Error('no window'))
    await vi.waitFor(() => expect(listed()).toEqual(['a.png', 'b.png']))
  },
)
