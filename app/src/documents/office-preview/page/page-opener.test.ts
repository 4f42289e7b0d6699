/*
 * Runs the page opener on a cloud file's copy, with a real file on disk and a mocked manager, and
 * tests the open requests on their own as well. The opener finds the copy, chooses the editor by
 * its size, and passes the manager the callbacks and the analytics ledger that the tests then
 * drive. Cancelling and navigating are simulated between those steps, because the opener checks
 * after each wait whether the request still holds.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import type { FrameOwner } from '../../../bridge/frame-owner'
import { createDocumentAnalytics } from '../../document-open/analytics'
import type { OfficeOpenInput } from '../contracts'
import { createViews, createWindow, navigate } from '../manager/views.fixture'
import { createOfficeOpenRequests, type OfficeOpenRequest } from '../open-requests'
import { createPageOpener } from './page-opener'

const REQUEST = { resourceId: 'copy', kind: 'markdown', requestId: 'r1' }

/** For a page with the copy of a cloud file. */
function createOpener(size = 0) {
  const { owner, root } = createViews()
  const filePath = path.join(root, 'a.md')
  // A real file of the given size is needed, since the opener reads the size from disk.
  fs.writeFileSync(filePath, Buffer.alloc(size))
  const manager = {
    open: vi.fn(async (_input: OfficeOpenInput) => ({ succ: true as const, viewId: 'v1' })),
    close: vi.fn(),
    closeRequest: vi.fn(),
  }
  const opener = createPageOpener({
    manager,
    requests: createOfficeOpenRequests(manager),
    cancelLocalOpen() {},
    findLocalFile: () => undefined,
    findCloudCopy: async () => ({ filePath }),
    createOutbox: createDocumentAnalytics,
    noteAccount() {},
  })
  return { opener, manager, owner: owner as FrameOwner }
}

// The limit itself still counts as small: 1,048,576 bytes stay markdown, and one byte more opens
// as text.
test.each([
  [1024 ** 2, 'markdown'],
  [1024 ** 2 + 1, 'text'],
])('a cloud copy of %i bytes opens as %s', async (size, kind) => {
  const { opener, manager, owner } = createOpener(size)
  await opener.open(REQUEST, owner)
  expect(manager.open.mock.calls).toMatchObject([[{ kind }]])
})

test('a view that appears after its request was cancelled is closed', async () => {
  const { opener, manager, owner } = createOpener()
  // Cancels while the manager is opening, so the view exists by the time the opener looks at the
  // request again.
  manager.open.mockImplementation(async () => {
    opener.cancel(owner, 'r1')
    return { succ: true, viewId: 'late' }
  })
  expect(await opener.open(REQUEST, owner)).toMatchObject({ error: { code: 'OPEN_CANCELLED' } })
  expect(manager.close).toHaveBeenCalledWith('late', owner)
})

test('edits and saves of a cloud copy are relayed while the page keeps its address', async () => {
  const { opener, manager, owner } = createOpener()
  await opener.open(REQUEST, owner)
  const { ledger, context } = manager.open.mock.calls[0]![0].documentAnalytics!
  ledger.parse(context())('success')
  ledger.edit(context())
  // From here on the frame no longer has the address it opened with, so the save below must stay
  // in the outbox.
  Object.assign(owner.frame, { url: 'https://a.test/other' })
  ledger.save(context())('success')
  // Exactly one message is expected: the edit. Neither the parse result nor the late save is sent.
  expect(vi.mocked(owner.frame.send).mock.calls.map(([, status]) => status)).toMatchObject([
    { viewId: 'v1', state: 'analytics', analyticsEvent: { fields: { arrt: 'file_edit_start' } } },
  ])
})

test('open requests are limited, and end, frame by frame', () => {
  const { owner, otherOwner } = createWindow()
  const requests = createOfficeOpenRequests()
  const begin = (...input: Parameters<typeof requests.begin>) =>
    requests.begin(...input) as OfficeOpenRequest
  // Both belong to one frame; they differ in whether a new address of the same origin ends them.
  const [exact, byOrigin] = [begin(owner, 'a'), begin(owner, 'b', { allowSameOrigin: true })]
  expect(begin(owner, '')).toEqual({ error: 'INVALID_REQUEST' })
  expect(begin(owner, 'a')).toEqual({ error: 'TOO_MANY_REQUESTS' })
  // Two requests are open already, so counting from 2 adds 126 and fills the frame's limit of 128.
  // Requests without an id don't clash with each other.
  for (let count = 2; count < 128; count++) begin(owner, undefined)
  expect(begin(owner, 'c')).toEqual({ error: 'TOO_MANY_REQUESTS' })
  const all = [exact, byOrigin, begin(otherOwner, 'a')]

  Object.assign(owner.frame, { url: 'https://a.test/other' })
  expect(all.map(request => request.current())).toEqual([false, true, true])
  // A navigation ends the same-origin request too, but leaves the other frame's alone. It also
  // frees the id and the places, as the last line shows.
  navigate(owner)
  expect(all.map(request => request.current())).toEqual([false, false, true])
  expect(begin(owner, 'a')).not.toHaveProperty('error')
})
