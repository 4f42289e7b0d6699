/** The main-process half of the plain-text editor: it holds the file, and the page in its view holds the draft. */
import path from 'node:path'
import type { BrowserWindow, Dialog, WebContents, WebContentsView, WebPreferences } from 'electron'
import { isSameFrame, sendToFrame, topFrame } from '../../../lib/frames'
import type { MessageHandlers, Sender } from '../../../lib/message-handlers'
import type { Unchecked } from '../../../lib/messages'
import { fieldsOf } from '../../../lib/values'
import type {
  HostHooks,
  MayClose,
  MountInput,
  OfficeViewHost,
  Saved,
  SaveOptions,
} from '../contracts'
import { askAboutDraft, offerCopy, tellSaveFailure, whileAsking } from '../draft-question'
import { askEditor } from '../view-script'
import { confinePage, createViewSlot } from '../view-slot'
import {
  type LoadAnswer,
  type LoadError,
  type Refused,
  SAVE_ERRORS,
  type SaveAnswer,
  type SaveNotice,
  TEXT_REQUEST,
  TEXT_SAVED,
  type TextRequest,
} from './channels'
import { type TextLabels, textLabels } from './labels'
import { openTextFile, type TextFileSession } from './text-file'

export const TEXT_RENDERER = path.join(__dirname, 'text-editor.html')
const BRIDGE_SCRIPT_PATH = path.join(__dirname, 'text-editor.preload.js')
/** In memory only, and shared by all text views. */
const PARTITION = 'orvo-office-text'
const REFUSED = { ok: false } as const
/** How soon an editor without changes shows what others have written. */
const REFRESH_MS = 1000
/** An input method ends its composition when the text loses the focus. The user may go on typing after that. */
const END_COMPOSITION = `if (window.orvoTextEditorState?.().composing) {
  const focused = document.activeElement
  focused.blur()
  focused.focus()
}`

const PARSE_FAILURES = new Map<unknown, string>([
  ['encoding', 'encoding_error'],
  ['tooLarge', 'too_large'],
  ['ENOENT', 'not_found'],
  ['EACCES', 'permission_denied'],
])

interface TextEditorOptions {
  handlers: MessageHandlers
  createView: (options: { webPreferences: WebPreferences }) => WebContentsView
  dialog: Pick<Dialog, 'showMessageBox' | 'showSaveDialog'>
  getLocale: () => string
  /** Where the client keeps its own files. */
  clientFolder: string
  resolvePath: (script: string) => string
}

interface Draft {
  text: string
  /** Whether the user or an agent has changed the text. If not, it may be older than the file, and must not be written. */
  isDirty: boolean
}

type TextDocument = ReturnType<typeof openDocument>

/** Returns `createTextPreviewHost`. All its hosts share one channel. */
export function createTextEditors(options: TextEditorOptions) {
  const documents = new WeakMap<WebContents, TextDocument>()
  const documentOf = (sender: Sender) =>
    (isSameFrame(topFrame(sender.contents), sender) && documents.get(sender.contents)) || null
  options.handlers.answer(TEXT_REQUEST, documentOf, REFUSED, (request, document) =>
    document.request(request),
  )

  return function createTextPreviewHost(win: BrowserWindow, hooks: HostHooks): OfficeViewHost {
    const labels = textLabels(options.getLocale())
    const slot = createViewSlot(win)
    let shown: TextDocument | undefined

    return {
      mount(input) {
        const preload = options.resolvePath(BRIDGE_SCRIPT_PATH)
        const view = options.createView({
          webPreferences: { preload, partition: PARTITION, sandbox: true, contextIsolation: true },
        })
        const page = view.webContents
        const isAlive = () => slot.page() === page
        const { clientFolder, dialog } = options
        const around = { page, labels, hooks, isAlive, getWindow: slot.window }
        shown = openDocument(input, { ...around, clientFolder, dialog })
        documents.set(page, shown)
        confinePage(page, input.mode === 'preview' ? hooks.onEscape : undefined)
        slot.fill(view, input.bounds)
        const query = { mode: input.mode === 'edit' ? 'tab' : 'preview' }
        page.loadFile(TEXT_RENDERER, { query }).catch(() => {}) // the manager watches the load
        return view
      },
      setBounds: slot.setBounds,
      setVisible: slot.setVisible,
      moveTo: slot.moveTo,
      saveChanges: async options => shown?.saveChanges(options) ?? false,
      requestClose: async () => shown?.requestClose() ?? false,
      hasPendingChanges: async () => shown?.hasPendingChanges() ?? null,
      discardChanges() {}, // the draft goes with the page
      dispose() {
        shown = undefined
        slot.empty()
      },
    }
  }
}

interface DocumentOptions extends Pick<TextEditorOptions, 'clientFolder' | 'dialog'> {
  page: WebContents
  labels: TextLabels
  hooks: HostHooks
  isAlive: () => boolean
  getWindow: () => BrowserWindow
}

function openDocument({ filePath, mode }: MountInput, options: DocumentOptions) {
  const { page, labels, hooks, isAlive, dialog, clientFolder, getWindow } = options
  const analytics = hooks.documentAnalytics
  const editable = mode === 'edit'
  const opening = readFile(filePath, editable, analytics?.ledger.parse(analytics.context()))
  /** The file that is being edited. Undefined in a preview and for an unreadable file, where no draft can be lost. */
  const edited = async () => (editable ? (await opening).file : undefined)
  let pendingSave: Promise<SaveAnswer> | undefined
  let pendingClose: Promise<MayClose> | undefined
  let refreshing: Promise<unknown> | undefined

  const refreshTimer = setInterval(() => {
    refreshing ??= refresh()
      .catch(() => {}) // the file has gone, or is no text any more: a save will tell
      .finally(() => {
        refreshing = undefined
      })
  }, REFRESH_MS).unref()
  page.once('destroyed', () => clearInterval(refreshTimer))

  return {
    saveChanges,

    async request({ action, text, background }: Unchecked<TextRequest>) {
      if (action === 'theme') return hooks.getTheme()
      if (action === 'load') return describe()
      const file = await edited()
      if (action === 'save' && file && typeof text === 'string')
        return persist(file, text, !background)
      if (action !== 'edited' || !file) return REFUSED
      analytics?.ledger.edit(analytics.context())
      return { ok: true as const }
    },

    requestClose() {
      pendingClose ??= mayClose().finally(() => {
        pendingClose = undefined
      })
      return pendingClose
    },

    async hasPendingChanges(): Promise<boolean | null> {
      if (!(await edited())) return false
      const isDirty = await askEditor(page, 'window.orvoTextEditorDirty?.()').catch(() => null)
      return typeof isDirty === 'boolean' ? isDirty : null
    },
  }

  async function describe(): Promise<LoadAnswer> {
    const { file, error } = await opening
    return { ok: true, text: file?.text() ?? '', error, editable: editable && !!file, labels }
  }

  async function saveChanges({ background, besideUser }: SaveOptions = {}): Promise<Saved> {
    const file = await edited()
    if (!file) return true
    const draft = await readDraft(!besideUser)
    if (!draft) return false
    // An unchanged text is not written, and somebody else may have removed its file.
    if (isSaved(file, draft)) return !besideUser || file.isThere()
    const { ok } = await persist(file, draft.text, !background)
    if (!ok || !isSaved(file, draft)) return false
    return isSaved(file, await readDraft()) || 'typedOn'
  }

  async function mayClose(): Promise<MayClose> {
    const file = await edited()
    if (!file) return true
    const draft = await readDraft(true)
    if (!draft || isSaved(file, draft)) return !!draft
    const choice = await whileAsking(page, () =>
      askAboutDraft(dialog, getWindow(), labels, file.path()),
    )
    if (!isAlive() || choice === 'cancel') return false
    if (choice === 'discard') return choice
    const { error, declined } = (await persist(file, draft.text, true)) as Refused
    if (error && !declined) await tellSaveFailure(dialog, getWindow(), labels[error], file.path())
    return isSaved(file, await readDraft())
  }

  /** Undefined when the page is gone, and while an input method is composing, unless its word is to be finished. */
  async function readDraft(finishesWord = false): Promise<Draft | undefined> {
    await pendingSave // the user may begin another word until then
    if (!isAlive()) return
    if (finishesWord) askEditor(page, END_COMPOSITION).catch(() => {}) // the next question fails too
    const state = fieldsOf(await askEditor(page, 'window.orvoTextEditorState?.()'))
    if (pendingSave) return readDraft(finishesWord) // the page has begun it meanwhile, perhaps with another text
    const { text, composing, isDirty } = state
    return typeof text === 'string' && !composing ? { text, isDirty: isDirty !== false } : undefined
  }

  /** A request during a save gets that save's answer; its newer text waits for a later one. */
  function persist(file: TextFileSession, text: string, mayAsk: boolean): Promise<SaveAnswer> {
    pendingSave ??= write(file, text, mayAsk).finally(() => {
      pendingSave = undefined
    })
    return pendingSave
  }

  async function write(file: TextFileSession, text: string, mayAsk: boolean): Promise<SaveAnswer> {
    const notify = (notice: SaveNotice) => sendToFrame(topFrame(page), TEXT_SAVED, notice)
    notify({ saving: true })
    try {
      await refreshing
      const onResult = analytics?.ledger.save(analytics.context())
      await file.save(text, { isWanted: isAlive, onResult }).catch(failure => {
        if (!mayAsk || !isAlive()) throw failure
        return offerCopy(failure, {
          dialog,
          page,
          labels,
          clientFolder,
          win: getWindow(),
          filePath: file.path(),
          saveCopy: chosenPath => file.saveCopy(text, chosenPath),
          exportCopy: chosenPath => file.exportCopy(text, chosenPath),
        })
      })
      notify({ text, saving: false })
      return { ok: true }
    } catch (failure) {
      const { code, isDeclined } = fieldsOf(failure)
      const error = SAVE_ERRORS.find(known => known === code) ?? 'unavailable'
      notify({ error, saving: false })
      return { ok: false, error, declined: isDeclined === true }
    }
  }

  /** The page refuses while it holds changes, composes or saves. */
  async function refresh() {
    const { file } = await opening
    if (!file || pendingSave || !isAlive()) return
    if ((await askEditor(page, 'window.orvoTextEditorDirty?.()')) !== false) return
    await file.refresh(
      async text =>
        (await askEditor(page, `window.orvoTextEditorRefresh(${JSON.stringify(text)})`)) === true,
    )
  }
}

/** The page may not have heard of the last save yet. */
function isSaved(file: TextFileSession, draft: Draft | undefined): boolean {
  return !!draft && (!draft.isDirty || draft.text === file.text())
}

/** A file that can't be read still gets its view, which shows why. */
async function readFile(
  filePath: string,
  editable: boolean,
  report?: (result: string, reason?: string) => void,
): Promise<{ file?: TextFileSession; error: LoadError | null }> {
  try {
    const file = await openTextFile(filePath, { editable })
    report?.('success')
    return { file, error: null }
  } catch (failure) {
    const { code } = fieldsOf(failure)
    report?.('fail', PARSE_FAILURES.get(code) ?? 'other')
    return { error: code === 'encoding' || code === 'tooLarge' ? code : 'unavailable' }
  }
}
