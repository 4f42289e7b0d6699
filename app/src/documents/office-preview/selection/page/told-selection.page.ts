/**
 * Lets the editor follow a selection that an agent is told of, so that it refuses the agent's change once something else
 * has come to that place.
 */
import { findEditor, toldPlacesIn } from '../../../../editor-service/page/rich-editor.page'
import { followerOf } from '../../../../editor-service/page/text-area.page'
import { editors, type SelectionCandidate } from './editors.page'

export function tellOfSelection(
  kind: string | undefined,
  { anchor, sourceToken }: SelectionCandidate,
) {
  const { from, to, start, end } = anchor as Record<string, number>
  if (kind === 'docx' || kind === 'markdown') {
    const editor = findEditor(kind)?.editor
    if (editor) toldPlacesIn(editor).tell({ from: from!, to: to! })
  } else if (kind === 'text')
    followerOf(sourceToken as HTMLTextAreaElement).places.tell({ from: start!, to: end! })
  else editors.orvoOfficeTellOfSelection?.()
}
