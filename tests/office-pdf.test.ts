/** The PDF editor in the running client. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { largePdf, pdfOf, streamOf } from '../office-runtime/pdf/large.fixture.ts'
import { shareClient } from './client.ts'
import { type OfficeDocument, showOffice } from './office.ts'

const sample = (name: string) =>
  fs.readFileSync(path.join(import.meta.dirname, '../office-runtime/pdf/samples', name))

/**
 * The backslashes reach the PDF, where they escape the parentheses inside the literal string of
 * the script. FORM hangs it on its opening and on the focus of the field "city", so a run would
 * show as the value 'ran'.
 */
const SCRIPT = `<< /S /JavaScript /JS (this.getField\\('city'\\).value = 'ran') >>`
const widget = (y: number, entries: string) =>
  `<< /Type /Annot /Subtype /Widget /F 4 /Rect [60 ${y} 260 ${y + 20}] ${entries} >>`
/**
 * One button of a group. Its states share the picture of object 4, so /AS alone tells which is on:
 * choice(620, 'S', 'S') is on, choice(590, 'L', 'Off') is off. `field` is the number of the parent
 * object; the first of `objects` has the number 4.
 */
const choice = (y: number, state: string, shown: string, field = 7) =>
  widget(y, `/Parent ${field} 0 R /AS /${shown} /AP << /N << /${state} 4 0 R /Off 4 0 R >> >>`)

/** A form with scripts, a password, a foreign note and a highlight; its second page is turned. */
const FORM = pdfOf({
  catalog: `/OpenAction ${SCRIPT} /AcroForm << /Fields [5 0 R 6 0 R 7 0 R 12 0 R 13 0 R 15 0 R 18 0 R] /DA (/Helv 12 Tf 0 g)
    /DR << /Font << /Helv << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >> >>`,
  objects: [
    streamOf('BT /Helv 12 Tf 2 5 Td (Oslo) Tj ET', '/Subtype /Form /BBox [0 0 200 20]'),
    widget(700, `/FT /Tx /T (city) /V (Oslo) /AP << /N 4 0 R >> /AA << /Fo ${SCRIPT} >>`),
    widget(660, '/FT /Tx /T (pin) /Ff 8192'),
    '<< /FT /Btn /T (size) /Ff 49152 /V /S /Kids [8 0 R 9 0 R 14 0 R] >>',
    choice(620, 'S', 'S'),
    choice(590, 'L', 'Off'),
    '<< /Type /Annot /Subtype /FreeText /Rect [300 700 500 720] /Contents (theirs) /DA (/Helv 12 Tf) >>',
    '<< /Type /Annot /Subtype /Highlight /Rect [60 768 100 784] /QuadPoints [60 784 100 784 60 768 100 768] /C [1 1 0] >>',
    widget(550, '/FT /Ch /T (mood) /Ff 393216 /Opt [(very good) (good)] /V (own words)'),
    widget(520, '/FT /Ch /T (list) /Opt [(a) (b)] /MK << /BG [1 0 0] >>'),
    widget(490, '/Parent 7 0 R'),
    '<< /FT /Btn /T (pay) /V /Card /Kids [16 0 R 17 0 R] >>',
    choice(460, 'Card', 'Card', 15),
    choice(430, 'Cash', 'Off', 15),
    widget(400, '/FT /Tx'),
  ],
  pages: [
    {
      lines: ['登记表'],
      entries:
        '/Annots [5 0 R 6 0 R 8 0 R 9 0 R 10 0 R 11 0 R 12 0 R 13 0 R 14 0 R 16 0 R 17 0 R 18 0 R]',
    },
    { lines: ['附页'], entries: '/Rotate 90' },
    ...Array.from({ length: 28 }, () => ({ lines: ['附页'] })),
  ],
})

/** An XFA form has the values a second time, in the part "datasets". */
const xfaForm = (xfa: string) =>
  pdfOf({
    catalog: `/AcroForm << /Fields [6 0 R 7 0 R] /DA (/Helv 12 Tf 0 g) /XFA ${xfa} >>`,
    objects: [
      streamOf('', '/Subtype /Form /BBox [0 0 200 20]'),
      streamOf(
        Buffer.from(
          '<data><page>1</page><work><city>Rome</city></work><home><city>Oslo</city></home><size>L</size><姓名>Jörg 张三</姓名></data>',
        ).toString('latin1'),
      ),
      widget(700, '/FT /Tx /T (page.home.city) /Ff 33554432 /V (Oslo) /RV (<p>Oslo</p>)'),
      '<< /FT /Btn /T (size) /Ff 49152 /V /L /Kids [8 0 R 9 0 R] >>',
      choice(620, 'S', 'Off'),
      choice(590, 'L', 'L'),
    ],
    pages: [{ lines: ['登记表'], entries: '/Annots [6 0 R 8 0 R 9 0 R]' }],
  })

const { workspace, client } = await shareClient({ platform: 'win32', signedIn: true })
const office = await showOffice(workspace, client)

/**
 * Evaluates to undefined while nothing matches, which differs from an empty input. The selector
 * lands between single quotes, so quotes within it must be double.
 */
const shownValue = (doc: OfficeDocument, selector: string) =>
  doc.editor.run(`document.querySelector('${selector}')?.value`)
const shows = (doc: OfficeDocument, selector: string, value: unknown) =>
  expect.poll(() => shownValue(doc, selector)).toBe(value)
const isDirty = (doc: OfficeDocument, state: boolean) => expect.poll(doc.isDirty).toBe(state)
const startsWith = (file: Buffer, start: Buffer) => file.subarray(0, start.length).equals(start)
/**
 * In latin1 each byte becomes one character, so patterns can also run over binary streams. It cuts
 * by length alone; that the bytes before are untouched is for `startsWith` to show.
 */
const appended = (doc: OfficeDocument, original: Buffer) =>
  doc.read().subarray(original.length).toString('latin1')

async function click(doc: OfficeDocument, selector: string) {
  await doc.editor.waitFor(`!!document.querySelector('${selector}')?.checkVisibility()`)
  await doc.click(selector)
}

/**
 * Selects what is there first, so that the typed text replaces it and isn't added to it.
 * `select()` exists on inputs and text areas; a list takes `choose`.
 */
async function fill(doc: OfficeDocument, selector: string, text: string) {
  await click(doc, selector)
  await doc.editor.run(`document.querySelector('${selector}').select()`)
  await doc.type(text)
}

/**
 * A value set by script fires no event, so the input event that a person's choice would cause is
 * sent by hand. It bubbles, which lets a listener on an ancestor see it too.
 */
const choose = (doc: OfficeDocument, selector: string, value: string) =>
  doc.editor.run(`Object.assign(document.querySelector('${selector}'), { value: '${value}' })
    .dispatchEvent(new Event('input', { bubbles: true }))`)

/**
 * Leaving the field ends the entry. The page counts as reached when its text layer holds a span,
 * so this works for pages with text.
 */
async function goToPage(doc: OfficeDocument, page: number) {
  await fill(doc, '.page-number', String(page))
  await doc.editor.run(`document.querySelector('.page-number').blur()`)
  await doc.editor.waitFor(`!!document.querySelector('[data-page="${page}"] .textLayer span')`)
}

/**
 * Leaves the cursor in the new note, so a test can save or type on while the note is still being
 * written.
 */
async function addNote(doc: OfficeDocument, page: number, text: string) {
  await click(doc, '.note-tool')
  await click(doc, `[data-page="${page}"] .note-layer`)
  await doc.type(text)
}

test('reading, an empty note and the scripts of the document change nothing', async () => {
  const doc = await office.open(office.write('form.pdf', FORM))
  await click(doc, '[name=city]')
  await addNote(doc, 1, ' ')
  expect(await doc.isDirty()).toBe(false)
  expect(await doc.save()).toBe(true)
  expect(doc.read()).toEqual(FORM)
  expect(await shownValue(doc, '[name=city]')).toBe('Oslo')
})

test('fields are appended to the file, save after save, and are there when it opens again', async () => {
  const original = sample('sample.pdf')
  let doc = await office.open(office.write('sample.pdf', original))
  await fill(doc, '[name=name]', '张三')
  await isDirty(doc, true)
  expect(await doc.save()).toBe(true)
  await isDirty(doc, false)

  // Ticked and unticked again, the box is as it was saved. So being dirty means to differ from the
  // last save, not to have been touched.
  await click(doc, '[name=receipts]')
  await isDirty(doc, true)
  await click(doc, '[name=receipts]')
  await isDirty(doc, false)
  await click(doc, '[name=receipts]')
  await fill(doc, '[name=reason]', '拜访客户\nin Oslo')
  await choose(doc, '[name=department]', '市场部')
  expect(await doc.save()).toBe(true)
  expect(startsWith(doc.read(), original)).toBe(true)
  // This form asked readers to draw its fields themselves, which loses the Chinese text.
  expect(appended(doc, original)).toMatch(/\/AcroForm(?!.*NeedAppearances)/s)

  doc = await office.open(doc.file)
  await shows(doc, '[name=name]', '张三')
  await shows(doc, '[name=reason]', '拜访客户\nin Oslo')
  await shows(doc, '[name=department]', '市场部')
  expect(await doc.editor.run(`document.querySelector('[name=receipts]').checked`)).toBe(true)
  expect(await doc.isDirty()).toBe(false)
})

test('what was typed outlives its page leaving the view, and Chinese text gets an appearance', async () => {
  const doc = await office.open(office.write('form.pdf', FORM))
  await fill(doc, '[name=city]', '上海')
  // By object number, since the buttons of a group share one name: 9R is the button L of "size",
  // 17R is Cash of "pay", and 18R is a field without a name.
  await click(doc, '[data-element-id="9R"]')
  await click(doc, '[data-element-id="17R"]')
  await fill(doc, '[data-element-id="18R"]', 'nameless')
  // The stored value isn't among the options in /Opt. The list has to show it all the same, or it
  // would display a choice that the file doesn't hold.
  const mood = `document.querySelector('[name=mood]').selectedOptions[0].textContent`
  expect(await doc.editor.run(mood)).toBe('own words')
  await choose(doc, '[name=mood]', 'very good')
  await choose(doc, '[name=list]', 'b')
  // Goes on to page 4, 7, 10 and so on until the input of page 1 is gone from the DOM. While it is
  // there its text is truthy, so the loop ends when the lookup finds no element; the 30 pages of
  // the form leave room for that.
  for (let page = 4; await shownValue(doc, '[name=city]'); page += 3) await goToPage(doc, page)
  await goToPage(doc, 1)
  await shows(doc, '[name=city]', '上海')
  await shows(doc, '[name=mood]', 'very good')

  expect(await doc.save()).toBe(true)
  // The Chinese value is drawn as an image mask, as the Helvetica of the form has no such
  // characters.
  expect(appended(doc, FORM)).toContain('/ImageMask true')
  // The background of the field "list": its /BG [1 0 0] becomes `1 0 0 rg`, filled over the 200 by
  // 20 points of its /Rect.
  expect(appended(doc, FORM)).toMatch(/^q 1 0 0 rg 0 0 200 20 re f Q/m)
  expect(appended(doc, FORM)).toContain('/V /L')
  expect(appended(doc, FORM)).toContain('/V /Cash')
  expect(appended(doc, FORM)).toContain('/V (nameless)')
  expect(appended(doc, FORM)).not.toContain('NeedAppearances')
})

// Works on page 2, which is turned by 90 degrees, so the place of a note has to survive a
// conversion on saving and another on opening.
test('a note is saved while it is being typed, and can later be changed, moved, deleted and brought back', async () => {
  const placeOf = (doc: OfficeDocument) =>
    doc.editor.run<number[]>(
      `(({ offsetLeft, offsetTop }) => [offsetLeft, offsetTop])(document.querySelector('.note'))`,
    )
  let doc = await office.open(office.write('form.pdf', FORM))
  await goToPage(doc, 2)
  await addNote(doc, 2, 'Check')
  await isDirty(doc, true)
  expect(await doc.save()).toBe(true)
  // No click comes before: the save must have left the cursor in the note for the text to become
  // 'Check 请核对'.
  await doc.type(' 请核对')
  await isDirty(doc, true)
  expect(await doc.save()).toBe(true)
  // Counts both words together: one /FreeText and one /ImageMask for the single note. If the
  // second save added a note beside the first, the sum would rise.
  expect(appended(doc, FORM).match(/\/FreeText|\/ImageMask/g)).toHaveLength(2)
  const [place, first] = [await placeOf(doc), doc.read()]

  doc = await office.open(office.write('noted.pdf', first))
  await goToPage(doc, 2)
  await shows(doc, '.note textarea', 'Check 请核对')
  expect(await placeOf(doc)).toEqual(place)
  await fill(doc, '.note textarea', '已核对')
  await client.evaluate(async ({ findFrame, user }) => {
    const { x, y } = await user.find(findFrame(/modules\/pdf/)!, '.note-grip')
    await user.press({ x, y })
    await user.moveTo({ x: x - 40, y: y + 20 })
    await user.release()
  })
  await expect.poll(() => placeOf(doc)).toEqual([place[0]! - 40, place[1]! + 20])
  expect(await doc.save()).toBe(true)
  expect(startsWith(doc.read(), first)).toBe(true)
  expect(appended(doc, first)).toContain('/ImageMask true')

  // A removed note stays in the DOM with an empty text: were the element gone, the value would be
  // undefined and not ''.
  await click(doc, '.note-remove')
  await shows(doc, '.note textarea', '')
  await doc.press('z', ['control'])
  await shows(doc, '.note textarea', '已核对')
  await click(doc, '.note-remove')
  expect(await doc.save()).toBe(true)
  expect(appended(doc, first)).toContain('/Annots []')
})

test("the menu's Reload keeps the draft; a save counts its offsets from the header", async () => {
  const original = Buffer.concat([Buffer.from('\ufeff'), FORM])
  const doc = await office.open(office.write('form.pdf', original))
  await fill(doc, '[name=city]', '上海')
  // The listener is set before the reload starts. Electron sends the event when the page objects
  // to being unloaded, and without `preventDefault` the page then stays. If it let itself be
  // reloaded, the promise would never settle and the test would time out.
  await client.evaluate(({ webContents }) => {
    const page = webContents.getAllWebContents().find(one => /modules\/pdf/.test(one.getURL()))!
    return new Promise<void>(resolve => page.once('will-prevent-unload', () => resolve()).reload())
  })
  expect(await doc.save()).toBe(true)
  expect(startsWith(doc.read(), original)).toBe(true)
  // The mark before the header takes three bytes in UTF-8, so an offset of 1000 means byte 1003 of
  // this file, where the word xref has to begin. An offset counted from the first byte of the file
  // would lead three bytes too far.
  const offset = Number(appended(doc, original).match(/startxref\s+(\d+)/)![1])
  expect(doc.read().toString('latin1', 3 + offset)).toMatch(/^xref/)
})

test('nothing is offered that a save would leave out', async () => {
  const doc = await office.open(office.write('form.pdf', FORM))
  await doc.editor.waitFor(`!!document.querySelector('[name=pin]')?.closest('[inert]')`)
  // Object 14 belongs to the group "size" but has neither a state nor an appearance, so there is
  // no name under which a choice of it could be saved.
  const bareButton = `document.querySelector('[data-element-id="14R"]')`
  expect(await doc.editor.run(`!!${bareButton}.closest('[inert]')`)).toBe(true)
  await doc.editor.run(`for (const one of document.querySelectorAll('.annotationLayer section'))
    one.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))`)
  expect(await doc.editor.run(`!!document.querySelector('.annotationEditorLayer, .note')`)).toBe(
    false,
  )
})

test('a new value replaces the formatted one and that of the XFA form, whose other values stay', async () => {
  const original = xfaForm('[(datasets) 5 0 R]')
  const doc = await office.open(office.write('xfa.pdf', original))
  // The field is called page.home.city. In the data, `home` stands beside `page` and not in it,
  // and there is another `city` under `work`, which must stay Rome.
  await fill(doc, '[name$=city]', 'Bergen')
  await click(doc, '[name=size]')
  expect(await doc.save()).toBe(true)
  expect(appended(doc, original)).toContain('/V (Bergen)')
  // /RV holds the old value with its formatting; left there, it would contradict the new /V.
  expect(appended(doc, original)).not.toContain('/RV')
  // Read as UTF-8 and not as latin1, since the element name 姓名 is kept in raw characters. In the
  // texts, characters outside ASCII come back as references: ö is &#xF6; and 张 is &#x5F20;.
  expect(String(doc.read().subarray(original.length))).toContain(
    '<work><city>Rome</city></work><home><city>Bergen</city></home><size>S</size><姓名>J&#xF6;rg &#x5F20;&#x4E09;</姓名>',
  )
})

test("fields of an XFA form show and change their own values, not others' of the same name", async () => {
  // None of the fields has a /V, so what they show comes from here. `date` occurs in two parents
  // and on its own; for guest.date there is no element, so it shows nothing and its new value
  // changes nothing here.
  const values =
    '<applicant><date>1 May</date></applicant><witness><date></date></witness><date>2 May</date>'
  const fields = ['applicant.date', 'witness.date', 'date', 'guest.date']
  const places = fields.map((_, index) => `${5 + index} 0 R`).join(' ')
  const original = pdfOf({
    catalog: `/AcroForm << /Fields [${places}] /DA (/Helv 12 Tf 0 g) /XFA [(datasets) 4 0 R] >>`,
    objects: [
      streamOf(`<xfa:datasets><xfa:data>${values}</xfa:data></xfa:datasets>`),
      ...fields.map((name, index) => widget(700 - 30 * index, `/FT /Tx /T (${name})`)),
    ],
    pages: [{ lines: ['登记表'], entries: `/Annots [${places}]` }],
  })
  const doc = await office.open(office.write('xfa.pdf', original))
  await doc.editor.waitFor(`!!document.querySelector('[name="guest.date"]')`)
  const shown = fields.map(name => shownValue(doc, `[name="${name}"]`))
  expect(await Promise.all(shown)).toEqual(['1 May', '', '2 May', ''])
  await fill(doc, '[name="date"]', '9 May')
  await fill(doc, '[name="guest.date"]', '3 May')
  expect(await doc.save()).toBe(true)
  expect(appended(doc, original)).toContain(values.replace('2 May', '9 May'))
})

// Either one stream for the whole XFA form, or parts of which none is called "datasets". Without
// that part the second copy of the values can't be kept in step, so the fields are inert, while
// notes don't depend on it.
test.each(['5 0 R', '[(template) 5 0 R]'])(
  'fields of the XFA form %s are locked, notes are saved',
  async xfa => {
    const original = xfaForm(xfa)
    const doc = await office.open(office.write('xfa.pdf', original))
    await doc.editor.waitFor(`!!document.querySelector('[name$=city]')?.closest('[inert]')`)
    await addNote(doc, 1, 'Check')
    expect(await doc.save()).toBe(true)
    expect(appended(doc, original)).toContain('/Contents (Check)')
  },
)

test('a preview has no inputs', async () => {
  const doc = await office.open(office.write('form.pdf', FORM), { mode: 'preview' })
  // Before anything is drawn there are no inputs either, so this waits until the foreign note is
  // on the page.
  await doc.editor.waitFor(`!!document.querySelector('.freeTextAnnotation')`)
  const inputs = '.pages :is(input, textarea, select), .note-tool, .qa-btn'
  expect(await doc.editor.run(`document.querySelectorAll('${inputs}').length`)).toBe(0)
})

test('a protected file that opens without a password takes what it permits', async () => {
  const doc = await office.open(office.write('protected.pdf', sample('fields-only.pdf')))
  expect(await doc.editor.run(`!!document.querySelector('.note-tool')`)).toBe(false)
  await fill(doc, '[name=name]', '李四')
  expect(await doc.save()).toBe(true)
  await shows(await office.open(doc.file), '[name=name]', '李四')
})

/** With a note, and a field for a signature. */
const contract = (signature = '') =>
  pdfOf({
    catalog: '/AcroForm << /SigFlags 3 /Fields [4 0 R 5 0 R] /DA (/Helv 12 Tf 0 g) >>',
    objects: [
      widget(700, '/FT /Tx /T (city)'),
      widget(660, `/FT /Sig /T (director) ${signature}`),
      '<< /Type /Annot /Subtype /FreeText /Rect [300 700 500 720] /Contents (ours) /T (Orvodesk) >>',
    ],
    pages: [{ lines: ['合同'], entries: '/Annots [4 0 R 5 0 R 6 0 R]' }],
  })
const SIGNED = contract('/V << /Type /Sig /ByteRange [0 9 20 9] /Contents <30> >>')

test.each([
  ['signed', SIGNED, '.lock-notice', true],
  ['still to be signed', contract(), '.note-tool', false],
])('a form that is %s takes values, and notes only before', async (_, original, tool, isLocked) => {
  const doc = await office.open(office.write('contract.pdf', original))
  await shows(doc, '.note textarea', 'ours')
  expect(await doc.editor.run(`!!document.querySelector('[inert] > .note')`)).toBe(isLocked)
  // Asks which of the two the page has: the notice takes the place of the tool once the form is
  // signed.
  expect(
    await doc.editor.run(`document.querySelector('.note-tool, .lock-notice').matches('${tool}')`),
  ).toBe(true)
  await fill(doc, '[name=city]', 'Oslo')
  expect(await doc.save()).toBe(true)
  expect(appended(doc, original)).toContain('/V (Oslo)')
})

test('a form with a damaged field can still be read', async () => {
  const damaged = Buffer.from(SIGNED)
  // Turns the header `5 0 obj` of the signature field into `9 0 obj`. The length stays, so the
  // offset of object 5 still leads there but finds another number. SIGNED itself is unchanged, as
  // `Buffer.from` copies.
  damaged.write('9', damaged.indexOf('5 0 obj'))
  expect((await office.tryOpen(office.write('damaged.pdf', damaged))).error).toBeUndefined()
})

test('a link leads within the document, never out of it; the search counts and steps', async () => {
  const doc = await office.open(office.write('sample.pdf', sample('sample.pdf')))
  await click(doc, '[data-internal-link] a')
  await shows(doc, '.page-number', '3')
  await doc.editor.waitFor(`document.activeElement.matches('[data-page="3"] .textLayer')`)
  expect(await doc.editor.run(`document.querySelectorAll('a[href^=http]').length`)).toBe(0)

  await doc.press('F', ['control'])
  await doc.editor.waitFor(`document.activeElement.matches('.search')`)
  await doc.type('发票')
  // The link has led to page 3, and the search lands on the last match and not the first. Enter
  // then wraps round to the first, on page 1, and Shift+Enter goes back over the same edge.
  await shows(doc, '.matches', '3/3')
  await doc.press('Enter')
  await shows(doc, '.matches', '1/3')
  await shows(doc, '.page-number', '1')
  await doc.press('Enter', ['shift'])
  await shows(doc, '.matches', '3/3')
  await doc.type('无')
  await shows(doc, '.matches', '0/0')
})

test('Chinese text in a font that is not embedded can be selected and sent', async () => {
  const doc = await office.open(office.write('form.pdf', FORM))
  await office.page.run(`document.querySelector('#overlays-selection').click()`)
  const line = '[data-page="1"] .textLayer span'
  await doc.editor.waitFor(
    `window.orvoOfficeSelectionController && !!document.querySelector('${line}')`,
  )
  await doc.editor.run(`{
    const line = document.querySelector('${line}')
    line.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    getSelection().selectAllChildren(line)
    line.dispatchEvent(new PointerEvent('pointerup', { bubbles: true }))
  }`)
  await click(doc, '.file-selection__actions button')
  await expect
    .poll(() => office.page.run('sample.overlays.events.at(-1)'))
    .toMatchObject({ request: { selection: { text: '登记表' } } })
})

test('a page that takes a second to draw opens, though its view is still out of sight', async () => {
  const lines = Array(20_000).fill('本季度各地区的销售额均有增长，详见附表。')
  await office.open(office.write('slow.pdf', pdfOf({ pages: [{ lines }] })))
})

test('a selection that is dragged past the edge of the page stays in its line', async () => {
  await office.call('configure', { surface: 'right-panel', pdfInitialZoom: 'actual-size' })
  const doc = await office.open(office.write('long.pdf', largePdf(1)))
  const line = '.textLayer span:nth-of-type(3)'
  await doc.editor.waitFor(`!!document.querySelector('${line}')?.checkVisibility()`)
  // The button stays down after this, so the moves that follow drag the selection.
  const { x, y } = await client.evaluate(async ({ findFrame, user }, line) => {
    const middle = await user.find(findFrame(/modules\/pdf/)!, line)
    await user.press(middle)
    return middle
  }, line)
  const moveTo = (x: number) => client.evaluate(({ user }, place) => user.moveTo(place), { x, y })
  await doc.editor.waitFor(`document.querySelector('${line}').contains(getSelection().anchorNode)`)
  await moveTo(x + 100)
  await doc.editor.waitFor('!!getSelection().toString()')
  await moveTo(x + 530)
  await client.evaluate(({ user }) => user.release())
  // `.` matches no line break, so a second line in the selection fails; one break at the end is
  // allowed.
  expect(await doc.editor.run('getSelection().toString()')).toMatch(/^.+\n?$/)
})

test('page and zoom return after a task switch and a reload; a fresh open has the configured zoom', async () => {
  await office.call('configure', { surface: 'right-panel', pdfInitialZoom: 'actual-size' })
  const doc = await office.open(office.write('long.pdf', largePdf()))
  await shows(doc, 'select', '100%')
  await goToPage(doc, 120)
  await doc.editor.run(
    `Object.assign(document.querySelector('select'), { value: '150%' }).onchange()`,
  )
  // A reload gives the page a new `window`, so the mark is lost. Without it the wait below could
  // be satisfied by the old page, which is ready as well.
  await doc.editor.run('window.isOld = true')
  await client.evaluate(({ webContents }) =>
    webContents
      .getAllWebContents()
      .find(one => /modules\/pdf/.test(one.getURL()))!
      .reload(),
  )
  await doc.editor.waitFor(
    `!window.isOld && !!document.querySelector('html[data-pdf-ready=true] select')`,
  )
  await shows(doc, 'select', '150%')
  await shows(doc, '.page-number', '120')

  // Opens the same resource in a new view. The result takes over the rest of `doc`, but its
  // `editor` and `viewId` belong to the new view.
  const reopen = async () => {
    const { resourceId } = doc
    const look = { kind: 'pdf', mode: 'edit', surface: 'right-panel' }
    const { viewId } = await office.call('open', { resourceId, ...look })
    await office.call('layout', { viewId, bounds: { x: 500, y: 0, width: 500, height: 600 } })
    const editor = await client.page(/modules\/pdf/)
    await editor.waitFor(`!!document.querySelector('html[data-pdf-ready=true] select')`)
    return { ...doc, editor, viewId }
  }
  // While the old frame is there, looking for the editor by its address could find that one in
  // place of the new.
  const isGone = () =>
    expect.poll(() => client.evaluate(({ findFrame }) => !findFrame(/modules\/pdf/))).toBe(true)
  // A release for a task switch keeps page and zoom for the next view; the close further down lets
  // them go.
  expect((await office.call('releaseForTaskSwitch', doc.viewId)).succ).toBe(true)
  await isGone()
  const resumed = await reopen()
  await shows(resumed, 'select', '150%')
  await shows(resumed, '.page-number', '120')

  await office.call('close', resumed.viewId)
  await isGone()
  const fresh = await reopen()
  await shows(fresh, 'select', '100%')
  await shows(fresh, '.page-number', '1')
  await office.call('close', fresh.viewId)
})

// The second has a whole document before the unfinished object. It must be refused, not opened as
// it was before the update.
test.each([
  ['cut off', sample('sample.pdf').subarray(0, -200), 'DOCUMENT_CORRUPTED'],
  ['cut off in an update', Buffer.concat([FORM, Buffer.from('5 0 obj\n<<')]), 'DOCUMENT_CORRUPTED'],
  ['locked by a password', sample('password.pdf'), 'DOCUMENT_ENCRYPTED'],
  ['no PDF', Buffer.from('<html>'), 'DOCUMENT_TYPE_MISMATCH'],
])('a file that is %s fails', async (_, bytes, code) => {
  expect((await office.tryOpen(office.write('bad.pdf', bytes))).error).toBe(code)
})
