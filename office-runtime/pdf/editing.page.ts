/** Filling in fields and writing notes. Each save appends all changes to the file as it was opened. */
import type { PDFDocumentProxy } from 'pdfjs-dist'
import type { PDFViewer } from 'pdfjs-dist/web/pdf_viewer.mjs'
import { html } from '../page/dom.page'
import { translate } from '../page/setting.page'
import type { Editor } from '../page/shell.page'
import { button, type Control, separator } from '../page/toolbar.page'
import { type Annotation, annotationsOf, type OpenPdf } from './document.page'
import { createFields, type FieldChange, isUnwritable, storedValue } from './fields.page'
import { createPageNotes, isOwnNote, type PageNotes } from './notes.page'

/** With this prefix pdf.js marks a note in its storage, where the values of fields lie too. */
const NOTE_KEY = 'pdfjs_internal_editor_'
const NOTE_ICON = 'M2.5 4.5V3h8v1.5M6.5 3v10M5 13h3M12 8.5v5M9.5 11h5'
const LABELS = translate({
  en: { addNote: 'Add note', hint: 'Click where the note should go' },
  zh: { addNote: '添加批注', hint: '点击页面上要添加批注的位置' },
})

interface EditingOptions {
  viewer: PDFViewer
  pdf: PDFDocumentProxy
  /** What the file holds before its header, such as a byte-order mark. */
  preamble: Uint8Array
  /**
   * Also opens the result of a save once more, to check what was written.
   */
  openPdf: OpenPdf
  /**
   * Where it is false there is no note tool, and the notes that the file holds are shown but can't
   * be touched. Fields stay open either way.
   */
  allowsNotes: boolean
  refresh(): void
}

/**
 * Call it before the document is shown. Pages drawn earlier would send their events to nobody, and
 * would have no notes until they are drawn again.
 */
export function startEditing(options: EditingOptions) {
  const { viewer, pdf, preamble, openPdf, allowsNotes, refresh } = options
  const { container, eventBus } = viewer
  const fields = createFields(pdf)
  // Both page events share one load per page. A second one would list the page's fields twice and
  // make a second set of notes, without what was typed in the first. `notesByPage` holds the
  // finished results, for code that can't wait.
  const loads = new Map<number, Promise<{ annotations: Annotation[]; notes: PageNotes }>>()
  const notesByPage = new Map<number, PageNotes>()
  const noteChanges = () => [...notesByPage.values()].flatMap(notes => notes.changes())
  // All unsaved changes as one string, "[[],[]]" when there are none. Comparing strings lets an
  // edit that is taken back count as no change at all.
  const describe = () => JSON.stringify([fields.changes(), noteChanges()])
  let saved = describe()

  for (const type of ['input', 'change']) container.addEventListener(type, refresh)
  // pdf.js empties a page's element whenever it draws the page anew.
  eventBus.on('pagerender', async ({ pageNumber }: PageEvent) => {
    const { layer } = (await loadPage(pageNumber)).notes
    // Pages count from 1 and views from 0. The same layer goes back with its text areas, so typed
    // text outlives a redraw; appending it while it is in place would take the focus from a note.
    if (!layer.isConnected) viewer.getPageView(pageNumber - 1).div.append(layer)
  })
  eventBus.on('annotationlayerrendered', async ({ pageNumber }: PageEvent) => {
    const { annotations } = await loadPage(pageNumber)
    for (const one of annotations) {
      const element = container.querySelector(`[data-annotation-id="${one.id}"]`)
      // An own note has a text area in the notes layer, so the element that pdf.js draws for it
      // must not take clicks or focus.
      if (isUnwritable(one) || isOwnNote(one)) element?.toggleAttribute('inert', true)
      const list = element?.querySelector('select')
      if (list) fields.correctChoice(list, one)
    }
  })

  return {
    editControls: allowsNotes ? noteTool(container, notesByPage, refresh) : [],
    isDirty: () => describe() !== saved,
    // A page that is still loading has not registered its fields and notes. A load that fails
    // doesn't hold up the others.
    finishTyping: () => Promise.allSettled(loads.values()),

    async takeDraft() {
      // The state, the expected values and the copy that pdf.js takes all come before the first
      // `await`, so they agree. What is typed during the writing is in none of them.
      const taken = describe()
      const expected = { fields: fields.changes(), notes: new Map<number, string[]>() }
      for (const [page, notes] of notesByPage) {
        // A page with one changed note is checked for the texts of all its notes, since the save
        // must not lose the others.
        if (notes.changes().length) expected.notes.set(page, notes.texts())
      }
      const written = await write(pdf, noteChanges())
      // The preamble goes back in front: 3 bytes before 1000 written ones make a payload of 1003.
      // This copy must precede `openPdf`, which moves the written bytes away to the worker.
      const payload = new Uint8Array(preamble.length + written.length)
      payload.set(preamble)
      payload.set(written, preamble.length)
      await readBack(await openPdf(written), expected)
      return {
        payload,
        onSaved() {
          // Not the present state: edits made since the draft was taken must still count as
          // unsaved.
          saved = taken
        },
      }
    },
  } satisfies Omit<Editor, 'focusText'>

  function loadPage(number: number) {
    // The promise is stored before it settles, so the second event of a page finds it even while
    // the first is waiting.
    if (!loads.has(number)) loads.set(number, load())
    return loads.get(number)!

    async function load() {
      const annotations = await annotationsOf(pdf, number)
      const notes = createPageNotes(await pdf.getPage(number), annotations)
      notes.layer.inert = !allowsNotes
      notesByPage.set(number, notes)
      fields.addPage(number, annotations)
      refresh()
      return { annotations, notes }
    }
  }
}

type PageEvent = { pageNumber: number }

/** pdf.js takes its copy of the storage before the call returns. */
function write(pdf: PDFDocumentProxy, notes: object[]) {
  const { annotationStorage } = pdf
  for (const [index, note] of notes.entries()) annotationStorage.setValue(NOTE_KEY + index, note)
  // Typed field values lie in the storage too. When it is empty, nothing has to be appended and
  // the file's own bytes will do.
  const writing = annotationStorage.size ? pdf.saveDocument() : pdf.getData()
  // Keys are positions in the list. If three notes were saved and then two, a leftover third key
  // would write its note again.
  for (const index of notes.keys()) annotationStorage.remove(NOTE_KEY + index)
  return writing
}

/** pdf.js leaves out what it fails to write, and only logs it. */
async function readBack(
  written: PDFDocumentProxy,
  expected: { fields: FieldChange[]; notes: Map<number, string[]> },
) {
  try {
    for (const { page, id, value } of expected.fields) {
      const field = (await annotationsOf(written, page)).find(one => one.id === id)
      if (!field || storedValue(field) !== value) throw new Error(`field ${id} is not written`)
    }
    for (const [page, texts] of expected.notes) {
      const notes = (await annotationsOf(written, page)).filter(isOwnNote)
      // Line ends and trailing space are brought to the form that `texts()` gives, or equal notes
      // would seem to differ.
      const found = new Set(
        notes.map(one => one.contentsObj?.str.replace(/\r\n?/g, '\n').trimEnd()),
      )
      if (!texts.every(text => found.has(text)))
        throw new Error(`a note on page ${page} is not written`)
    }
  } finally {
    await written.loadingTask.destroy()
  }
}

/** While the button is down, the next click on a page begins a note. */
function noteTool(container: HTMLElement, pages: Map<number, PageNotes>, refresh: () => void) {
  const isPlacing = () => container.classList.contains('placing')
  const setPlacing = (isOn: boolean) => {
    container.classList.toggle('placing', isOn)
    refresh()
  }
  container.addEventListener('mousedown', event => {
    const page = (event.target as Element).closest<HTMLElement>('[data-page]')
    // Outside a page the number is NaN, which finds no notes, and the tool stays on.
    const notes = pages.get(Number(page?.dataset.page))
    if (!isPlacing() || event.button !== 0 || !notes?.layer.isConnected) return
    // The browser would otherwise move the focus to what was pressed, away from the new note's
    // text area.
    event.preventDefault()
    setPlacing(false)
    notes.add(event)
  })
  addEventListener('keydown', ({ key }) => key === 'Escape' && setPlacing(false))

  const run = () => setPlacing(!isPlacing())
  const tool = button({ label: LABELS.addNote, icon: NOTE_ICON, isActive: isPlacing, run })
  tool.element.classList.add('note-tool')
  tool.element.append(LABELS.addNote)
  const hint = html('span', { className: 'hint' }, LABELS.hint)
  return [
    separator(),
    tool,
    { element: hint, refresh: () => hint.toggleAttribute('hidden', !isPlacing()) },
  ] satisfies Control[]
}
