/** The main-process half of the plain-text editor: it holds the file, and the page in its view holds the draft. */
import path from 'node:path'
import type { BrowserWindow, Dialog, WebContents, WebContentsView, WebPreferences } from 'electron'
import { isSameFrame, sendToFrame, topFrame } from '../../../lib/frames'
import type { MessageHandlers, Sender } from '../../../lib/message-handlers'
import { fieldsOf } from '../../../lib/values'
import type { HostHooks, MountInput, OfficeViewHost, SaveOptions } from '../contracts'
import { askAboutDraft, type DraftChoice } from '../draft-question'
import { askEditor } from '../view-script'
import { confinePage, createViewSlot } from '../view-slot'
import {
  type LoadAnswer,
  type LoadError,
  type SaveAnswer,
  type SaveNotice,
  TEXT_REQUEST,
  TEXT_SAVED,
} from './channels'
import { type TextLabels, textLabels } from './labels'
import { openTextFile, type TextFileSession } from './text-file'

export const TEXT_RENDERER = path.join(__dirname, 'text-editor.html')
const BRIDGE_SCRIPT_PATH = path.join(__dirname, 'text-editor.preload.js')
/** In memory only, and shared by all text views. */
const PARTITION = 'orvo-office-text'
const REFUSED = { ok: false } as const

const PARSE_FAILURES = new Map<unknown, string>([
  ['encoding', 'encoding_error'],
  ['tooLarge', 'too_large'],
  ['ENOENT', 'not_found'],
  ['EACCES', 'permission_denied'],
])

export interface TextEditorOptions {
  handlers: MessageHandlers
  createView: (options: { webPreferences: WebPreferences }) => WebContentsView
  dialog: Pick<Dialog, 'showMessageBox'>
  getLocale: () => string
  resolvePath: (script: string) => string
}

type TextDocument = ReturnType<typeof openDocument>

/** Returns `createTextPreviewHost`. All its hosts share one channel. */
export function createTextEditors(options: TextEditorOptions) {
  const documents = new WeakMap<WebContents, TextDocument>()
  const documentOf = (sender: Sender) =>
    (isSameFrame(topFrame(sender.contents), sender) && documents.get(sender.contents)) || null
  options.handlers.answer(TEXT_REQUEST, documentOf, REFUSED, ({ action, text }, document) =>
    document.request(action, text),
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
        const askUser = () => askAboutDraft(options.dialog, win, labels)
        shown = openDocument(input, { page, labels, hooks, isAlive, askUser })
        documents.set(page, shown)
        confinePage(page, input.mode === 'preview' ? hooks.onEscape : undefined)
        slot.fill(view, input.bounds)
        const query = { mode: input.mode === 'edit' ? 'tab' : 'preview' }
        page.loadFile(TEXT_RENDERER, { query }).catch(() => {}) // the manager watches the load
        return view
      },
      setBounds: slot.setBounds,
      setVisible: slot.setVisible,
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

interface DocumentOptions {
  page: WebContents
  labels: TextLabels
  hooks: HostHooks
  isAlive: () => boolean
  askUser: () => Promise<DraftChoice>
}

function openDocument({ filePath, mode }: MountInput, options: DocumentOptions) {
  const { page, labels, hooks, isAlive, askUser } = options
  const analytics = hooks.documentAnalytics
  const { file, error } = readFile(filePath, analytics?.ledger.parse(analytics.context()))
  /** Without it there is no draft to lose. */
  const edited = mode === 'edit' ? file : undefined
  let pendingSave: Promise<SaveAnswer> | undefined
  let pendingClose: Promise<boolean> | undefined

  return {
    saveChanges,

    request(action: unknown, text: unknown) {
      if (action === 'theme') return hooks.getTheme()
      if (action === 'load') return describe()
      if (action === 'save' && edited && typeof text === 'string') return persist(edited, text)
      if (action !== 'edited' || !edited) return REFUSED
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
      if (!edited) return false
      const isDirty = await askEditor(page, 'window.orvoTextEditorDirty?.()').catch(() => null)
      return typeof isDirty === 'boolean' ? isDirty : null
    },
  }

  function describe(): LoadAnswer {
    return { ok: true, text: file?.text() ?? '', error, editable: !!edited, labels }
  }

  /** True when everything typed is on disk, so not when the user typed on meanwhile. */
  async function saveChanges({ besideUser }: SaveOptions = {}): Promise<boolean> {
    if (!edited) return true
    const draft = await readDraft()
    if (draft === undefined || !(await persist(edited, draft)).ok) return false
    return (besideUser ? draft : await readDraft()) === edited.text()
  }

  async function mayClose(): Promise<boolean> {
    if (!edited) return true
    const draft = await readDraft()
    if (draft === undefined) return false
    if (draft === edited.text()) return true
    const choice = await askUser()
    return isAlive() && (choice === 'save' ? saveChanges() : choice === 'discard')
  }

  /** Undefined when the page is gone, and while an input method is composing. */
  async function readDraft(): Promise<string | undefined> {
    await pendingSave
    if (!isAlive()) return
    const { text, composing } = fieldsOf(await askEditor(page, 'window.orvoTextEditorState?.()'))
    return typeof text === 'string' && !composing ? text : undefined
  }

  /** A request during a save gets that save's answer; its newer text waits for a later one. */
  function persist(session: TextFileSession, text: string): Promise<SaveAnswer> {
    pendingSave ??= write(session, text).finally(() => {
      pendingSave = undefined
    })
    return pendingSave
  }

  async function write(session: TextFileSession, text: string): Promise<SaveAnswer> {
    const notify = (notice: SaveNotice) => sendToFrame(topFrame(page), TEXT_SAVED, notice)
    notify({ saving: true })
    try {
      await session.save(text, { isAlive, onResult: analytics?.ledger.save(analytics.context()) })
      notify({ text, saving: false })
      return { ok: true }
    } catch (failure) {
      const { code } = fieldsOf(failure)
      const error = code === 'conflict' || code === 'tooLarge' ? code : 'unavailable'
      notify({ error, saving: false })
      return { ok: false, error }
    }
  }
}

/** A file that can't be read still gets its view, which shows why. */
function readFile(
  filePath: string,
  report?: (result: string, reason?: string) => void,
): { file?: TextFileSession; error: LoadError | null } {
  try {
    const file = openTextFile(filePath)
    report?.('success')
    return { file, error: null }
  } catch (failure) {
    const { code } = fieldsOf(failure)
    report?.('fail', PARSE_FAILURES.get(code) ?? 'other')
    return { error: code === 'encoding' || code === 'tooLarge' ? code : 'unavailable' }
  }
}
