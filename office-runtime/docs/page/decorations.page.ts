/** Shows in the editor what its document does not hold: list labels, cell borders, tracked deletions, comments. */
import type { Node } from '@tiptap/pm/model'
import {
  type EditorState,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import { html } from '../../page/dom.page'
import type { Markers } from '../edit/markers'
import { isNoteNumber } from '../edit/new-text'
import { textIn } from '../format/values'
import type { Story } from '../model'
import type { Drawing } from './drawing.page'
import { isField } from './fields.page'
import { LABELS } from './labels.page'

const SHOWN_IN_TEXT = /^w:(commentRange(Start|End)|del|moveFrom)$/

/** `comments` are their texts by id. `onLayout` is called when more than plain text has changed. */
export function decorate(
  story: Story,
  drawing: Drawing,
  markers: Markers,
  comments: Map<string | undefined, string>,
  onLayout: () => void,
): Plugin {
  const shown = story.markers.flatMap(({ node }, index) =>
    SHOWN_IN_TEXT.test(node.name) ? index : [],
  )
  let isLayoutDue = false
  const plugin: Plugin<DecorationSet> = new Plugin({
    state: {
      init: (_, { doc }) => build(doc),
      apply(change, set) {
        if (!change.docChanged) return set
        if (isPlainTyping(change)) return set.map(change.mapping, change.doc)
        isLayoutDue = true
        return build(change.doc)
      },
    },
    props: {
      decorations: state => plugin.getState(state),
      handleDOMEvents: { beforeinput: replaceSelection, compositionstart: replaceObject },
    },
    view: () => ({
      update() {
        if (isLayoutDue) onLayout()
        isLayoutDue = false
      },
    }),
  })
  return plugin

  /** Chromium would write what an input method composes into the selected number or beside the field. */
  function replaceObject(view: EditorView) {
    // The input method may just have selected what it replaces. Chromium tells of that only later.
    document.dispatchEvent(new Event('selectionchange'))
    const { state, dispatch } = view
    const { empty, $from, $to } = state.selection
    const isText = state.selection instanceof TextSelection
    const isAtField = isText && [$from.nodeAfter, $to.nodeBefore].some(isField)
    if (!empty && (isAtField || isNoteNumber(story, $from.nodeAfter)))
      dispatch(state.tr.deleteSelection())
    else if (!empty) replaceByLetter(state, dispatch)
  }

  function build(doc: Node): DecorationSet {
    const adornments = drawing
      .adorn(doc)
      .map(({ from, to, attributes, isTab }) =>
        Decoration[isTab ? 'inline' : 'node'](from, to, attributes),
      )
    return DecorationSet.create(doc, [...adornments, ...showMarkers(doc)])
  }

  function showMarkers(doc: Node): Decoration[] {
    const positions = markers.positionsIn(doc)
    const starts = new Map<string | undefined, number>()
    return story.markers.flatMap(({ node, place }, index) => {
      const [position, id] = [positions[index], node.attributes['w:id']]
      if (typeof position !== 'number') return []
      if (node.name === 'w:commentRangeStart') starts.set(id, position)
      if (node.name === 'w:commentRangeEnd' && starts.get(id)! < position) {
        return Decoration.inline(starts.get(id)!, position, {
          class: 'commented',
          title: comments.get(id),
        })
      }
      if (place === 'section') {
        const $end = doc.resolve(position)
        return Decoration.node($end.before(), $end.after(), { 'data-break': LABELS.sectionBreak })
      }
      const text = (node.name === 'w:del' || node.name === 'w:moveFrom') && textIn(node)
      if (!text) return []
      // Once its own paragraph has been joined, it lies between two, and the file has it at the start of the next one.
      const { from } = Selection.near(doc.resolve(position))
      const draw = () => html('del', { title: node.attributes['w:author'] ?? '' }, text)
      const side = markers.sideIn(doc, index)
      return Decoration.widget(from, draw, { side, key: `${index} ${side}` })
    })
  }

  /** Text within one paragraph that has no tabs to align, no object that goes, and no marker in the way. */
  function isPlainTyping({ steps: [step, second], before, doc }: Transaction): boolean {
    if (second || !(step instanceof ReplaceStep)) return false
    const { from, to, slice } = step
    const $from = before.resolve(from)
    const { parent } = $from
    if (!parent.isTextblock || to > $from.end() || parent.textContent.includes('\t')) return false
    const isInTheWay = (within: Node, end: number) => {
      const positions = markers.positionsIn(within)
      return shown.some(index => positions[index]! >= from && positions[index]! <= end)
    }
    // Undo brings markers back.
    if (isInTheWay(before, to) || isInTheWay(doc, from + slice.size)) return false
    const touched = [...slice.content.content, ...before.slice(from, to).content.content]
    return touched.every(node => node.isText && !node.text!.includes('\t'))
  }
}

/**
 * In place of a whole piece of one format and more, Chromium would write into a new element such as <b>. ProseMirror draws that
 * anew in mid-word, and the letters so far would stay. In place of an object with words, such as one with its reading above it,
 * Chromium would write nothing, and could compose nowhere else any more. So a letter is typed there first, which the composition
 * replaces.
 */
function replaceByLetter({ selection, tr }: EditorState, dispatch: EditorView['dispatch']) {
  const { $from, $to, from } = selection
  if (!$from.parent.inlineContent || !$from.sameParent($to)) return
  const [first, last] = [$from.nodeAfter!, $to.nodeBefore!]
  const isMore = !$from.textOffset && from + first.nodeSize < $to.pos
  if (first.isText && last.isText && !isMore) return
  // However long the page takes to show it, it is undone together with the composition.
  tr.insertText('-').setTime(Infinity)
  dispatch(tr.setSelection(TextSelection.create(tr.doc, from, from + 1)))
}

/**
 * Text that comes without a key press, as from an emoji panel. Chromium would join the selected paragraphs itself, and
 * ProseMirror would then read tracked deletions as text and lose the markers' places.
 */
function replaceSelection({ state, dispatch }: EditorView, event: InputEvent): boolean {
  const { selection } = state
  const isInOneParagraph =
    selection instanceof TextSelection && selection.$from.sameParent(selection.$to)
  if (event.inputType !== 'insertText' || !event.data || isInOneParagraph) return false
  event.preventDefault()
  dispatch(state.tr.insertText(event.data).scrollIntoView())
  return true
}
