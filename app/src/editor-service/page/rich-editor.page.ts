/** The Tiptap editor of a word-processor or markdown page. Only types are imported: the page has its own Tiptap. */
import type { Editor, EditorEvents } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { createToldPlaces, type ToldPlaces } from '../../lib/told-places.page'
import type { DocsAgent } from '../editor-agents'
import type { Span } from './text-operations.page'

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

/** The editor itself keeps them, since this script comes anew with each call. */
export function toldPlacesIn(
  editor: Editor & { orvoToldPlaces?: ToldPlaces<Span, Node> },
): ToldPlaces<Span, Node> {
  if (editor.orvoToldPlaces) return editor.orvoToldPlaces
  const places = createToldPlaces<Span, Node>(
    (one, other) => one.content.size === other.content.size && one.eq(other),
  )
  editor.orvoToldPlaces = places
  editor.on('transaction', ({ transaction, appendedTransactions }) => {
    for (const { before, doc, docChanged, mapping } of [transaction, ...appendedTransactions]) {
      if (!docChanged) continue
      // What is typed at its edges doesn't belong to it.
      places.follow(before, ({ from, to }) => {
        const place = { from: mapping.map(from, 1), to: mapping.map(to, -1) }
        return { place, isGone: place.to - place.from !== to - from }
      })
      places.returnTo(doc)
    }
  })
  return places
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
