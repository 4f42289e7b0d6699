/** The editor's own widgets in a real page, used as a user would. */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openKitPage } from '../../components/kit-page.fixture'

/** What the gallery's pieces have reported. */
declare const heard: unknown[][]

/**
 * The viewport is fixed because the tests below compare positions in whole pixels.
 */
const open = (scene: 'Stage' | 'TextPanel') =>
  openKitPage('../gallery.fixture', scene, { viewport: { width: 1280, height: 800 } })

/**
 * The inner function runs in the page and can't see variables of the test, so `name` is handed
 * over as an argument. A report without a value still counts, as undefined, which is why some
 * tests look at the length alone.
 */
const heardOf = (page: Page, name: string) =>
  page.evaluate(name => heard.filter(([of]) => of === name).map(([, value]) => value), name)

/** Inside the stage. */
const boxOf = (page: Page, selector: string) =>
  page.evaluate(selector => {
    // Taking off the stage's corner makes the numbers independent of where the stage lies in the
    // page.
    const stage = document.getElementById('stage')!.getBoundingClientRect()
    const box = document.querySelector(selector)!.getBoundingClientRect()
    return {
      left: Math.round(box.left - stage.left),
      top: Math.round(box.top - stage.top),
      right: Math.round(box.right - stage.left),
      bottom: Math.round(box.bottom - stage.top),
    }
  }, selector)

/**
 * Buttons with only an icon are told by their label, the others by their text, since `ariaLabel`
 * is null without the attribute.
 */
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent)

test('a panel lies beside its anchor, keeps the focus, and gives it back', async () => {
  const page = await open('Stage')
  const panel = page.locator('.lds-video-panel')
  await page.getByText('打开面板').click()
  await expect.poll(() => focused(page)).toBe('修改意见')
  const anchor = await boxOf(page, '.gallery-opener')
  // The panel begins 12 beside the opener and is 380 wide, so its right edge lies 12 + 380 = 392
  // further. It is polled, as the place may settle after the panel appears.
  await expect
    .poll(() => boxOf(page, '.lds-video-panel'))
    .toMatchObject({ left: anchor.right + 12, top: anchor.top + 16, right: anchor.right + 392 })

  // The popup comes first, and choosing in it is no press outside the panel.
  const more = panel.getByText('更多')
  // The first round closes the menu with Escape, the second by a choice. The panel has to outlive
  // both, or the next click on its button would find nothing.
  await more.click()
  await page.getByRole('menu').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await more.click()
  await page.getByText('已选中').click()
  await page.getByRole('menu').waitFor({ state: 'detached' })

  // A press on a pin is outside the panel too, yet it must reach the pin and leave the anchored
  // panel open.
  await page.getByLabel('标记 1', { exact: true }).click()
  expect(await heardOf(page, 'pin')).toHaveLength(1)
  expect(await heardOf(page, 'close panel')).toEqual([])
  // The toolbar was there before the panel, so it isn't meant.
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'detached' })
  expect(await heardOf(page, 'close toolbar')).toEqual([])
  // The focus goes back to the button that opened the panel, not to the pin that was pressed in
  // between.
  expect(await focused(page)).toBe('打开面板')
})

test('a panel without an anchor takes the corner and goes on a press outside', async () => {
  const page = await open('Stage')
  await page.getByText('打开角落面板').click()
  // The stage is 1000 wide here, so the left edge is 1000 - 380 - 12 = 608.
  await expect
    .poll(() => boxOf(page, '.lds-video-panel'))
    .toMatchObject({ left: 1000 - 380 - 12, top: 12, right: 1000 - 12 })
  const stage = page.locator('#stage')
  // Only the stage shrinks, without a resize of the window. Between margins of 12 there are 276
  // left, less than the usual 380, so the panel has to become narrower.
  await stage.evaluate(stage => {
    stage.style.width = '300px'
  })
  await expect
    .poll(() => boxOf(page, '.lds-video-panel'))
    .toMatchObject({ left: 12, top: 12, right: 288 })
  // A point near the foot of the stage, clear of the panel at its top. Unlike the pin above, this
  // press closes it.
  await stage.click({ position: { x: 40, y: 590 } })
  await page.locator('.lds-video-panel').waitFor({ state: 'detached' })
})

test('the toolbar follows its anchor, and the arrow keys move through it', async () => {
  const page = await open('Stage')
  const place = async () => {
    const [toolbar, words] = await Promise.all(
      ['.lds-video-text-toolbar', '.gallery-words'].map(selector => boxOf(page, selector)),
    )
    // Rounded edges can put each middle off by half a pixel, hence the tolerance of 1 between the
    // two.
    const middles = [toolbar!, words!].map(({ left, right }) => (left + right) / 2)
    return {
      isCentred: Math.abs(middles[0]! - middles[1]!) <= 1,
      above: words!.top - toolbar!.bottom,
      below: toolbar!.top - words!.bottom,
    }
  }
  // The 10 is the `GAP` of the toolbar.
  await expect.poll(place).toMatchObject({ isCentred: true, above: 10 })
  // With the words at 20, the toolbar would need to fit above 20 - 10 and still keep 8 from the
  // edge, so it changes sides. Only a style changes, as in a drag.
  await page.locator('.gallery-words').evaluate(words => {
    words.style.top = '20px'
  })
  await expect.poll(place).toMatchObject({ isCentred: true, below: 10 })

  const focusAfter = async (key: string) => {
    await page.keyboard.press(key)
    return focused(page)
  }
  // The size is the first button, so going left from it wraps round to the last.
  await page.getByText('48').focus()
  expect(await focusAfter('ArrowLeft')).toBe('更多样式')
  expect(await focusAfter('ArrowLeft')).toBe('快捷颜色') // past a disabled one
  expect(await focusAfter('End')).toBe('更多样式')
  expect(await focusAfter('ArrowRight')).toBe('48')

  // The first Escape belongs to the popup and must not reach the toolbar. Only the second one,
  // with the popup gone, is reported.
  await page.getByRole('button', { name: '快捷颜色' }).click()
  await page.getByRole('dialog', { name: '快捷颜色' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog', { name: '快捷颜色' }).waitFor({ state: 'detached' })
  expect(await heardOf(page, 'close toolbar')).toEqual([])
  await page.keyboard.press('Escape')
  expect(await heardOf(page, 'close toolbar')).toHaveLength(1)
})

test('the text field reports what an input method commits, once, and grows with it', async () => {
  const page = await open('TextPanel')
  const inputMethod = await page.context().newCDPSession(page)
  // Sends the composition text through the DevTools protocol of Chromium, with the caret at its
  // end. Plain key presses would not start a composition.
  const compose = (text: string) =>
    inputMethod.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    })
  const field = page.getByRole('textbox', { name: '文字内容' })
  await field.focus()
  // The caret goes behind the '你好' already there, so the new words are added to it.
  await page.keyboard.press('End')
  await compose('shi')
  await compose('shi jie')
  // The letters typed on the way to a word are not text yet, so nothing may be reported so far.
  expect(await heardOf(page, 'text')).toEqual([])
  // This commits the word in place of the letters, and the whole new value is reported once.
  await page.keyboard.insertText('世界')
  await expect.poll(() => heardOf(page, 'text')).toEqual(['你好世界'])

  // A composition that is begun and emptied again leaves no trace: the list below has just one
  // more entry, for the lines inserted afterwards.
  await compose('a')
  await compose('')
  await page.keyboard.insertText('\n一\n二\n三')
  await expect.poll(() => heardOf(page, 'text')).toEqual(['你好世界', '你好世界\n一\n二\n三'])
  // `offsetHeight` counts the borders and `scrollHeight` doesn't; the 2 makes up for them. Equal
  // heights mean that no line is hidden.
  const [height, content] = await field.evaluate(field => [
    (field as HTMLElement).offsetHeight,
    field.scrollHeight + 2,
  ])
  expect(height).toBe(content)
  expect(height).toBeGreaterThan(80)
})

test('a number field keeps what is being typed', async () => {
  const page = await open('TextPanel')
  const field = page.getByRole('spinbutton', { name: '行高' })
  await field.focus()
  // On the way there the text is '1.', which must not be rewritten before the 5 arrives.
  await page.keyboard.type('1.5')
  expect(await field.inputValue()).toBe('1.5')
  // One Backspace for each of the three characters.
  for (const _ of '1.5') await page.keyboard.press('Backspace')
  expect(await field.inputValue()).toBe('')
  // An empty field is a step in typing while the focus is there. It turns into 'auto' on leaving,
  // and the empty text itself is not reported as a height.
  expect(await heardOf(page, 'height')).not.toContain('auto')
  await page.keyboard.press('Tab')
  const heights = await heardOf(page, 'height')
  expect(heights).toContain('1.5')
  expect(heights).not.toContain('')
  expect(heights.at(-1)).toBe('auto')
})

test('a colour is picked from the palette, the plane or the digits', async () => {
  const page = await open('TextPanel')
  const hue = page.getByRole('slider', { name: '色相' })
  // Reads the inline style, which the browser gives back as rgb() whatever notation was set.
  const color = () =>
    page
      .locator('.lds-video-text-panel .lds-video-color-fill')
      .evaluate(fill => (fill as HTMLElement).style.backgroundColor)
  await page.getByRole('button', { name: '文字颜色' }).click()
  const palette = page.locator('.lds-video-color-palette button')
  await palette.first().click()
  expect(await color()).toBe('rgb(255, 255, 255)')
  // One tab stop; the arrow keys move over the five columns.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowRight')
  // From the first colour, down leads to index 5 and right to index 6.
  expect(await focused(page)).toBe(await palette.nth(6).getAttribute('aria-label'))

  await page.getByRole('tab', { name: '自定义' }).click()
  const digits = page.getByLabel('十六进制颜色')
  // The digits are taken without '#', and blue puts the hue at 240.
  await digits.fill('0000FF')
  expect([await color(), await hue.inputValue()]).toEqual(['rgb(0, 0, 255)', '240'])
  // Too short for a colour, so the last valid one stays.
  await digits.fill('#12')
  expect(await color()).toBe('rgb(0, 0, 255)')

  // Down to black, which has no hue of its own: the strip keeps the user's.
  const plane = page.getByRole('slider', { name: '饱和度与亮度' })
  // The press begins in the middle of the plane and ends far beyond its lower left corner, where
  // both values are held at zero.
  await plane.hover()
  await page.mouse.down()
  await page.mouse.move(0, 790)
  await page.mouse.up()
  expect([await color(), await hue.inputValue()]).toEqual(['rgb(0, 0, 0)', '240'])
  expect(await digits.inputValue()).toBe('#000000')
  // From black, each step adds a tenth: a brightness of 0.1 gives 25.5, so blue is 26, and a
  // saturation of 0.1 leaves 22.95 for the others, so 23. The blue tint shows that the hue was
  // kept.
  await page.keyboard.press('Shift+ArrowRight')
  await page.keyboard.press('Shift+ArrowUp')
  expect(await focused(page)).toBe('饱和度与亮度')
  expect([await color(), await hue.inputValue()]).toEqual(['rgb(23, 23, 26)', '240'])

  await page.keyboard.press('Escape')
  await plane.waitFor({ state: 'detached' })
  expect(await focused(page)).toBe('文字颜色')
  // The picker opens again on the palette, although it was closed on the custom tab.
  await page.keyboard.press('Enter')
  await palette.first().waitFor()
})

test('a failing screen picker says so, a cancelled one does not', async () => {
  const page = await open('TextPanel')
  await page.evaluate(() => {
    // One result for each click on the picker, taken from the front: a cancelled pick, a failure,
    // then a colour.
    const results = [
      () => Promise.reject(new DOMException('', 'AbortError')),
      () => Promise.reject(new Error('no screen')),
      () => Promise.resolve({ sRGBHex: '#00ff00' }),
    ]
    Object.assign(globalThis, {
      EyeDropper: class {
        /**
         * The results are functions so that a promise is rejected when it is asked for. Made in
         * advance, it would be an unhandled rejection until its click.
         */
        open = () => results.shift()!()
      },
    })
  })
  const alert = page.locator('.lds-video-color-custom [role=alert]')
  const pick = page.getByRole('button', { name: '取色' })
  await page.getByRole('button', { name: '文字颜色' }).click()
  await page.getByRole('tab', { name: '自定义' }).click()
  await pick.click()
  expect(await alert.count()).toBe(0)
  await pick.click()
  await alert.getByText('屏幕取色暂不可用，请手动选择颜色').waitFor()
  await pick.click()
  // A pick that works takes the earlier message away and fills in the digits.
  await alert.waitFor({ state: 'detached' })
  expect(await page.getByLabel('十六进制颜色').inputValue()).toBe('#00ff00')
})
