/*
 * Drives the presenter with a simulated Electron: an event emitter plays the app, mock functions
 * play the Dock, and plain objects play the windows. createMac ties them together, so that
 * deactivate() both changes what isActive reports and emits the event the presenter waits for. The
 * notification tests pass a Notification class, or none, and read the outcome from the return
 * value, the log lines and the set of shown notifications.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { expect, test, vi } from 'vitest'
import { Notification } from '../../../devshell/desktop/desktop.ts'
import { createNotificationPresenter } from './notification-presenter'

/** A Mac where the client is the active application, which the Dock refuses to bounce for. */
function createMac(windows: BrowserWindow[]) {
  let isActive = true
  const dock = {
    bounce: vi.fn(() => (isActive ? -1 : 7)),
    cancelBounce: vi.fn(),
    setBadge: vi.fn(),
  }
  const app = Object.assign(new EventEmitter(), { dock, isActive: () => isActive, hide: vi.fn() })
  const electron = { app, BrowserWindow: { getAllWindows: () => windows } }
  return {
    app,
    dock,
    presenter: createNotificationPresenter({
      electron: electron as never,
      platform: 'darwin',
      log: () => {},
    }),
    deactivate() {
      // The flag changes before the event, because the listener bounces at once and the Dock
      // answers -1 while the client is active.
      isActive = false
      app.emit('did-resign-active')
    },
  }
}

/**
 * Visible, not minimized and focusable unless the state says otherwise.
 */
function createWindow(state: { visible?: boolean; minimized?: boolean; focusable?: boolean }) {
  return {
    isDestroyed: () => false,
    isVisible: () => state.visible ?? true,
    isMinimized: () => state.minimized ?? false,
    isFocusable: () => state.focusable ?? true,
    showInactive: vi.fn(),
    flashFrame: vi.fn(),
  } as unknown as BrowserWindow
}

test('a click on the notification reaches the caller, whose failure stays his', () => {
  const lines: string[] = []
  const electron = { Notification: Notification as never }
  const presenter = createNotificationPresenter({ electron, log: line => lines.push(line) })
  const onClick = vi.fn(() => {
    throw new Error('no window')
  })
  const shown = presenter.systemNotification({ title: 'Done', onClick })!
  expect([...Notification.shown]).toEqual([shown])
  expect(shown).toMatchObject({ title: 'Done', body: '' })
  // The handler throws. The presenter has to catch that, or emit would pass the error on and end
  // the test here.
  shown.emit('click')
  expect(onClick).toHaveBeenCalledOnce()
  // The failure's text is the second argument, after the event object, and becomes the err= part
  // of the log line.
  shown.emit('failed', {}, 'not signed')
  expect(lines.at(-1)).toMatch(/failed platform=\w+ appId= err=not signed$/)
  presenter.closeNotifications()
  expect(Notification.shown.size).toBe(0)
})

test('without the service, or when it fails, the answer is no', () => {
  const unsupported = Object.assign(class {}, { isSupported: () => false })
  // Says it is supported and then throws from its constructor, which must end in null and an error
  // line, not in an exception.
  const failing = Object.assign(
    class {
      constructor() {
        throw new Error('no session')
      }
    },
    { isSupported: () => true },
  )
  const reasons = [undefined, unsupported, failing].map(service => {
    const log = vi.fn()
    const electron = { Notification: service as never }
    const presenter = createNotificationPresenter({ electron, platform: 'win32', appId: 'id', log })
    expect(presenter.systemNotification({ title: 'Done' })).toBe(null)
    return log.mock.lastCall?.[0]
  })
  expect(reasons).toEqual([
    '[notify] system notification unavailable reason=no-Notification platform=win32 appId=id',
    '[notify] system notification unavailable reason=not-supported platform=win32 appId=id',
    '[notify] system notification error platform=win32 appId=id err=no session',
  ])
})

test('each system has only its own ways', () => {
  const window = createWindow({})
  const { presenter: mac, dock } = createMac([])
  // No electron object is needed to flash, since flashFrame is called on the window itself.
  const windows = createNotificationPresenter({ platform: 'win32', log: () => {} })
  expect([windows.flashTaskbar(window), windows.stopFlashTaskbar(window)]).toEqual([true, true])
  expect(vi.mocked(window.flashFrame).mock.calls).toEqual([[true], [false]])
  expect([windows.flashTaskbar(null), mac.flashTaskbar(window)]).toEqual([false, false])

  expect([mac.setBadgeCount(12), mac.setBadgeCount(-1), mac.clearBadge()]).toEqual([
    true,
    true,
    true,
  ])
  expect(dock.setBadge.mock.calls).toEqual([['12'], [''], ['']])
  // Both answers are true because the Dock is there, but an id below 0 stands for a refused bounce
  // and is not passed on. 0 is a valid id and reaches the Dock.
  expect([mac.cancelBounce(-1), mac.cancelBounce(0)]).toEqual([true, true])
  expect(dock.cancelBounce.mock.calls).toEqual([[0]])
  expect([windows.setBadgeCount(1), windows.cancelBounce(1), windows.bounceDock()]).toEqual([
    false,
    false,
    -1,
  ])
})

test('a client without a window in sight steps back so that the Dock can bounce', () => {
  // A minimized window is not in sight, and the ball cannot take the focus, so nothing keeps the
  // client from stepping back.
  const main = createWindow({ minimized: true })
  const ball = createWindow({ focusable: false })
  const { presenter, app, deactivate } = createMac([main, ball])
  const onBounce = vi.fn()
  expect(presenter.bounceDockAfterDeactivation(main, onBounce)).toBeTypeOf('function')
  expect(app.hide).toHaveBeenCalledOnce()
  expect(onBounce).not.toHaveBeenCalled()
  deactivate()
  // The id is 7 and not -1, which shows that the bounce was asked for only after the client had
  // stopped being active.
  expect(onBounce).toHaveBeenCalledExactlyOnceWith(7)
  // Only what was in sight before the hiding comes back, so the minimized main window stays as it
  // was.
  expect(ball.showInactive).toHaveBeenCalledOnce()
  expect(main.showInactive).not.toHaveBeenCalled()
})

test('a bounce that is called off, or cannot be had, leaves the windows where they were', () => {
  const hidden = createWindow({ visible: false })
  const ball = createWindow({ focusable: false })
  const onBounce = vi.fn()

  const first = createMac([hidden, ball])
  // Calls the returned function at once. It removes the listener and shows the ball, so the
  // deactivation that follows must neither bounce nor show it again.
  first.presenter.bounceDockAfterDeactivation(hidden, onBounce)?.()
  first.deactivate()
  expect(ball.showInactive).toHaveBeenCalledTimes(1)

  const second = createMac([hidden, ball])
  second.app.hide.mockImplementation(() => {
    throw new Error('no')
  })
  // When hiding fails, the presenter calls the bounce off by itself. The ball is shared by both
  // Macs, so its count goes from 1 to 2.
  expect(second.presenter.bounceDockAfterDeactivation(hidden, onBounce)).toBe(null)
  second.deactivate()
  expect(ball.showInactive).toHaveBeenCalledTimes(2)
  expect(onBounce).not.toHaveBeenCalled()
})

// In the second row the main window is hidden, but another window is in sight and can take the
// focus.
test.each([
  ['its main window is in sight', createWindow({}), []],
  ['somebody may be typing', createWindow({ visible: false }), [createWindow({})]],
])('the client stays active while %s', (_, main, others) => {
  const { presenter, app } = createMac([main, ...others])
  expect(presenter.bounceDockAfterDeactivation(main, () => {})).toBe(null)
  expect(app.hide).not.toHaveBeenCalled()
})
