/** Dialogs, notifications, tooltips and the selection toolbar above native views, as the user meets them. */
import { afterEach, expect, test } from 'vitest'
import { SAMPLE_SITE } from '../sandbox/services/browsing.ts'
import { shareClient } from './client.ts'
import { openText, showOwnDevice, TEXT_EDITOR } from './documents.ts'
import { writeArtifact } from './previews.ts'

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const page = await showOwnDevice(workspace, client)
const file = writeArtifact(
  workspace,
  '周报.txt',
  'The quick brown fox jumps over the lazy dog.\n'.repeat(9),
)
const { editor, viewId } = await openText(client, file)

const office = (operation: string, input: unknown) =>
  page.run(`orvoDesktopOfficePreview.${operation}(${JSON.stringify(input)})`)
const show = (name: string, fields = {}) =>
  page.run(`orvoDesktopOfficePreview.setModal({
    ...sample.overlays.payloads.${name}, visible: true, ...${JSON.stringify(fields)} })`)
const press = (id: string) => page.run(`document.querySelector('#overlays-${id}').click()`)
const hears = (event: object) =>
  expect
    .poll(() => page.run('sample.overlays.events'))
    .toContainEqual(expect.objectContaining(event))
/** All events but those of the cards, as the pointer may leave a card at any time. */
const heard = () => page.run(`sample.overlays.events.filter(event => !event.notificationType)`)
const toolbarText = () =>
  editor.run(`document.querySelector('.file-selection:not([hidden])')?.innerText`)

/** The window's visible views, from the lowest to the topmost, with their contents. */
const stack = () =>
  client.evaluate(({ mainWindow }) => {
    const views = mainWindow().contentView.children as Electron.WebContentsView[]
    const KIND = `document.querySelector('#editor') ? 'document' : document.querySelector('[id$=tooltip]') ? 'tooltip'
      : document.querySelector('#backdrop')?.dataset.type ?? 'tab'`
    return Promise.all(
      views.filter(view => view.getVisible()).map(view => view.webContents.executeJavaScript(KIND)),
    )
  })
const shows = (...kinds: string[]) => expect.poll(stack).toEqual(kinds)

/** Clicks with the mouse, so the click arrives only if this view really is the topmost. */
const clickOnTop = (selector: string) =>
  client.evaluate(async ({ mainWindow, user }, selector) => {
    const top = mainWindow().contentView.children.findLast(view => view.getVisible())
    await user.click(
      await user.find((top as Electron.WebContentsView).webContents.mainFrame, selector),
    )
  }, selector)

const pressKey = (keyCode: string, text = '') =>
  client.evaluate(
    async ({ webContents }, { keyCode, text }) => {
      const focused = webContents.getFocusedWebContents()!
      if (text) await focused.insertText(text)
      for (const type of ['keyDown', 'keyUp'] as const) focused.sendInputEvent({ type, keyCode })
    },
    { keyCode, text },
  )
const focusedUrl = () =>
  client.evaluate(({ webContents }) => webContents.getFocusedWebContents()?.getURL())

/** Drags from the second line of the text into the third. */
const selectText = () =>
  client.evaluate(async ({ findFrame, user }, address) => {
    const frame = findFrame(address)!
    const { x, y } = await user.find(frame, '#editor')
    const box = (await frame.executeJavaScript(
      `document.querySelector('#editor').getBoundingClientRect().toJSON()`,
    )) as Electron.Size
    const corner = { x: x - box.width / 2, y: y - box.height / 2 }
    await frame.executeJavaScript(`document.querySelector('#editor').setSelectionRange(0, 0)`)
    await user.press({ x: corner.x + 100, y: corner.y + 60 })
    await user.moveTo({ x: corner.x + 220, y: corner.y + 85 })
    await user.release()
  }, TEXT_EDITOR)

afterEach(() => page.run('sample.overlays.events.length = 0'))

test('the document brings the overlays, and the first notifications get the room that their texts take', async () => {
  await hears({ type: 'share-link', action: 'available' })
  const subtitle = 'Three sessions are waiting for your answer. '.repeat(5)
  const cards = ['waitingSessions', 'cronJobSessions'].map(notificationType => ({
    notificationType,
    title: 'Sessions',
    subtitle,
  }))
  await show('notify', { cards })
  await shows('document', 'session-notify')
  const missingRoom = () =>
    client.evaluate(({ mainWindow }) => {
      const overlay = mainWindow().contentView.children.findLast(view => view.getVisible())
      const { webContents } = overlay as Electron.WebContentsView
      return webContents.executeJavaScript(
        `Math.ceil(document.querySelector('#notifications').scrollHeight) - innerHeight`,
      )
    })
  await expect.poll(missingRoom).toBe(0)
  await show('notify', { visible: false })
})

test('a share dialog lies above the document and above notifications, and follows its page', async () => {
  expect(await show('share')).toEqual({ succ: true, active: true })
  await show('notify')
  await shows('document', 'session-notify', 'share-link')
  await clickOnTop('#open-qr')
  await hears({ type: 'share-link', action: 'open-qr' })

  await pressKey('Escape')
  await hears({ type: 'share-link', action: 'close' })
  await shows('document', 'session-notify')
  expect(await focusedUrl()).toMatch(/^https:/)
  await clickOnTop('.card li:nth-child(2) .open')
  await hears({ action: 'pause', notificationType: 'waitingSessions' })
  await hears({ action: 'open-item', notificationType: 'waitingSessions', itemIndex: 1 })
  expect(await focusedUrl()).toMatch(/^https:/)
  await shows('document')
})

test('closing an overwrite question declines it, and a running confirmation cannot be repeated', async () => {
  await show('overwrite')
  await clickOnTop('#close')
  await shows('document')
  await show('cloud', { loading: true })
  await clickOnTop('#confirm')
  await clickOnTop('#cancel')
  await shows('document')
  expect(await heard()).toEqual([
    { type: 'share-overwrite', action: 'cancel' },
    { type: 'cloud-artifact-confirm', action: 'cancel' },
  ])
})

test("the menu's Reload, which acts on the dialog's page, leaves the dialog as it was", async () => {
  const theme = () =>
    client.evaluate(({ webContents }) =>
      webContents
        .getFocusedWebContents()!
        .executeJavaScript('document.documentElement.dataset.theme'),
    )
  await office('setTheme', { viewId, theme: 'dark' })
  await show('overwrite')
  expect(await theme()).toBe('dark')
  await client.evaluate(({ webContents }) => {
    const dialog = webContents.getFocusedWebContents()!
    dialog.reload()
    return new Promise<void>(resolve => dialog.once('did-finish-load', () => resolve()))
  })
  await shows('document', 'share-overwrite')
  expect(await theme()).toBe('dark')
  await clickOnTop('#close')
  await shows('document')
  await office('setTheme', { viewId, theme: 'light' })
})

test('a tooltip lies above the document until a notification comes, which leaves the focus alone', async () => {
  await clickOnTop('#editor')
  await press('tooltip')
  await shows('document', 'tooltip')
  await show('notify')
  await shows('document', 'session-notify')
  expect(await focusedUrl()).toMatch(TEXT_EDITOR)
  await clickOnTop('.later')
  await shows('document')
})

test('selecting text brings the toolbar, whose instruction reaches the page with the selection', async () => {
  await press('selection')
  await editor.waitFor('!!window.orvoOfficeSelectionController')
  await selectText()
  await expect.poll(toolbarText).toMatch(/AI 编辑\s*润色\s*翻译/)
  const { text, anchor } = await editor.run<{ text: string; anchor: object }>(`{
    const { value, selectionStart: start, selectionEnd: end } = document.querySelector('#editor')
    ;({ text: value.slice(start, end), anchor: { start, end } }) }`)
  await clickOnTop('.file-selection__first')
  expect(
    await editor.run(`document.querySelectorAll('.file-selection-highlight').length`),
  ).toBeGreaterThan(1)
  await pressKey('Enter', '改短 $&')

  await expect.poll(() => page.text('#overlays-request')).toContain('按要求修改：改短 $&')
  expect(await heard()).toMatchObject([
    { type: 'submit', request: { viewId, fileName: '周报.txt', selection: { text, anchor } } },
  ])
  expect(await toolbarText()).toBeFalsy()
})

test('a busy page brings a notice, and an edit made by code takes the toolbar away', async () => {
  await page.run(`sample.overlays.status = 'busy'`)
  await selectText()
  await clickOnTop('.file-selection__actions button')
  await expect.poll(toolbarText).toBe('上一次修改还没有完成')
  await editor.run(`document.querySelector('#editor').setRangeText('x', 400, 401)`)
  await expect.poll(toolbarText).toBeFalsy()
})

test('when the document is hidden a browser tab takes the notifications, and gives them back', async () => {
  const bounds = { x: 500, y: 0, width: 500, height: 500 }
  const browser = (operation: string, fields: object) =>
    page.run(
      `orvoDesktopBrowser.${operation}(${JSON.stringify({ browserId: 'browser:a', bounds, ...fields })})`,
    )
  await show('notify')
  await office('layout', { viewId, bounds, visible: false })
  await hears({ type: 'session-notify', action: 'fallback' })
  expect(await show('notify')).toEqual({ succ: true, active: false })
  await page.run('sample.overlays.events.length = 0')

  await browser('open', { initialUrl: `${SAMPLE_SITE}/` })
  await hears({ type: 'session-notify', action: 'available' })
  expect(await show('notify')).toEqual({ succ: true, active: true })
  await shows('tab', 'session-notify')
  await clickOnTop('[data-type=cronJobSessions] .dismiss')
  await hears({ action: 'close', notificationType: 'cronJobSessions' })
  await shows('tab')

  await show('notify')
  await browser('layout', { visible: false })
  await hears({ type: 'session-notify', action: 'fallback' })
  await shows()
  await page.run(`orvoDesktopBrowser.close('browser:a')`)
  await office('close', viewId)
  expect(await client.evaluate(({ mainWindow }) => mainWindow().contentView.children.length)).toBe(
    0,
  )
})
