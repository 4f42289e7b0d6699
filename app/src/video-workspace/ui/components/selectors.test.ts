/** Tabs, segments and option lists by real keys: one tab stop each, and the keys that users know from elsewhere. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openKitPage } from './kit-page.fixture'

const log = (page: Page) =>
  page.evaluate(() => (globalThis as unknown as { log: unknown[] }).log.splice(0))
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent)

/** Presses the keys one after the other and returns what `look` sees after each. */
async function press(page: Page, keys: string, look: () => Promise<unknown>) {
  const seen: unknown[] = []
  for (const key of keys.split(' ')) {
    await page.keyboard.press(key)
    seen.push(await look())
  }
  return seen
}

test('each selector is one tab stop, in which arrows, Home and End choose', async () => {
  const page = await openKitPage('./scenes.fixture', 'Selectors')
  const look = async () => focused(page)
  const selected = () => page.textContent('[role=tab][aria-selected=true]')
  expect(await press(page, 'Tab ArrowRight ArrowRight ArrowLeft Home ArrowDown End', look)).toEqual(
    [...['乙', '丁', '甲', '丁', '甲', '甲', '丁']],
  )
  expect(await selected()).toBe('丁')
  // Nothing is chosen here yet: the keyboard enters at the first segment that can be.
  expect(await press(page, 'Tab ArrowDown ArrowRight ArrowUp Shift+Tab Tab', look)).toEqual([
    ...['中', '右', '中', '右', '丁', '右'],
  ])
  expect(await press(page, 'Tab Tab Tab Tab', look)).toEqual([
    'select',
    'following',
    expect.any(String),
    'after',
  ])
})

test('a select is chosen from by keys', async () => {
  const page = await openKitPage('./scenes.fixture', 'Selectors')
  const active = () => page.textContent('[data-active=true]', { timeout: 1000 }).catch(() => null)
  await page.focus('#select')
  expect(
    await press(page, 'ArrowDown ArrowDown ArrowDown ArrowDown ArrowDown ArrowUp', active),
  ).toEqual([...['Apple', 'Banana', 'Brown', 'Cherry', 'Apple', 'Cherry']])
  await page.keyboard.press('Enter')
  expect([await log(page), await page.locator('role=option').count()]).toEqual([['cherry'], 0])

  // Typed in one go, "br" finds what starts so; the disabled option before it is passed over.
  await page.keyboard.type('br')
  expect(await active()).toBe('Brown')
  await page.keyboard.press('Space')
  expect([await log(page), await page.textContent('#select')]).toEqual([['brown'], 'Brown'])

  await page.keyboard.press('Home')
  await page.keyboard.press('Escape')
  expect([await log(page), await page.locator('role=option').count()]).toEqual([[], 0])
  await page.keyboard.press('End')
  await page.keyboard.press('Tab')
  expect([await focused(page), await page.locator('role=option').count()]).toEqual(['following', 0])
})

test('a select whose options take the focus leaves the tab order as it was', async () => {
  const page = await openKitPage('./scenes.fixture', 'Selectors')
  await page.focus('#following')
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused(page)).toContain('option-1')
  expect(await press(page, 'End ArrowUp', () => focused(page))).toEqual([
    expect.stringContaining('option-5'),
    expect.stringContaining('option-4'),
  ])
  await page.keyboard.press('Enter')
  expect([await log(page), await focused(page)]).toEqual([['brown'], 'following'])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Shift+Tab')
  expect([await log(page), await focused(page)]).toEqual([[], 'select'])
})

test('a combobox narrows its list, and leaves the keys of a composition to the input method', async () => {
  const page = await openKitPage('./scenes.fixture', 'Selectors')
  const options = () => page.locator('role=option').allTextContents()
  const input = page.locator('input[role=combobox]')
  await input.fill('b')
  expect(await options()).toEqual(['Banana', 'Broken', 'Brown'])
  await page.keyboard.press('ArrowDown')

  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Input.imeSetComposition', { text: 'a', selectionStart: 1, selectionEnd: 1 })
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await log(page)).toEqual([])
  await devtools.send('Input.insertText', { text: 'a' })

  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect([await log(page), await input.inputValue(), await options()]).toEqual([
    ['banana'],
    'Banana',
    [],
  ])
  await input.fill('xyz')
  expect(await page.textContent('.lds-option--empty')).toBe('没有匹配项')
})

test('controls tell assistive technology what they are, and report what the user does', async () => {
  const page = await openKitPage('./scenes.fixture', 'Controls')
  const tree = await page.locator('#root').ariaSnapshot()
  expect(tree.split('\n').filter(line => !/text:|说明/.test(line))).toEqual([
    '- button "保存" [disabled]:',
    '  - status "加载中"',
    '- button "关闭" [disabled]: ×',
    '- checkbox "只读" [checked]',
    '- checkbox "启用"',
    '- radio "单选" [disabled]',
    '- switch "静音"',
    '- switch "锁定" [checked]',
    '- switch "循环" [checked]',
    '- slider "字号": "40"',
    '- textbox "名称"',
    '- textbox "宽度" [disabled]',
    '- status: 已保存',
  ])
  const description = (name: string) =>
    page
      .getByLabel(name)
      .evaluate(field =>
        (field as HTMLInputElement).ariaDescribedByElements?.map(element => element.textContent),
      )
  expect(await description('名称')).toEqual(['最多十个字', '太长'])
  expect(await description('宽度')).toEqual(['已保存', '像素'])

  for (const name of ['关闭', '只读', '启用', '静音', '锁定', '循环'])
    await page.getByLabel(name).click({ force: true })
  await page.focus('[type=range]')
  await page.keyboard.press('ArrowRight')
  expect(await log(page)).toEqual(['still heard', true, true, false, 41])
  expect(await page.getByLabel('只读').isChecked()).toBe(true)
  const fill = page.locator('.lds-slider__fill')
  const share = await fill.evaluate(
    element => element.clientWidth / element.parentElement!.clientWidth,
  )
  expect(share).toBeCloseTo(31 / 40, 1)
})

test('text painted over a field scrolls with it', async () => {
  const page = await openKitPage('./scenes.fixture', 'Controls')
  const overlay = page.locator('.lds-editor-text-overlay')
  await page.getByLabel('说明').evaluate(field => field.scrollTo(0, 70))
  await expect.poll(() => overlay.evaluate(element => element.scrollTop)).toBe(70)
  const widths = await page.evaluate(() =>
    ['textarea', '.lds-editor-text-overlay'].map(
      selector => document.querySelector(selector)!.clientWidth,
    ),
  )
  expect(widths[0]).toBe(widths[1])
})
