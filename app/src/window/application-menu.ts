/** The menu bar that macOS expects of a program, made of the system's own commands. */
import type { App, Menu, MenuItemConstructorOptions } from 'electron'
import { joinMenuGroups } from './menu-groups'

export const APP_DISPLAY_NAME = '欧沃Desk'

export type MenuLanguage = 'en' | 'zh-Hans' | 'zh-Hant'

const EN = {
  file: 'File',
  edit: 'Edit',
  view: 'View',
  window: 'Window',
  about: 'About',
  services: 'Services',
  hide: 'Hide',
  hideOthers: 'Hide Others',
  unhide: 'Show All',
  quit: 'Quit',
  close: 'Close Window',
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  pasteAndMatchStyle: 'Paste and Match Style',
  delete: 'Delete',
  selectAll: 'Select All',
  reload: 'Reload',
  forceReload: 'Force Reload',
  toggleDevTools: 'Toggle Developer Tools',
  resetZoom: 'Actual Size',
  zoomIn: 'Zoom In',
  zoomOut: 'Zoom Out',
  togglefullscreen: 'Toggle Full Screen',
  minimize: 'Minimize',
  zoom: 'Zoom',
  front: 'Bring All to Front',
}
type MenuLabels = Readonly<typeof EN>
/** The remaining labels have the names of the system's commands. */
type Command = Exclude<keyof MenuLabels, 'file' | 'edit' | 'view' | 'window'>

export const MENU_LABELS: Readonly<Record<MenuLanguage, MenuLabels>> = {
  en: EN,
  'zh-Hans': {
    file: '文件',
    edit: '编辑',
    view: '显示',
    window: '窗口',
    about: '关于',
    services: '服务',
    hide: '隐藏',
    hideOthers: '隐藏其他',
    unhide: '全部显示',
    quit: '退出',
    close: '关闭窗口',
    undo: '撤销',
    redo: '重做',
    cut: '剪切',
    copy: '拷贝',
    paste: '粘贴',
    pasteAndMatchStyle: '粘贴并匹配样式',
    delete: '删除',
    selectAll: '全选',
    reload: '重新加载',
    forceReload: '强制重新加载',
    toggleDevTools: '切换开发者工具',
    resetZoom: '实际大小',
    zoomIn: '放大',
    zoomOut: '缩小',
    togglefullscreen: '切换全屏',
    minimize: '最小化',
    zoom: '缩放',
    front: '前置全部窗口',
  },
  'zh-Hant': {
    file: '檔案',
    edit: '編輯',
    view: '顯示',
    window: '視窗',
    about: '關於',
    services: '服務',
    hide: '隱藏',
    hideOthers: '隱藏其他',
    unhide: '全部顯示',
    quit: '結束',
    close: '關閉視窗',
    undo: '還原',
    redo: '重做',
    cut: '剪下',
    copy: '拷貝',
    paste: '貼上',
    pasteAndMatchStyle: '貼上並符合樣式',
    delete: '刪除',
    selectAll: '全選',
    reload: '重新載入',
    forceReload: '強制重新載入',
    toggleDevTools: '切換開發者工具',
    resetZoom: '實際大小',
    zoomIn: '放大',
    zoomOut: '縮小',
    togglefullscreen: '切換全螢幕',
    minimize: '最小化',
    zoom: '縮放',
    front: '將所有視窗移至最前方',
  },
}

/** Each inner list is a group between separators. */
const APP_MENU: Command[][] = [['about'], ['services'], ['hide', 'hideOthers', 'unhide'], ['quit']]
const FURTHER_MENUS: Record<'file' | 'edit' | 'view' | 'window', Command[][]> = {
  file: [['close']],
  edit: [
    ['undo', 'redo'],
    ['cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'],
  ],
  view: [
    ['reload', 'forceReload', 'toggleDevTools'],
    ['resetZoom', 'zoomIn', 'zoomOut'],
    ['togglefullscreen'],
  ],
  window: [['minimize', 'zoom'], ['front']],
}
const NAMING_THE_APP: Command[] = ['about', 'hide', 'quit']

export function installMacApplicationMenu(
  app: Pick<App, 'getLocale'>,
  menu: Pick<typeof Menu, 'buildFromTemplate' | 'setApplicationMenu'>,
): Menu {
  const template = buildMacMenuTemplate(app.getLocale(), APP_DISPLAY_NAME)
  const built = menu.buildFromTemplate(template)
  menu.setApplicationMenu(built)
  return built
}

export function buildMacMenuTemplate(
  locale: string | null | undefined,
  appName = 'Orvodesk',
): MenuItemConstructorOptions[] {
  const labels = MENU_LABELS[menuLanguage(locale)]
  const further = Object.entries(FURTHER_MENUS) as [keyof typeof FURTHER_MENUS, Command[][]][]
  return [
    { label: appName, submenu: items(APP_MENU) },
    ...further.map(([key, groups]) => ({ label: labels[key], submenu: items(groups) })),
  ]

  function items(groups: Command[][]): MenuItemConstructorOptions[] {
    return joinMenuGroups(groups.map(group => group.map(role => ({ role, label: label(role) }))))
  }

  function label(role: Command): string {
    return NAMING_THE_APP.includes(role) ? `${labels[role]} ${appName}` : labels[role]
  }
}

export function menuLanguage(locale: string | null | undefined): MenuLanguage {
  const tag = String(locale ?? '')
    .replaceAll('_', '-')
    .toLowerCase()
  if (/^zh-(tw|hk|mo|hant)(-|$)/.test(tag)) return 'zh-Hant'
  return /^zh(-|$)/.test(tag) ? 'zh-Hans' : 'en'
}
