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
 * Gives the user his selection back after a command, whatever became of that: he types on where he was, and what an agent
 * has selected would be replaced.
 */
export function followUser(editor: Editor) {
  const { doc } = editor.state
  let { selection, storedMarks } = editor.state
  let isCommandWaiting = false
  editor.on('transaction', follow)

  return {
    isElsewhere,

    /** A command that waits for the user's answer keeps its target until then, unless it has changed the document. */
    commandWaits() {
      if (editor.state.doc !== doc) giveBack()
      isCommandWaiting = true
    },
    comesBack() {
      giveBack()
      editor.off('transaction', follow)
    },
  }

  function isElsewhere(): boolean {
    const { state } = editor
    return !state.selection.eq(selection) || state.storedMarks !== storedMarks
  }

  function giveBack() {
    if (!isElsewhere()) return
    const { state, view } = editor
    view.dispatch(state.tr.setSelection(selection).setStoredMarks(storedMarks))
  }

  function follow({ transaction, appendedTransactions }: EditorEvents['transaction']) {
    const hasMoved = isCommandWaiting && transaction.selectionSet && !transaction.docChanged
    if (hasMoved) ({ selection, storedMarks } = transaction)
    for (const { doc, mapping } of [transaction, ...appendedTransactions])
      selection = selection.map(doc, mapping)
  }
}
