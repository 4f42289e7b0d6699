/*
 * Opens films through the real page opens, preview opener, preview service and grant store, while
 * the page, its login, the user's answer and the repair binding are faked. Each `setUp` has its
 * own stores and a film whose folder isn't granted yet, so an opening runs into the question
 * first. The tests cancel or decline at different moments, then look at the reply, the messages to
 * the frame and what is left behind.
 */
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createLocalFileGrantStore } from '../../bridge/files/grant-store'
import { createOfficeOpenRequests } from '../../documents/office-preview/open-requests'
import { scratchHome, testPage } from '../preview.fixture'
import { createLocalPreviewService } from '../preview-service'
import { createPageOpens } from './page-opens'
import { createPreviewOpener } from './preview-opener'

const REQUEST_ID = 'video-open-1'

/** A film in a folder that the user has yet to allow. */
function setUp() {
  const { write } = scratchHome()
  const page = testPage()
  const send = vi.fn()
  Object.assign(page.top, { send })
  const owner = page.ownerOf(page.top)
  const service = createLocalPreviewService({
    authorizer: {
      authorize: async () => true,
      getIdentityHash: () => 'device',
      getGeneration: () => 0,
    },
  })
  onTestFinished(service.dispose)
  const grants = createLocalFileGrantStore({ settingsPath: write('grants', '{}'), log() {} })
  // Response 1 allows the folder; the last test answers 0, which declines.
  const ask = vi.fn(async () => ({ response: 1, checkboxChecked: false }))
  const authenticate = vi.fn(async () => owner)
  const opens = createPageOpens({
    authenticate,
    openPreview: createPreviewOpener({
      service,
      grants,
      authenticate,
      dialog: { showMessageBox: ask },
      bindVideoRepair: async ({ filePath }) => ({ projectRef: path.basename(filePath) }),
    }),
    requests: createOfficeOpenRequests(),
  })
  write('far/video-project/orvo-video.json', '{}')
  const entry = '{"type":"orvo-video-workbench","version":1}'
  const localPath = write('far/video-project/film.workbench', entry)
  const open = (requestId = REQUEST_ID) =>
    opens.open({ localPath, requestId, requestDirectoryAccess: true }, owner)
  const cancel = () => opens.cancel(owner, REQUEST_ID)
  return { service, grants, ask, authenticate, open, cancel, send, localPath }
}

test('the page of a film knows how long the user is being asked', async () => {
  const { open, send } = setUp()
  expect(await open()).toMatchObject({
    succ: true,
    nativeVideoEntry: true,
    videoRepair: { projectRef: 'film.workbench' },
  })
  const status = { requestId: REQUEST_ID, state: 'authorizing' }
  expect(send.mock.calls).toEqual([
    ['office-preview:status', { ...status, awaitingInput: true }],
    ['office-preview:status', { ...status, awaitingInput: false }],
  ])
})

/**
 * `code` is the reply's own, `reason` the diagnostic's. They differ when a cancellation is thrown
 * inside the opener: the reply then has the general LOCAL_FILE_UNAVAILABLE, and only the
 * diagnostic says OPEN_CANCELLED.
 */
const failureOf = (code: string, reason: string) => {
  const diagnostic = { diagnosticId: REQUEST_ID, stage: 'access', code: reason }
  return { succ: false, error: { code, diagnostic } }
}

test('a cancelled film is neither granted nor left open', async () => {
  const asked = setUp()
  asked.ask.mockImplementation(async () => {
    asked.cancel()
    return { response: 1, checkboxChecked: false }
  })
  const unavailable = failureOf('LOCAL_FILE_UNAVAILABLE', 'OPEN_CANCELLED')
  expect(await asked.open()).toMatchObject(unavailable)
  expect(asked.grants.listDirectories()).toEqual([])

  const early = setUp()
  // The call runs as far as its wait for `authenticate`, so the request is registered before the
  // cancel. The check after that wait refuses it, and the opener is never reached.
  const opening = early.open()
  early.cancel()
  expect(await opening).toMatchObject(failureOf('OPEN_CANCELLED', 'OPEN_CANCELLED'))
  expect(early.ask).not.toHaveBeenCalled()

  const late = setUp()
  const { open } = late.service
  // The opener's first call fails for want of a grant and cancels nothing. The call after the
  // question yields a preview, which the opener must release once it notices the cancel.
  late.service.open = async input => {
    const preview = await open(input)
    late.cancel()
    return preview
  }
  expect(await late.open()).toMatchObject(unavailable)
  expect(late.service.releaseAll()).toBe(0)
})

test('a failed film says why, and its request is one of a kind', async () => {
  const { open, ask } = setUp()
  ask.mockResolvedValue({ response: 0, checkboxChecked: false })
  const declined = 'DIRECTORY_AUTH_CANCELLED'
  // Both use the same id, so the second is refused while the first is unfinished, and gets no
  // diagnostic.
  const [first, second] = await Promise.all([open(), open()])
  expect(first).toMatchObject(failureOf(declined, declined))
  expect(second).toEqual({ succ: false, error: { code: 'TOO_MANY_REQUESTS' } })
  expect(await open('other')).toEqual({ succ: false, error: { code: declined } })
})
