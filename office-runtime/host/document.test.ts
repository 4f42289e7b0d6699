/*
 * Tests how an open document deals with its page and with changes on disk. The file is real and
 * lies in a scratch folder, while the page is an event emitter whose script calls and reloads are
 * mocks. Time is faked, so limits pass at once, but file access still takes real time. Events
 * emitted on the page play the crash, the key press, the refused reload and the ready status.
 */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { BrowserWindow, dialog, type WebContents } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  DOCUMENT_USE,
  type DocumentUse,
  OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL,
} from '../../app/src/documents/office-preview/editor-channels'
import { scratchFolder } from '../../app/src/lib/scratch-folder.fixture'
import { fieldsOf } from '../../app/src/lib/values'
import { zipOf } from '../package/archives.fixture'
import { type OpenBackend, passBytes } from './backend'
import { openDocument } from './document'
import { ANSWER_LIMIT_MS, PATIENCE_MS } from './page-calls'

// Vitest hoists this above the imports, so `./document` gets the mock as well. By default there
// are no windows; a test that needs one supplies it.
vi.mock('electron', () => ({
  app: { getLocale: () => 'en' },
  dialog: { showMessageBox: vi.fn() },
  BrowserWindow: { getAllWindows: vi.fn(() => []) },
}))

const win = { isVisible: () => true, isMinimized: () => false } as BrowserWindow
const ARCHIVE = await zipOf({ a: 'b' })
const DISCARD = { response: 1, checkboxChecked: false }

/** Its page answers only when the test lets it. */
function open(name = 'a.md', openBackend: OpenBackend = passBytes) {
  const filePath = path.join(scratchFolder(), name)
  fs.writeFileSync(filePath, 'old')
  // All script calls share this one promise, so a single answer settles them all, and without one
  // the page seems to hang.
  const answer = Promise.withResolvers()
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isCrashed: () => false,
    isFocused: vi.fn(() => false),
    getBackgroundThrottling: () => false,
    setBackgroundThrottling() {},
    executeJavaScript: vi.fn((_script: string): Promise<unknown> => answer.promise),
    reload: vi.fn(),
  })
  const options = { filePath, editable: true, openBackend }
  const document = openDocument(page as unknown as WebContents, options)
  return { document, filePath, page, answer: answer.resolve }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a page that is loaded again never gets the content from before the saves', async () => {
  const { document } = open()
  // Passing through `describe` each time shows whether the content is read anew or kept from the
  // opening.
  const shown = async () =>
    Buffer.from(fieldsOf(await document.describe()).content as Uint8Array).toString()
  expect(await shown()).toBe('old')
  expect(await document.write(new TextEncoder().encode('new'))).toEqual({})
  expect(await shown()).toBe('new')
})

test('a page that refuses to be loaded again keeps its draft, which never goes over what others wrote', async () => {
  const { document, filePath, page, answer } = open()
  await document.describe()
  // The file changes after the page got its content, so the later write is based on an outdated
  // version.
  fs.writeFileSync(filePath, 'theirs')
  answer(true)
  // Electron emits this event when a page's unload handler objects, so the reload is asked for but
  // doesn't happen.
  page.reload.mockImplementation(() => void page.emit('will-prevent-unload'))
  await vi.waitFor(() => expect(page.reload).toHaveBeenCalled())
  expect(await document.write(new TextEncoder().encode('mine'), true)).toEqual({
    error: 'conflict',
  })
})

test('a page is loaded again once the file is whole and the page agrees, and hides its model meanwhile', async () => {
  const agent = {}
  const { document, filePath, page } = open('a.docx', async source => ({
    ...(await passBytes(source)),
    agent,
  }))
  // The page agrees just when it is told that the user is elsewhere. Any other script,
  // `isIdle(true)` included, gets false.
  page.executeJavaScript.mockImplementation(async script => script.endsWith('isIdle(false)'))
  await document.describe()
  const view = { webContents: page, getVisible: () => false }
  const window = { ...win, isFocused: () => true, contentView: { children: [view] } }
  vi.mocked(BrowserWindow.getAllWindows).mockReturnValue([window as unknown as BrowserWindow])
  const looks = async () => {
    // Twenty steps of 500 ms make ten seconds of fake time. The real read in each step gives the
    // document's own file access a chance to finish.
    for (let count = 0; count < 20; count++) {
      await vi.advanceTimersByTimeAsync(500)
      await fs.promises.readFile(filePath) // takes real time, as the look does
    }
  }

  // An empty file and an archive without its last 30 bytes, which include the zip's end record,
  // both look like a write that is still under way.
  for (const unfinished of [Buffer.alloc(0), ARCHIVE.subarray(0, -30)]) {
    fs.writeFileSync(filePath, unfinished)
    await looks()
  }
  // Now the file is whole, but the user is in the page, so it still must not be reloaded and the
  // model stays available.
  page.isFocused.mockReturnValue(true)
  fs.writeFileSync(filePath, ARCHIVE)
  await looks()
  expect(page.reload).not.toHaveBeenCalled()
  expect(document.agent()).toBe(agent)

  page.isFocused.mockReturnValue(false)
  await vi.waitFor(() => expect(page.reload).toHaveBeenCalled())
  const use: DocumentUse = {}
  // The listener fills in the object it is given. Between the reload and the ready status there is
  // no model, and `mayBegin` is the promise to wait for.
  page.emit(DOCUMENT_USE, use)
  expect([document.agent(), use.mayBegin]).toEqual([undefined, expect.any(Promise)])
  expect(await document.describe()).toHaveProperty('content', ARCHIVE)
  page.emit('ipc-message', {}, OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL.name, { state: 'ready' })
  await use.mayBegin
  expect(document.agent()).toBe(agent)
})

test.each(['an agent writes', 'the user types'])(
  'a page that has agreed to be loaded again is asked anew when %s meanwhile',
  async what => {
    let version = 0
    const { document, filePath, page } = open('a.md', async source => ({
      ...(await passBytes(source)),
      version: () => version,
    }))
    const answerIdle = vi.fn(async () => true)
    page.executeJavaScript.mockImplementation(answerIdle)
    // Just the first answer is accompanied by a change, which makes that consent outdated. The
    // second question meets a quiet page, hence exactly two calls before the reload.
    answerIdle.mockImplementationOnce(async () => {
      if (what === 'an agent writes') version++
      else page.emit('input-event', {}, { type: 'rawKeyDown' })
      return true
    })
    await document.describe()
    fs.writeFileSync(filePath, 'theirs')
    await vi.waitFor(() => expect(page.reload).toHaveBeenCalled())
    expect(answerIdle).toHaveBeenCalledTimes(2)
  },
)

test('a save fails as soon as the page crashes', async () => {
  const { document, page } = open()
  // The page never answers and no time is advanced, so the crash event alone must reject the save.
  const saving = document.saveChanges()
  page.emit('render-process-gone')
  await expect(saving).rejects.toThrow('gone')
})

test('a save waits for as long as the user thinks about its question', async () => {
  const { document, answer } = open()
  const choice = Promise.withResolvers<boolean>()
  const saving = document.saveChanges()
  const asking = document.serve(() => choice.promise)
  // More than three times the answer limit passes while the question is open, and the save must
  // survive it. The page answers only after the user has chosen.
  await vi.advanceTimersByTimeAsync(3.5 * ANSWER_LIMIT_MS)
  choice.resolve(true)
  await asking
  answer(true)
  expect(await saving).toBe(true)
})

test('the user can soon give up a document whose page hangs', async () => {
  vi.mocked(dialog.showMessageBox).mockResolvedValue(DISCARD)
  const closing = open().document.requestClose(win)
  // The page gives no answer, so once the patience runs out the mocked dialog decides, and its
  // response 1 means discarding.
  await vi.advanceTimersByTimeAsync(PATIENCE_MS)
  expect(await closing).toBe('discard')
})
