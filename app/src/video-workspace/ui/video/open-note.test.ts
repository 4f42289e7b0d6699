/*
 * Drives the editor's fixture page through typing, a failed generation and the list of changes, to
 * show that a note still open for writing is kept with its last character.
 */
import { expect, test } from 'vitest'
import { openKitPage } from '../components/kit-page.fixture'

test('a press on 生成新版 takes the note that is being written along', async () => {
  const page = await openKitPage('../video/editor.fixture', 'Editor')
  await page.getByLabel('编辑标记 1').click()
  await page.getByLabel('修改标记位置').press('End')
  await page.keyboard.type('！')
  await page.getByLabel('生成新版').click()
  await page.getByText('生成失败').waitFor() // the host of this page takes no notes
  await page.getByLabel('关闭生成弹窗').click()
  await page.getByLabel('展开修改项').click()
  expect(await page.locator('.video-task__note').innerText()).toBe('再亮一点！')
})
