/** The selection host between a played owner page and a played toolbar. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createMessageHandlers } from '../../../lib/message-handlers'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import type { OfficeViewRecord } from '../contracts'
import { createSelectionHost } from './selection-host'
import { createSelectionImages } from './selection-image'

/**
 * Drives the selection host through its message channels and its own methods, with plain objects
 * in place of the page, the frame and the owner. Most tests submit a choice, let the frame answer
 * with a prepared snapshot, and then look at what the submitter was answered and what the owner
 * was told. The rest cover refused menus, loading again, and how pictures are stored and swept.
 */
const NAMES =
  'toolbar close placeholder cancel stop submit loading pendingBackend unavailable done failed cancelled stale'
const LABELS = Object.fromEntries(NAMES.split(' ').map(name => [name, name]))
const EDIT = { label: 'Edit', prompt: 'Do: {userInstruction}.' }
/**
 * The blanks at both ends must be trimmed. The dollar signs are patterns that String.replace would
 * expand in a replacement string, so they show whether the instruction is inserted literally.
 */
const CHOICE = { selectionId: 's', index: 0, label: 'Edit', instruction: " $& $' " }
const TEXT = { selectionId: 's', type: 'text', text: 'words', anchor: { from: 1, to: 6 } }
const PNG = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 1])
const sha256 = (content: string | Buffer) => createHash('sha256').update(content).digest('hex')

/**
 * Attaches one view and gives it a valid menu. The snapshot is what the frame answers when the
 * host runs a script in it; the page's own executeJavaScript is a separate mock, which counts the
 * installations.
 */
function setUp(fileName = 'Note.txt', snapshot: object = TEXT) {
  const channels = new Map<string, (event: object, payload: unknown) => unknown>()
  // Registering a handler just stores it under its channel name, so that call can look it up and
  // run it.
  const ipc = { handle: channels.set.bind(channels) }
  const folder = scratchFolder()
  const images = createSelectionImages(folder)
  const handlers = createMessageHandlers(ipc as never)
  const host = createSelectionHost({ handlers, images, installScript: () => '' })
  const frame = {
    routingId: 1,
    detached: false,
    isDestroyed: () => false,
    send: vi.fn(),
    executeJavaScript: vi.fn(async () => snapshot),
  }
  const page = { mainFrame: frame, isDestroyed: () => false, executeJavaScript: vi.fn() }
  const told = vi.fn()
  const view = { viewId: 'v', resourceId: 'r', fileName, state: 'ready', desiredVisible: true }
  const record = {
    ...view,
    page,
    owner: { frame },
    onSelectionEvent: told,
  } as unknown as OfficeViewRecord
  host.attach(record, path.join(folder, fileName))

  // Plays a message from the document's page. It comes from the main frame unless a test passes
  // another sender.
  const call = async (name: string, payload: unknown, senderFrame: object = frame) =>
    channels.get(`orvo-office-selection:${name}`)!({ sender: page, senderFrame }, payload)
  // The same menu stands under five extensions, so the file name alone decides which entry is
  // read. The fields come last and can replace the labels.
  const configure = (fields?: object, menu: unknown = [EDIT]) => {
    const menus = { txt: menu, md: menu, xlsx: menu, docx: menu, pdf: menu }
    const input = { menus, labels: LABELS, supportsImageSelection: true, ...fields }
    return host.configure('v', input, 'light')
  }
  configure()
  // The request in the latest event the owner was told of; undefined while there was none.
  const request = () => told.mock.lastCall?.[0].request
  return { host, record, frame, told, call, configure, request, folder, images }
}

// Each menu breaks a single rule. The first has EDIT and 16 letters, 17 entries against a limit of
// 16; the long label has 33 characters against 32. The repeated label comes with a prompt without
// a mark, so that nothing but the label is at fault.
test.each([
  ['17 entries', {}, [EDIT, ...Array.from('abcdefghijklmnop', label => ({ label, prompt: 'p' }))]],
  ['a long label', {}, [{ ...EDIT, label: 'x'.repeat(33) }]],
  ['one label twice', {}, [EDIT, { ...EDIT, prompt: 'p' }]],
  ['no place for the instruction', {}, [{ ...EDIT, prompt: 'p' }]],
  ['two places for it', {}, [{ ...EDIT, prompt: EDIT.prompt.repeat(2) }]],
  ['a place for it in a shortcut', {}, [EDIT, { ...EDIT, label: 'Other' }]],
  ['an empty required label', { labels: { ...LABELS, stale: '' } }, [EDIT]],
])('a menu with %s hides the toolbar', (_fault, fields, menu) => {
  const { configure, frame } = setUp()
  expect(configure(fields, menu)).toBe(false)
  // A refused menu still sends a configuration, an empty and inactive one, so a toolbar that is
  // already there goes away.
  expect(frame.send.mock.lastCall![1].config).toMatchObject({ actions: [], active: false })
})

test('a page that was loaded again gets its toolbar again', async () => {
  const { host, record } = setUp()
  await host.ready('v')
  // The first run belongs to setUp, the second to ready.
  expect(record.page.executeJavaScript).toHaveBeenCalledTimes(2)
})

test('a request carries the literal instruction, and stays the only one until it is completed', async () => {
  const { host, call, configure, request, told } = setUp('Note.MARKDOWN')
  configure({ supportsSelectionAnalytics: true })
  // Both are sent before either is answered, so the second meets a submission that is still in
  // flight.
  const [first, second] = await Promise.all([call('submit', CHOICE), call('submit', CHOICE)])
  const { requestId } = request()
  expect([first, second]).toEqual([{ succ: true, requestId }, { succ: false }])
  expect(request()).toMatchObject({
    fileName: 'Note.MARKDOWN',
    extension: 'md',
    prompt: "Do: $& $'.",
    selection: { ...TEXT, rangeLabel: '', originalHash: sha256('words') },
    capabilities: { replace: true },
  })
  expect(told.mock.calls[0]![0]).toMatchObject({ eventId: requestId, fileType: 'markdown' })

  // An id that does not match leaves the request open, which the successful completion below
  // depends on.
  expect(await call('cancel', 'other')).toEqual({ succ: false })
  const complete = (status: string) => host.complete('v', { requestId, status })
  // The statuses are tried in order on one request: an unknown one does not end it, the first
  // 'sent' does, and the second finds nothing left to complete.
  expect(['unknown', 'sent', 'sent'].map(complete)).toEqual([false, true, false])
})

type Played = ReturnType<typeof setUp>

test.each<[string, (played: Played) => unknown]>([
  ['a cancel', ({ call }) => call('cancel', '')],
  ['a required login', ({ configure }) => configure({ requiresLogin: true })],
  ['closing the view', ({ host }) => host.detach('v')],
  [
    'a slide show',
    ({ host, record }) => {
      record.playback = {}
      host.sync('v', 'light')
    },
  ],
])('%s during the snapshot wins over the submission', async (_cause, interrupt) => {
  const played = setUp()
  const answer = played.call('submit', CHOICE)
  // The submission is not awaited yet, so the interruption comes before its snapshot has been
  // dealt with.
  interrupt(played)
  expect(await answer).toEqual({ succ: false })
  // The list must match in length too: one cancel event, and no request before or after it.
  expect(played.told.mock.calls).toMatchObject([[{ type: 'cancel', viewId: 'v' }]])
})

// The three submissions fail for different reasons: a sender with another routing id, a label that
// differs from the one at its index, and a missing login. Only the last one tells the owner
// anything.
test('nothing is read for a child frame, a changed menu or a user who must sign in', async () => {
  const { call, configure, frame, told } = setUp()
  await call('submit', CHOICE, { ...frame, routingId: 2 })
  await call('submit', { ...CHOICE, label: 'Other' })
  configure({ requiresLogin: true })
  await call('submit', CHOICE)
  expect(frame.executeJavaScript).not.toHaveBeenCalled()
  expect(told.mock.calls).toEqual([[{ type: 'login', viewId: 'v', resourceId: 'r' }]])
})

/**
 * Rows and columns count from 0. Columns 0 to 701 are A to ZZ, so 701 is ZZ and 702 is AAA, and
 * row 1 is shown as 2: the label becomes ZZ2:AAA2.
 */
const range = { startRow: 1, startColumn: 701, endRow: 1, endColumn: 702 }
const cells = [
  [
    { value: 'a', column: 701, row: 1, style: 1 },
    { row: 1, column: 702 },
  ],
]
/**
 * The sheet's name contains an exclamation mark itself, so the name has to end at the last one in
 * the label. Cutting at the first would lose 'There'.
 */
const sheet = (...ranges: object[]) => ({
  selectionId: 's',
  type: 'cells',
  text: JSON.stringify({ ranges }),
  anchor: { sheetId: 'one' },
  rangeLabel: 'Hi!There!A1',
})
const picture = (dataUrl = `data:image/png;base64,${PNG.toString('base64')}`) => ({
  ...TEXT,
  type: 'image',
  image: { mimeType: 'image/png', dataUrl },
})

test('a sheet region is hashed in the form in which the sheets editor returns it', async () => {
  // The user selected down to row 900, but content lies in row 1 alone. The anchor keeps both:
  // range is the part with content, selectionRange is what was selected.
  const selectionRange = { ...range, endRow: 900 }
  const { call, request } = setUp(
    'a.xlsx',
    sheet({ range: selectionRange, contentRange: range, cells }),
  )
  await call('submit', CHOICE)
  // The hashed form has a fixed set and order of fields. The style is dropped, and whatever a cell
  // lacks becomes null, so the empty second cell is written out in full.
  const text =
    '[[{"row":1,"column":701,"value":"a","formula":null,"richText":null},{"row":1,"column":702,"value":null,"formula":null,"richText":null}]]'
  const shared = { anchor: { sheetId: 'one', range, selectionRange }, originalHash: sha256(text) }
  expect(request().selection).toMatchObject({
    ...shared,
    writeTargets: [{ ...shared, selectionId: 's:0', text, rangeLabel: 'Hi!There!ZZ2:AAA2' }],
  })
})

// The text is one character over MAX_SELECTION. In the sheets, two rows are claimed but one is
// given, column 702 comes before 701, or the content reaches column 702 while the selection ends
// at 701. The line break matters because Node's base64 decoder skips it, so decoding alone would
// not notice.
test.each([
  ['too much text', 'a.txt', { ...TEXT, text: 'x'.repeat(64_001) }],
  ['another selection', 'a.txt', { ...TEXT, selectionId: 'other' }],
  ['21 regions', 'a.xlsx', sheet(...Array(21).fill({ range, cells }))],
  ['a missing row', 'a.xlsx', sheet({ range: { ...range, endRow: 2 }, cells })],
  ['cells out of place', 'a.xlsx', sheet({ range, cells: [cells[0]!.toReversed()] })],
  [
    'content outside',
    'a.xlsx',
    sheet({ range: { ...range, endColumn: 701 }, contentRange: range, cells }),
  ],
  ['a picture in a PDF', 'a.pdf', picture()],
  ['a line break in a picture', 'a.docx', picture(`${picture().image.dataUrl}\n`)],
  ['a picture that is no PNG', 'a.docx', picture('data:image/png;base64,AAAAAAAAAAAA')],
])('%s is refused, and blocks no later request', async (_fault, fileName, snapshot) => {
  const { call, told, frame } = setUp(fileName, snapshot)
  expect(await call('submit', CHOICE)).toEqual({ succ: false })
  expect(told).not.toHaveBeenCalled()
  // With a good snapshot the same view can submit again, so the refused attempt no longer counts
  // as in flight.
  frame.executeJavaScript.mockResolvedValue(TEXT)
  expect(await call('submit', CHOICE)).toMatchObject({ succ: true })
})

test('a picture of the largest size outlives its view as a file', async () => {
  // Buffer.concat fills up to the given length with zeros. These 20 MiB make 27,962,028 base64
  // characters, which with the prefix stay below MAX_IMAGE_URL_LENGTH.
  const bytes = Buffer.concat([PNG], 20 * 1024 * 1024)
  const { call, host, request } = setUp(
    'a.docx',
    picture(`data:image/png;base64,${bytes.toString('base64')}`),
  )
  await call('submit', CHOICE)
  const { selection, capabilities } = request()
  host.detach('v')
  expect(sha256(fs.readFileSync(selection.image.localPath))).toBe(sha256(bytes))
  // For a picture the hash covers the decoded bytes, not the text that came with it, and replacing
  // is not offered.
  expect([selection.originalHash, capabilities.replace]).toEqual([sha256(bytes), false])
})

test('a picture whose request is cancelled while it is stored is removed', async () => {
  const { call, folder, images } = setUp('a.docx', picture())
  // The original is taken out before the property is replaced; otherwise the wrapper would call
  // itself.
  const { saveSelectionImage } = images
  // The promise returned inside finally is awaited, so the cancel is through before the host
  // learns that the picture is stored.
  images.saveSelectionImage = bytes => saveSelectionImage(bytes).finally(() => call('cancel', ''))
  expect(await call('submit', CHOICE)).toEqual({ succ: false })
  expect(fs.readdirSync(folder)).toEqual([])
})

test.skipIf(process.platform === 'win32')(
  'the first picture sweeps only expired folders of earlier runs (needs POSIX)',
  async () => {
    const folder = scratchFolder()
    const at = (end: string) => path.join(folder, `orvo-office-selection-image-${end}`)
    // The swept name has six characters after the prefix, 'toolong' has seven. 'young1' has the
    // right form but keeps its present time.
    for (const end of ['zOld01', 'young1', 'toolong']) fs.mkdirSync(at(end))
    fs.writeFileSync(at('afile1'), '')
    fs.symlinkSync(at('toolong'), at('alink1'))
    // lutimes changes the link itself, not the folder it points to. One second after the epoch
    // makes these four entries old.
    for (const end of ['zOld01', 'toolong', 'afile1', 'alink1']) fs.lutimesSync(at(end), 1, 1)

    const { image } = await createSelectionImages(folder).saveSelectionImage(PNG)
    // The sweep may still be running when the save resolves, so its effect is polled for.
    await expect.poll(() => fs.existsSync(at('zOld01'))).toBe(false)
    // Four of the five prepared entries remain, and the save added one.
    expect(fs.readdirSync(folder)).toHaveLength(5)
    expect(fs.statSync(image.localPath).mode & 0o777).toBe(0o600)
  },
)
