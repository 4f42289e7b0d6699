/** The Tiptap editor of a word-processor or markdown page. Only types are imported: the page has its own Tiptap. */
import type { Editor } from '@tiptap/core'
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
