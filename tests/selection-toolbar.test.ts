/** The built toolbar in a page that plays the document, sheet, slide and PDF editors, and in real sheets and slides. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { shareClient } from './client.ts'
import { openText } from './documents.ts'
import { connectAgent, type Payload } from './editor-agent.ts'
import { selectCells, showOffice } from './office.ts'

const EDITORS = `<!doctype html><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="style-src 'none'">
<p id="ribbon">ribbon</p><p class="workbook-area">cells</p>
<div data-document-root><p id="words">some words</p><img></div>
<div data-page="1"><p class="textLayer">first<br role="presentation">page</p></div><div data-page="2"><p class="textLayer">second</p></div>
<script>
  const $ = selector => document.querySelector(selector)
  $('img').src = Object.assign(document.createElement('canvas'), { width: 20, height: 20 }).toDataURL()
  window.orvoOfficeSelection = {
    onState: () => () => {},
    submit: async ({ selectionId }) => { window.sent = orvoOfficeSelectionController.snapshot(selectionId) },
  }
  const node = (name, text, children = [], attrs = {}) => ({
    type: { name }, attrs, content: { size: 1 }, textBetween: () => text,
    forEach: visit => children.forEach((child, index) => visit(child, index * (name === 'table' ? 100 : 10))),
  })
  const table = (...rows) => node('table', '', rows.map(cells => node('row', '', cells.map(([text, spans]) => node('cell', text, [], spans)))))
  function selectInModel(selection, element = $('#words')) {
    const state = { doc: node('doc', 'model text'), selection: { from: 3, to: 9, ...selection } }
    window.__aidocs = { editor: { on() {}, state, view: { nodeDOM: () => element } } }
  }
  const selectCells = (table, positions) => selectInModel({
    forEachCell: visit => positions.forEach(position => visit(null, position)),
    $anchorCell: { node: () => table, start: () => 5 },
  })
  const selectSheet = fields => window.orvoOfficeReadSelection = () =>
    ({ sheetId: 'one', sheetName: 'Costs', a1: 'A1', range: { startRow: 0 }, cells: [[1]], ...fields })
  function click(selector, releasedOn = selector) {
    $(selector).dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    $(releasedOn).dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  }
</script>`

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)
const agent = await connectAgent(workspace)
const file = path.join(workspace.home, 'editors.html')
fs.writeFileSync(file, EDITORS)
await client.evaluate(({ BrowserWindow }, file) => new BrowserWindow().loadFile(file), file)
const page = await client.page(/editors\.html/)

const script = (bundle: string, argument: object) =>
  client.evaluate(
    ({ app, load }, { bundle, argument }) =>
      load<typeof import('../app/src/lib/page-script.ts')>('src/lib/page-script').pageScript(
        `${app.getAppPath()}/src/documents/office-preview/${bundle}`,
        argument,
      ),
    { bundle, argument },
  )

/** Installs the toolbar anew, plays a gesture, and returns the toolbar's notice or what its shortcut sends. */
async function outcome(kind: string, gesture: string) {
  const actions = [{ label: 'Edit' }, { label: 'Polish' }]
  const labels = { unsupported: 'unsupported', tooManyCells: 'too many' }
  const config = { kind, actions, labels, active: true, supportsImageSelection: true }
  await page.run(await script('selection/page/selection-renderer.page.js', config))
  return page.run(`(async () => {
    getSelection().empty()
    window.sent = window.orvoOfficePrepareSelection = null
    ${gesture}
    await new Promise(setTimeout)
    if ($('.file-selection').hidden) return null
    $('.file-selection__actions button').click()
    return sent ?? $('.file-selection__notice').textContent
  })()`)
}

const MERGED = [
  { row: 1, column: 1, rowspan: 2, colspan: 1, text: 'a' },
  { row: 2, column: 2, rowspan: 1, colspan: 1, text: 'c' },
]
const PARTS = [{ range: 1, contentRange: 2 }]

test.each<[string, string, string, object | string | null]>([
  [
    'text',
    'docx',
    `selectInModel(); getSelection().selectAllChildren($('#words')); click('#words')`,
    { type: 'text', text: 'model text', anchor: { from: 3, to: 9 } },
  ],
  [
    'a whole table',
    'docx',
    `selectInModel({ node: table([['a'], ['b']], [['c'], ['']]) }); click('#words')`,
    { text: 'a\tb\nc\t' },
  ],
  [
    'cells beside a merged one',
    'docx',
    `selectCells(table([['a', { rowspan: 2 }], ['b']], [['c']]), [6, 106]); click('#words')`,
    {
      text: JSON.stringify({ kind: 'table-selection', coordinates: '1-based', cells: MERGED }),
      anchor: { cells: [6, 106] },
    },
  ],
  [
    'empty cells',
    'docx',
    `selectCells(table([[' '], ['b']]), [6]); click('#words')`,
    'unsupported',
  ],
  [
    'a picture',
    'docx',
    `selectInModel({ node: node('image', '') }, $('img')); click('img')`,
    { type: 'image', image: { dataUrl: expect.stringMatching(/^data:image\/png;base64,iVBOR/) } },
  ],
  [
    'a gesture from the ribbon',
    'docx',
    `selectInModel({ node: node('quote', 'a') }); click('#ribbon', '#words')`,
    null,
  ],
  [
    'the click that has closed the toolbar',
    'docx',
    `selectInModel({ node: node('quote', 'a') }); click('#words'); selectInModel({ node: node('quote', 'b') }); click('#words')`,
    null,
  ],
  [
    'a range that has to be prepared',
    'xlsx',
    `let asked = 0; selectSheet({ issue: 'notLoaded' })
     orvoOfficePrepareSelection = () => !asked++ && Promise.resolve().then(selectSheet); click('.workbook-area')`,
    { type: 'cells', text: '[[1]]', rangeLabel: 'Costs!A1', anchor: { sheetId: 'one' } },
  ],
  [
    'a partly filled range',
    'xlsx',
    `selectSheet({ ranges: ${JSON.stringify(PARTS)} }); click('.workbook-area')`,
    { text: JSON.stringify({ ranges: PARTS }) },
  ],
  [
    'too many cells',
    'xlsx',
    `selectSheet({ issue: 'tooManyCells' }); click('.workbook-area')`,
    'too many',
  ],
  [
    'cells not loaded',
    'xlsx',
    `selectSheet({ issue: 'notLoaded' }); click('.workbook-area')`,
    null,
  ],
  [
    'objects',
    'pptx',
    `orvoOfficeReadSlideSelection = () => ({ pageIndex: 2, objectIds: ['a'], revision: 1, text: 'Title' })
     dispatchEvent(new Event('orvo-office-slide-selection'))`,
    { text: 'Title', anchor: { pageIndex: 2, objectIds: ['a'] } },
  ],
  [
    'text on one page',
    'pdf',
    `getSelection().selectAllChildren($('.textLayer')); click('.textLayer')`,
    { text: 'first\npage', anchor: { objectId: '', readableText: true } },
  ],
  [
    'text across two pages',
    'pdf',
    `getSelection().setBaseAndExtent($('.textLayer'), 0, $('[data-page="2"] p'), 1); click('.textLayer')`,
    null,
  ],
])('%s in the %s editor', async (_selected, kind, gesture, expected) => {
  expect({ outcome: await outcome(kind, gesture) }).toMatchObject({ outcome: expected })
  expect(await page.run(`document.querySelectorAll('.file-selection').length`)).toBe(1)
})

const openSample = (kind: string, extension: string) =>
  openWithToolbar(extension, fs.readFileSync(`office-runtime/${kind}/samples/sample.${extension}`))

async function openWithToolbar(extension: string, content: string | Uint8Array) {
  const doc = await office.open(office.write(`sample.${extension}`, content))
  await office.page.run(`document.querySelector('#overlays-selection').click()`)
  await doc.editor.waitFor('!!window.orvoOfficeSelectionController')
  const shows = (isShown: boolean) =>
    doc.editor.waitFor(`document.querySelector('.file-selection').hidden !== ${isShown}`)
  return {
    ...doc,
    shows,

    async submit() {
      await office.page.run('sample.overlays.events.length = 0')
      await shows(true)
      await doc.click('.file-selection__actions button')
      return office.page.waitFor<{ anchor: object; originalHash: string }>(
        'sample.overlays.events.at(-1)?.request?.selection',
      )
    },
  }
}

test('a whole row is sent up to its last value, and the sheet gets the keyboard back', async () => {
  const doc = await openSample('sheets', 'xlsx')
  await doc.click('[data-u-comp=defined-name] input')
  await doc.editor.run('document.activeElement.select()')
  await doc.type('5:5')
  await doc.press('Enter')
  const { anchor, originalHash } = await doc.submit()
  const { a1, hash } = await agent.call('sheet_read', { fileId: doc.viewId, ...anchor })
  expect([a1, originalHash]).toEqual(['A5:G5', hash]) // a formula in G3 has put a result into G5

  await doc.press('Down')
  await doc.shows(true)
  await doc.click('.file-selection__first')
  await doc.press('Escape')
  await doc.shows(false)
  await doc.press('Down')
  await doc.shows(true)
  await doc.click('.workbook-area')
  await doc.shows(true)
  await client.evaluate(({ user }) => user.scroll({ x: 0, y: 100 }))
  await doc.shows(false)
})

test('the toolbar of a selected cell leaves the cells beside it to the next click', async () => {
  const doc = await openSample('sheets', 'xlsx')
  const clickBeside = (x: number, y: number) =>
    client.evaluate(
      async ({ findFrame, user }, { address, x, y }) => {
        const middle = await user.find(findFrame(address)!, '.workbook-area')
        await user.click({ x: middle.x + x, y: middle.y + y })
      },
      { address: ANY_EDITOR, x, y },
    )
  const cell = () => doc.editor.run<{ startRow: number }>('orvoOfficeReadSelection().range')
  await clickBeside(0, 0)
  const { startRow } = await cell()
  for (const [x, y, row] of [
    [10, 20, 1],
    [80, 20, 1],
    [10, 0, 0],
    [10, -20, -1],
  ] as const) {
    await doc.shows(true)
    await clickBeside(x, y)
    await expect.poll(cell).toMatchObject({ startRow: startRow + row })
  }
})

test('a shape chosen and moved by keys keeps its toolbar, and its hash serves a change', async () => {
  const { viewId: fileId, click, press, isDirty, submit } = await openSample('slides', 'pptx')
  await click('.slide-item:nth-child(2)')
  for (const key of ['Tab', 'Tab', 'Tab', 'Right']) await press(key)
  await expect.poll(isDirty).toBe(true)
  const { anchor, originalHash } = await submit()
  expect(anchor).toEqual({ pageIndex: 1, objectIds: ['3'] })
  const edits = [{ slide: 2, elementId: '3', originalHash, text: `改${LINKED}` }]
  expect(await agent.call('slides_set_text', { fileId, edits })).toMatchObject({ saved: true })
})

test('a selection that was sent is not taken for an equal one that has come to its place', async () => {
  const isRefused = async (tool: string, input: object) =>
    (await agent.call(tool, { save: false, ...input })).error?.code === 'STALE_SELECTION'

  const text = await openWithToolbar('md', 'same\n\nsame\n\nsame\n')
  await text.click('.doc-editor p:nth-child(2)')
  await text.press('Home')
  await text.press('End', ['shift'])
  const words = await text.submit()
  const edits = [{ ...words, text: 'x' }]
  const replaces = () => isRefused('text_replace', { fileId: text.viewId, edits })
  await text.click('.doc-editor p:nth-child(1)')
  await text.press('Home')
  await text.type('same')
  await text.press('Enter')
  await text.editor.waitFor(`document.querySelectorAll('.doc-editor p').length === 4`)
  expect(await replaces()).toBe(true)
  await text.click('[aria-label=Undo]')
  await text.click('[aria-label=Undo]')
  await text.editor.waitFor(`document.querySelectorAll('.doc-editor p').length === 3`)
  expect(await replaces()).toBe(false)

  const sheet = await openWithToolbar('csv', 'a,1\nb,1\nc,1\n')
  const { viewId: fileId } = sheet
  await selectCells(sheet, 'B2')
  const cell = await sheet.submit()
  const input = { fileId, ...cell.anchor, originalHash: cell.originalHash, values: [[2]] }
  const removal = 'sheet.command.remove-row-by-range'
  expect(await agent.execute(fileId, removal, { range: 'A1' }, { save: false })).toMatchObject({
    applied: true,
  })
  expect(await isRefused('sheet_write', input)).toBe(true)
})

type Write = (fileId: string, target: string, text: string) => Promise<Payload>

const writeText: Write = async (fileId, query, text) => {
  const [{ anchor, hash }] = (await agent.call('text_find', { fileId, query })).matches
  const edits = [{ anchor, originalHash: hash, text }]
  return agent.call('text_replace', { fileId, edits, save: false })
}

const writeShape: Write = async (fileId, elementId, text) => {
  const { slides } = await agent.call('slides_read', { fileId, slide: 2, elementId })
  const edits = [{ slide: 2, elementId, originalHash: slides[0].elements[0].hash, text }]
  return agent.call('slides_set_text', { fileId, edits, save: false })
}

const ANY_EDITOR = /text-editor\.html|modules\/\w+\/renderer/
const LINES = `top\n\n${'line\n\n'.repeat(60)}chosen`
const DECK = fs.readFileSync('office-runtime/slides/samples/sample.pptx')
/** The words of a link in the deck, which a new text must keep. */
const LINKED = '年度报告'

/** The user's keyboard and mouse on a document that shows the selection toolbar. */
async function openAnywhere(extension: string, content: string | Uint8Array) {
  await office.page.run('sample.documents.discard()')
  const file = office.write(`a.${extension}`, content)
  const opened = await (extension === 'txt' ? openText(client, file) : office.open(file))
  const editor = await client.page(ANY_EDITOR)
  await office.page.run(`document.querySelector('#overlays-selection').click()`)
  await editor.waitFor('!!window.orvoOfficeSelectionController')
  return {
    editor,
    fileId: opened.viewId,
    type: (text: string) => client.evaluate(({ user }, text) => user.type(text), text),

    click: (selector: string) =>
      client.evaluate(
        async ({ findFrame, user }, { address, selector }) =>
          user.click(await user.find(findFrame(address)!, selector)),
        { address: ANY_EDITOR, selector },
      ),

    press: (keyCode: string, ...modifiers: ('control' | 'shift')[]) =>
      client.evaluate(
        ({ webContents }, key) => {
          const page = webContents.getFocusedWebContents()!
          page.sendInputEvent({ type: 'keyDown', ...key })
          page.sendInputEvent({ type: 'keyUp', ...key })
        },
        { keyCode, modifiers },
      ),

    /** The toolbar looks at the document every 200 ms. */
    toolbarLooks: () => editor.run('new Promise(done => setTimeout(done, 250))'),
  }
}

test.each([
  ['txt', LINES, writeText, 'top', 'chosen'],
  ['md', LINES, writeText, 'top', 'chosen'],
  ['pptx', DECK, writeShape, '2', '3'],
])('a wish stays in its field while an agent edits the %s document', async (...row) => {
  const [extension, content, write, elsewhere, selected] = row
  const { editor, fileId, type, click, press, toolbarLooks } = await openAnywhere(
    extension,
    content,
  )
  const showsOther = (isShown: boolean) =>
    editor.waitFor(
      `(document.querySelector('#editor')?.value ?? document.body.innerText).includes('other') === ${isShown}`,
    )
  if (extension === 'pptx') {
    await click('.slide-item:nth-child(2)')
    for (const key of ['Tab', 'Tab', 'Tab']) await press(key)
  } else {
    // First, because a scroll hides the toolbar.
    await editor.run(`new Promise(done => {
      const scroller = document.querySelector('#editor') ?? document.querySelector('main > *')
      scroller.onscrollend = () => done()
      scroller.scrollTop = scroller.scrollHeight
    })`)
    await click('#editor, .doc-editor p:last-child')
    await press('End', 'control')
    await press('Home', 'shift')
  }
  await editor.waitFor(`!document.querySelector('.file-selection').hidden`)
  await click('.file-selection__first')

  await type('make')
  expect(await write(fileId, elsewhere, 'new\n'.repeat(30))).not.toHaveProperty('error')
  await toolbarLooks()
  await type(' it')
  expect(await write(fileId, selected, `other ${LINKED}`)).not.toHaveProperty('error')
  await showsOther(true)
  await toolbarLooks()
  await type(' bold')
  await office.page.run('sample.overlays.events.length = 0')
  await press('Enter')
  await expect.poll(() => editor.text('.file-selection__notice')).toBe('选区已变化')

  expect(await agent.call('undo_edit', { fileId, save: false })).toMatchObject({ undone: true })
  await showsOther(false)
  await type('er')
  await press('Enter')
  const request = await office.page.waitFor('sample.overlays.events.at(-1)?.request')
  const text = extension === 'pptx' ? expect.stringContaining('营业收入') : 'chosen'
  expect(request).toMatchObject({ instruction: 'make it bolder', selection: { text } })
})

test('after half a word in the wish field and a press on a switch, the user types on in the document', async () => {
  const { editor, type, click, press } = await openAnywhere('txt', 'one\ntwo')
  await click('#editor')
  await press('Home', 'shift')
  await editor.waitFor(`!document.querySelector('.file-selection').hidden`)
  await click('.file-selection__first')
  await client.evaluate(async ({ user, webContents }) => {
    const { debugger: input } = webContents.getFocusedWebContents()!
    input.attach()
    const caret = { selectionStart: 2, selectionEnd: 2 }
    await input.sendCommand('Input.imeSetComposition', { text: 'ni', ...caret })
    input.detach()
    await user.scroll({ x: 0, y: 100 })
  })
  await editor.waitFor(`document.querySelector('.file-selection').hidden`)
  await click('#switch-text')
  await editor.waitFor(`document.activeElement.id === 'editor'`)
  await type('2')
  await expect
    .poll(() => editor.run('orvoTextEditorState()'))
    .toMatchObject({ text: 'one\n2', composing: false })
  expect(await editor.run(`document.querySelector('#save').disabled`)).toBe(false)
  await click('#switch-text')
})

test("the toolbar's field and the text next to it are undone apart", async () => {
  const { editor, fileId, type, click, press } = await openAnywhere('txt', 'one\ntwo')
  const text = () => editor.run(`document.querySelector('#editor').value`)
  await click('#editor')
  await press('Home', 'shift')
  await editor.waitFor(`!document.querySelector('.file-selection').hidden`)
  await click('.file-selection__first')
  await type('wish')
  await writeText(fileId, 'one', 'agent')
  await press('z', 'control')
  await type('es')
  expect(await text()).toBe('agent\ntwo')
  await press('Enter')
  await office.page.waitFor(`sample.overlays.events.at(-1)?.request?.instruction === 'wishes'`)
  await click('#editor')
  await press('z', 'control')
  await expect.poll(text).toBe('one\ntwo')
})

test('a tooltip drawn inside the page stays within it, and an empty one removes it', async () => {
  const draw = async (text: string) => {
    const tooltip = { id: 'tip', text, centre: 0, top: 54 }
    await page.run(await script('overlays/page/inline-tooltip.page.js', tooltip))
    return page.run(
      `[...document.querySelectorAll('#tip')].map(tip => [tip.textContent, tip.offsetLeft, tip.offsetTop])`,
    )
  }
  expect(await draw('<b>"a"</b>')).toEqual([['<b>"a"</b>', 8, 54]])
  expect(await draw('')).toEqual([])
})
