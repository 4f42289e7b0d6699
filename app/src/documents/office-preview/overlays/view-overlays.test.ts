/** The overlays over stand-ins for Electron's window and views, whose pages answer when the test says so. */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { OfficeViewRecord } from '../contracts'
import { createModalOverlayFactory, notificationBounds } from './modal-overlay'
import { sanitizeNotifyDesign } from './notify-design'
import { createDefaultTooltipOverlay, placeTooltip } from './tooltip'
import { createViewOverlays } from './view-overlays'

vi.mock('../../../lib/page-script', () => ({ pageScript: () => '' })) // bundles exist only in a build

const SHARE = { type: 'share-link', visible: true }
const CARDS = [{ notificationType: 'waitingSessions' }]
const NOTIFY = { type: 'session-notify', visible: true, cards: CARDS }
/**
 * The shape of the answer that the overlay page's draw function gives for notifications.
 */
const DRAWN = { rendered: true, height: 300 }
/**
 * An immediate runs only after the pending promise callbacks, so a chain of already resolved
 * promises has finished by then.
 */
const settled = () => new Promise(setImmediate)

function playView() {
  const drawings: ((answer: unknown) => void)[] = []
  // Each script stays unanswered until the test calls answer, which lets a test place other
  // requests between the start and the end of a drawing.
  const executeJavaScript = () => new Promise(answer => drawings.push(answer))
  // Starts out visible, so a test that finds it hidden knows that the code under test has hidden
  // it.
  const view = {
    isVisible: true,
    getVisible: () => view.isVisible,
    setVisible: (isVisible: boolean) => Object.assign(view, { isVisible }),
    setBounds: vi.fn(),
    setBackgroundColor() {},
    webContents: Object.assign(new EventEmitter(), {
      mainFrame: { isDestroyed: () => false, executeJavaScript },
      setWindowOpenHandler() {},
      loadURL: async () => {},
      isDestroyed: () => false,
      close: vi.fn(),
    }),
    /** Answers the oldest script that is still running. */
    async answer(result: unknown) {
      // The overlay waits for its page to load before it runs a script. Without this first wait
      // the queue could still be empty; the second lets the result take effect before the test
      // goes on.
      await settled()
      drawings.shift()!(result)
      await settled()
    },
  }
  return view
}

function setUp() {
  const views: ReturnType<typeof playView>[] = []
  // The new length less one is the index of the view just added, so views lists them in the order
  // of their creation.
  const createView = vi.fn(() => views[views.push(playView()) - 1] as never)
  const needs = { createView, resolvePath: String }
  const win = Object.assign(new EventEmitter(), {
    getContentBounds: () => ({ width: 1280, height: 800 }),
    contentView: { children: [], addChildView() {}, removeChildView() {} },
    isDestroyed: () => false,
    isFocused: () => false,
    webContents: Object.assign(new EventEmitter(), {
      isDestroyed: () => false,
      getZoomFactor: () => 1,
    }),
  })
  const log = vi.fn()
  const onModalEvent = vi.fn()
  const overlays = createViewOverlays({
    createModalOverlay: createModalOverlayFactory({ ...needs, handlers: { listen: vi.fn() } }),
    createTooltipOverlay: win => createDefaultTooltipOverlay(needs, win),
    log,
  })
  function open(fields?: Partial<OfficeViewRecord>) {
    const page = { isDestroyed: () => false, executeJavaScript: vi.fn(async () => {}) }
    const shown = { surface: 'right-panel', state: 'ready', desiredVisible: true, lastBounds: {} }
    // The given fields come last and override the defaults, which describe a view that is ready
    // and on screen.
    const record = { win, page, onModalEvent, ...shown, ...fields } as OfficeViewRecord
    overlays.attach(record)
    return record
  }
  return { overlays, open, views, win, createView, onModalEvent, log }
}

test('only the latest request decides whether an overlay shows', async () => {
  const { overlays, open, views } = setUp()
  const records = [open()]
  const first = overlays.setModal(records, NOTIFY)
  const second = overlays.setModal(records, NOTIFY)
  const view = views[0]!
  // Both requests draw in the same view, and answers go to the oldest script first: the failure
  // belongs to the first request and the good drawing to the second.
  await view.answer(undefined)
  await view.answer(DRAWN)
  expect([await first, await second, view.isVisible]).toEqual([false, true, true])

  // With no card left the request is refused, but unlike an explicit request to hide, it leaves on
  // screen what is already there.
  expect(await overlays.setModal(records, { ...NOTIFY, cards: [] })).toBe(false)
  expect(view.isVisible).toBe(true)

  // The request to hide arrives while the cards are still being drawn. The late answer must not
  // bring the view back.
  const overtaken = overlays.setModal(records, NOTIFY)
  await overlays.setModal(records, { ...NOTIFY, visible: false })
  await view.answer(DRAWN)
  expect([await overtaken, view.isVisible]).toEqual([false, false])

  // A drawing that succeeds but has no height leaves nothing to see, so it counts as not shown.
  const empty = overlays.setModal(records, NOTIFY)
  await view.answer({ rendered: true, height: 0 })
  expect([await empty, view.isVisible]).toEqual([false, false])
})

test('a dialog moves to the newest view on screen, and its release leaves nothing behind', async () => {
  const { overlays, open, views, win, onModalEvent } = setUp()
  const [older, newer] = [open(), open()]
  // Three different reasons for not being on screen: still loading, not wanted, or covered by
  // playback.
  const offScreen = [
    open({ state: 'loading' }),
    open({ desiredVisible: false }),
    open({ playback: {} }),
  ]
  expect(await overlays.setModal(offScreen, SHARE)).toBe(false)
  overlays.setModal([older], SHARE)
  await views[0]!.answer(DRAWN)
  // The records that are off screen were opened last, yet they are passed over. The dialog gets a
  // second overlay on the newer view, and the one on the older view is hidden.
  overlays.setModal([older, newer, ...offScreen], { ...SHARE, type: 'share-overwrite' })
  await views[1]!.answer(DRAWN)
  expect(views.map(view => view.isVisible)).toEqual([false, true])

  // The newer record is released twice on purpose: the second time must neither close its view
  // again nor report another event.
  for (const record of [older, newer, newer]) overlays.dispose(record)
  // Both records share this listener, so the single call shows that only the view holding the
  // dialog told its owner to fall back. Releasing the older one reported nothing.
  expect(onModalEvent.mock.calls).toEqual([[{ type: 'share-overwrite', action: 'fallback' }]])
  for (const view of views) expect(view.webContents.close).toHaveBeenCalledOnce()
  expect(win.eventNames()).toEqual(['blur', 'focus', 'sheet-end']) // the keyboard follows the window for as long as that lives
})

test('a tooltip that is hidden while it is drawn stays hidden', async () => {
  const { overlays, open, views } = setUp()
  const record = open()
  expect(overlays.renderTooltip(record, { content: 'a', visible: true })).toBe(true)
  // Empty content hides the tooltip although visible is true, and it does so before the first text
  // has been drawn.
  expect(overlays.renderTooltip(record, { content: '', visible: true })).toBe(true)
  // This answers the drawing of 'a'. Hiding has raised the revision since, so the successful
  // result is ignored.
  await views[0]!.answer(true)
  expect(views[0]!.isVisible).toBe(false)
  record.playback = {}
  expect(overlays.renderTooltip(record, { content: 'a', visible: true })).toBe(false)
})

test('without native overlays the owner keeps its dialog, and the tooltip goes into the document', async () => {
  const { overlays, open, createView, log } = setUp()
  createView.mockImplementation(() => {
    throw new Error('no view')
  })
  const record = open()
  // False tells the owner that no overlay has taken the dialog.
  expect(await overlays.setModal([record], SHARE)).toBe(false)
  expect(overlays.renderTooltip(record, { content: 'a', visible: true })).toBe(true)
  // The tooltip still succeeds, because its script runs in the document's own page instead.
  expect(record.page.executeJavaScript).toHaveBeenCalledOnce()
  expect(log.mock.calls.flat()).toEqual([
    'modal overlay unavailable: no view',
    'tooltip overlay unavailable: no view',
  ])
})

test.each([
  [1280, 800, {}, { x: 824, y: 64, width: 436, height: 716 }],
  [420, 300, {}, { x: 20, y: 64, width: 380, height: 216 }],
  [1, 1, {}, { x: 0, y: 0, width: 1, height: 1 }],
  [1280, 800, { top: 10.4, width: 300.2 }, { x: 960, y: 10, width: 300, height: 720 }],
])('notifications in %i by %i with the design %j', (width, height, design, bounds) => {
  // In the first row x is 1280 - 436 - 20 = 824, and the drawn height of 720 is cut to 800 - 64 -
  // 20 = 716. In the second the width shrinks to 420 - 2 * 20 = 380. A window of one pixel still
  // gives bounds within itself, and fractions from the design are rounded.
  expect(notificationBounds({ width, height }, 720, sanitizeNotifyDesign(design))).toEqual(bounds)
})

test.each([
  [100, 32, '分享文档', { x: 84, y: 82, width: 64, height: 39, arrowX: 32 }],
  [1260, 20, '分享文档', { x: 1208, arrowX: 56 }],
  [0, 20, '分享文档', { x: 8, arrowX: 8 }],
  [600, 20, 'é😀ab', { width: 49 }],
  [600, 20, 'a'.repeat(300), { width: 256 }],
])('the tooltip of an anchor at %i', (x, width, content, place) => {
  // Four wide characters give 16 + 4 * 12 = 64. In the first row the centre is 116, so x is 84 and
  // the arrow is at 32. Near the right edge x stops at 1280 - 64 - 8 = 1208 and the arrow at 64 -
  // 8 = 56. In the fourth row the emoji counts once, as 12, and the other three as 7 each: 16 + 12
  // + 21 = 49.
  expect(placeTooltip({ x, y: 40, width, height: 32 }, content, 1280)).toMatchObject(place)
})
