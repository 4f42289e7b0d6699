/** The Tiptap editor of a word-processor or markdown page. Only types are imported: the page has its own Tiptap. */
import type { Editor, EditorEvents } from '@tiptap/core'
import type { DocsAgent } from '../editor-agents'

/** The key under which ProseMirror's history plug-in looks for the request to begin a new undo step. */
const CLOSE_HISTORY = 'closeHistory$'

export function findEditor(kind: string): DocsAgent<Editor> | undefined {
  const attachedTo = (selector: string) =>
    document.querySelector<Element & { editor?: Editor }>(selector)?.editor
  const found =
    kind === 'docx'
      ? (window as { __aidocs?: DocsAgent<Editor | undefined> }).__aidocs
      : { editor: attachedTo('.ProseMirror') ?? attachedTo('.doc-editor') }
  if (found?.editor?.state && found.editor.view) return found as DocsAgent<Editor>
}

/** Begins a new undo step. Otherwise an undo would take back an agent's change together with the user's typing. */
export function closeHistory(editor: Editor) {
  editor.view.dispatch(editor.state.tr.setMeta(CLOSE_HISTORY, true))
}

/**
 * Gives the user his selection back once a command has changed the document, so that he types on where he was. One that
 * waits for his answer keeps its target until then.
 */
export function followUser(editor: Editor) {
  const { doc, storedMarks } = editor.state
  let { selection } = editor.state
  let isCommandWaiting = false
  editor.on('transaction', follow)

  return {
    comesBack() {
      const { state, view } = editor
      if (state.doc !== doc)
        view.dispatch(state.tr.setSelection(selection).setStoredMarks(storedMarks))
      isCommandWaiting = true
    },
    stop: () => editor.off('transaction', follow),
  }

  function follow({ transaction, appendedTransactions }: EditorEvents['transaction']) {
    const hasMoved = isCommandWaiting && transaction.selectionSet && !transaction.docChanged
    if (hasMoved) selection = transaction.selection
    for (const { doc, mapping } of [transaction, ...appendedTransactions])
      selection = selection.map(doc, mapping)
  }
}
