/** Makes the views of all editors and answers their pages. A page reaches only its own document. */
import { pathToFileURL } from 'node:url'
import { app, dialog, ipcMain, type WebContents, WebContentsView } from 'electron'
import { whileAsking } from '../../app/src/documents/office-preview/draft-question'
import { OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL } from '../../app/src/documents/office-preview/editor-channels'
import type { ThemeResolver } from '../../app/src/documents/office-preview/manager/office-runtime'
import { textLabels } from '../../app/src/documents/office-preview/text-editor/labels'
import { confinePage, OFFICE_PARTITION } from '../../app/src/documents/office-preview/view-slot'
import { isSameFrame, topFrame } from '../../app/src/lib/frames'
import { createMessageHandlers, type Sender } from '../../app/src/lib/message-handlers'
import type { Unchecked } from '../../app/src/lib/messages'
import { textOf } from '../../app/src/lib/values'
import { revealForQuestion } from '../../app/src/window/appearance'
import { makeView } from '../../app/src/window/view-layers'
import { CONFIRM, ESCAPE, GET_THEME, MODEL_CALL, OPEN, type Question, SAVE } from './channels'
import { type DocumentOptions, type OpenDocument, openDocument, windowShowing } from './document'

export interface ModulePaths {
  preload: string
  renderer: string
}

export interface ViewOptions extends DocumentOptions {
  paths: ModulePaths
  partition?: string
  /** For the page's address, beside the mode and the language. */
  query?: Record<string, string>
}

/** The open documents, by their pages' ids. The runtime is loaded once, so the scripts of all modules share this. */
const documents = new Map<number, OpenDocument>()
let resolveTheme: ThemeResolver | undefined
let isAnswering = false

export const documentOf = (pageId: number) => documents.get(pageId)

export function createDocumentView(options: ViewOptions): WebContentsView {
  const { paths, partition = OFFICE_PARTITION, editable, query } = options
  const view = makeView(WebContentsView, {
    webPreferences: {
      preload: paths.preload,
      partition,
      sandbox: true,
      contextIsolation: true,
      spellcheck: false,
      // The view loads hidden. If it were throttled, it would get no animation frames and never draw its document.
      backgroundThrottling: false,
    },
  })
  const page = view.webContents
  const { id } = page
  const document = openDocument(page, options)
  documents.set(id, document)
  confinePage(page)
  throttleOnceOpen(page)
  page.once('destroyed', () => {
    documents.delete(id)
    document.dispose()
  })

  const address = pathToFileURL(paths.renderer)
  const mode = editable ? 'tab' : 'preview'
  address.search = new URLSearchParams({ mode, lang: app.getLocale(), ...query }).toString()
  page.loadURL(address.href).catch(() => {}) // the client watches the load
  return view
}

/** If called without a resolver, the present one stays. */
export function registerPreviewShellIpc(resolver?: ThemeResolver) {
  resolveTheme = resolver ?? resolveTheme
  if (isAnswering) return
  isAnswering = true

  const handlers = createMessageHandlers(ipcMain)
  const own = (sender: Sender) =>
    (isSameFrame(topFrame(sender.contents), sender) && documentOf(sender.contents.id)) || null
  const editor = (sender: Sender) => (own(sender) ? sender : null)
  handlers.answer(OPEN, own, { failure: 'other' }, (_, document) => document.describe())
  handlers.answer(SAVE, own, { error: 'unavailable' }, ({ draft, background }, document) =>
    document.write(draft, background === true),
  )
  handlers.answer(MODEL_CALL, own, undefined, ({ message }, it) => it.callModel(message))
  handlers.listen(ESCAPE, own, (_, document) => document.escape())
  handlers.answer(
    GET_THEME,
    editor,
    'light',
    (_, { contents, frame }) => resolveTheme?.({ sender: contents, senderFrame: frame }) ?? 'light',
  )
  handlers.answer(CONFIRM, editor, false, (question, { contents }) =>
    documentOf(contents.id)!.serve(() => whileAsking(contents, () => confirm(contents, question))),
  )
}

async function confirm(page: WebContents, question: Unchecked<Question>): Promise<boolean> {
  const win = windowShowing(page)
  if (!win) return false
  revealForQuestion(win)
  const { response } = await dialog.showMessageBox(win, {
    type: 'question',
    message: textOf(question.message),
    detail: textOf(question.detail),
    buttons: [textOf(question.accept), textLabels(app.getLocale()).cancel],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  })
  return response === 0
}

function throttleOnceOpen(page: WebContents) {
  page.on('ipc-message', function hear(_event, channel) {
    if (channel !== OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL.name) return
    page.off('ipc-message', hear)
    page.setBackgroundThrottling(true)
  })
}
