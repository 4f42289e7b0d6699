/** The word processor's page. */
import { Extension } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import type { DocsAgent } from '../../app/src/editor-service/editor-agents'
import type { Bytes } from '../package/zip'
import { html } from '../page/dom.page'
import { lockNotice, SIGNED } from '../page/lock-notice.page'
import { createRichText } from '../page/rich-text.page'
import { editable } from '../page/setting.page'
import { startEditor } from '../page/shell.page'
import { createEditing } from './edit/editing'
import { sheetOf } from './look/sheet'
import { createActions } from './page/actions.page'
import { createCopying } from './page/clipboard.page'
import { decorate } from './page/decorations.page'
import { createDrawing } from './page/drawing.page'
import { drawnSchema } from './page/drawn-schema.page'
import { selectFieldsAsText } from './page/fields.page'
import { LABELS } from './page/labels.page'
import { loadMargins } from './page/margins.page'
import { openPart } from './page/parts.page'
import { pastingProps } from './page/pasting.page'
import { createRibbon } from './page/ribbon.page'
import { spareTextBesideStruck } from './page/struck-words.page'
import { alignTabs } from './page/tabs.page'
import { spareTextBoxes } from './page/text-boxes.page'
import { createZoom } from './page/zoom.page'
import { readWordFile } from './read/document'
import { writeWordFile } from './write/document'
import './page/docs.css'

/** Who clicks there means to edit it. Since he can't, his keys must not change the nearest text in its place. */
const MARGIN_TEXT = '.doc-page > :not(.doc-body) :is(.run, .run :not(.tab))'

startEditor<Bytes>('docx', async shell => {
  const file = await readWordFile(shell.content)
  const part = openPart(file.package, file.part, file.pastedPictures)
  const margins = await loadMargins(file, part)
  const drawing = createDrawing(file, file.body, part)
  const copying = createCopying(file, part, drawing, margins.noteText)
  const { extension, markers, canHold } = createEditing(file)
  const sheet = sheetOf(file)
  const page = html('article', { className: 'doc-page', style: sheet.css })
  const body = html('div', { className: 'doc-body' })
  const decorations = Extension.create({
    name: 'decorations',
    addProseMirrorPlugins: () => [
      decorate(file.body, drawing, markers, margins.comments, layOut),
      selectFieldsAsText(),
    ],
  })
  const textBoxes = Extension.create({
    name: 'textBoxes',
    // Before all that deletes, or writes beside what is selected.
    priority: 300,
    addProseMirrorPlugins: () => [spareTextBoxes(), spareTextBesideStruck()],
  })

  const { editor, base } = createRichText(shell, {
    element: body,
    editable: editable && !file.lock,
    content: { type: 'doc', content: file.body.content },
    extensions: [...drawnSchema(drawing), extension, decorations, textBoxes],
    editorProps: {
      ...copying.props,
      ...pastingProps(file, copying.latest, shell.notify),
      attributes: { 'data-document-root': '', spellcheck: 'false' },
    },
    canHold,
    // Once every change is undone, the file gets its own bytes back.
    write: ({ doc }) =>
      doc.eq(original)
        ? shell.content
        : writeWordFile(file, { original, doc, positions: markers.positionsIn(doc) }),
  })
  // This plug-in would take the format from the paragraphs of a document that has become empty, even after an undo.
  editor.unregisterPlugin('clearDocument')
  const original = editor.state.doc
  editor.on('update', () => editor.state.doc.eq(original) && file.linkTargets.forget())
  const actions = createActions(editor, file, drawing.look)
  const editControls = file.lock
    ? [lockNotice(file.lock === 'signed' ? SIGNED : LABELS[file.lock])]
    : createRibbon(editor, file, drawing.look, actions)
  if (file.isTracked && !file.lock) editControls.push(lockNotice(LABELS.tracked))

  const desk = shell.main.appendChild(html('div', { className: 'doc-desk' }))
  const viewControls = createZoom(desk, page, sheet.width)
  page.append(...margins.surround(body, editor.schema))
  const __aidocs: DocsAgent = {
    editor,
    getNativeState: () => ({ markers: markers.positionsIn(editor.state.doc) }),
    getNativeActions: () => actions.all,
  }
  Object.assign(window, { __aidocs })
  desk.append(page)
  layOut()
  const focusText: typeof base.focusText = press => {
    if (!(press?.target as Element | undefined)?.matches(MARGIN_TEXT)) return base.focusText(press)
    // Once the text has the keyboard again, the next letter would replace what was selected before.
    const { tr, selection } = editor.state
    editor.view.dispatch(tr.setSelection(Selection.near(selection.$head, -1)))
  }
  return { ...base, focusText, editControls, viewControls }

  function layOut() {
    margins.listNotes(body)
    alignTabs(page)
  }
})
