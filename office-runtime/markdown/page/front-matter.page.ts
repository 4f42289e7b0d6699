/**
 * A click into front matter selects the whole, in which the user believes to write. Nothing that he types may replace it or
 * land elsewhere. Delete and Cut still take it.
 */
import { NodeSelection, Selection } from '@tiptap/pm/state'
import type { EditorProps, EditorView } from '@tiptap/pm/view'
import { keepKeyboard } from '../../../app/src/lib/text-focus.page'
import { isFrontMatter } from '../write/file'
import { LABELS } from './labels.page'

const INPUT_METHOD_KEY = 229

export const sparingFrontMatter: EditorProps = {
  handleKeyPress: refuse,
  handlePaste: refuse,
  handleKeyDown: (view, event) =>
    (event.keyCode === INPUT_METHOD_KEY || /^(Backspace|Enter)$/.test(event.key)) &&
    refuse(view, event),
}

function refuse({ state, dispatch }: EditorView, event: KeyboardEvent | ClipboardEvent): boolean {
  const { selection, tr } = state
  if (!(selection instanceof NodeSelection) || !isFrontMatter(selection.node)) return false
  const text = Selection.findFrom(selection.$to, 1, true)
  // In a file without a text the first letter begins one.
  if (!text) return 'key' in event && event.key === 'Backspace'
  dispatch(tr.setSelection(text)) // for the time after the notice
  keepKeyboard(LABELS.frontMatter)
  return true
}
