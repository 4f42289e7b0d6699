/** The context menu, which depends on what is under the pointer. */
import type {
  BrowserWindow,
  Clipboard,
  ContextMenuParams,
  Menu,
  MenuItemConstructorOptions,
} from 'electron'
import { joinMenuGroups } from '../menu-groups'

/**
 * Only the two functions in use are required, so plain objects can stand in for Electron's own.
 */
export interface ContextMenuOptions {
  Menu: Pick<typeof Menu, 'buildFromTemplate'>
  clipboard: Pick<Clipboard, 'writeText'>
}

/**
 * Every call adds another listener to the page, so call it once per window; a second call would
 * open two menus for one click.
 */
export function registerContextMenu(
  window: BrowserWindow,
  { Menu, clipboard }: ContextMenuOptions,
) {
  const page = window.webContents
  page.on('context-menu', (_event, params) => {
    // The template is built anew for each click, so it reflects the page's present state. Groups
    // that don't apply are empty arrays, and they leave no stray separator.
    const template = joinMenuGroups([editing(params), link(params), history(), inspection(params)])
    Menu.buildFromTemplate(template).popup({ window })
  })

  function editing(params: ContextMenuParams): MenuItemConstructorOptions[] {
    const { isEditable, selectionText, editFlags } = params
    const copy = { label: '复制', click: () => page.copy() }
    // A selection of nothing but white space, such as a blank and a line break, offers no copying.
    // Outside a field `copy` has no `enabled` and stays usable, while in a field the edit flag
    // decides.
    if (!isEditable) return selectionText.trim() ? [copy] : []
    return [
      { label: '剪切', enabled: editFlags.canCut, click: () => page.cut() },
      { ...copy, enabled: editFlags.canCopy },
      { label: '粘贴', enabled: editFlags.canPaste, click: () => page.paste() },
      { label: '全选', click: () => page.selectAll() },
    ]
  }

  function link({ linkURL }: ContextMenuParams): MenuItemConstructorOptions[] {
    return linkURL ? [{ label: '复制链接地址', click: () => clipboard.writeText(linkURL) }] : []
  }

  function history(): MenuItemConstructorOptions[] {
    const { navigationHistory } = page
    // Whether the page can go back or forward is read when the menu opens, not when it is
    // registered.
    return [
      {
        label: '返回',
        enabled: navigationHistory.canGoBack(),
        click: () => navigationHistory.goBack(),
      },
      {
        label: '前进',
        enabled: navigationHistory.canGoForward(),
        click: () => navigationHistory.goForward(),
      },
      { label: '重新加载', click: () => page.reload() },
    ]
  }

  function inspection({ x, y }: ContextMenuParams): MenuItemConstructorOptions[] {
    return [{ label: '检查元素', click: () => page.inspectElement(x, y) }]
  }
}
