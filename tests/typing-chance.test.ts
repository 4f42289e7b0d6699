/**
 * Someone types numbered words into all that the window shows. Meanwhile notices and dialogs come and go, agents open, edit
 * and format, a tab reloads, a film and a preview ask for the focus, and other programs come to the front or save what is
 * open here. Each word has to stand, whole and once, where he last clicked; once that has gone, where he worked before.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFailed, test } from 'vitest'
import { openOtherWindow, readOtherWindows } from '../devshell/platform/other-windows.ts'
import { SAMPLE_SITE } from '../sandbox/services/browsing.ts'
import { agentAddress, connectAgent as connectBrowserAgent } from './agent.ts'
import { createChance, seed, stepsOr } from './chance.ts'
import { openWorkspace } from './client.ts'
import { withSampleCore } from './core.ts'
import { showOwnDevice, TEXT_EDITOR } from './documents.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { FILM_EDITOR, openFilmEditor, PATIENCE, placeShortFilm } from './film-editor.ts'
import { type Extension, sample, savedElsewhere } from './office-samples.ts'
import { OWN_DEVICE, writeArtifact } from './previews.ts'

const PAGE = RegExp(OWN_DEVICE.id)
const OVERLAY = /desktop-overlay/
const TAB = /^https:\/\/sites\./
/** From letter to letter, in ms. */
const PACES = [20, 60, 150]

type Bounds = ReturnType<typeof at>
const at = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

/** The documents lie side by side, and the chat and the notices beside them. The film's editor is the largest. */
const DOCUMENTS: Record<string, { address: RegExp; bounds: Bounds; click: string; text: string }> =
  {
    txt: {
      address: TEXT_EDITOR,
      bounds: at(300, 0, 400, 250),
      click: '#editor',
      text: `document.querySelector('#editor').value`,
    },
    md: {
      address: /modules\/markdown/,
      bounds: at(300, 250, 400, 260),
      click: '.doc-editor h1',
      text: `document.querySelector('.doc-editor').editor.getText()`,
    },
    docx: {
      address: /modules\/docs/,
      bounds: at(700, 0, 420, 510),
      click: '.ProseMirror p:not(:empty)',
      text: '__aidocs.editor.getText()',
    },
    pptx: {
      address: /modules\/slides/,
      bounds: at(1120, 0, 420, 510),
      click: '.stage-rel .shape[data-shape="2"] span',
      text: `document.querySelector('.stage-rel').textContent`,
    },
    xlsx: { address: /modules\/sheets/, bounds: at(300, 510, 400, 500), click: 'body', text: '' },
    pdf: {
      address: /modules\/pdf/,
      bounds: at(0, 760, 290, 240),
      click: '[name=name]',
      text: `document.querySelector('[name=name]').value`,
    },
  }
const FILM_TEXT = '修改文字：清晨的海边'
const FILM = at(700, 510, 840, 500)
const AGENT = at(1540, 0, 340, 250)
const BROWSER = at(0, 510, 290, 250)
const NOTICE = at(1540, 770, 340, 120)
const WHOLE = at(0, 0, 1880, 1000)

/** A stranger's page and a film that want the keyboard all the time. */
const ASKING =
  '<input><script>setInterval(() => document.querySelector("input").focus(), 20)</script>'
const ASKING_SCENE = `
setInterval(() => {
  window.focus()
  document.body.tabIndex = 0
  document.body.focus()
}, 20)`

/** In the own device's page: a chat, an overlay with a field, and documents at fixed places. */
const PAGE_TOOLS = `
  document.body.insertAdjacentHTML('beforeend',
    '<input id="chat" style="position: fixed; left: 80px; top: 120px; width: 200px">')
  orvoDesktopBrowser.registerSession('task')

  window.openDocument = async (localPath, bounds) => {
    const request = { localPath, requestDirectoryAccess: true }
    if (localPath.endsWith('.workbench')) request.requestId = 'video-open-' + crypto.randomUUID()
    const { resourceId, error } = await orvoDesktopLocalPreview.open(request)
    if (error) throw new Error(error.code)
    const kind = { md: 'markdown', txt: 'text', workbench: 'text' }
    const extension = localPath.split('.').pop()
    const look = { kind: kind[extension] ?? extension, mode: 'edit', surface: 'right-panel' }
    const { viewId } = await orvoDesktopOfficePreview.open({ ...request, resourceId, bounds, ...look })
    while ((await orvoDesktopOfficePreview.status({ viewId })).status.state !== 'ready')
      await new Promise(resolve => setTimeout(resolve, 50))
    return viewId
  }

  window.showPreview = async localPath => {
    const request = { localPath, requestDirectoryAccess: true }
    const { previewUrl } = await orvoDesktopLocalPreview.open(request)
    document.body.insertAdjacentHTML('beforeend',
      '<iframe style="position: fixed; left: 0; top: 200px; width: 280px; height: 100px">')
    document.body.lastChild.src = previewUrl
  }

  let overlay
  window.layOutOverlay = async layout => {
    if (!overlay || overlay.closed) {
      overlay = orvoDesktopOverlay.open('typing')
      await new Promise(resolve =>
        addEventListener('message', ({ source }) => source === overlay && resolve()))
    }
    const { body } = overlay.document
    const isNew = !window.isOverlayVisible || layout.mode === 'modal'
    if (isNew) body.innerHTML = '<input id="field"><button>关闭</button>'
    body.querySelector('button').onclick = () => layOutOverlay({ ...layout, visible: false })
    await orvoDesktopOverlay.layout({ id: 'typing', ...layout })
    window.isOverlayVisible = layout.visible
    if (layout.visible && layout.mode === 'modal') body.querySelector('input').focus()
  }
  undefined
`

interface Place {
  click(): Promise<unknown>
  read(): Promise<string>
}

const steps = stepsOr(12)

test.each(['win32', 'darwin'] as const)(`on %s, seed ${seed}, ${steps} steps`, run, 1_800_000)

async function run(platform: 'win32' | 'darwin') {
  const workspace = await openWorkspace({ platform })
  withSampleCore(workspace)
  const film = placeShortFilm(workspace.stateFolder)
  fs.appendFileSync(path.join(path.dirname(film), 'src', 'Morning.tsx'), ASKING_SCENE)
  const client = await workspace.start({ signedIn: true, hurry: PATIENCE })
  const page = await showOwnDevice(workspace, client)
  openOtherWindow({}, workspace.machine)
  const agent = await connectAgent(workspace)
  await page.run(PAGE_TOOLS)
  await page.run(`showPreview(${JSON.stringify(writeArtifact(workspace, 'asks.html', ASKING))})`)
  const browserAgent = await connectBrowserAgent(agentAddress(workspace.ports.cdp, 'task'))

  const chance = createChance(seed)
  const below = (limit: number) => Math.floor(chance() * limit)
  const oneOf = <Value>(values: Value[]) => values[below(values.length)]!
  const log: string[] = []
  let texts: (readonly [name: string, text: string])[] = []
  onTestFailed(() => {
    const ends = texts.map(([name, text]) => `${name}: ${text.slice(-60)}`)
    console.log(['The last steps:', ...log.slice(-12), 'The texts:', ...ends].join('\n'))
  })
  const places = new Map<string, Place>()
  /** The latest last. */
  let worked: string[] = []
  let words = 0

  const clickAt = (address: RegExp, selector: string, offset = { x: 0, y: 0 }) =>
    client.evaluate(
      async ({ findFrame, user }, { address, selector, offset }) => {
        const { x, y } = await user.find(findFrame(address)!, selector)
        await user.click({ x: Math.round(x + offset.x), y: Math.round(y + offset.y) })
      },
      { address, selector, offset },
    )
  const read = async (address: RegExp, code: string) =>
    String(await (await client.page(address)).run(code))
  const work = (name: string) => {
    worked = [...worked.filter(other => other !== name), name]
  }
  const leave = (name: string) => {
    worked = worked.filter(other => other !== name)
  }

  const open = (file: string, bounds: Bounds) =>
    page.run<string>(`openDocument(${JSON.stringify(file)}, ${JSON.stringify(bounds)})`)

  const fieldIn = (address: RegExp, selector: string): Place => ({
    click: () => clickAt(address, selector),
    read: () => read(address, `document.querySelector('${selector}')?.value ?? ''`),
  })
  places.set('chat', fieldIn(PAGE, '#chat'))

  await page.run(`history.replaceState(null, '', '?sid=sample-task')`)
  const views: Record<string, string> = {}
  const files: Record<string, string> = {}
  const openings = Object.entries(DOCUMENTS).map(
    async ([extension, { address, bounds, click, text }]) => {
      places.set(extension, {
        click: () => clickAt(address, click),
        read: () => read(address, text),
      })
      const content = extension === 'txt' ? '' : sample(extension as Extension)
      files[extension] = writeArtifact(workspace, `typing.${extension}`, content)
      views[extension] = await open(files[extension], bounds)
    },
  )
  await Promise.all([openFilm(), openTab(), ...openings])
  places.set('xlsx', await findCells())

  async function openFilm() {
    places.set('film', fieldIn(FILM_EDITOR, `[aria-label="${FILM_TEXT}"]`))
    await open(film, FILM)
    const filmEditor = await openFilmEditor(client)
    await filmEditor.press('编辑文字')
    await filmEditor.enter(FILM_TEXT, '海边')
  }

  async function openTab() {
    places.set('tab', fieldIn(TAB, '[name=q]'))
    await page.run(`orvoDesktopBrowser.open({ browserId: 'browser:typing',
      initialUrl: '${SAMPLE_SITE}/search', bounds: ${JSON.stringify(BROWSER)} })`)
    await client.page(TAB)
  }

  /** Each word gets a cell of its own. */
  async function findCells(): Promise<Place> {
    const { address } = DOCUMENTS.xlsx!
    const origin = await (await client.page(address)).run<{ x: number; y: number }>(`{
      const size = ({ width, height }) => width * height
      const [canvas] = [...document.querySelectorAll('canvas')].sort((a, b) => size(b) - size(a))
      const [grid, page] = [canvas, document.body].map(element => element.getBoundingClientRect())
      ;({ x: grid.x - page.width / 2 + 46, y: grid.y - page.height / 2 + 20 })
    }`)
    let row = 0
    return {
      click: () =>
        clickAt(address, 'body', { x: origin.x + 230, y: origin.y + 110 + 20 * (row++ % 9) }),
      read: async () =>
        JSON.stringify(await agent.call('sheet_read', { fileId: views.xlsx, range: 'A1:J60' })),
    }
  }

  async function type(text: string) {
    const isInSheet = worked.at(-1) === 'xlsx'
    await client.evaluate(
      async ({ user, webContents }, { text, pace, isInSheet }) => {
        for (const letter of text) {
          await user.type(letter)
          await new Promise(resolve => setTimeout(resolve, pace))
        }
        if (!isInSheet) return
        const page = webContents.getFocusedWebContents()
        page?.sendInputEvent({ type: 'keyDown', keyCode: 'Enter' })
        page?.sendInputEvent({ type: 'char', keyCode: '\r' })
        page?.sendInputEvent({ type: 'keyUp', keyCode: 'Enter' })
      },
      { text, pace: oneOf(PACES), isInSheet },
    )
  }

  /** Types a word while something else happens, and looks for it everywhere. */
  async function write(meanwhile?: [name: string, act: () => Promise<unknown>]) {
    const word = `w${++words}e`
    const expected = worked.at(-1)!
    log.push(`${word} in ${expected}${meanwhile ? ` during ${meanwhile[0]}` : ''}`)
    await Promise.all([type(word), meanwhile?.[1]()])
    const find = async () => {
      texts = await Promise.all(
        [...places].map(async ([name, place]) => [name, await place.read()] as const),
      )
      return texts.flatMap(([name, text]) => Array(text.split(word).length - 1).fill(name))
    }
    await expect.poll(find).toEqual([expected])
  }

  async function click(name = oneOf([...places.keys()])) {
    log.push(`click ${name}`)
    await places.get(name)!.click()
    work(name)
  }

  const shownViews = () =>
    client.evaluate(({ mainWindow }) =>
      (mainWindow().contentView.children as Electron.WebContentsView[])
        .filter(view => view.getVisible())
        .map(view => ({ url: view.webContents.getURL(), height: view.getBounds().height })),
    )

  /** The page is told a little too early that its overlay has changed. */
  const overlayShows = (wanted?: 'modal' | 'notification') =>
    expect
      .poll(async () => {
        const overlay = (await shownViews()).find(({ url }) => OVERLAY.test(url))
        return overlay && (overlay.height > 500 ? 'modal' : 'notification')
      })
      .toBe(wanted)
  async function layOutOverlay(mode: 'modal' | 'notification', bounds: Bounds, visible = true) {
    await page.run(`layOutOverlay(${JSON.stringify({ mode, visible, bounds })})`)
    await overlayShows(visible ? mode : undefined)
  }
  const showNotice = async () => {
    if (!places.has('notice')) await layOutOverlay('notification', NOTICE)
    places.set('notice', fieldIn(OVERLAY, '#field'))
  }
  const hideNotice = async () => {
    await layOutOverlay('notification', NOTICE, false)
    places.delete('notice')
    leave('notice')
  }
  async function showDialog() {
    await layOutOverlay('modal', WHOLE)
    places.set('notice', fieldIn(OVERLAY, '#field'))
    work('notice')
  }
  async function answerDialog() {
    await write()
    await clickAt(OVERLAY, 'button')
    await overlayShows()
    places.delete('notice')
    leave('notice')
  }
  const setModal = (name: string, visible: boolean) =>
    page.run(`orvoDesktopOfficePreview.setModal({
      ...sample.overlays.payloads.${name}, visible: ${visible} })`)

  /** Another program saves the document, whose page then loads again. */
  async function saveElsewhere(name: string) {
    const { address } = DOCUMENTS[name]!
    await (await client.page(address)).run('window.isOld = true')
    await page.run(`orvoDesktopOfficePreview.save('${views[name]}')`)
    fs.writeFileSync(files[name]!, savedElsewhere(fs.readFileSync(files[name]!)))
    await (await client.page(address)).waitFor(
      '!window.isOld && window.orvoOfficeEditor?.hasUnsavedChanges().then(() => true)',
    )
  }

  /** In the dialog or the notice that the client draws above the documents. */
  const clickOnTop = (selector: string) =>
    client.evaluate(async ({ mainWindow, user }, selector) => {
      const views = mainWindow().contentView.children as Electron.WebContentsView[]
      const { webContents } = views.findLast(
        view => view.getVisible() && view.webContents.getURL().startsWith('data:'),
      )!
      await user.click(await user.find(webContents.mainFrame, selector))
    }, selector)

  /** Types a word into another program, and comes back. */
  async function turnAway(meanwhile?: () => Promise<unknown>) {
    await client.evaluate(({ user }) => user.turnToOtherProgram())
    const word = `w${++words}e`
    await type(word)
    expect(readOtherWindows(workspace.machine).at(-1)!.text).toContain(word)
    await meanwhile?.()
    await client.evaluate(async ({ mainWindow }) => {
      mainWindow().focus()
      await new Promise(resolve => setTimeout(resolve, 50))
    })
  }

  /** What a user does, or has to answer. Each changes where his words belong. */
  const changes: Record<string, () => Promise<unknown>> = {
    async 'a dialog of the page'() {
      await showDialog()
      await answerDialog()
    },
    async "a document's dialog"() {
      const { length } = await shownViews()
      await setModal('overwrite', true)
      await clickOnTop('[data-action=cancel]')
      await expect.poll(shownViews).toHaveLength(length)
      work('chat')
    },
    async 'another program that saves what he reads'() {
      const name = worked.at(-1)!
      // The others load again only while he is elsewhere.
      if (['md', 'docx'].includes(name)) await saveElsewhere(name)
    },
    'another program': () => turnAway(),
    async 'another program, and a dialog meanwhile'() {
      await turnAway(showDialog)
      await answerDialog()
    },
    async 'a notice over the documents that he clicks away'() {
      await setModal('notify', true)
      const { length } = await shownViews()
      await clickOnTop('[data-action^=notify-later]')
      await setModal('notify', false)
      await expect.poll(shownViews).toHaveLength(length - 1)
      work('chat')
    },
    async 'a notice that goes'() {
      await showNotice()
      await hideNotice()
    },
    async 'a document that goes'() {
      const name = oneOf(['txt', 'md', 'docx', 'pptx', 'pdf'])
      log.push(name)
      const layOut = (visible: boolean) =>
        page.run(`orvoDesktopOfficePreview.layout({ viewId: '${views[name]}', visible: ${visible},
          bounds: ${JSON.stringify(DOCUMENTS[name]!.bounds)} })`)
      const { length } = await shownViews()
      await layOut(false)
      await expect.poll(shownViews).toHaveLength(length - 1)
      leave(name)
      await write()
      await layOut(true)
      await expect.poll(shownViews).toHaveLength(length)
    },
  }

  /** What happens beside the user's work. */
  let agentsDocument = ''
  const troubles: Record<string, () => Promise<unknown>> = {
    'a notice of the page': showNotice,
    'a notice that grows': async () => {
      if (places.has('notice'))
        await layOutOverlay('notification', { ...NOTICE, height: NOTICE.height + below(90) })
    },
    'a notice over the documents': () => setModal('notify', true),
    'no notice over the documents': () => setModal('notify', false),
    async 'an agent that opens a document'() {
      if (agentsDocument) return
      const file = writeArtifact(workspace, `agent-${words}.txt`, '')
      agentsDocument = 'opening'
      agentsDocument = await open(file, AGENT)
    },
    async 'an agent that closes a document'() {
      if (agentsDocument.length < 20) return
      await page.run(`orvoDesktopOfficePreview.close('${agentsDocument}')`)
      agentsDocument = ''
    },
    async 'an agent that browses'() {
      const { targetId } = await browserAgent.call('Target.createTarget')
      const tab = await browserAgent.attach(targetId)
      await tab.send('Page.navigate', { url: `${SAMPLE_SITE}/` })
      await tab.send('Page.bringToFront')
      await browserAgent.call('Target.closeTarget', { targetId })
    },
    async 'an agent that formats'() {
      const fileId = views.docx!
      const found: Payload = await agent.call('text_find', { fileId, query: '收入', limit: 1 })
      const anchor = found.matches?.[0].anchor
      if (anchor)
        await agent.execute(fileId, 'formatText', [{ bold: true }], { anchor, save: false })
    },
    async 'an agent that fills a cell'() {
      const [fileId, range] = [views.xlsx, 'B3']
      const { hash: originalHash }: Payload = await agent.call('sheet_read', { fileId, range })
      const values = [[`${words}`]]
      await agent.call('sheet_write', { fileId, range, originalHash, values, save: false })
    },
    async 'a tab that reloads'() {
      if (worked.at(-1) === 'tab') return
      await (await client.page(TAB)).run('window.isOld = true')
      await page.run(`orvoDesktopBrowser.action({ browserId: 'browser:typing', action: 'reload' })`)
      await (await client.page(TAB)).waitFor(
        `!window.isOld && !!document.querySelector('[name=q]')`,
      )
    },
    async 'another program that saves a document'() {
      const name = oneOf(['md', 'docx', 'xlsx', 'pptx'])
      if (name !== worked.at(-1)) await saveElsewhere(name)
    },
    async 'an agent that edits'() {
      const fileId = views[oneOf(['md', 'docx'])]
      const found: Payload = await agent.call('text_find', { fileId, query: '收入', limit: 1 })
      if (found.error) return // the editor is busy with what the user types
      const [{ anchor, hash }] = found.matches
      const edits = [{ anchor, originalHash: hash, text: '总收入' }]
      await agent.call('text_replace', { fileId, edits, save: false })
    },
  }

  await click('chat')
  for (let step = 0; step < steps; step++) {
    if (chance() < 0.6) await click()
    else {
      const [name, act] = oneOf(Object.entries(changes))
      log.push(name)
      await act()
    }
    await write(chance() < 0.7 ? oneOf(Object.entries(troubles)) : undefined)
  }
}
