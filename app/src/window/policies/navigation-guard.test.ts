/*
 * Sends `will-frame-navigate` to a freshly registered guard and checks whether it prevents the
 * navigation. `mayNavigate` builds a new page for each question, while the tests arrange frames
 * into small trees through `parent`. The rules climb these trees to find who owns a blob, so a
 * test's meaning lies mostly in which frame asks and which one moves.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { expect, test } from 'vitest'
import { registerNavigationGuard } from './navigation-guard'

const TRUSTED = 'https://work.orvodesk.test/chat'
const BLOB = 'blob:https://work.orvodesk.test/1'
const VIEWER = 'chrome-extension://mhjfbmdgcfjbbpaeojofohoefgiehjai/index.html'

let lastId = 0
/**
 * All frames share one process id, so the rising routing id is what tells them apart. A copy made
 * by `again` keeps both ids and therefore still counts as the same frame.
 */
function openFrame(url: string, parent: object | null = null) {
  return {
    url,
    parent,
    detached: false,
    processId: 1,
    routingId: ++lastId,
    isDestroyed: () => false,
  }
}
type Frame = ReturnType<typeof openFrame>
/** A new object for the same frame, which Electron may create at any time. */
const again = (frame: Frame) => ({ ...frame })

type Answer = 'block' | 'allow' | 'pass'

function mayNavigate(url: string, frame: Frame | null, initiator: Frame | null, answer?: Answer) {
  const page = new EventEmitter()
  // Without an answer, `localPreviewService` is undefined, as in a window that has no local
  // previews.
  registerNavigationGuard({ webContents: page } as unknown as BrowserWindow, {
    isAllowedUrl: text => new URL(text).hostname === 'work.orvodesk.test' && /^http/.test(text),
    localPreviewService: answer && { handleFrameNavigation: () => answer },
  })
  // The guard answers synchronously during `emit`, so the flag is final when the function returns.
  let isAllowed = true
  const preventDefault = () => {
    isAllowed = false
  }
  // This compares objects, not ids: pass `top` itself as the moving frame, since a copy would
  // count as a child frame.
  const isMainFrame = frame === top
  page.emit('will-frame-navigate', { url, frame, initiator, isMainFrame, preventDefault })
  return isAllowed
}

const top = openFrame(TRUSTED)
const foreignTop = openFrame('https://other.test/')
const preview = openFrame('about:blank', top)

// `allow` lets a frame show a data address, but not the window a dropped file, because the main
// frame's check for a web address comes before the service is asked.
test.each<[string, 'window' | 'frame', Answer | undefined, boolean]>([
  ['HTTPS://other.test/', 'window', undefined, true],
  ['file:///home/user/dropped.pdf', 'window', undefined, false],
  ['file:///home/user/dropped.pdf', 'window', 'allow', false],
  ['blob:https://work.orvodesk.test/1', 'window', undefined, false],
  ['https://other.test/', 'window', 'block', false],
  ['https://other.test/', 'frame', 'pass', true],
  ['https://other.test/', 'frame', 'block', false],
  ['data:text/html,hi', 'frame', 'pass', false],
  ['data:text/html,hi', 'frame', 'allow', true],
  ['javascript:alert(1)', 'frame', undefined, false],
  ['orvodesk://open', 'frame', undefined, false],
])('%s in a %s, where local previews say %s: %s', (url, place, answer, isAllowed) => {
  const frame = place === 'window' ? top : preview
  expect(mayNavigate(url, frame, again(top), answer)).toBe(isAllowed)
})

test('only a trusted page that holds a blob itself may show it in its own frame', () => {
  expect(mayNavigate(BLOB, preview, again(top))).toBe(true)
  expect(mayNavigate('blob:https://other.test/1', preview, again(top))).toBe(false)
  expect(mayNavigate(BLOB, preview, preview)).toBe(false)
  expect(mayNavigate(BLOB, preview, null)).toBe(false)
  // The parent here is the blank preview, which is not an allowed page, so the trusted page
  // further up does not count as owner.
  expect(mayNavigate(BLOB, openFrame('', preview), again(top))).toBe(false)
  expect(mayNavigate(BLOB, { ...preview, detached: true }, again(top))).toBe(false)
  // This parent matches the blob's origin and asks itself, but its address is not allowed.
  const foreignFrame = openFrame('', foreignTop)
  expect(mayNavigate('blob:https://other.test/1', foreignFrame, again(foreignTop))).toBe(false)
})

// The tree is `top`, `shown`, `viewer`, `content`. Climbing from `content` and from `viewer` ends
// at the same blob frame, `shown`, so the move is allowed.
test('the PDF viewer may move only inside the blob preview that it belongs to', () => {
  const shown = openFrame(BLOB, top)
  const viewer = openFrame(VIEWER, shown)
  const content = openFrame('', viewer)
  expect(mayNavigate(VIEWER, content, again(viewer))).toBe(true)
  expect(mayNavigate('chrome-extension://other/index.html', content, again(viewer))).toBe(false)
  expect(mayNavigate(VIEWER, content, again(top))).toBe(false)
  // A second frame with the same blob address has another routing id, so the two roots differ.
  expect(mayNavigate(VIEWER, openFrame('', openFrame(BLOB, top)), again(viewer))).toBe(false)
  // Neither side has a blob above it, and two missing roots must not count as equal.
  expect(mayNavigate(VIEWER, openFrame('', top), openFrame(VIEWER, top))).toBe(false)
})

test('a frame that went away meanwhile does not end the client', () => {
  const gone = {
    ...preview,
    // The getter throws only when the guard reads `parent`, so the error arises inside the guard,
    // which must turn it into a refusal.
    get parent(): never {
      throw new Error('Render frame was disposed')
    },
  }
  expect(mayNavigate(BLOB, gone, again(top))).toBe(false)
  expect(mayNavigate(BLOB, null, null)).toBe(false)
})
