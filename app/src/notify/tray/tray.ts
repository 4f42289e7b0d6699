/** The client's icon in the tray, with a small menu: shows the window, starts or opens a task, and quits. */
import type { BrowserWindow, Menu, MenuItemConstructorOptions } from 'electron'
import { attempt } from '../attempt'
import { truncateCJK } from '../notice-text'
import { hideWindowToTray } from './close-to-tray'
import { RECENT_TASK_LIMIT, type RecentTask } from './recent-tasks'
import { createTrayIcon } from './tray-icon'

export const DEFAULT_TOOLTIP = '欧沃Desk'
export const RECENT_TITLE_MAX = 20

export interface TrayProductEvent {
  action: 'click'
  page: 'desktop_tray_pop'
  set: 'show_window' | 'new_chat' | 'task_card' | 'quit'
  conversation_id?: string
}

interface TrayItems {
  getRecentTasks?: () => readonly RecentTask[]
  isLoggedIn?: () => boolean
  onNewTask?: () => void
  onShowWindow?: () => void
  onOpenTask?: (task: RecentTask) => void
  /** Without it the menu has no item for computer use. */
  onComputerUseToggle?: () => unknown
  isComputerUsePaused?: () => boolean
  reportProductEvent?: (event: TrayProductEvent) => void
  log?: (line: string) => void
}

export interface AppTrayOptions extends TrayItems {
  electron: Pick<typeof import('electron'), 'Menu' | 'Tray' | 'nativeImage'>
  /** The window to show; opens one when there is none. */
  getWindow: () => BrowserWindow | null
  /** The window that is there, if any. A quit hides it, and must not open one for that. */
  getCurrentWindow: () => BrowserWindow | null
  focusWindow: (window: BrowserWindow | null) => void
  onShow?: () => void
  onQuit: () => void
  tooltip?: string
  iconPath?: string
  platform?: NodeJS.Platform
}

export type AppTray = ReturnType<typeof createAppTray>

/** The icon stays until `tray.destroy()`. Call `refreshMenu` when anything that the menu shows has changed. */
export function createAppTray({
  electron: { Menu, Tray, nativeImage },
  getWindow,
  getCurrentWindow,
  focusWindow,
  onShow = () => {},
  onQuit,
  tooltip = DEFAULT_TOOLTIP,
  iconPath,
  platform = process.platform,
  log = console.log,
  ...items
}: AppTrayOptions) {
  if (typeof getWindow !== 'function') throw new TypeError('getWindow must be a function')
  if (typeof onQuit !== 'function') throw new TypeError('onQuit must be a function')

  const tray = new Tray(createTrayIcon(nativeImage, { iconPath, platform }))
  tray.setToolTip(tooltip)
  refreshMenu()
  tray.on('double-click', () => openFromIcon('double-click'))
  if (platform === 'darwin') {
    tray.on('click', () => openFromIcon('click'))
    tray.on('right-click', () => {
      log('[tray] action=rebuild-menu')
      tray.popUpContextMenu(buildMenu())
    })
  } else if (platform === 'win32') {
    tray.on('click', () => {
      openFromIcon('click')
      refreshMenu()
    })
    tray.on('right-click', rebuildMenu)
  } else {
    tray.on('click', rebuildMenu)
  }
  return { tray, refreshMenu }

  /** An attached menu opens without any event, so it must always be up to date. */
  function refreshMenu() {
    // On macOS an attached menu would take the click; there each opening builds its own.
    if (platform !== 'darwin' && !tray.isDestroyed()) tray.setContextMenu(buildMenu())
  }

  function rebuildMenu() {
    log('[tray] action=rebuild-menu')
    refreshMenu()
  }

  function buildMenu(): Menu {
    const onComputerUseToggle = items.onComputerUseToggle && toggleComputerUse
    return buildTrayMenu({ ...items, Menu, showWindow, quit, onComputerUseToggle, log })
  }

  function openFromIcon(gesture: 'click' | 'double-click') {
    log(`[tray] action=${gesture}-show-window`)
    showWindow()
    items.onShowWindow?.()
  }

  function showWindow() {
    onShow()
    focusWindow(getWindow())
  }

  function quit() {
    const window = getCurrentWindow()
    const hasSheet = platform === 'darwin' && window?.isDestroyed() === false && !window.isEnabled()
    // Hiding or closing the window would end the sheet, and Electron takes that for a confirmation: a file that exists would
    // be overwritten. No program on macOS can be quit meanwhile.
    if (hasSheet) return focusWindow(window)
    hideWindowToTray(window)
    onQuit()
  }

  async function toggleComputerUse() {
    try {
      await items.onComputerUseToggle?.()
    } catch {
      console.error('[computer-use] CUA_PAUSE_FAILED')
    }
    refreshMenu()
  }
}

export interface TrayMenuOptions extends TrayItems {
  Menu: Pick<typeof Menu, 'buildFromTemplate'>
  showWindow: () => void
  quit: () => void
}

/** A menu of how things are now. An item whose source fails is left out, never the whole menu. */
export function buildTrayMenu({
  Menu,
  showWindow,
  quit,
  getRecentTasks = () => [],
  isLoggedIn = () => false,
  onNewTask,
  onShowWindow,
  onOpenTask,
  onComputerUseToggle,
  isComputerUsePaused = () => false,
  reportProductEvent,
  log = console.log,
}: TrayMenuOptions): Menu {
  const loggedIn = attempt(isLoggedIn, false)
  const tasks = loggedIn ? attempt(getRecentTasks, []).slice(0, RECENT_TASK_LIMIT) : []

  const menu = Menu.buildFromTemplate([
    {
      label: '显示窗口',
      click() {
        report({ set: 'show_window' })
        log('[tray] action=show-window')
        showWindow()
        onShowWindow?.()
      },
    },
    {
      label: '新建任务',
      click() {
        report({ set: 'new_chat' })
        log('[tray] action=new-task')
        showWindow()
        onNewTask?.()
      },
    },
    ...(loggedIn ? [{ type: 'separator' as const }, ...taskItems()] : []),
    ...(onComputerUseToggle ? [computerUseItem(onComputerUseToggle)] : []),
    { type: 'separator' },
    {
      label: '退出',
      click() {
        log('[tray] action=quit')
        quit()
      },
    },
  ])
  log(`[tray] menu rebuilt loggedIn=${loggedIn} recentCount=${tasks.length}`)
  return menu

  function taskItems(): MenuItemConstructorOptions[] {
    if (tasks.length === 0) return [{ label: '暂无最近任务', enabled: false }]
    return tasks.map(task => {
      const title = truncateTitle(task.title)
      return {
        label: title.replaceAll('&', '&&'), // a single "&" would mark the next letter as a shortcut
        click() {
          report({ set: 'task_card', conversation_id: conversationId(task) })
          log(`[tray] action=open-task title=${title}`)
          showWindow()
          onOpenTask?.(task)
        },
      }
    })
  }

  function computerUseItem(toggle: () => unknown): MenuItemConstructorOptions {
    const isPaused = attempt(isComputerUsePaused, false)
    return { label: isPaused ? '允许电脑操作' : '暂停电脑操作并接管', click: () => toggle() }
  }

  function report(event: Pick<TrayProductEvent, 'set' | 'conversation_id'>) {
    const fields = { action: 'click', page: 'desktop_tray_pop', ...event } as const
    attempt(() => reportProductEvent?.(fields))
  }
}

export function truncateTitle(title: unknown, maxChars = RECENT_TITLE_MAX): string {
  return typeof title === 'string' && title ? truncateCJK(title, maxChars) : '未命名任务'
}

function conversationId({ sessionId }: RecentTask): string {
  return sessionId.replace(/^orvo:/, '')
}
