/** The editor's page as the user sees it, with real keys. */
import { expect, test } from 'vitest'
import { openKitPage } from '../components/kit-page.fixture'

declare const film: { isRendering: boolean; escapes: number; failure: string }

test('Escape closes the film neither from an input method, a note nor a render that is being cancelled', async () => {
  const page = await openKitPage('../video/editor.fixture', 'Editor')
  const escapes = () => page.evaluate(() => film.escapes)
  await page.getByLabel('编辑标记 1').click()
  const note = page.getByLabel('修改标记位置')
  await note.press('End')
  await page.keyboard.type('！')
  // Some input methods tell only by this key code that the key is theirs.
  await note.dispatchEvent('keydown', { key: 'Escape', keyCode: 229 })
  expect(await note.inputValue()).toBe('再亮一点！')
  await page.keyboard.press('Escape')
  await note.waitFor({ state: 'detached' })
  expect(await escapes()).toBe(0)
  await page.keyboard.press('Escape')
  expect(await escapes()).toBe(1)

  await page.evaluate(() => {
    film.isRendering = true
  })
  await page.getByLabel('关闭生成弹窗').click()
  await page.getByText('确认取消').click()
  await page.getByText('正在停止生成…').waitFor()
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Escape')
  expect(await escapes()).toBe(1)
  expect(await page.getByText('正在停止生成…').isVisible()).toBe(true)
})

test('an error that comes or goes between two clicks leaves the picture where it is', async () => {
  const page = await openKitPage('../video/editor.fixture', 'Editor')
  const picture = page.locator('.video-canvas')
  const before = await picture.boundingBox()
  await page.evaluate(() => {
    film.failure = '磁盘已满'
  })
  await page.getByRole('alert').getByText('磁盘已满').waitFor()
  expect(await picture.boundingBox()).toEqual(before)
})

test.each(['编辑文字', '展开修改项'])(
  'an error is read whole in a low window after "%s"',
  async name => {
    const viewport = { width: 520, height: 520 }
    const page = await openKitPage('../video/editor.fixture', 'Editor', { viewport })
    await page.getByRole('button', { name }).click()
    await page.getByRole('dialog').waitFor()
    await page.evaluate(() => {
      film.failure = '磁盘已满，'.repeat(15)
    })
    const error = page.getByRole('alert')
    await error.waitFor()
    const isOnTop = await error.evaluate(node => {
      const { left, width, bottom } = node.getBoundingClientRect()
      const places = [0.1, 0.5, 0.9].map(part => left + part * width)
      return places.every(x => document.elementFromPoint(x, bottom - 2) === node)
    })
    expect(isOnTop).toBe(true)
  },
)
