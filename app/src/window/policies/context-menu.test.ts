/*
 * Sends a `context-menu` event to a fake page and checks the template that reaches the menu
 * builder. `rightClick` registers the menu, sends the event, requires exactly one popup for the
 * window, and returns the built items with the mocks behind them. One test compares the layout as
 * text, the other clicks items by their label.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow, ContextMenuParams, Menu, MenuItemConstructorOptions } from 'electron'
import { expect, test, vi } from 'vitest'
import { registerContextMenu } from './context-menu'

function rightClick(params: Partial<ContextMenuParams>) {
  const navigationHistory = { canGoBack: () => true, canGoForward: () => false }
  // The page has no editing methods, and its history cannot move, so clicking those items here
  // would throw.
  const page = Object.assign(new EventEmitter(), { navigationHistory, inspectElement: vi.fn() })
  const window = { webContents: page } as unknown as BrowserWindow
  const popup = vi.fn()
  const buildFromTemplate = vi.fn(
    (_items: MenuItemConstructorOptions[]) => ({ popup }) as unknown as Menu,
  )
  const writeText = vi.fn()
  registerContextMenu(window, { Menu: { buildFromTemplate }, clipboard: { writeText } })
  const editFlags = { canCut: false, canCopy: true, canPaste: true }
  // The case's parameters come last and so override the defaults.
  page.emit(
    'context-menu',
    {},
    { selectionText: '', linkURL: '', editFlags, x: 3, y: 4, ...params },
  )
  expect(popup).toHaveBeenCalledExactlyOnceWith({ window })
  const items = buildFromTemplate.mock.calls[0]![0]
  const click = (label: string) =>
    items.find(item => item.label === label)!.click!({} as never, undefined, {})
  return { items, click, page, writeText }
}

/**
 * A trailing `-` marks a disabled item and `|` a separator. Forward is disabled because
 * `canGoForward` returns false.
 */
const HISTORY = '返回 前进- 重新加载 | 检查元素'

test.each<[Partial<ContextMenuParams>, string]>([
  [{}, HISTORY],
  [{ selectionText: ' \n' }, HISTORY],
  [{ selectionText: 'text' }, `复制 | ${HISTORY}`],
  [{ linkURL: 'https://a.test/' }, `复制链接地址 | ${HISTORY}`],
  [
    { isEditable: true, selectionText: 'text', linkURL: 'https://a.test/' },
    `剪切- 复制 粘贴 全选 | 复制链接地址 | ${HISTORY}`,
  ],
])('%o offers %s', (params, expected) => {
  const { items } = rightClick(params)
  // Only an explicit `enabled: false` counts as disabled; items that leave it out are shown as
  // usable.
  const shown = items.map(({ type, label, enabled }) =>
    type === 'separator' ? '|' : `${label}${enabled === false ? '-' : ''}`,
  )
  expect(shown.join(' ')).toBe(expected)
})

test('the items act on what was clicked', () => {
  const { click, page, writeText } = rightClick({ linkURL: 'https://a.test/' })
  click('复制链接地址')
  expect(writeText).toHaveBeenCalledWith('https://a.test/')
  click('检查元素')
  // 3 and 4 are the default coordinates from `rightClick`.
  expect(page.inspectElement).toHaveBeenCalledWith(3, 4)
})
