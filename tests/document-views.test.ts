/** A device's page edits a local text file in a native view, and the draft survives whatever closes that view. */
import fs from 'node:fs'
import path from 'node:path'
import { Transformer } from '@napi-rs/image'
import { afterEach, describe, expect, test } from 'vitest'
import { strictRequest } from '../sandbox/login-caller.ts'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import { type Client, openWorkspace, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'
import { composeText, openText, showOwnDevice, TEXT_EDITOR, typeText } from './documents.ts'
import { BINDING, encryptFor, runStrictImport, setLogin } from './login.ts'
import { OWN_DEVICE, writeArtifact } from './previews.ts'

const read = (file: string) => fs.readFileSync(file, 'utf8')
const BUTTONS = ['save', 'discard', 'cancel'] as const

/** The window's text views, as the user sees them. */
const listViews = (client: Client) =>
  client.evaluate(
    ({ mainWindow }, address) =>
      (mainWindow().contentView.children as Electron.WebContentsView[])
        .filter(view => address.test(view.webContents.getURL()))
        .map(view => ({ ...view.getBounds(), visible: view.getVisible() })),
    TEXT_EDITOR,
  )

async function answerQuestion(client: Client, choice: (typeof BUTTONS)[number] | 'saveCopy') {
  const editor = await client.page(TEXT_EDITOR)
  const button = await editor.run<string>(
    `orvoTextEditor.load().then(({ labels }) => labels.${choice})`,
  )
  await client.evaluate(({ user }, button) => user.answerDialog({ button }), button)
}

const countQuestions = (client: Client) => client.evaluate(({ user }) => user.dialogs.length)

const press = (client: Client, keyCode: string, modifiers: ('control' | 'meta' | 'shift')[] = []) =>
  client.evaluate(
    ({ webContents }, { address, key }) =>
      webContents
        .getAllWebContents()
        .find(contents => address.test(contents.getURL()))!
        .sendInputEvent({ type: 'keyDown', ...key }),
    { address: TEXT_EDITOR, key: { keyCode, modifiers } },
  )

describe('on macOS', async () => {
  const { workspace, client } = await shareClient({ platform: 'darwin', signedIn: true })
  const page = await showOwnDevice(workspace, client)
  // biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
  const call = (operation: string, input: unknown, from = page): Promise<any> =>
    from.run(`orvoDesktopOfficePreview.${operation}(${JSON.stringify(input)})`)
  const opened: string[] = []

  async function open(content: string | Buffer, options = {}, folder = '') {
    const file = writeArtifact(workspace, path.join(folder, `${opened.length}.txt`), content)
    const view = await openText(client, file, options)
    const showsStatus = (label: string) =>
      view.editor.waitFor(`orvoTextEditor.load().then(({ labels }) =>
        document.querySelector('#status').textContent === labels.${label})`)
    opened.push(view.resourceId)
    return { ...view, file, showsStatus }
  }

  afterEach(async () => {
    await page.run(`orvoDesktopLocalPreview.release('${opened.at(-1)}')`)
    await expect.poll(() => listViews(client)).toEqual([])
  })

  test("the view follows its page's layout, zoom and theme", async () => {
    const { editor, viewId } = await open('a', { theme: 'dark' })
    const theme = () => editor.run('document.documentElement.dataset.theme')
    const liesInItsSlot = async () => {
      const [view] = await listViews(client)
      const { width } = await client.evaluate(({ mainWindow }) => mainWindow().getContentBounds())
      return view?.visible && Math.abs(view.x - width / 2) < 4 && width - view.x - view.width < 4
    }
    const zoom = (factor: number) =>
      client.evaluate(({ mainWindow }, to) => mainWindow().webContents.setZoomFactor(to), factor)
    await expect.poll(liesInItsSlot).toBe(true)
    expect(await theme()).toBe('dark')
    await call('setTheme', { viewId, theme: 'light' })
    await expect.poll(theme).toBe('light')

    await zoom(1.5)
    await call('layout', { viewId, bounds: { x: 100, y: 50, width: 200, height: 100 } })
    await page.run(`dispatchEvent(new Event('resize'))`)
    await expect.poll(liesInItsSlot).toBe(true)
    await zoom(1)
  })

  test('typing, undo, redo and saving keep the format of the file', async () => {
    const { editor, file, showsStatus } = await open('\uFEFFone\r\ntwo\r\n')
    await typeText(client, '零\n')
    await press(client, 'Tab', ['shift']) // stays in the text
    await press(client, 'Tab')
    await editor.waitFor(`orvoTextEditorState().text === '零\\n\\tone\\ntwo\\n'`)
    await showsStatus('unsaved')
    await editor.run(`for (let step = 0; step < 3; step++) document.querySelector('#undo').click()`)
    await showsStatus('saved')
    await editor.run(`for (let step = 0; step < 3; step++) document.querySelector('#redo').click()`)
    await press(client, 's', ['control'])
    await showsStatus('saved')
    expect(read(file)).toBe('\uFEFF零\r\n\tone\r\ntwo\r\n')
  })

  test('a pasted text is saved without what no file can hold', async () => {
    const { editor, file, showsStatus } = await open('')
    await editor.run(`document.querySelector('#editor').focus()`)
    await editor.run(`document.execCommand('insertText', false, 'a\\0b\\ud83d')`)
    await press(client, 's', ['control'])
    await showsStatus('saved')
    expect(read(file)).toBe('ab\ufffd')
  })

  test('Command+F, for which there is no search, takes the keys until Escape, and Ctrl+F none', async () => {
    const { editor } = await open('old')
    const hasKeys = () => editor.run(`document.activeElement.id === 'editor'`)
    await press(client, 'f', ['control'])
    expect(await hasKeys()).toBe(true)
    await press(client, 'f', ['meta'])
    await expect.poll(hasKeys).toBe(false)
    await press(client, 'Escape')
    await expect.poll(hasKeys).toBe(true)
  })

  test('a copied picture replaces no text', async () => {
    const { editor } = await open('old')
    await editor.run(`document.querySelector('#editor').select()
      pasted = new Promise(resolve => addEventListener('paste', () => setTimeout(resolve)))
      undefined`)
    const png = Transformer.fromRgbaPixels(Buffer.alloc(4), 1, 1).pngSync()
    await client.evaluate(
      async ({ clipboard, ClipboardItem, webContents }, { address, png }) => {
        const picture = new Blob([new Uint8Array(png)])
        await clipboard.write([new ClipboardItem({ 'image/png': picture })])
        const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
        page.focus()
        page.paste()
      },
      { address: TEXT_EDITOR, png: [...png] },
    )
    expect(await editor.run(`pasted.then(() => document.querySelector('#editor').value)`)).toBe(
      'old',
    )
  })

  test('a save that waits for another one takes the word that is being composed by then', async () => {
    const { editor, file, viewId } = await open('a')
    await typeText(client, '1')
    await client.evaluate(() => {
      const { promises } = process.getBuiltinModule('node:fs')
      const { open } = promises
      promises.open = async (...request) => {
        if (!String(request[0]).includes('.orvo-txt-')) return open(...request)
        promises.open = open
        process.stdout.write('save held\n')
        await new Promise(resume => Object.assign(globalThis, { resume }))
        return open(...request)
      }
    })
    await editor.click('#save')
    await client.written('save held')
    const saving = call('save', viewId)
    await composeText(client, 'ni')
    await client.evaluate(() => Reflect.get(globalThis, 'resume')())
    expect([(await saving).succ, read(file)]).toEqual([true, '1nia'])
  })

  test('closing asks about a draft, unless auto-save is on', async () => {
    const { editor, file, viewId } = await open('a')
    const mayClose = async () => (await call('requestClose', viewId)).proceed
    await typeText(client, '1')
    const outcomes = []
    for (const choice of BUTTONS.toReversed()) {
      await answerQuestion(client, choice)
      outcomes.push([await mayClose(), read(file)])
    }
    expect(outcomes).toEqual([
      [false, 'a'],
      [true, 'a'],
      [true, '1a'],
    ])

    const asked = await countQuestions(client)
    await editor.click('#auto-save')
    await typeText(client, '2')
    await editor.run(`dispatchEvent(new Event('blur'))`)
    await expect.poll(() => read(file)).toBe('12a')
    await typeText(client, '3')
    expect([await mayClose(), read(file)]).toEqual([true, '123a'])
    expect(await countQuestions(client)).toBe(asked)
    await editor.click('#auto-save')
  })

  test("the menu's Reload keeps a draft", async () => {
    const { editor } = await open('a')
    await editor.run(
      `{ const on = document.querySelector('#auto-save'); if (on.checked) on.click() }`,
    )
    await typeText(client, 'b')
    await client.evaluate(({ webContents }, address) => {
      const page = webContents.getAllWebContents().find(one => address.test(one.getURL()))!
      return new Promise<void>(resolve =>
        page.once('will-prevent-unload', () => resolve()).reload(),
      )
    }, TEXT_EDITOR)
    expect(await editor.run(`document.querySelector('#editor').value`)).toContain('b')
  })

  test('a task switch saves, even when the page gives the file back at once', async () => {
    const { file, viewId, resourceId } = await open('a')
    await typeText(client, '1')
    const answers = await page.run(`Promise.all([
      orvoDesktopOfficePreview.releaseForTaskSwitch('${viewId}'),
      orvoDesktopLocalPreview.release('${resourceId}')])`)
    expect([answers, read(file)]).toEqual([[{ succ: true, proceed: true }, { succ: true }], '1a'])
  })

  test('a draft that cannot be saved is kept, and comes back with the file', async () => {
    const { editor, file, viewId, showsStatus } = await open('a')
    await typeText(client, 'mine ')
    fs.writeFileSync(file, 'theirs')
    expect(await call('releaseForTaskSwitch', viewId)).toEqual({ succ: false, proceed: false })
    await showsStatus('conflict')
    expect(await listViews(client)).toMatchObject([{ visible: false }])

    const again = await openText(client, file)
    opened.push(again.resourceId)
    expect(again.viewId).not.toBe(viewId)
    expect(await listViews(client)).toMatchObject([{ visible: true }])
    expect([await editor.run('orvoTextEditorState().text'), read(file)]).toEqual([
      'mine a',
      'theirs',
    ])
    await answerQuestion(client, 'saveCopy')
    await press(client, 's', ['control'])
    await showsStatus('saved')
    expect([read(file), read(file.replace('.txt', ' (2).txt'))]).toEqual(['theirs', 'mine a'])
  })

  test('a draft that could not be saved outlives the release of its document', async () => {
    const { file, viewId, resourceId } = await open('a')
    await typeText(client, 'mine ')
    fs.writeFileSync(file, 'theirs')
    await call('releaseForTaskSwitch', viewId)
    await page.run(`orvoDesktopLocalPreview.release('${resourceId}')`)
    const again = await openText(client, file)
    opened.push(again.resourceId)
    expect(await again.editor.run('orvoTextEditorState().text')).toBe('mine a')
    await call('discard', again.viewId)
  })

  test('a page that closes a document because a renewed login has ended its preview loses no draft', async () => {
    const { file, resourceId } = await open('a')
    await typeText(client, '1')
    await page.run(`orvoDesktopLocalPreview.subscribe(({ resourceId, eventType }) => {
      if (eventType === 'revoked') orvoDesktopLocalPreview.release(resourceId)
    }); 0`)
    await setLogin(client, loginOf({ uid: `${SAMPLE_USER.uid}&renewed=${resourceId}` }))
    await expect.poll(() => listViews(client)).toEqual([])
    expect(read(file)).toBe('1a')
  })

  test('a file that was moved away gets the draft at its old place, and without the folder at a new one', async () => {
    const { file, viewId } = await open('a')
    const folder = path.dirname(file)
    await typeText(client, 'b')
    fs.renameSync(file, `${file}.moved`)
    await answerQuestion(client, 'save')
    await answerQuestion(client, 'saveCopy')
    expect([(await call('requestClose', viewId)).proceed, read(file)]).toEqual([true, 'ba'])

    await typeText(client, 'c')
    fs.renameSync(folder, `${folder}.moved`)
    const chosen = `${folder}.txt`
    await answerQuestion(client, 'save')
    await answerQuestion(client, 'saveCopy')
    await client.evaluate(({ user }, chosen) => user.answerDialog({ paths: [chosen] }), chosen)
    expect((await call('requestClose', viewId)).proceed).toBe(true)
    fs.renameSync(`${folder}.moved`, folder)
    expect(read(chosen)).toMatch(/^(cba|bca)$/)
  })

  test('the copy of a read-only mail attachment goes to a place that its reader chooses', async () => {
    const folder = 'Library/Containers/com.apple.mail'
    const { file, viewId } = await open('a', {}, folder)
    await typeText(client, 'b')
    fs.chmodSync(file, 0o444)
    const chosen = path.join(workspace.home, 'reply.txt')
    await answerQuestion(client, 'saveCopy')
    await client.evaluate(({ user }, chosen) => user.answerDialog({ paths: [chosen] }), chosen)
    expect((await call('save', viewId)).succ).toBe(true)
    expect([read(chosen), fs.readdirSync(path.dirname(file))]).toEqual([
      'ba',
      [path.basename(file)],
    ])
  })

  test('what an agent writes shows at once in an editor without changes, and the cursor stays', async () => {
    const { editor, file, showsStatus } = await open('one two')
    await editor.run(`document.querySelector('#editor').setSelectionRange(3, 3)`)
    fs.writeFileSync(file, 'zero\none two\nthree')
    await editor.waitFor(`orvoTextEditorState().text.startsWith('zero')`)
    await typeText(client, '!')
    await showsStatus('unsaved')
    await press(client, 's', ['control'])
    await showsStatus('saved')
    expect(read(file)).toBe('zero\none! two\nthree')
  })

  test('an editor that closes without changes leaves what an agent writes meanwhile', async () => {
    const { editor, file, viewId } = await open('old')
    // The page answers late, when the editor already shows the agent's text.
    await editor.run(`{
      const read = orvoTextEditorState
      window.orvoTextEditorState = async () => {
        const state = read()
        window.wasAsked = true
        while (read().text === 'old') await new Promise(resolve => setTimeout(resolve, 10))
        return state
      }
      null }`)
    const released = call('releaseForTaskSwitch', viewId)
    await editor.waitFor('window.wasAsked')
    fs.writeFileSync(file, 'theirs')
    expect([(await released).proceed, read(file)]).toEqual([true, 'theirs'])
  })

  test.each([
    ['a preview', 'a', 'preview', 'saved'],
    ['a binary file', Buffer.from([0xff, 0]), 'edit', 'encoding'],
  ])('%s cannot be written', async (_name, content, mode, label) => {
    const { editor, file, viewId, showsStatus } = await open(content, { mode })
    await showsStatus(label)
    expect(await editor.run(`orvoTextEditor.save('x')`)).toEqual({ ok: false })
    expect(await call('requestClose', viewId)).toEqual({ succ: true, proceed: true })
    expect(fs.readFileSync(file)).toEqual(Buffer.from(content))
  })

  test('Escape in a preview reaches the page, and its session does not reach the network', async () => {
    await open('a', { mode: 'preview' })
    await page.run(`addEventListener('keydown', ({ key }) => { window.lastKey = key })`)
    await press(client, 'Escape')
    await page.waitFor(`window.lastKey === 'Escape'`)
    const outcome = await client.evaluate(
      ({ session }, url) => session.fromPartition('orvo-office-text').fetch(url).catch(String),
      OWN_DEVICE.url,
    )
    expect(outcome).toContain('ERR_BLOCKED_BY_CLIENT')
  })

  test('another frame of the same address reaches neither the view nor its file', async () => {
    const { viewId, resourceId } = await open('a')
    await (await client.page()).run(
      src => void document.body.append(Object.assign(document.createElement('iframe'), { src })),
      `${OWN_DEVICE.url}#second`,
    )
    const other = await client.page(/#second/)
    await other.waitFor('!!window.orvoDesktopOfficePreview')
    const answers = await Promise.all([
      ...['save', 'discard', 'close', 'requestClose'].map(name => call(name, viewId, other)),
      ...['status', 'layout'].map(name => call(name, { viewId }, other)),
      call('open', { resourceId, kind: 'text' }, other),
    ])
    expect(answers.filter(({ succ, proceed }) => proceed ?? succ)).toEqual([])
    const status = { viewId, resourceId, state: 'ready' }
    expect(await call('status', { viewId })).toEqual({ succ: true, status })
  })

  test('another window closes only after the answer about its draft', async () => {
    await (await client.page()).command('openUrlByNewWindow', `${OWN_DEVICE.url}#window`)
    const other = await client.page(/#window/)
    await other.waitFor('!!window.sample?.documents')
    const file = writeArtifact(workspace, 'window.txt', 'a')
    await other.run(`sample.documents.open(${JSON.stringify(file)})`)
    await other.waitFor(`document.querySelector('#documents-state').textContent === '已打开'`)
    await typeText(client, '1')
    const closeWindow = () =>
      client.evaluate(({ BrowserWindow }) =>
        BrowserWindow.getAllWindows()
          .find(({ webContents }) => webContents.getURL().endsWith('#window'))
          ?.close(),
      )
    const asked = await countQuestions(client)
    await answerQuestion(client, 'cancel')
    await closeWindow()
    await expect.poll(() => countQuestions(client)).toBe(asked + 1)
    await answerQuestion(client, 'save')
    await closeWindow()
    await expect.poll(() => client.evaluate(({ findFrame }) => !findFrame(/#window/))).toBe(true)
    expect([await countQuestions(client), read(file)]).toEqual([asked + 2, '1a'])
  })

  test('a navigation that comes to nothing leaves the view; a reload saves its draft and releases it', async () => {
    const { file, viewId } = await open('a')
    await typeText(client, '1')
    workspace.route('GET desktop.orvodesk.test/nothing', () => ({ status: 204, headers: {} }))
    await page.run(`location.href = 'https://desktop.orvodesk.test/nothing'`)
    await expect
      .poll(() => workspace.requests.some(({ url }) => /nothing/.test(`${url}`)))
      .toBe(true)
    expect(await call('status', { viewId })).toMatchObject({ succ: true })
    await page.run('setTimeout(() => location.reload())')
    await expect.poll(() => listViews(client)).toEqual([])
    expect(read(file)).toBe('1a')
    await page.waitFor('!!window.sample?.documents')
  })
})

test('on Windows, an imported login and a quit wait for the answer about a draft', async () => {
  const workspace = await openWorkspace({ platform: 'win32', binding: BINDING })
  withSampleCore(workspace)
  const client = await workspace.start({ signedIn: true })
  await client.settled()
  const file = writeArtifact(workspace, 'notes.txt', 'a')
  const page = await client.devicePage()
  await page.waitFor('!!window.sample?.documents')
  await page.run(`sample.documents.open(${JSON.stringify(file)})`)
  await expect.poll(() => listViews(client)).toMatchObject([{ visible: true }])
  await typeText(client, '1')
  const requestQuit = () => client.evaluate(({ app }) => void setImmediate(app.quit))

  await answerQuestion(client, 'cancel')
  await runStrictImport(workspace, strictRequest(encryptFor(workspace, loginOf(SAMPLE_USER))))
  expect(await countQuestions(client)).toBe(1)
  await answerQuestion(client, 'cancel')
  await client.evaluate(({ mainWindow }) => mainWindow().minimize())
  await requestQuit()
  await expect.poll(() => countQuestions(client)).toBe(2)
  expect(await client.evaluate(({ mainWindow }) => mainWindow().isMinimized())).toBe(false)
  expect(await listViews(client)).toMatchObject([{ visible: true }])

  await composeText(client, 'ni')
  await answerQuestion(client, 'save')
  await requestQuit()
  expect(await client.ended).toBe(0)
  expect(read(file)).toBe('1nia')
})
