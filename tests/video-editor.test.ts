/** A user changes a text of the sample film in its editor and gets the new version as a file. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { placeSampleFilm } from '../sandbox/sample-film.ts'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'
import { openFilmEditor, PATIENCE } from './film-editor.ts'

const RENDER_LIMIT_MS = 400_000

const films: string[] = []
const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    films.push(placeSampleFilm(workspace.stateFolder))
  },
})
const page = await showOwnDevice(workspace, client)

test(
  'a text is found, changed and rendered, and only its words change in the project',
  async () => {
    await page.run(`sample.film.open('modal')`)
    const editor = await openFilmEditor(client)
    const source = path.join(path.dirname(films[0]!), 'src', 'Morning.tsx')
    const before = fs.readFileSync(source, 'utf8')
    await editor.press('编辑文字')
    await editor.enter('修改文字：清晨的海边', '黄昏的海边')
    await editor.waitFor(`document.querySelector('[data-video-pending-count]').textContent === '1'`)

    await editor.press('生成新版')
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
