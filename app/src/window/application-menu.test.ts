import type { Menu, MenuItemConstructorOptions } from 'electron'
import { expect, test, vi } from 'vitest'
import { installMacApplicationMenu, menuLanguage } from './application-menu'

test.each([
  ['zh-Hant', ['zh_TW', 'zh-HK', 'zh-MO', 'zh-Hant', 'zh-Hant-HK']],
  ['zh-Hans', ['zh', 'zh-CN', 'zh-SG', 'zh-Hans-TW']],
  ['en', ['zhx', 'ja', 'en-US', '', undefined]],
])('%s is spoken in %o', (language, locales) => {
  for (const locale of locales) expect(menuLanguage(locale)).toBe(language)
})

test('the menu bar names the program and groups the system’s commands', () => {
  const buildFromTemplate = vi.fn((_items: MenuItemConstructorOptions[]) => ({}) as Menu)
  const setApplicationMenu = vi.fn()
  const menu = installMacApplicationMenu(
    { getLocale: () => 'zh-TW' },
    { buildFromTemplate, setApplicationMenu },
  )
  expect(setApplicationMenu).toHaveBeenCalledExactlyOnceWith(menu)
  const lines = buildFromTemplate.mock.calls[0]![0].map(({ label, submenu }) => {
    const items = submenu as MenuItemConstructorOptions[]
    return `${label}: ${items.map(item => (item.type ? '|' : `${item.role}=${item.label}`)).join(' ')}`
  })
  expect(lines).toMatchInlineSnapshot(`
    [
      "欧沃Desk: about=關於 欧沃Desk | services=服務 | hide=隱藏 欧沃Desk hideOthers=隱藏其他 unhide=全部顯示 | quit=結束 欧沃Desk",
      "檔案: close=關閉視窗",
      "編輯: undo=還原 redo=重做 | cut=剪下 copy=拷貝 paste=貼上 pasteAndMatchStyle=貼上並符合樣式 delete=刪除 selectAll=全選",
      "顯示: reload=重新載入 forceReload=強制重新載入 toggleDevTools=切換開發者工具 | resetZoom=實際大小 zoomIn=放大 zoomOut=縮小 | togglefullscreen=切換全螢幕",
      "視窗: minimize=最小化 zoom=縮放 | front=將所有視窗移至最前方",
    ]
  `)
})
