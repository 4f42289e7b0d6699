/** A user changes the sample film in its editor, and gets the new version as a file. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hurry, openWorkspace, quit, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'
import { openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'
import { OWN_DEVICE } from './previews.ts'

const RENDER_LIMIT_MS = 400_000

const films: string[] = []
const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    films.push(placeShortFilm(workspace.stateFolder, 30)) // the export outlasts the closed editor
  },
})
const page = await showOwnDevice(workspace, client)

test(
  'who writes a note keeps the keyboard while the film is unreadable, and in its new version',
  async () => {
    await page.run(`sample.film.open('modal')`)
    const editor = await openFilmEditor(client)
    await editor.press('点选编辑')
    await editor.press('框选编辑')
    await editor.noteOnMiddle()
    await editor.enter('修改标记位置', '再亮一点')
    const source = path.join(path.dirname(films[0]!), 'src', 'Morning.tsx')
    const good = fs.readFileSync(source, 'utf8')
    const revision = await editor.run(
      `document.querySelector('.video-workspace').dataset.videoPreviewRevision`,
    )
    fs.writeFileSync(source, good.slice(0, good.length / 2))
    await editor.waitFor(`document.body.textContent.includes('正在同步修改')`)
    fs.writeFileSync(source, good.replace('泡一壶热茶', '泡一壶红茶'))
    await editor.waitFor((revision: unknown) => {
      const shown =
        document.querySelector<HTMLElement>('.video-workspace')!.dataset.videoPreviewRevision
      return shown !== undefined && shown !== revision
    }, revision)
    expect(await editor.run('document.activeElement.value')).toBe('再亮一点')
    await editor.press('关闭修改浮窗')
  },
  RENDER_LIMIT_MS,
)

test(
  'a text is found, changed and rendered, also while the editor is closed, and only its words change',
  async () => {
    await page.run(`sample.film.open('modal')`)
    let editor = await openFilmEditor(client)
    const source = path.join(path.dirname(films[0]!), 'src', 'Morning.tsx')
    const before = fs.readFileSync(source, 'utf8')
    await editor.press('编辑文字')
    await editor.enter('修改文字：清晨的海边', '黄昏的海边')
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)

    await editor.press('生成新版')
    await editor.waitFor(`/[1-9]\\d*%/.test(document.querySelector('dialog').textContent)`)
    await page.run(`sample.film.close('modal')`)
    await page.run(`sample.film.open('modal')`)
    editor = await openFilmEditor(client)
    await expect
      .poll(() => editor.text('dialog h2'), { timeout: RENDER_LIMIT_MS })
      .toMatch(/视频已合成|失败/)
    expect(await editor.text('dialog')).toContain('视频已合成')
    expect(fs.readFileSync(source, 'utf8')).toBe(
      before.replace(/\s*清晨的海边\s*/, '{"黄昏的海边"}'),
    )
  },
  RENDER_LIMIT_MS,
)

test(
  'a film whose script never ends hurts only its own preview, until it is mended',
  async () => {
    await hurry(client, { 'frame-capture:CAPTURE_LIMIT_MS': 2000 })
    await page.run(`sample.film.open('modal')`)
    const editor = await openFilmEditor(client)
    const source = path.join(path.dirname(films[0]!), 'src', 'Morning.tsx')
    const good = fs.readFileSync(source, 'utf8')
    fs.writeFileSync(source, good.replace('useFrame()', 'useFrame()\n  for (;;) {}'))
    const isShown = (isWanted: boolean) =>
      editor.waitFor(
        isWanted =>
          'videoPreviewRevision' in
            document.querySelector<HTMLElement>('.video-workspace')!.dataset ===
          isWanted,
        isWanted,
      )
    await isShown(false)
    await editor.press('编辑文字')
    await editor.press('收起编辑面板')
    fs.writeFileSync(source, good)
    await isShown(true)
  },
  RENDER_LIMIT_MS,
)

test(
  'what the user has typed outlasts an agent at work and a restart of the client',
  async () => {
    const workspace = await openWorkspace({ platform: 'darwin' })
    const core = withSampleCore(workspace)
    const entry = placeShortFilm(workspace.stateFolder)
    const patience = { ...PATIENCE, CHANGES_MS: 60_000 }
    const first = await workspace.start({ signedIn: true, hurry: patience })
    await (await showOwnDevice(workspace, first)).run(`sample.film.open('modal')`)
    let editor = await openFilmEditor(first)
    await editor.press('编辑文字')
    await editor.enter('修改文字：泡一壶热茶', '煮一杯咖啡')
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)

    await editor.press('点选编辑')
    await editor.press('框选编辑')
    await editor.noteOnMiddle()
    await editor.enter('修改标记位置', '再亮一点')
    core.behave({ tasks: { 'sample-task': { isBusy: true } } })
    await editor.isLocked(true)
    expect(await editor.text('[aria-label="修改标记位置"]')).toBeNull()
    // Whoever works on the film from now on has the user's words there.
    const source = path.join(path.dirname(entry), 'src', 'Morning.tsx')
    await expect.poll(() => fs.readFileSync(source, 'utf8')).toContain('煮一杯咖啡')
    core.behave({})
    await editor.isLocked(false)
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '2'`)

    await quit(first)
    const second = await workspace.start({ hurry: PATIENCE })
    const page = await second.show(OWN_DEVICE.url)
    await page.waitFor('!!window.sample?.film')
    await page.run(`sample.film.open('modal')`)
    editor = await openFilmEditor(second)
    await editor.press('展开修改项')
    await editor.waitFor(`!!document.querySelector('[aria-label="待提交修改"]')`)
    const list = await editor.text('[aria-label="待提交修改"]')
    expect(list).toContain('泡一壶热茶→煮一杯咖啡')
    expect(list).toContain('再亮一点')
  },
  RENDER_LIMIT_MS,
)
