/**
 * The words in a text box can't be changed here. A click on them selects the box, which keys that are meant for the words must
 * not delete, and nothing that is typed may land elsewhere. After a click on its edge it can be deleted.
 */
import { NodeSelection, Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { keepKeyboard } from '../../../app/src/lib/text-focus.page'
import { LABELS } from './labels.page'

const INPUT_METHOD_KEY = 229
/** Beside letters, which come by `handleKeyPress`. */
const KEY_FOR_WORDS = /^(Backspace|Delete|Enter|Tab|Home|End|ArrowLeft|ArrowRight)$/
/** A letterhead is often clicked first, and then Ctrl+End leads to the end of the letter. */
const isForWholeText = ({ ctrlKey, key }: KeyboardEvent) => ctrlKey && /^(Home|End)$/.test(key)
/** In pixels. */
const EDGE = 4

export function spareTextBoxes(): Plugin {
  /** The box in whose words the mouse was pressed last. */
  let clicked: Element | null = null
  return new Plugin({
    props: {
      handleKeyDown: (view, event) =>
        (event.keyCode === INPUT_METHOD_KEY || KEY_FOR_WORDS.test(event.key)) &&
        !isForWholeText(event) &&
        refuse(view, event),
      handleKeyPress: refuse,
      // A selection that is drawn from its words to beside it would hold the lines behind it.
      createSelectionBetween(view, { pos }) {
        const isFromBox = clicked?.matches(':active') && view.nodeDOM(pos)?.contains(clicked)
        return isFromBox ? NodeSelection.create(view.state.doc, pos) : null
      },
      handleDOMEvents: {
        mousedown({ editable }, event) {
          clicked = boxAround(event)
          // ProseMirror would go on from the box to the word beside it.
          if (clicked && editable && event.detail === 2) event.preventDefault()
        },
        beforeinput: refuse,
        cut: refuse,
        paste: refuse,
      },
    },
  })

  function refuse(view: EditorView, event: Event): boolean {
    const { selection } = view.state
    const object = selection instanceof NodeSelection ? view.nodeDOM(selection.from) : null
    if (!object?.contains(clicked)) return false
    event.preventDefault()
    keepKeyboard(LABELS.textBox)
    return true
  }
}

function boxAround({ target, clientX: x, clientY: y }: MouseEvent): Element | null {
  const box = (target as Element).closest('.text-box:has(.run)')
  if (!box) return null
  const { left, right, top, bottom } = box.getBoundingClientRect()
  return Math.min(x - left, right - x, y - top, bottom - y) > EDGE ? box : null
}
