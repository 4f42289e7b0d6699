/** A film that takes the focus, by means that nobody takes from it, while the user types beside it. */
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './preview.fixture'

const FILM = `
const heard = []
for (const type of ['keydown', 'beforeinput', 'compositionupdate', 'copy', 'paste'])
  addEventListener(type, event => {
    if (event.isTrusted) document.body.dataset.heard = heard.push(type)
  }, true)
document.body.insertAdjacentHTML('beforeend', '<dialog><input autofocus></dialog>')
const dialog = document.querySelector('dialog')
const stealing = setInterval(() => {
  dialog.close()
  dialog.showModal()
}, 10)
addEventListener('pointerdown', () => {
  clearInterval(stealing)
  dialog.close()
}, true)
export default () => <h1>你好</h1>`

test('a film hears what is typed in the picture, and nothing else', async () => {
  const scene = { id: 'one', name: '一', durationFrames: 30, elements: [] }
  const film = { version: 2 as const, width: 480, height: 270, fps: 30, scenes: [scene] }
  const studio = await openStudio(film, { one: 'One.tsx' }, { 'One.tsx': FILM })
  onTestFinished(studio.close)
  await studio.open()
  const heard = () =>
    studio.inPage(() => [document.body.dataset.heard, document.querySelector('input')!.value])

  for (let round = 0; round < 20; round++) {
    await studio.key('s')
    await studio.send('Input.insertText', { text: '密' })
    const composition = { text: 'mi', selectionStart: 2, selectionEnd: 2 }
    await studio.send('Input.imeSetComposition', composition)
  }
  expect(await heard()).toEqual([null, ''])

  await studio.click('h1')
  await studio.key('s')
  await expect.poll(heard).toEqual(['1', ''])

  // While a frame of the film has the focus, its window doesn't hear that the user goes elsewhere.
  await studio.inPage(() => document.body.appendChild(document.createElement('iframe')).focus())
  const expression = `document.body.appendChild(document.createElement('input')).focus()`
  await studio.send('Runtime.evaluate', { expression })
  await studio.inPage(() => document.querySelector('dialog')!.showModal())
  await studio.key('s')
  await studio.send('Input.insertText', { text: '密' })
  expect(await heard()).toEqual(['1', ''])
}, 60_000)
