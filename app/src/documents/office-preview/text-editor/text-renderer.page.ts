/** The plain-text editor's page: one text area, whose native history is the editor's undo and redo. */
import { type CaretPlace, describeCaret, findCaret } from '../../../lib/caret-place'
import { watchComposition } from '../../../lib/composition.page'
import { shortcutKey } from '../../../lib/shortcut-key.page'
import { keepFocusInText, refuseSearch } from '../../../lib/text-focus.page'
import type { LoadAnswer, LoadError, SaveError, TextEditorBridge } from './channels'
import type { TextLabels } from './labels'

declare const orvoTextEditor: TextEditorBridge

const AUTO_SAVE_KEY = 'orvoText.autoSave'
const AUTO_SAVE_MS = 30_000

const byId = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind
const root = document.documentElement
const editor = byId<HTMLTextAreaElement>('editor')
const statusLine = byId('status')
const autoSaveBox = byId<HTMLInputElement>('auto-save')
const buttons = {
  save: byId<HTMLButtonElement>('save'),
  undo: byId<HTMLButtonElement>('undo'),
  redo: byId<HTMLButtonElement>('redo'),
}

const state = {
  /** The last text known to be on disk. */
  baseline: '',
  editable: false,
  saving: false,
  error: '' as LoadError | SaveError | '',
  autoSave: false,
  canUndo: false,
  canRedo: false,
}
/** Also in the selection toolbar's field: an agent's edit moves the focus for a moment, which ends a composition. */
const composingField = watchComposition()
const isComposing = () => !!composingField()
let labels: TextLabels
let autoSaveTimer: number | undefined
/** Where the last refresh has put both ends of the selection, and the places that it looked for. */
const refreshed = { carets: [] as number[], places: [] as CaretPlace[] }

/** What is saved. A pasted text may contain what no file can: a NUL, or half an emoji. */
const draft = () => editor.value.toWellFormed().replaceAll('\0', '')
const isDirty = () => draft() !== state.baseline
const isBlocked = () => !state.editable || isComposing()

followTheme()
orvoTextEditor
  .load()
  .catch(() => undefined)
  .then(answer => {
    if (answer?.ok) start(answer)
    else statusLine.textContent = 'TXT'
  })

function followTheme() {
  let hasChanged = false
  const apply = (theme: unknown) => {
    if (theme === 'light' || theme === 'dark') root.dataset.theme = theme
  }
  const unsubscribe = orvoTextEditor.onThemeChanged(theme => {
    hasChanged = true
    apply(theme)
  })
  addEventListener('pagehide', unsubscribe)
  orvoTextEditor.getTheme().then(
    theme => hasChanged || apply(theme),
    () => {}, // the theme is sent again when the view is ready
  )
}

function start(answer: LoadAnswer) {
  labels = answer.labels
  editor.value = answer.text
  editor.setSelectionRange(0, 0)
  const focusText = () => editor.focus({ preventScroll: true })
  focusText()
  keepFocusInText(focusText)
  if (answer.editable) refuseSearch(labels.noSearch)
  Object.assign(state, { baseline: answer.text, editable: answer.editable })
  state.error = answer.error ?? ''
  labelControls()
  listenToEditor()
  listenToControls()
  orvoTextEditor.subscribeSaved(({ saving, text, error }) =>
    change({ saving, baseline: text ?? state.baseline, error: error ?? '' }),
  )
  const unreadable = answer.error && labels[answer.error]
  Object.assign(window, {
    orvoTextEditorState: () => ({
      text: draft(),
      composing: isComposing(),
      isDirty: isDirty(),
      unreadable,
    }),
    orvoTextEditorDirty: () => (isComposing() ? null : isDirty()),
    orvoTextEditorRefresh: refresh,
  })
  configureAutoSave()
  root.dataset.textReady = 'true'
}

function labelControls() {
  for (const name of ['save', 'undo', 'redo'] as const) {
    const label = labels[name]
    Object.assign(buttons[name], { ariaLabel: label, title: label, hidden: !state.editable })
  }
  Object.assign(autoSaveBox, { ariaLabel: labels.autoSave, title: labels.autoSave })
  Object.assign(byId('switch'), { title: labels.autoSaveTip, hidden: !state.editable })
  byId('switch-text').textContent = labels.autoSave
}

function listenToEditor() {
  editor.addEventListener('input', () => {
    if (state.editable && isDirty()) orvoTextEditor.edited().catch(() => {}) // only a statistic
    change({ error: '' })
  })
  document.addEventListener('compositionstart', update, true)
  document.addEventListener('compositionend', update, true)
  editor.addEventListener('focus', update)
  // Chromium would put an empty text in the place of the selected one.
  editor.addEventListener('paste', event => {
    if (!event.clipboardData?.types.includes('text/plain')) event.preventDefault()
  })
  document.addEventListener('selectionchange', update)
  editor.addEventListener('keydown', event => {
    const hasModifier = event.ctrlKey || event.metaKey || event.altKey
    if (event.key !== 'Tab' || hasModifier || isBlocked()) return
    event.preventDefault()
    if (event.shiftKey) return // it would lead to the switch
    document.execCommand('insertText', false, '\t') // unlike a new value, this can be undone
  })
}

function listenToControls() {
  addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || shortcutKey(event) !== 's') return
    event.preventDefault()
    void save()
  })
  buttons.save.onclick = () => save()
  buttons.undo.onclick = () => travel('undo')
  buttons.redo.onclick = () => travel('redo')

  autoSaveBox.onchange = storeAutoSave
  addEventListener('storage', ({ key }) => {
    if (key === AUTO_SAVE_KEY || key === null) configureAutoSave()
  })
  addEventListener('blur', autoSaveTick)
  // Reload in the macOS menu acts on the focused page. Closing the view never asks here.
  addEventListener('beforeunload', event => {
    if (isDirty()) event.preventDefault()
  })
  addEventListener('pagehide', () => clearInterval(autoSaveTimer))
}

function travel(direction: 'undo' | 'redo') {
  if (isBlocked()) return
  editor.focus()
  document.execCommand(direction)
  update()
}

/** Shows what others have written to the file, unless there are changes here. Returns whether it does. */
function refresh(text: string): boolean {
  if (isComposing() || state.saving || isDirty()) return false
  const { selectionStart, selectionEnd, selectionDirection, scrollTop, value } = editor
  const carets = [selectionStart, selectionEnd]
  // An unfinished file may lack the user's place, to which he then returns later.
  if (`${carets}` !== `${refreshed.carets}`)
    refreshed.places = carets.map(caret => describeAt(value, caret))
  const lines = text.split('\n')
  refreshed.carets = refreshed.places.map(place => {
    const { line, column } = findCaret(lines, place)
    return lines.slice(0, line).reduce((sum, { length }) => sum + length + 1, column)
  })
  editor.value = text
  editor.setSelectionRange(refreshed.carets[0]!, refreshed.carets[1]!, selectionDirection)
  editor.scrollTop = scrollTop
  change({ baseline: text, error: '' })
  return true
}

function describeAt(text: string, caret: number): CaretPlace {
  const above = text.slice(0, caret).split('\n')
  return describeCaret(text.split('\n'), {
    line: above.length - 1,
    column: above.at(-1)!.length,
  })
}

/** The baseline moves only with the host's notice, which also comes for saves that the client starts. */
async function save(background = false) {
  if (isBlocked() || state.saving || !isDirty()) return
  change({ saving: true, error: '' })
  const answer = await orvoTextEditor.save(draft(), { background }).catch(() => undefined)
  if (!answer?.ok) state.error = answer?.error ?? 'unavailable'
  change({ saving: false })
}

/** A failure is not repeated at every tick: it stays until the user types or saves by hand. */
function autoSaveTick() {
  if (state.autoSave && !state.error) void save(true)
}

function storeAutoSave() {
  try {
    localStorage.setItem(AUTO_SAVE_KEY, autoSaveBox.checked ? '1' : '0')
    configureAutoSave()
  } catch {
    update() // the switch goes back
  }
}

function configureAutoSave() {
  const autoSave = isAutoSaveStored()
  clearInterval(autoSaveTimer)
  if (autoSave && state.editable) autoSaveTimer = window.setInterval(autoSaveTick, AUTO_SAVE_MS)
  change({ autoSave })
}

function isAutoSaveStored(): boolean {
  try {
    return localStorage.getItem(AUTO_SAVE_KEY) === '1'
  } catch {
    return false
  }
}

function change(changes: Partial<typeof state>) {
  Object.assign(state, changes)
  update()
}

function update() {
  const blocked = isBlocked()
  const dirty = isDirty()
  if (!blocked && document.activeElement === editor) {
    state.canUndo = document.queryCommandEnabled('undo')
    state.canRedo = document.queryCommandEnabled('redo')
  }
  editor.toggleAttribute('readonly', !state.editable)
  buttons.save.disabled = blocked || state.saving || !dirty
  buttons.undo.disabled = blocked || !state.canUndo
  buttons.redo.disabled = blocked || !state.canRedo
  autoSaveBox.disabled = !state.editable
  autoSaveBox.checked = state.autoSave

  const progress = state.saving ? 'saving' : dirty ? 'unsaved' : 'saved'
  const status = labels[state.error || progress] ?? labels.unavailable
  // A screen reader would announce the same text again at every key.
  if (statusLine.textContent !== status) statusLine.textContent = status
  statusLine.title = status
  statusLine.classList.toggle('error', !!state.error)
}
