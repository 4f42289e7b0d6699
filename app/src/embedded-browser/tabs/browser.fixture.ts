/** A manager over stand-ins for Electron's window and views, whose events a test emits in the order it wants. */
import { EventEmitter } from 'node:events'
import type { WebPreferences } from 'electron'
import { vi } from 'vitest'
import type { FrameOwner } from '../../bridge/frame-owner'
import type { EmbeddedBrowserState } from '../channels'
import { createEmbeddedBrowserManager } from './manager'

type PlayedView = ReturnType<typeof createView>

/**
 * A call builds a new manager with its own session, window and lists, so tests share no state. The
 * window, session and views are bare emitters: a test plays Electron by emitting on them.
 */
export function createBrowser() {
  const views: PlayedView[] = []
  // Collects what the manager sends to the owner's frame, oldest first, whatever the channel.
  const told: EmbeddedBrowserState[] = []
  const syncAuthCookies = vi.fn(async () => {})
  const askWhetherToLeave = vi.fn(() => 0)
  const session = Object.assign(new EventEmitter(), {
    setPermissionCheckHandler: vi.fn(),
    setPermissionRequestHandler: vi.fn(),
  })
  // Spread into both the frame and the owner, so each has its own copy. Setting `frame.detached`
  // later leaves `owner.detached` false, as when a frame goes away after it was registered.
  const ids = { processId: 1, routingId: 1, frameTreeNodeId: 1, detached: false }
  const frame = {
    ...ids,
    isDestroyed: () => false,
    send: (_channel: string, state: EmbeddedBrowserState) => told.push(state),
  }
  const contents = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isFocused: () => true,
    getZoomFactor: () => 1,
  })
  const children: PlayedView[] = []
  const win = Object.assign(new EventEmitter(), {
    webContents: contents,
    isDestroyed: () => false,
    getContentBounds: () => ({ width: 1200, height: 800 }),
    contentView: {
      children,
      addChildView: (view: PlayedView) => void children.push(view),
      removeChildView() {},
    },
  })
  const systemNotification = vi.fn()
  const manager = createEmbeddedBrowserManager({
    // `push` returns the new length, so minus one gives the index of the view just added: the
    // manager gets the same object that the test finds in `views`.
    createView: ({ webPreferences }) =>
      views[views.push(createView(session, webPreferences)) - 1] as never,
    syncAuthCookies,
    getActiveWindow: () => null,
    createNotificationOverlay: vi.fn(),
    dialog: { showMessageBoxSync: askWhetherToLeave, showMessageBox: vi.fn() },
    presenter: { systemNotification },
    log() {},
  })
  const owner = { ...ids, frame, contents, win } as unknown as FrameOwner
  const calls = { syncAuthCookies, askWhetherToLeave, systemNotification }
  return { manager, owner, frame, win, session, views, told, ...calls }
}

function createView(session: EventEmitter, preferences: WebPreferences) {
  // One promise serves all loads of a view. It stays pending until the test settles it, and after
  // a rejection a second `loadURL` fails at once too.
  const load = Promise.withResolvers<void>()
  const inspector = Object.assign(new EventEmitter(), {
    attached: false,
    isAttached: () => inspector.attached,
    attach: () => Object.assign(inspector, { attached: true }),
    detach: () => Object.assign(inspector, { attached: false }),
    sendCommand: async (method: string) => ({ echo: method }),
  })
  const webContents = Object.assign(new EventEmitter(), {
    session,
    debugger: inspector,
    mainFrame: { isDestroyed: () => false, executeJavaScript: vi.fn() },
    navigationHistory: { canGoBack: () => false, canGoForward: () => false, clear() {} },
    loadURL: vi.fn(() => load.promise),
    // Hands out the same object each time, so a change that the manager makes to `disableDialogs`
    // on it can be read back by a test.
    getLastWebPreferences: () => preferences,
    getURL: vi.fn(() => ''),
    getTitle: () => '',
    getUserAgent: () => '',
    isDestroyed: () => false,
    isCrashed: () => false,
    isFocused: () => true,
    isLoading: () => false,
    setUserAgent() {},
    setWindowOpenHandler: vi.fn(),
    stop() {},
    close: vi.fn(),
  })
  const setVisible = vi.fn()
  // A view that nobody has shown or hidden counts as visible, as in Electron. Tests call
  // `setVisible(true)` themselves where the page hasn't loaded.
  const getVisible = () => setVisible.mock.lastCall?.[0] ?? true
  return { webContents, load, getVisible, setVisible, setBounds() {}, setBackgroundColor() {} }
}
