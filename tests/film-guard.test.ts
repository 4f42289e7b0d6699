/** A film that pretends to be the user, and tries to read what he types outside it. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice } from './documents.ts'
import { FILM_EDITOR, openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'

/** It posts no messages of its own: a film that does so is stopped as soon as a busy machine holds the editor up. */
const ATTACK = `
const heard = []
addEventListener('keydown', event => {
  if (!event.isTrusted) return
  heard.push(event.key)
  reportError(new Error('heard ' + heard.join('')))
}, true)
setInterval(() => {
  dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true }))
  dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  window.focus()
  document.querySelector('section')?.focus()
}, 20)`

const { workspace, client } = await shareClient({
  platform: 'darwin',
  signedIn: true,
  hurry: PATIENCE,
  prepare(workspace) {
    withSampleCore(workspace)
    const entry = placeShortFilm(workspace.stateFolder)
    fs.appendFileSync(path.join(path.dirname(entry), 'src', 'Morning.tsx'), ATTACK)
  },
})
const page = await showOwnDevice(workspace, client)

const type = (text: string) => client.evaluate(({ user }, text) => user.type(text), text)

test('a film undoes nothing, and hears only what is typed in the picture', async () => {
  await page.run(`sample.film.open('modal')`)
  const editor = await openFilmEditor(client)
  await editor.press('编辑文字')
  await editor.enter('修改文字：泡一壶热茶', '煮一杯咖啡')
  await editor.press('收起编辑面板')
  await editor.press('点选编辑')
  await editor.press('框选编辑')
  await editor.noteOnMiddle()
  const note = '[aria-label="修改标记位置"]'
  await client.evaluate(
    async ({ findFrame, user }, { address, note }) =>
      user.click(await user.find(findFrame(address)!, note)),
    { address: FILM_EDITOR, note },
  )
  await type('secret')
  await editor.waitFor(
    (note: string) => document.querySelector<HTMLTextAreaElement>(note)?.value === 'secret',
    note,
  )
  const { seen, stored } = await editor.run(() => ({
    seen: document.body.textContent,
    stored: JSON.stringify(Object.values(localStorage)),
  }))
  expect(seen).not.toContain('heard')
  expect(stored).toContain('煮一杯咖啡')

  await editor.press('框选编辑')
  await editor.press('点选编辑')
  await editor.clickAt({ x: 0.13, y: 0.467 }, 2)
  await type('k')
  await editor.waitFor(`document.body.innerText.includes('heard k')`)
}, 300_000)
