/** The frame around every editor: it opens the document, tells the client how that went, and holds the toolbars. */
import type { ViewKind } from '../../app/src/documents/office-preview/contracts'
import { OFFICE_AUTO_SAVE_STORAGE_KEYS } from '../../app/src/documents/office-preview/editor-channels'
import { codedError } from '../../app/src/lib/coded-error'
import { shortcutKey } from '../../app/src/lib/shortcut-key.page'
import { keepFocusInText, keepKeyboard, refuseSearch } from '../../app/src/lib/text-focus.page'
import { fieldsOf, textOf } from '../../app/src/lib/values'
import type { OpenedDocument, PageControls } from '../host/channels'
import { type Place, watchActivity } from './activity.page'
import { html } from './dom.page'
import { ICONS } from './icons.page'
import { saveLabels } from './save-labels'
import { createSaving, type Saveable, type Saving } from './saving.page'
import { editable, host, locale, translate } from './setting.page'
import { button, type Control } from './toolbar.page'
import './shell.css'

const NOTICE_MS = 4000
/** Stored while the page is loaded again, if the user hasn't read yet that some of his input was missed. */
const UNREAD = 'unread'
const LABELS = saveLabels(locale)
const MISSED_INPUT = translate({
  en: 'The document was being updated. Some of what you typed or clicked meanwhile may be missing or in the wrong place.',
  zh: '文档刚刚在更新，期间的部分输入或点击可能未生效或位置有误，请检查。',
})

export interface Shell<Content> extends OpenedDocument<Content> {
  /** Fills the page below the toolbars. */
  main: HTMLElement
  isDark(): boolean
  onThemeChanged(listener: () => void): void
  /** To be called after every change of the document or the selection. Calls in one task count once. */
  refresh(): void
  /** Shows a short text for a moment, such as why something is refused. */
  notify(text: string): void
}

export interface Editor extends Saveable, Place {
  /** Lets the user type on, after a press beside the text at the place that is nearest. */
  focusText(press?: PointerEvent): void
  /** For an editor that shows its document a moment before clicks reach it. */
  whenDrawn?(): Promise<void>
  /** Ends the typing without a change. */
  cancelTyping?(): unknown
  history?: { undo(): unknown; redo(): unknown; canUndo(): boolean; canRedo(): boolean }
  /** In the first row, in previews too: zoom, search, slide show. */
  viewControls?: Control[]
  /** In the second row, which a preview doesn't have. */
  editControls?: Control[]
}

/** `open` resolves once the document shows, and rejects, best with `unreadable`, when it can't. */
export function startEditor<Content>(
  kind: ViewKind,
  open: (shell: Shell<Content>) => Editor | Promise<Editor>,
) {
  const quick = html('header', { className: 'ribbon-tabs' })
  const ribbon = html('div', { className: 'ribbon', role: 'toolbar' })
  const main = html('main', { className: 'app-main' })
  const controls: Control[] = []
  let isRefreshDue = false
  // Both rows have their height from the start, so that the editor is laid out once.
  ribbon.hidden = !editable
  document.body.append(quick, ribbon, main)
  document.documentElement.lang = locale
  if (!editable) addEventListener('keydown', passEscape, true)
  // Reload in the macOS menu acts on the focused page, and would take the draft with it. Closing never asks here.
  addEventListener('beforeunload', event => {
    if (activity?.isIdle() === false) return event.preventDefault()
    activity?.leave()
    const notice = document.querySelector('.notice:popover-open')
    if (notice?.textContent === MISSED_INPUT) sessionStorage.setItem(UNREAD, 'true')
    document.body.inert = true // what is typed from now on would be lost, and the host tells the user
  })

  let activity: ReturnType<typeof watchActivity> | undefined
  let shown: Editor | undefined
  const opening = openDocument()
  opening.then(
    () => reportOutcome(kind),
    error => reportOutcome(kind, error ?? new Error()),
  )
  const orvoOfficeEditor: PageControls = {
    save: async options => (await opening).save(options),
    async whyUnwritten() {
      const { error, refusal } = (await opening).state
      return refusal ?? (error === 'unavailable' ? LABELS.unavailable : undefined)
    },
    hasUnsavedChanges,
    async isIdle(isUserHere) {
      if (activity?.isIdle() === false) return false
      if (isUserHere && activity?.isPausing() === false) return false
      return !(await hasUnsavedChanges())
    },
    whenDrawn: async () => shown?.whenDrawn?.(),
    tellOfMissedInput(keepsKeyboard) {
      if (!editable) return
      if (!keepsKeyboard) return notify(MISSED_INPUT)
      keepKeyboard(MISSED_INPUT)
      shown?.cancelTyping?.() // an input method has been quicker than this notice
    },
  }
  Object.assign(window, { orvoOfficeEditor })

  /** A page that could not open its document has nothing to lose. */
  async function hasUnsavedChanges() {
    const saving = await opening.catch(() => undefined)
    return !!saving && saving.hasUnsavedChanges()
  }

  async function openDocument(): Promise<Saving> {
    host.reportOperation('parse-start')
    const [opened, theme] = await Promise.all([host.open(), followTheme()])
    if ('failure' in opened) throw codedError(opened.failure)
    const shell = { ...opened, ...theme, main, refresh, notify } as Shell<Content>
    const editor = await open(shell)
    shown = editor
    const saving = createSaving(editor, refresh)
    const { viewControls = [], editControls = [] } = editor
    if (editable) {
      fill(quick, [...fileControls(kind, editor, saving), statusLine(kind, saving)])
      fill(ribbon, editControls)
      controls.push(refusalNotice(saving))
    }
    fill(quick, viewControls)
    for (const row of [quick, ribbon]) row.hidden = !row.firstChild
    host.answerCloseCheck(saving.isUnsaved)
    activity = watchActivity(editor, saving, main)
    keepFocusInText(editor.focusText)
    if (editable && kind !== 'pdf') refuseSearch(LABELS.noSearch)
    if (sessionStorage.getItem(UNREAD)) orvoOfficeEditor.tellOfMissedInput(true)
    sessionStorage.removeItem(UNREAD)
    refresh()
    return saving
  }

  function fill(row: HTMLElement, added: Control[]) {
    row.append(...added.map(control => control.element))
    controls.push(...added)
  }

  function refresh() {
    if (isRefreshDue) return
    isRefreshDue = true
    queueMicrotask(() => {
      isRefreshDue = false
      for (const control of controls) control.refresh?.()
    })
  }
}

function reportOutcome(kind: ViewKind, error?: unknown) {
  const failure = error ? textOf(fieldsOf(error).code) || 'other' : undefined
  if (error) console.error('The document could not be opened:', error)
  host.reportOperation('parse-result', failure)
  const code = failure && `DOCUMENT_${failure.toUpperCase()}`
  host.reportStatus({ kind, state: code ? 'error' : 'ready', code })
}

async function followTheme() {
  const { dataset } = document.documentElement
  const listeners: (() => void)[] = []
  host.onThemeChanged(theme => {
    dataset.theme = theme
    for (const listener of listeners) listener()
  })
  dataset.theme = await host.getTheme()
  return {
    isDark: () => dataset.theme === 'dark',
    onThemeChanged: (listener: () => void) => void listeners.push(listener),
  }
}

function fileControls(kind: ViewKind, { history, writeTyped }: Editor, saving: Saving): Control[] {
  const run = () => saving.save({}, writeTyped)
  const save = button({ label: LABELS.save, icon: ICONS.save, isEnabled: saving.isUnsaved, run })
  save.element.classList.add('qa-btn')
  addEventListener(
    'keydown',
    event => {
      const isAlone = !event.altKey && !event.shiftKey
      if (!(event.ctrlKey || event.metaKey) || !isAlone || shortcutKey(event) !== 's') return
      event.preventDefault()
      void run()
    },
    true,
  )
  const steps = history
    ? [
        { label: LABELS.undo, icon: ICONS.undo, isEnabled: history.canUndo, run: history.undo },
        { label: LABELS.redo, icon: ICONS.redo, isEnabled: history.canRedo, run: history.redo },
      ]
    : []
  const key = OFFICE_AUTO_SAVE_STORAGE_KEYS[kind]
  return [save, ...steps.map(button), ...(key ? [autoSaveSwitch(key, saving)] : [])]
}

/** All documents of a kind share the switch, and the client reads it from the storage when one closes. */
function autoSaveSwitch(key: string, saving: Saving): Control {
  const isOn = () => localStorage.getItem(key) === '1'
  const box = html('input', { type: 'checkbox', role: 'switch', checked: isOn() })
  box.onchange = () => localStorage.setItem(key, box.checked ? '1' : '0')
  addEventListener('storage', () => Object.assign(box, { checked: isOn() }))
  saving.keepSaving(isOn)
  const look = { className: 'switch', title: LABELS.autoSaveTip }
  return { element: html('label', look, box, LABELS.autoSave) }
}

/** Shows the user, and tells the client, whether there are unsaved changes. */
function statusLine(kind: ViewKind, { state, isUnsaved }: Saving): Control {
  const text = html('span')
  const element = html('span', { className: 'status', role: 'status' }, text)
  let wasDirty = false
  return {
    element,
    refresh() {
      const isDirty = isUnsaved()
      const error = isDirty && !state.isSaving && state.error
      const name = error || (state.isSaving ? 'saving' : isDirty ? 'unsaved' : 'saved')
      text.textContent = element.title = LABELS[name]
      element.classList.toggle('error', !!error)
      if (isDirty === wasDirty) return
      wasDirty = isDirty
      host.reportDirty(kind, isDirty)
      if (isDirty) host.reportOperation('edit')
    },
  }
}

/** Until the next save, or until the user has undone what the file can't hold. */
function refusalNotice({ state, isUnsaved }: Saving): Control {
  const element = html('div', { className: 'notice lasting', role: 'alert' })
  return {
    element,
    refresh() {
      const text = (isUnsaved() && state.refusal) || ''
      if (text === element.textContent) return
      element.textContent = text
      if (text) document.body.append(element)
      else element.remove()
    },
  }
}

/** Escape closes a preview, unless it ends a slide show. */
function passEscape({ key, isComposing }: KeyboardEvent) {
  if (key === 'Escape' && !isComposing && !document.querySelector('.slideshow')) host.escape()
}

function notify(text: string) {
  document.querySelector('.notice:not(.lasting)')?.remove()
  const notice = html('div', { className: 'notice', role: 'alert' }, text)
  document.body.append(notice)
  setTimeout(() => notice.remove(), NOTICE_MS)
}
