/*
 * Runs the deliveries with their real queues against a fake main process and fake windows. `setUp`
 * wires one event emitter as the IPC side, and `openWindow` builds a window whose page records
 * what it is sent and can navigate, crash or acknowledge. A test queues content with `attach` or
 * `share`, moves the page and the fake clock, and then compares the messages, log lines and box
 * titles. `got` empties the record, so each look shows only what came since the one before.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow, IpcMain } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMessageHandlers } from '../../lib/message-handlers'
import type { FileAttachContent } from './channels'
import { createDeliveries } from './deliveries'
import type { Target } from './window-queue'

/**
 * Direct and not sent automatically: these two fields make an entry a draft, which a reload gets
 * again. Tests override them to leave that case.
 */
const DIRECT = { actionKey: 'direct_zento_work_query', paths: [], autoSend: false }

// The fake clock also holds `Date.now()` still, so a test can predict the time inside a delivery
// id.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function setUp() {
  const ipcMain = new EventEmitter()
  const lines: string[] = []
  const boxes: unknown[] = []
  let mainWindow: BrowserWindow | undefined
  vi.spyOn(console, 'log').mockImplementation(line => lines.push(line))
  const deliveries = createDeliveries({
    showMainWindow() {},
    activate: () => void mainWindow?.emit('show'), // as on Windows, also for a visible window
    showMessageBox: (_parent, { title }) => boxes.push(title),
  })
  const handlers = createMessageHandlers(ipcMain as IpcMain)
  deliveries.listenForFileAttach(handlers)
  deliveries.listenForShareOpen(handlers)

  /** A window whose first frame is gone, and whose second one is the page. */
  function openWindow({ target = 'main' as Target, isLoading = false, isVisible = true } = {}) {
    type Message = FileAttachContent & { channel: string; deliveryId: string; title?: string }
    const messages: Message[] = []
    // Kept apart from `messages`, which `got` empties: a page can still acknowledge what a test
    // has already looked at.
    let last: Message
    const frame = {
      url: 'https://work.orvodesk.test/',
      isDestroyed: () => false,
      send(channel: string, message: Message) {
        last = { ...message, channel }
        messages.push(last)
      },
    }
    // It still says that it is not destroyed, and only its `send` throws. The message has to reach
    // the second frame in spite of that.
    const gone = { ...frame, send: () => expect.unreachable() }
    const webContents = Object.assign(new EventEmitter(), {
      isDestroyed: () => false,
      // Stays as given for the whole test: `load` emits events but does not change it.
      isLoadingMainFrame: () => isLoading,
      mainFrame: { framesInSubtree: [gone, frame] },
    })
    const window = Object.assign(new EventEmitter(), {
      webContents,
      isDestroyed: () => false,
      isVisible: () => isVisible,
    }) as unknown as BrowserWindow
    // Set before attaching, because attaching can show owed boxes, and `activate` then emits on
    // this window.
    if (target === 'main') mainWindow = window
    if (target === 'main') deliveries.attachMainWindow(window)
    else deliveries.attachQuickChat(window)

    const page = {
      messages,
      /** What has arrived since the last look. */
      got: () => messages.splice(0).map(message => message.query ?? message.title),
      leave: () => webContents.emit('did-start-navigation', { isMainFrame: true }),
      // Loading stops without a `did-navigate`, so the old document is still there.
      stay: () => webContents.emit('did-stop-loading'),
      load: () => ['did-navigate', 'did-finish-load'].map(event => webContents.emit(event)),
      reload: () => [page.leave(), page.load()],
      show(event = 'show') {
        // Changed before the event, as the listeners ask `isVisible()` while it is emitted.
        isVisible = true
        window.emit(event)
      },
      // Replies to the latest message unless given another one. The sender is this window in
      // either case, so a test can let one window answer for a message sent to the other. `fields`
      // is spread last and may replace the id.
      acknowledge: (fields = {}, url = frame.url, { channel, deliveryId } = last) =>
        ipcMain.emit(
          channel.replace('deliver', 'completed'),
          { sender: webContents, senderFrame: { ...frame, url } },
          { deliveryId, ...fields },
        ),
      // Reports that the page has begun to take the message. A crash counts against an entry only
      // after this.
      begin: () =>
        ipcMain.emit(
          last.channel.replace('deliver', 'diagnostic'),
          { sender: webContents, senderFrame: frame },
          { deliveryId: last.deliveryId, stage: 'received', error: '' },
        ),
      /** Its process is gone, and the client loads the page again. */
      crash: () => [webContents.emit('render-process-gone'), page.reload()],
    }
    return page
  }

  const attach = (query: string, fields = {}, target?: Target) =>
    deliveries.acceptFileAttachIntent(
      { ok: true, payload: { ...DIRECT, query, ...fields } },
      'test',
      target,
    )
  const share = (title: string) =>
    deliveries.acceptShareOpenIntent(
      { ok: true, payload: { title, shareId: '', url: '', source: 'share_file' } },
      'test',
    )
  return { deliveries, lines, boxes, openWindow, attach, share }
}

test('only the oldest goes out, every 500 ms, and the next one at once after its acknowledgement', () => {
  const { openWindow, attach } = setUp()
  attach('a')
  attach('b')
  const page = openWindow()
  const first = page.messages[0]!.deliveryId
  expect(first).toBe(`file-attach-${process.pid}-${Date.now()}-1`)
  // The id of `b`, which has not gone out yet: acknowledging it must not release `a`.
  page.acknowledge({ deliveryId: first.replace(/1$/, '2') })
  // `a` goes out at 0, 500 and 1000 ms; a fourth time would come at 1500.
  vi.advanceTimersByTime(1499)
  expect(page.got()).toEqual(['a', 'a', 'a'])
  page.acknowledge()
  expect(page.got()).toEqual(['b'])
  page.acknowledge()
  expect(vi.getTimerCount()).toBe(0)
})

test('a delivery for quick chat holds back those behind it, and only that window may acknowledge it', () => {
  const { deliveries, openWindow, attach } = setUp()
  const main = openWindow()
  attach('small', {}, 'small')
  attach('main')
  const small = openWindow({ target: 'small' })
  // The main window answers for the message sent to quick chat, so the entry stays pending and
  // `main` stays behind it.
  main.acknowledge({}, undefined, small.messages[0])
  expect([main.got(), deliveries.fileAttach.hasPendingTarget('small')]).toEqual([[], true])
  small.acknowledge()
  expect([small.got(), main.got()]).toEqual([['small'], ['main']])
})

test('what comes while a page may be reloaded goes to the next document, or to the same after all', async () => {
  const { deliveries, openWindow, attach, share } = setUp()
  const page = openWindow()
  page.load()
  const reload = Promise.withResolvers<void>()
  deliveries.holdFor(reload.promise)
  attach('file')
  share('card')
  page.reload()
  vi.advanceTimersByTime(60_000)
  expect(page.got()).toEqual([])
  // A failed reload ends the hold as well; otherwise the content would wait for ever.
  reload.reject(new Error('no window'))
  // The async variant lets the promise callbacks run before the next look.
  await vi.advanceTimersByTimeAsync(0)
  expect(page.got()).toEqual(['file', 'card'])
})

test('a page that may be about to go gets nothing and is not believed, until it turns out to stay', () => {
  const { openWindow, attach } = setUp()
  const page = openWindow({ isLoading: true })
  // Sent automatically, so once acknowledged it does not come back with the reload at the end.
  attach('a', { autoSend: true })
  page.leave()
  page.stay()
  expect(page.got()).toEqual([])
  page.load()
  page.leave()
  page.leave()
  // Sent while the page may be leaving, so it does not count: `a` goes out again after `stay`.
  page.acknowledge()
  vi.advanceTimersByTime(5000)
  expect(page.got()).toEqual(['a'])
  page.stay()
  page.acknowledge()
  page.reload()
  expect(page.got()).toEqual(['a'])
})

test('a reload or a new window gets the drafts again, with their ids and before all others', () => {
  const { openWindow, attach } = setUp()
  const page = openWindow()
  // Only `draft` and `later` may return: `sent` goes off by itself, `action` has another key, and
  // `unreadable` is acknowledged with an error.
  const entries = {
    draft: {},
    sent: { autoSend: true },
    action: { actionKey: 'file_zento_work_query' },
    unreadable: {},
    later: {},
  }
  for (const [name, fields] of Object.entries(entries)) {
    attach(name, fields)
    page.acknowledge(name === 'unreadable' ? { error: 'FILE_UNAVAILABLE' } : {})
  }
  attach('waiting')
  const { deliveryId } = page.messages.splice(0)[0]!
  page.reload()
  page.acknowledge()
  expect(page.messages[0]!.deliveryId).toBe(deliveryId)
  // `waiting` is not here yet, because `later` is still unacknowledged.
  expect(page.got()).toEqual(['draft', 'later'])

  const next = openWindow()
  // The old window has been replaced, so its reload brings it nothing.
  page.reload()
  next.acknowledge()
  next.acknowledge()
  expect([page.got(), next.got()]).toEqual([[], ['draft', 'later', 'waiting']])
})

test.each([
  ['the reloader has settled', 0, true, []],
  ['89 s have passed since the first load', 89_000, false, ['card']],
  ['90 s have passed since the first load', 90_000, false, []],
])('a reload after %s', (_, waitMs, isSettled, again) => {
  const { deliveries, openWindow, share } = setUp()
  const page = openWindow()
  share('card')
  expect(page.got()).toEqual([]) // cards wait for a load that the queue has seen
  page.load()
  page.acknowledge()
  // Half the wait passes before each reload. With 90 s the second comes only 45 s after the first,
  // yet gets nothing: the time runs from the first load.
  vi.advanceTimersByTime(waitMs / 2)
  page.reload()
  page.acknowledge()
  expect(page.got()).toEqual(['card', 'card'])
  vi.advanceTimersByTime(waitMs / 2)
  if (isSettled) deliveries.settleProvisionalAcknowledgements()
  page.reload()
  expect(page.got()).toEqual(again)
})

test('what crashes the page twice while it is being taken is dropped, and the user is told', () => {
  const { boxes, openWindow, attach, share } = setUp()
  const page = openWindow()
  attach('a')
  page.crash() // the page had not begun with it
  page.begin()
  page.crash()
  attach('b', { autoSend: true })
  // This begins `a` again, not `b`, which is still held back. The next crash is the second one
  // counted against `a`.
  page.begin()
  expect(boxes).toEqual([])
  page.got()
  page.crash()
  expect([page.got().at(-1), boxes]).toEqual(['b', ['附件接收失败']])

  page.acknowledge()
  share('c')
  for (let crashes = 0; crashes < 2; crashes++) {
    // An ordinary reload between the crashes does not reset their count.
    page.reload()
    page.begin()
    page.crash()
  }
  expect(boxes).toEqual(['附件接收失败', '转发失败'])
})

test('32 cards are held, the provisional ones counted', () => {
  const { deliveries, lines, openWindow, share } = setUp()
  const page = openWindow()
  page.load()
  for (let count = 0; count < 32; count++) expect(share('card')).toBe(true)
  // The acknowledged card is provisional and keeps its place, so 32 are still held and the next is
  // refused, with an empty id in the log.
  page.acknowledge()
  expect([share('more'), lines.at(-1)]).toEqual([false, '[share-open] queued source=test id='])
  deliveries.settleProvisionalAcknowledgements()
  // The refused card used up no number: 32 cards and this one make 33.
  expect([share('more'), lines.at(-1)]).toEqual([true, expect.stringMatching(/-33$/)])
})

test('an untrusted frame cannot acknowledge files, and unreadable ones are told once', () => {
  const { lines, boxes, openWindow, attach } = setUp()
  const page = openWindow()
  attach('a')
  // The space, slash and line break become underscores, and the id is cut to 96 characters: 5 and
  // 91 times `c`.
  page.acknowledge({ deliveryId: `a b/\n${'c'.repeat(99)}` }, 'https://other.test/')
  expect(lines.at(-1)).toBe(
    `[file-attach] ACK rejected id=a_b__${'c'.repeat(91)} error=INVALID_SENDER`,
  )
  page.acknowledge({ error: 'FILE_UNAVAILABLE' })
  // The entry is gone after the first answer, so the second opens no box.
  page.acknowledge({ error: 'FILE_UNAVAILABLE' })
  expect(boxes).toEqual(['附件接收失败'])
})

test('an unreadable file is told on the window in sight, or once there is one', () => {
  const { boxes, openWindow, attach } = setUp()
  const main = openWindow({ isVisible: false })
  attach('a')
  main.acknowledge({ error: 'FILE_UNAVAILABLE' })
  expect(boxes).toEqual([])
  attach('b', {}, 'small')
  // Quick chat is in sight and the main window is not, so this box opens there at once, while the
  // one for `a` still waits.
  openWindow({ target: 'small' }).acknowledge({ error: 'FILE_UNAVAILABLE' })
  expect(boxes).toHaveLength(1)
  main.show()
  expect(boxes).toHaveLength(2)
})

test('a launch with nothing in it is taken without a delivery', () => {
  const { openWindow, attach } = setUp()
  const page = openWindow()
  // Blank text alone counts as nothing, but a skill is content even with an empty query, so the
  // second launch is delivered.
  expect([attach(' \n'), attach('', { skills: [{ id: 'a', name: 'b' }] })]).toEqual([true, true])
  expect(page.got()).toEqual([''])
})

test('45 opened documents become attachments of 20, 20 and 5', () => {
  const { deliveries, openWindow } = setUp()
  const page = openWindow()
  const paths = Array.from({ length: 45 }, (_, index) => `/${index}`)
  deliveries.onAttachmentsOpened(
    paths,
    paths.map(fileOpenId => ({ fileOpenId })),
  )
  page.acknowledge()
  page.acknowledge()
  expect(page.messages.map(({ paths }) => paths.length)).toEqual([20, 20, 5])
  // The contexts are cut at the same places as the paths, so the last message carries those from
  // 40 on.
  expect(page.messages[2]).toMatchObject({
    source: 'system-file-open',
    systemFileOpen: paths.slice(40).map(fileOpenId => ({ fileOpenId })),
  })
})

test('a file that was opened before its account left reaches nobody else', () => {
  const { deliveries, boxes, openWindow } = setUp()
  const open = (name: string, arrivedAt: number) =>
    deliveries.onAttachmentsOpened([name], [{ fileOpenId: name }], arrivedAt)
  open('waits', 1)
  // The cutoff 2 lies after the arrival at 1. The box is owed until a window opens.
  deliveries.dropUntil(2)
  const page = openWindow()
  expect(boxes).toEqual(['内容未送达'])
  // Handed over after the cutoff but arrived before it, so it is refused and told again.
  open('comes late', 1)
  open('of the next', 3)
  expect(page.messages.map(({ paths }) => paths)).toEqual([['of the next']])
  expect(boxes).toHaveLength(2)
})

test.each(['show', 'restore', 'enter-full-screen'])(
  'shares that fail before there is a window are told once, at its %s',
  event => {
    const { deliveries, boxes, openWindow } = setUp()
    deliveries.acceptSystemShareResult({ ok: true, failed: true }, 'test')
    const page = openWindow({ isVisible: false })
    // The same box is owed already, and owing it twice still shows it once.
    deliveries.acceptSystemShareResult({ ok: false, error: 'INVALID_URL' }, 'test')
    expect(boxes).toEqual([])
    // Showing this box calls `activate`, which emits `show` again in the middle; the box must
    // still appear once.
    page.show(event)
    expect(boxes).toEqual(['转发失败'])
  },
)
