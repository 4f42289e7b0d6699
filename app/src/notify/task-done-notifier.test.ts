/*
 * Runs the notifier against mocks of each form a notice can take: system notification, toast,
 * tray, taskbar and Dock. createNotifier joins these shared mocks with the options of one test,
 * and beforeEach gives them back their successful answers, because they outlive a single test. The
 * results are read from the returned dispatched or skipped field, from the log lines and from the
 * calls the mocks received.
 */
import type { BrowserWindow } from 'electron'
import { beforeEach, expect, test, vi } from 'vitest'
import type { NotificationPresenter } from './notification-presenter'
import { createTaskDoneNotifier, type TaskDoneNotifierOptions } from './task-done-notifier'

/**
 * The identifiers join to the cid k:s:r, which the log lines and the click below are checked for.
 */
const DONE = {
  title: 'Report',
  outcome: 'All written',
  sessionKey: 'k',
  sessionId: 's',
  runId: 'r',
}

const presenter = {
  systemNotification: vi.fn<NotificationPresenter['systemNotification']>(),
  closeNotifications: vi.fn<NotificationPresenter['closeNotifications']>(),
  flashTaskbar: vi.fn<NotificationPresenter['flashTaskbar']>(),
  stopFlashTaskbar: vi.fn<NotificationPresenter['stopFlashTaskbar']>(),
  bounceDock: vi.fn<NotificationPresenter['bounceDock']>(),
  bounceDockAfterDeactivation: vi.fn<NotificationPresenter['bounceDockAfterDeactivation']>(),
  cancelBounce: vi.fn<NotificationPresenter['cancelBounce']>(),
  setBadgeCount: vi.fn<NotificationPresenter['setBadgeCount']>(),
  clearBadge: vi.fn<NotificationPresenter['clearBadge']>(),
}
const trayAttention = { start: vi.fn(() => true), stop: vi.fn() }
const toastWindow = {
  hide: vi.fn(),
  isSupported: vi.fn(() => true),
  show: vi.fn(() => ({}) as BrowserWindow),
}
let isFocused: boolean

beforeEach(() => {
  // Puts each mock back to the function it was created with. The tray and the toast thus keep
  // their answers, while the presenter's bare mocks would return undefined and are given theirs
  // below.
  vi.resetAllMocks()
  // A focused window would make the notifier skip the notice as foreground.
  isFocused = false
  presenter.systemNotification.mockReturnValue({} as never)
  // An id of 0 or more means the Dock accepted the bounce, and -1 that it refused.
  presenter.bounceDock.mockReturnValue(3)
  for (const form of ['flashTaskbar', 'cancelBounce', 'setBadgeCount', 'clearBadge'] as const) {
    presenter[form].mockReturnValue(true)
  }
})

const window = { isFocused: () => isFocused } as BrowserWindow
const createNotifier = (options: TaskDoneNotifierOptions = {}) =>
  createTaskDoneNotifier({
    getWindow: () => window,
    presenter,
    trayAttention,
    toastWindow,
    log: () => {},
    ...options,
  })

// Where a toast is supported on Windows, it takes the place of the system notification. On macOS
// and Linux the same support changes nothing.
test.each<[NodeJS.Platform, boolean, string[]]>([
  ['win32', true, ['toast', 'tray', 'flash']],
  ['win32', false, ['notification', 'tray', 'flash']],
  ['darwin', true, ['notification', 'tray', 'dock', 'badge']],
  ['linux', true, ['notification']],
])('on %s, with a toast: %s, a notice takes the forms %s', (platform, hasToast, dispatched) => {
  toastWindow.isSupported.mockReturnValue(hasToast)
  expect(createNotifier({ platform }).notifyTaskDone(DONE)).toEqual({ succ: true, dispatched })
})

test('a form that fails costs only itself, and a failed toast never appears again as a notification', () => {
  const lines: string[] = []
  toastWindow.show.mockImplementation(() => {
    throw new Error('no display')
  })
  // A form that answers false is left out of dispatched just like one that throws.
  presenter.flashTaskbar.mockReturnValue(false)
  const notifier = createNotifier({ platform: 'win32', log: line => lines.push(line) })
  expect(notifier.notifyTaskDone(DONE)).toEqual({ succ: true, dispatched: ['tray'] })
  expect(presenter.systemNotification).not.toHaveBeenCalled()
  expect(lines).toContain('[notify] toast window dispatch error cid=k:s:r err=no display')
  expect(lines.at(-1)).toContain(
    'forms=tray cid=k:s:r notificationResult=skipped flashResult=skipped toastResult=error',
  )
  expect(createTaskDoneNotifier({ log: () => {} }).notifyTaskDone(null)).toEqual({
    succ: true,
    dispatched: [],
  })
})

test('one run calls once, and not while the user is looking or wants no notices', () => {
  let isEnabled = false
  // Reads the variable at each call, so the switch can change between two notices of the same
  // notifier.
  const read = () => ({ version: 1, taskDoneNotifyEnabled: isEnabled }) as const
  const notifier = createNotifier({ platform: 'linux', settings: { read } })
  const notify = (runId = 'r') => notifier.notifyTaskDone({ ...DONE, runId })
  const shown = { succ: true, dispatched: ['notification'] }

  expect(notify()).toEqual({ succ: true, skipped: 'disabled' })
  isEnabled = true
  isFocused = true
  expect(notify()).toEqual({ succ: true, skipped: 'foreground' })
  isFocused = false
  // The two skipped calls did not use up the run: this one still goes out, and only the next is a
  // duplicate.
  expect(notify()).toEqual(shown)
  expect(notify()).toEqual({ succ: true, skipped: 'dedup' })

  // 200 runs are remembered. With 199 newer ones the first is still among them, and asking again
  // does not renew its place, so one more run pushes it out and it is shown again.
  for (let run = 0; run < 199; run++) notify(`newer ${run}`)
  expect(notify()).toEqual({ succ: true, skipped: 'dedup' })
  notify('one more')
  expect(notify()).toEqual(shown)
})

test('a question calls apart from the end of the same run', () => {
  const notifier = createNotifier({ platform: 'linux' })
  // The requestId equals the runId of DONE, so the two notices would collide if they were
  // remembered under one key. The blank question makes the fixed text appear as the body.
  const question = { requestId: 'r', sessionId: 's', sessionKey: 'k', question: ' ' }
  notifier.notifyTaskDone(DONE)
  expect(notifier.notifyUserInputRequired(question)).toHaveProperty('dispatched')
  expect(notifier.notifyUserInputRequired(question)).toHaveProperty('skipped', 'dedup')
  expect(presenter.systemNotification.mock.lastCall![0]).toMatchObject({
    title: '欧沃 Desk 等待确认',
    body: '点击查看反问卡片并继续任务',
  })
  // A question needs both a sessionId and a requestId that is not empty.
  for (const bad of [null, 'text', { requestId: 'r' }, { sessionId: 's', requestId: '' }]) {
    expect(notifier.notifyUserInputRequired(bad)).toEqual({
      succ: false,
      error: { code: 'INVALID_ARGUMENT' },
    })
  }
})

test('a click opens the task in the window of that moment and ends every call', () => {
  const onDeeplink = vi.fn()
  const records: unknown[] = []
  // There is no window when the notice goes out. The click must find the one that exists by then,
  // so getWindow has to be asked again.
  let current: BrowserWindow | null = null
  const notifier = createNotifier({
    platform: 'win32',
    getWindow: () => current,
    buildDeeplink: ({ sessionId }) => `app://${sessionId}`,
    onDeeplink,
    sls: { log: ({ attr }) => records.push(attr) },
  })
  notifier.notifyTaskDone(DONE)
  current = window
  // The toast gets its click handler as onView in the argument of show, and calling it here plays
  // the click.
  const [{ onView }] = toastWindow.show.mock.lastCall as unknown as [{ onView: () => void }]
  onView()
  const click = { win: window, deeplink: 'app://s', payload: DONE, cid: 'k:s:r' }
  expect(onDeeplink).toHaveBeenCalledExactlyOnceWith(click)
  expect(trayAttention.stop).toHaveBeenCalled()
  expect(presenter.stopFlashTaskbar).toHaveBeenCalledExactlyOnceWith(window)
  // One notice leaves these two records, and the click adds none.
  expect(records).toEqual(['received', 'dispatch'])
})

test('the Dock counts the notices and bounces until the user is back', () => {
  const notifier = createNotifier({ platform: 'darwin' })
  // The runs differ because a repeated one would be skipped and not counted.
  for (const runId of ['1', '2', '3']) notifier.notifyTaskDone({ ...DONE, runId })
  expect(presenter.setBadgeCount.mock.calls).toEqual([[1], [2], [3]])
  notifier.clearActivationEffects()
  // The mock gives the id 3 to each bounce, and clearing cancels it once.
  expect(presenter.cancelBounce.mock.calls).toEqual([[3]])
  expect(presenter.clearBadge).toHaveBeenCalledOnce()
  expect(notifier.getBadgeCount()).toBe(0)
})

test('at most one refused bounce waits for the client to step back', () => {
  const cancel = vi.fn()
  // With -1 the Dock has refused, so the notifier turns to the bounce that waits for the
  // deactivation, and dock is missing from dispatched.
  presenter.bounceDock.mockReturnValue(-1)
  presenter.bounceDockAfterDeactivation.mockReturnValue(cancel)
  const notifier = createNotifier({ platform: 'darwin' })
  const notify = (runId: string) => notifier.notifyTaskDone({ ...DONE, runId })
  expect(notify('1')).toHaveProperty('dispatched', ['notification', 'tray', 'badge'])
  notify('2')
  // The second notice finds the first one's bounce still waiting and does not ask for another.
  expect(presenter.bounceDockAfterDeactivation).toHaveBeenCalledTimes(1)
  notifier.clearActivationEffects()
  expect(cancel).toHaveBeenCalledTimes(1)

  // The system may confirm at once; then nothing waits, and the bounce is there to be cancelled.
  presenter.bounceDockAfterDeactivation.mockImplementation((_window, onBounce) => {
    onBounce(9)
    return cancel
  })
  notify('3')
  notifier.clearActivationEffects()
  // Still the one call from before: the bounce with the id 9 has already happened, so it is
  // cancelled by its id instead.
  expect(cancel).toHaveBeenCalledTimes(1)
  expect(presenter.cancelBounce.mock.calls).toEqual([[9]])
})

test('fields that cannot be turned into text do not cost the notification', () => {
  // A toString that is not a function makes the conversion to text throw a TypeError, even inside
  // a template string.
  const task = { sessionId: 's', title: { toString: 0 }, artifacts: { toString: 0 } }
  expect(createNotifier().notifyTaskDone(task)).toHaveProperty('dispatched')
})
