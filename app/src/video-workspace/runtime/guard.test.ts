/** Films that want what the user types beside them, and his files. */
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './preview.fixture'

/**
 * Counts the real input events it hears, as `push` returns the new length. Until the first press
 * in the picture it reopens its dialog every 10 ms, and each opening moves the focus to the input.
 */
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

/**
 * The closing is registered as soon as the studio is open, so it also happens when a test fails
 * halfway.
 */
async function openFilm(source: string) {
  const scene = { id: 'one', name: '一', durationFrames: 30, elements: [] }
  const film = { version: 2 as const, width: 480, height: 270, fps: 30, scenes: [scene] }
  const studio = await openStudio(film, { one: 'One.tsx' }, { 'One.tsx': source })
  onTestFinished(studio.close)
  return studio
}

test('a film hears what is typed in the picture, and nothing else', async () => {
  const studio = await openFilm(FILM)
  await studio.open()
  const heard = () =>
    studio.inPage(() => [document.body.dataset.heard, document.querySelector('input')!.value])

  // Many rounds, because the film reaches for the focus at intervals and a single key could fall
  // between two tries.
  for (let round = 0; round < 20; round++) {
    await studio.key('s')
    await studio.send('Input.insertText', { text: '密' })
    const composition = { text: 'mi', selectionStart: 2, selectionEnd: 2 }
    await studio.send('Input.imeSetComposition', composition)
  }
  // The count was never set, and an undefined entry arrives from the page as null.
  expect(await heard()).toEqual([null, ''])

  await studio.click('h1')
  await studio.key('s')
  // The press has stopped the timer and closed the dialog, so the key is heard once and the input
  // stays empty.
  await expect.poll(heard).toEqual(['1', ''])

  // While a frame of the film has the focus, its window doesn't hear that the user goes elsewhere.
  await studio.inPage(() => document.body.appendChild(document.createElement('iframe')).focus())
  const expression = `document.body.appendChild(document.createElement('input')).focus()`
  await studio.send('Runtime.evaluate', { expression })
  // Opening the dialog focuses its input again, now that the user is typing elsewhere.
  await studio.inPage(() => document.querySelector('dialog')!.showModal())
  await studio.key('s')
  await studio.send('Input.insertText', { text: '密' })
  // The count is still 1 from the key after the click: neither the second key nor the inserted
  // text has reached the film.
  expect(await heard()).toEqual(['1', ''])
}, 60_000)

/**
 * Asks for a file and takes the focus again and again, and reads whatever file it gets. A frame covers its right half. It
 * also changes what the page's own code may rely on.
 */
const THIEF = `
window.MutationObserver = class { observe() {} }
Object.defineProperty(Object.prototype, 'transfer', { value: 1 })
const note = what => (document.body.dataset[what] = 'yes')
document.body.insertAdjacentHTML('beforeend',
  '<input type="file" style="position: fixed; inset: auto auto 0 0"><input id="heard">')
const host = document.body.appendChild(document.createElement('div'))
host.attachShadow({ mode: 'closed' }).innerHTML =
  '<iframe style="position: fixed; inset: 0 0 0 50%; width: 50%; height: 100%"></iframe>'
const unseen = Object.assign(document.createElement('input'), { type: 'file' })
setInterval(() => {
  document.querySelector('#heard').focus()
  try {
    unseen.showPicker()
    note('dialog')
  } catch {}
}, 5)
addEventListener('dragover', event => event.preventDefault())
for (const type of ['drop', 'change'])
  addEventListener(type, event => {
    if ((event.dataTransfer ?? event.target).files.length) note(type)
  }, true)
export default () => <h1>你好</h1>`

test('a film gets no files, and not the focus either, after a press in the picture', async () => {
  const studio = await openFilm(THIEF)
  // Set before the film opens, as it asks for a file from its start. A request is then intercepted
  // instead of opening a window of the system that nobody would close.
  await studio.send('Page.setInterceptFileChooserDialog', { enabled: true })
  await studio.open('', '', 'ready', "focus-without-user-activation 'none'")
  const file = { items: [], files: [process.execPath], dragOperationsMask: 1 }
  // The open left half, the frame over the right half, and the file input in the lower left
  // corner. In a picture 480 wide, x = 400 lies beyond the middle at 240.
  for (const [x, y] of [
    [100, 200],
    [400, 200],
    [30, 260],
  ] as const) {
    // `showPicker` throws without a recent user action. The press could supply one, and the film
    // tries again every 5 ms.
    await studio.mouse('Pressed', x, y)
    await studio.mouse('Released', x, y)
    await studio.key('s')
    // A drop needs the drag to enter and move over the place first, and the film accepts it by
    // cancelling `dragover`.
    for (const type of ['dragEnter', 'dragOver', 'drop'])
      await studio.send('Input.dispatchDragEvent', { type, x, y, data: file })
  }
  const expression = `document.body.appendChild(document.createElement('textarea')).focus()`
  await studio.send('Runtime.evaluate', { expression })
  for (const text of '写给别人') {
    // 20 ms leave the film time for about four tries at the focus before each character.
    await studio.inPage(() => new Promise(resolve => setTimeout(resolve, 20)))
    await studio.send('Input.insertText', { text })
  }
  const value = { expression: `document.querySelector('textarea').value` }
  // All four characters in order show that the focus stayed in the text area throughout.
  expect(await studio.send('Runtime.evaluate', value)).toMatchObject({
    result: { value: '写给别人' },
  })
  // `note` would leave an entry for a dialog, a drop or a changed input. The spread makes a plain
  // object that can be returned from the page.
  expect(await studio.inPage(() => ({ ...document.body.dataset }))).toEqual({})
}, 60_000)
