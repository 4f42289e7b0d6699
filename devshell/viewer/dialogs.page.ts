/** The system's dialogs and menus. They close without an answer when the person cancels them. */
import type { ShownDialog } from '../desktop/dialog.ts'
import type { ShownMenu } from '../desktop/menus.ts'
import type { Answer } from '../desktop/person.ts'
import { findPlace, type Place, upload } from './files.page.ts'

export type Question = ShownDialog | ShownMenu
type Give = (answer: Answer) => void

let lastFolder = ''

export function askInDialog(dialog: HTMLDialogElement, question: Question): Promise<Answer> {
  const { promise, resolve } = Promise.withResolvers<Answer>()
  dialog.onclose = () => resolve({})
  if (question.kind === 'menu') fillMenu(dialog, question, resolve)
  else if (question.kind === 'open' || question.kind === 'save')
    fillFileDialog(dialog, question, resolve)
  else fillMessage(dialog, question, resolve)
  dialog.showModal()
  // Not before, when the menu has no size yet.
  if (question.kind === 'menu') keepInSight(dialog, question)
  return promise
}

function fillMenu(dialog: HTMLDialogElement, { items }: ShownMenu, give: Give) {
  dialog.className = 'menu'
  dialog.onmousedown = ({ target }) => {
    if (target === dialog) dialog.close() // a click beside it
  }
  dialog.oncontextmenu = () => false
  for (const [item, { type, label, enabled, visible, checked }] of items.entries()) {
    // "&" marks the letter that chooses the item, and "&&" is the character itself.
    const textContent = (checked ? '✓ ' : '') + label.replace(/&(.)/g, '$1')
    const onclick = () => give({ item })
    if (type === 'separator') add(dialog, 'hr', {})
    else if (visible) add(dialog, 'button', { textContent, disabled: !enabled, onclick })
  }
}

function keepInSight({ style, offsetWidth, offsetHeight }: HTMLElement, { at }: ShownMenu) {
  style.left = `${Math.min(at.x, innerWidth - offsetWidth)}px`
  style.top = `${Math.min(at.y, innerHeight - offsetHeight)}px`
}

function fillMessage(dialog: HTMLDialogElement, question: ShownDialog, give: Give) {
  const { title, message = title, detail, checkboxLabel, buttons = [], defaultId } = question
  add(dialog, 'h1', { textContent: message })
  add(dialog, 'p', { textContent: detail })
  const label = add(dialog, 'label', { hidden: !checkboxLabel })
  const checkbox = add(label, 'input', { type: 'checkbox', checked: question.checkboxChecked })
  label.append(checkboxLabel ?? '')
  const row = add(dialog, 'footer', {})
  for (const [index, button] of (buttons.length ? buttons : ['OK']).entries()) {
    const onclick = () => give({ button, checkboxChecked: checkbox.checked })
    add(row, 'button', { textContent: button, autofocus: index === defaultId, onclick })
  }
}

function fillFileDialog(dialog: HTMLDialogElement, question: ShownDialog, give: Give) {
  const { kind, defaultPath = '', filters = [], properties = [] } = question
  const isSaving = kind === 'save'
  const wantsFolder = properties.includes('openDirectory')
  const multiple = properties.includes('multiSelections')
  const endings = filters.flatMap(({ extensions }) => extensions.map(text => `.${text}`))
  const takesAll = !endings.length || endings.includes('.*')
  const fits = (file: string) =>
    takesAll || endings.some(text => file.toLowerCase().endsWith(text.toLowerCase()))
  let place: Place

  add(dialog, 'h1', { textContent: question.title ?? (isSaving ? 'Save' : 'Open') })
  const where = add(dialog, 'p', {})
  const list = add(dialog, 'select', { size: 14, multiple })
  const name = add(dialog, 'input', { type: 'text', ariaLabel: 'Name', autofocus: true })
  const own = add(dialog, 'input', { type: 'file', multiple, hidden: true })
  const row = add(dialog, 'footer', {})
  if (!isSaving && !wantsFolder)
    add(row, 'button', { textContent: 'Upload…', onclick: () => own.click() })
  add(row, 'button', { textContent: 'Cancel', onclick: () => dialog.close() })
  const label = question.buttonLabel ?? (isSaving ? 'Save' : 'Open')
  add(row, 'button', { textContent: label, onclick: choose })

  own.onchange = async () => give({ paths: await upload(own.files!) })
  list.onchange = () => {
    if (!isSaving || !list.value.endsWith('/')) name.value = list.value
  }
  list.ondblclick = () => (list.value.endsWith('/') ? go(list.value) : choose())
  name.onkeydown = ({ key }) => {
    if (key === 'Enter') void choose()
  }
  const isOpen = go(defaultPath)

  async function go(path: string) {
    show(await findPlace(place?.folder ?? lastFolder, path))
  }

  function show(next: Place) {
    place = next
    lastFolder = next.folder
    where.textContent = next.folder
    if (next.name || !isSaving) name.value = next.name
    const files = wantsFolder ? [] : next.files.filter(fits)
    const names = [...next.folders.map(folder => `${folder}/`), ...files]
    const plain = names.filter(text => !text.startsWith('.'))
    list.replaceChildren(...['../', ...plain].map(text => new Option(text)))
  }

  /** The field may also hold a path, which leads elsewhere. */
  async function choose() {
    await isOpen
    const selected = Array.from(list.selectedOptions, ({ value }) => `${place.folder}/${value}`)
    if (selected.length > 1) return give({ paths: selected })
    const isNamed = isSaving && /[^/]$/.test(name.value)
    const wanted = isNamed && !fits(name.value) ? name.value + endings[0] : name.value
    const found = await findPlace(place.folder, wanted)
    const exists = wantsFolder ? !found.name : found.files.includes(found.name)
    const isNew = isSaving && found.name && !found.name.includes('/')
    if (!exists && !isNew) return show(found)
    if (isSaving && exists && !confirm(`Replace the existing file "${found.name}"?`)) return
    give({ paths: [`${found.folder}/${found.name}`.replace(/(.)\/$/, '$1')] })
  }
}

function add<K extends keyof HTMLElementTagNameMap>(parent: HTMLElement, kind: K, props: object) {
  return parent.appendChild(Object.assign(document.createElement(kind), props))
}
