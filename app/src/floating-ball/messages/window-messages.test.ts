/*
 * Sends requests through the real message handlers and routes, with a fake `ipcMain`, host and
 * callbacks around them. Each case opens a fresh window with its own record, so nothing carries
 * over between cases. A request starts out with the right token and the top frame, and a case
 * overrides just what it is about. The answers show which check stopped a request: the sender and
 * the keys are judged first, then the values, then whether the source is still there.
 */
import type { IpcMain } from 'electron'
import { expect, test, vi } from 'vitest'
import { createMessageHandlers } from '../../lib/message-handlers'
import { CHANNELS } from '../channels'
import type { MessageHost, PageRecord, WindowCallbacks } from '../contracts'
import { createLaunchContexts } from '../quick-chat/launch-contexts'
import { OK, refusal, type Surface } from '../records'
import { answerWindowMessages } from './window-messages'

/**
 * Derived from the channel table, so a misspelt channel in a case is a type error.
 */
type Name = keyof typeof CHANNELS
type Listener = (event: object, payload: unknown) => unknown

const DENIED = refusal('PERMISSION_DENIED')
const INVALID = refusal('INVALID_ARGUMENT')
const GONE = refusal('SOURCE_GONE')
/**
 * 512 characters is the longest id accepted; a case below adds one more and is refused.
 */
const TASK = { taskId: 't'.repeat(512), turnId: '1' }
const REVISION = { contextEpoch: 1, activityRevision: 2 }
/**
 * Reaches exactly to the edges of the layout below: 10 + 290 is 300 and 0 + 400 is 400. One pixel
 * less in width makes it stick out.
 */
const RECTANGLE = { x: 10, y: 0, width: 290, height: 400 }
/**
 * A report that just passes, with the greatest content height allowed, so each case can spoil a
 * single value.
 */
const LAYOUT = { revision: 3, width: 300, height: 400, contentHeight: 5000, hitRects: [RECTANGLE] }

/** One window of the given kind, whose page sends requests. */
function openWindow(surface: Surface) {
  const url = surface === 'entry' ? 'https://work.orvodesk.test/' : 'file:///page.html'
  const top = { url, processId: 1, routingId: 1, frameTreeNodeId: 1, isDestroyed: () => false }
  const contents = { mainFrame: top, isDestroyed: () => false }
  const record: PageRecord = {
    surface,
    token: 'own',
    url,
    launchContexts: createLaunchContexts(() => {}),
    voiceRequestId: 'voice',
    imageHandoff: {
      context: { type: 'image_handoff', requestId: 'handoff', fileToken: 'file' },
      prepared: true,
      callbacks: {
        onConsumeImageHandoff: () => OK,
        onReportImageHandoffReceipt: receipt => receipt,
      },
    },
    documentGeneration: 0,
    // Cancelling fails with a message the page must not see: the direct request gets `INTERNAL`
    // without the text, and collapsing the window still answers `OK`.
    onCancelImageHandoffs: () => Promise.reject(new Error('a private path')),
  }
  // Holds just what these cases reach, which is why it is cast to `MessageHost` further down. A
  // case for another route may need more members here.
  const host = {
    recordOf: () => record,
    dragBall: vi.fn(),
    hideQuickChat: vi.fn(),
    dismissQuickChat: vi.fn(),
    imageHandoffAuthorized: () => true,
    prepareImageHandoff: vi.fn(async () => OK),
    cards: {
      // Revision and height equal those of `LAYOUT`, while its width of 300 stays under the
      // maximum of 378.
      layout: () => ({ revision: 3, maxWidth: 378, viewportHeight: 400 }),
      acceptLayout() {},
    },
  }
  // Makes the context request take the path that prepares a handoff first. The context finally
  // answered is the one in the record, not this entry.
  record.launchContexts?.add({ type: 'image_handoff', requestId: 'handoff' })
  const ok = () => OK
  // There is no `onPetImage`, so the case for `PET_IMAGE` gets `NOT_FOUND`.
  const callbacks = {
    onConsumeImage: (handle: string) => (handle ? OK : GONE),
    getState: () => ({}),
    onPetOpenTask: ok,
    onPetDismissTasks: ok,
    onVoiceCommand: ok,
  }
  // Keeps the listeners by channel name, so the tests can call them directly and count what is
  // registered.
  const listeners = new Map<string, Listener>()
  const ipcMain = {
    handle: (name: string, listener: Listener) => listeners.set(name, listener),
    removeHandler: (name: string) => listeners.delete(name),
  }
  const stop = answerWindowMessages(
    createMessageHandlers(ipcMain as unknown as IpcMain),
    host as unknown as MessageHost,
    callbacks as unknown as WindowCallbacks,
  )
  // The spreads come last so that a case can replace the token or any part of the sending frame.
  // An unregistered channel gives `undefined`.
  const send = (name: Name, payload: object = {}, frame: object = {}) =>
    listeners.get(CHANNELS[name].name)?.(
      { sender: contents, senderFrame: { ...top, ...frame } },
      { token: 'own', ...payload },
    )
  return { send, record, host, listeners, stop }
}

// Each row changes one thing about an otherwise valid drag request. The host must not be reached,
// so the refusal has to come before the handler.
test.each<[string, Surface, object, object]>([
  ["another window's token", 'ball', { token: 'other' }, {}],
  ['a key too many', 'ball', { extra: 1 }, {}],
  ['another kind of window', 'menu', {}, {}],
  ['a child frame', 'ball', {}, { routingId: 2, frameTreeNodeId: 2 }],
  ['another page in the window', 'ball', {}, { url: 'file:///page.html#other' }],
])('a request with %s is refused, and changes nothing', async (_case, surface, payload, frame) => {
  const { send, host } = openWindow(surface)
  expect(await send('BALL_DRAG', { phase: 'down', ...payload }, frame)).toEqual(DENIED)
  expect(host.dragBall).not.toHaveBeenCalled()
})

// A changed process id alone is accepted, but another frame tree node or another address is
// refused.
test.each([
  [{ processId: 2 }, OK],
  [{ frameTreeNodeId: 2 }, DENIED],
  [{ url: 'https://other.test/' }, DENIED],
])('the quick-chat page in the frame %j', async (frame, answer) => {
  expect(await openWindow('entry').send('ENTRY_COLLAPSE', {}, frame)).toEqual(answer)
})

// `DENIED` marks a wrong set of keys and `INVALID` a wrong value: index 0 together with an
// identity has too many keys, while index 50 is merely out of range. `Array(1)` is a list with a
// hole, which must not pass for a list of valid rectangles. The row with revision 2 and a
// malformed width shows that `STALE` is decided first.
test.each<[Surface, Name, object, object]>([
  ['ball', 'BALL_DRAG', {}, DENIED],
  ['ball', 'BALL_DRAG', { phase: 'move' }, INVALID],
  ['ball', 'PET_IMAGE', {}, refusal('NOT_FOUND')],
  ['menu', 'MENU_ACTION', { action: 'constructor' }, INVALID],
  ['cards', 'PET_OPEN_TASK', { index: 49 }, OK],
  ['cards', 'PET_OPEN_TASK', { index: 50 }, INVALID],
  ['cards', 'PET_OPEN_TASK', { index: 0, ...TASK }, DENIED],
  ['cards', 'PET_OPEN_TASK', { ...TASK, taskId: 't'.repeat(513) }, INVALID],
  ['cards', 'PET_DISMISS_TASK', { ...REVISION, identities: Array(50).fill(TASK) }, OK],
  ['cards', 'PET_DISMISS_TASK', { ...REVISION, identities: Array(51).fill(TASK) }, INVALID],
  ['cards', 'PET_DISMISS_TASK', { ...REVISION, identities: [{ ...TASK, extra: 1 }] }, INVALID],
  ['cards', 'PET_ACTIVITY_MODE', { ...REVISION, mode: 'open' }, INVALID],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, inputRects: [] }, OK],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, revision: 2, width: 'wide' }, refusal('STALE')],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, hitRects: [] }, INVALID],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, hitRects: Array(1) }, INVALID],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, width: 299 }, INVALID],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, height: 401 }, INVALID],
  ['cards', 'PET_CARDS_LAYOUT', { ...LAYOUT, transitioning: 'true' }, INVALID],
  ['entry', 'ENTRY_ACK_ACTION', { requestId: undefined }, GONE],
  ['entry', 'ENTRY_CONSUME_IMAGE', { imageHandle: undefined }, GONE],
  ['entry', 'ENTRY_VOICE_COMMAND', { requestId: 'voice', type: 'submit', code: null }, OK],
  ['entry', 'ENTRY_VOICE_COMMAND', { requestId: 'voice', type: 'submit', code: '' }, GONE],
  ['entry', 'ENTRY_VOICE_COMMAND', { requestId: 'voice', type: 'error', code: null }, GONE],
  ['entry', 'ENTRY_CONSUME_IMAGE_HANDOFF', { fileToken: 'other' }, GONE],
  [
    'entry',
    'ENTRY_REPORT_IMAGE_HANDOFF_RECEIPT',
    { requestId: 'handoff' },
    { requestId: 'handoff' },
  ],
  ['entry', 'ENTRY_REPORT_IMAGE_HANDOFF_RECEIPT', { requestId: 'handoff', path: '/' }, DENIED],
  ['entry', 'ENTRY_CANCEL_IMAGE_HANDOFF', { reason: 'user_close' }, refusal('INTERNAL')],
  ['entry', 'ENTRY_OPEN_MAIN', { target: { url: 'https://other.test/' } }, INVALID],
])('%s: %s, case %#', async (surface, name, payload, answer) => {
  expect(await openWindow(surface).send(name, payload)).toEqual(answer)
})

// The generation changes while the preparation is awaited, so the comparison afterwards fails
// although the preparation succeeded.
test('a page that navigates while its handoff is prepared gets no context', async () => {
  const { send, record, host } = openWindow('entry')
  host.prepareImageHandoff.mockImplementationOnce(async () => {
    record.documentGeneration++
    return OK
  })
  expect(await send('ENTRY_GET_CONTEXT')).toEqual(GONE)
  // The override held for one call only, and the context was never acknowledged, so the document
  // now in place gets it on asking again.
  expect(await send('ENTRY_GET_CONTEXT')).toEqual({
    ok: true,
    value: record.imageHandoff?.context,
  })
})

test('every handler goes with the window manager', () => {
  const { listeners, stop } = openWindow('ball')
  // Counts the channels of all surfaces, as they are registered whatever window is opened here.
  // Adding or removing a route changes this number.
  expect(listeners.size).toBe(26)
  stop()
  expect(listeners.size).toBe(0)
})
