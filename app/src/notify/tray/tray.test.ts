/*
 * Runs the tray, its menu, its icons and its blinking against the development shell's versions of
 * `Menu`, `Tray` and `nativeImage`. `openTray` builds a tray whose callbacks push their names onto
 * `done`, so a test can compare the exact order of effects after choosing an item by its label.
 * `done` and `window` are shared and set anew before each test, and the trays are destroyed after
 * it.
 */
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Menu, Tray } from '../../../../devshell/desktop/menus.ts'
import { nativeImage } from '../../../../devshell/desktop/native-image.ts'
import type { RecentTask } from './recent-tasks'
import { type AppTrayOptions, createAppTray } from './tray'
import { createTrayAttention } from './tray-attention'
import { createTrayIcon } from './tray-icon'

const electron = { Menu, Tray, nativeImage } as never
const task = (title: string, sessionId = 's') => ({ title, sessionId }) as RecentTask

let done: unknown[]
let window: BrowserWindow | null
const does = (name: string) => () => void done.push(name)

beforeEach(() => {
  done = []
  window = { isDestroyed: () => false, setSkipTaskbar() {}, hide: does('hide') } as never
})
afterEach(() => {
  for (const tray of Tray.all) tray.destroy()
})

const itemsOf = (menu: Menu | null) => menu!.items as never as Electron.MenuItem[]

function openTray(options: Partial<AppTrayOptions> = {}) {
  const { refreshMenu, ...opened } = createAppTray({
    electron,
    platform: 'win32',
    // Both return the same stub here; the test about quitting tells them apart.
    getWindow: () => window,
    getCurrentWindow: () => window,
    focusWindow: does('focus'),
    onShow: does('show'),
    onQuit: does('quit'),
    log: () => {},
    ...options,
  })
  const tray = opened.tray as never as Tray
  // Separators have no label and are listed by their type.
  const labels = () => itemsOf(tray.menu).map(({ type, label }) => label || type)
  const choose = (label: string) =>
    itemsOf(tray.menu)
      .find(item => item.label === label)!
      .click()
  return { tray, refreshMenu, labels, choose }
}

test('the menu always shows how things are now', async () => {
  let tasks: RecentTask[] = []
  let isLoggedIn = false
  let isPaused = false
  const { refreshMenu, labels, choose } = openTray({
    isLoggedIn: () => isLoggedIn,
    getRecentTasks: () => tasks,
    isComputerUsePaused: () => isPaused,
    onComputerUseToggle: async () => {
      isPaused = !isPaused
    },
  })
  const main = ['显示窗口', '新建任务']
  // Logged out, the menu has neither tasks nor the separator that goes before them.
  expect(labels()).toEqual([...main, '暂停电脑操作并接管', 'separator', '退出'])

  choose('暂停电脑操作并接管')
  // The menu is rebuilt only after the asynchronous toggle has settled, so the new label has to be
  // waited for.
  await vi.waitFor(() => expect(labels()).toContain('允许电脑操作'))
  isLoggedIn = true
  refreshMenu()
  expect(labels().slice(2, 5)).toEqual(['separator', '暂无最近任务', '允许电脑操作'])

  // One title for each rule: "&" is doubled, an empty title gets a placeholder, and 21 characters
  // are cut to 20 and an ellipsis. With a limit of four tasks, "e" and "f" are left out.
  tasks = ['R&D', '', '字'.repeat(21), 'd', 'e', 'f'].map(title => task(title))
  refreshMenu()
  const items = ['R&&D', '未命名任务', `${'字'.repeat(20)}…`, 'd']
  expect(labels().slice(2, 8)).toEqual(['separator', ...items, '允许电脑操作'])
})

test('what fails to answer never costs the menu', () => {
  const fail = () => {
    throw new Error('not ready')
  }
  const { labels, choose } = openTray({ isLoggedIn: fail, reportProductEvent: fail })
  // A failing login check counts as logged out. The computer use item is missing because no toggle
  // was given.
  expect(labels()).toEqual(['显示窗口', '新建任务', 'separator', '退出'])
  choose('显示窗口')
  // Reporting throws before the window is shown, and the click still goes through.
  expect(done).toEqual(['show', 'focus'])
  const loggedIn = openTray({ isLoggedIn: () => true, getRecentTasks: fail })
  expect(loggedIn.labels()).toContain('暂无最近任务')
})

test('each item is reported and brings the window forward first', () => {
  const { choose } = openTray({
    isLoggedIn: () => true,
    getRecentTasks: () => [task('Report', 'orvo:12')],
    onShowWindow: does('tell page'),
    onNewTask: does('new task'),
    onOpenTask: ({ title }) => done.push(title),
    // Leaves out `action` and `page`, which are the same for each event.
    reportProductEvent: ({ action, page, ...event }) => done.push(event),
  })
  for (const label of ['显示窗口', '新建任务', 'Report']) choose(label)
  // The report comes first, then the window, then the item's own callback. The prefix "orvo:" is
  // removed from the session id.
  expect(done).toEqual([
    ...[{ set: 'show_window' }, 'show', 'focus', 'tell page'],
    ...[{ set: 'new_chat' }, 'show', 'focus', 'new task'],
    ...[{ set: 'task_card', conversation_id: '12' }, 'show', 'focus', 'Report'],
  ])
})

test('quitting hides the window first and opens none for that', () => {
  // Overrides just the getter that may open a window. Quitting has to find the window through
  // `getCurrentWindow`.
  const getWindow = vi.fn(() => null)
  const { choose } = openTray({ getWindow })
  choose('退出')
  expect(done).toEqual(['hide', 'quit'])
  window = null
  choose('退出')
  expect(done).toEqual(['hide', 'quit', 'quit'])
  expect(getWindow).not.toHaveBeenCalled()
})

test('on macOS quitting shows a window with an open panel, which hiding would confirm', () => {
  const { tray } = openTray({ platform: 'darwin' })
  const popUp = vi.spyOn(tray, 'popUpContextMenu')
  // A disabled window counts as one with an open sheet: the first round merely focuses it, and the
  // second hides it and quits.
  for (const isEnabled of [false, true]) {
    Object.assign(window!, { isEnabled: () => isEnabled })
    tray.emit('right-click')
    // Each right click builds a new menu, so the item is taken from the latest call.
    itemsOf(popUp.mock.lastCall![0]!).at(-1)!.click()
  }
  expect(done).toEqual(['focus', 'hide', 'quit'])
})

test('on macOS a click opens the window and only a right click the menu', () => {
  const { tray } = openTray({ platform: 'darwin', onShowWindow: does('tell page') })
  const popUp = vi.spyOn(tray, 'popUpContextMenu')
  // An attached menu would take the left click on macOS.
  expect(tray.menu).toBe(null)
  tray.emit('click')
  expect(done).toEqual(['show', 'focus', 'tell page'])
  tray.emit('right-click')
  expect(itemsOf(popUp.mock.lastCall![0]!).at(-1)!.label).toBe('退出')
})

test('the shipped icons fit each system', () => {
  const windows = createTrayIcon(nativeImage as never, { platform: 'win32' })
  const sizes = windows.getScaleFactors().map(factor => [factor, windows.getSize(factor).width])
  // Each picture measures 16 logical pixels at its own scale: 20 / 1.25 and 24 / 1.5 both give 16.
  expect(sizes).toEqual([1, 1.25, 1.5, 2].map(factor => [factor, 16]))
  expect(createTrayIcon(nativeImage as never, { platform: 'darwin' }).isTemplateImage()).toBe(true)
  expect(() => createTrayIcon(nativeImage as never, { iconPath: '/missing.png' })).toThrow(
    'tray icon is missing or invalid: /missing.png',
  )
})

test('the icon blinks until it is stopped or gone', () => {
  vi.useFakeTimers()
  const { tray } = openTray()
  const attention = createTrayAttention({
    electron,
    getTray: () => tray as never,
    platform: 'win32',
  })
  const isShown = () => !(tray.image as Electron.NativeImage).isEmpty()
  // The second start answers true as well, but one timer is running.
  expect([attention.start(), attention.start(), vi.getTimerCount()]).toEqual([true, true, 1])
  // `advanceTimersByTime` returns `vi`, which is truthy, so each entry is the result of
  // `isShown()` after 0, 500, 1000 and 1500 ms.
  const seen = [0, 500, 500, 500].map(time => vi.advanceTimersByTime(time) && isShown())
  expect(seen).toEqual([true, false, true, false])
  // Stopped in the hidden half on purpose, to see the icon come back.
  attention.stop()
  expect([isShown(), vi.getTimerCount()]).toEqual([true, 0])

  attention.start()
  // From here both the tick and the attempt to restore the icon throw. The timer has to end all
  // the same.
  vi.spyOn(tray, 'setImage').mockImplementation(() => {
    throw new Error('Tray is destroyed')
  })
  vi.advanceTimersByTime(500)
  expect(vi.getTimerCount()).toBe(0)
  tray.destroy()
  expect(attention.start()).toBe(false)
  vi.useRealTimers()
})
