/**
 * Drawings that float beside a paragraph, such as a logo, a stamp or a text box. They stand among its letters, where nobody
 * sees them: who selects or deletes words there doesn't mean them.
 */
import { isHistoryTransaction } from '@tiptap/pm/history'
import { Fragment, type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import type { Story } from '../model'

/** Letters, also on their way to an input method. */
const TYPING_KEY = /^(.|Dead|Process|Unidentified)$/u
/** What places the whole drawing. Inside an old group, each figure has a position too. */
const HOLDER = /<wp:(?:inline|anchor)\b|\sstyle=["'][^"']*/

export function isFloating({ objects }: Story, node: Node | null): boolean {
  const object = node?.type.name === 'object' ? objects[node.attrs.id] : undefined
  const holder = object?.level === 'run' && HOLDER.exec(object.xml)
  return !!holder && /anchor$|position:\s*absolute/.test(holder[0])
}

/** What floats beside words isn't copied or dragged with them. */
export function withoutFloating(story: Story, slice: Slice): Slice {
  const { content, openStart, openEnd } = slice
  const [line, more] = content.content
  const words = line?.children.filter(node => !isFloating(story, node)) ?? []
  if (!openStart || more || !line!.isTextblock || !words.length) return slice
  return new Slice(Fragment.from(line!.copy(Fragment.from(words))), openStart, openEnd)
}

/** Whether only floating drawings stand before this place in its paragraph. */
export const isAtTextStart = (story: Story, { parent, parentOffset }: ResolvedPos) =>
  parent.content.cut(0, parentOffset).content.every(node => isFloating(story, node))

/** What floats there is often a letter's logo. It stays when the date and the address are moved, copied or deleted. */
const isFirstLine = ($place: ResolvedPos) => !/\S/.test($place.doc.textBetween(0, $place.start()))

/** Lines that come before another one stand above the photo beside that. */
export function placeOfLines(story: Story, selection: Selection): Selection {
  const { $from, empty } = selection
  if (!(selection instanceof TextSelection) || !empty || $from.pos === $from.end()) return selection
  const isAbove = isAtTextStart(story, $from) && !isFirstLine($from)
  return isAbove ? new TextSelection($from.doc.resolve($from.start())) : selection
}

/** Only a drawing that is selected by itself goes, or one whose paragraph does. */
export function keepFloating(story: Story, isRightToLeft: (paragraph: Node) => boolean): Plugin {
  const take = (view: EditorView) => selectFor('copying', story, view)
  return new Plugin({
    props: {
      handleKeyDown(view, { key, ctrlKey, altKey, metaKey }) {
        const isDeletion = key === 'Backspace' || key === 'Delete'
        if (isDeletion) selectFor('deletion', story, view)
        // Ctrl and Alt together type letters such as @ on many keyboards.
        const isShortcut = metaKey || (ctrlKey && !altKey)
        if (TYPING_KEY.test(key) && !isShortcut) selectFor('typing', story, view)
        if (isDeletion || key.startsWith('Arrow')) {
          const { parent } = view.state.selection.$head
          const back = isRightToLeft(parent) ? 'ArrowRight' : 'ArrowLeft'
          stepOver(story, view, key !== 'Backspace' && key !== back)
        }
        return false
      },
      // The menu copies and cuts without a key.
      handleDOMEvents: {
        copy(view) {
          const { selection } = view.state
          take(view)
          // What is entered next replaces only what the user has selected.
          if (view.state.selection !== selection)
            queueMicrotask(() => view.dispatch(view.state.tr.setSelection(selection)))
        },
        cut: take,
        dragstart: take,
      },
    },
    appendTransaction(changes, before, { tr, doc, storedMarks }) {
      if (doc === before.doc || changes.some(isHistoryTransaction)) return
      const lost = changes.flatMap((change, index) =>
        takenWithWords(story, change).map(({ node, position }) => ({
          node,
          position: changes
            .slice(index + 1)
            .reduce((at, { mapping }) => mapping.map(at, -1), position),
        })),
      )
      for (const { node, position } of lost) {
        const isMoved = count(tr.doc, node) >= count(before.doc, node)
        const place = tr.mapping.map(position)
        if (!isMoved && tr.doc.resolve(place).parent.isTextblock) tr.insert(place, node)
      }
      if (!tr.docChanged) return
      return storedMarks ? tr.setStoredMarks(storedMarks) : tr
    },
  })
}

/** The drawings that a change has deleted together with something else, but not with their paragraph, and where they were. */
function takenWithWords(story: Story, change: Transaction) {
  const { steps, docs, mapping } = change
  // Several lines are copied with what floats beside them, and pasted with it.
  const isCopied = change.getMeta('uiEvent') === 'cut'
  return steps.flatMap((step, index) => {
    if (!(step instanceof ReplaceStep) || step.from === step.to) return []
    const [$from, $to] = [docs[index]!.resolve(step.from), docs[index]!.resolve(step.to)]
    if (!$to.parent.isTextblock) return []
    const isInLine = $from.sameParent($to)
    const start = isInLine ? $from.parentOffset : 0
    const old = $to.parent.content.cut(start, $to.parentOffset).content
    const floating = old.filter(node => isFloating(story, node))
    if (isInLine ? floating.length === old.length : isCopied || $to.pos === $to.end()) return []
    // Whole lines above are deleted from outside of them.
    const [place, side] = $from.parent.isTextblock ? [step.from, -1] : [step.to, 1]
    const position = mapping.slice(index).map(place, side)
    return floating.map(node => ({ node, position }))
  })
}

function count(doc: Node, { attrs }: Node): number {
  let found = 0
  doc.descendants(node => {
    if (node.type.name === 'object' && node.attrs.id === attrs.id) found++
  })
  return found
}

/** The key takes or passes the letter beyond the drawing. */
function stepOver(story: Story, { state, dispatch }: EditorView, isForward: boolean) {
  const { selection, storedMarks, doc, tr } = state
  const { empty, $head } = selection
  if (!empty || !$head.parent.isTextblock) return
  let $place = $head
  while (isFloating(story, isForward ? $place.nodeAfter : $place.nodeBefore))
    $place = doc.resolve($place.pos + (isForward ? 1 : -1))
  if ($place === $head) return
  dispatch(tr.setSelection(new TextSelection($place)).setStoredMarks(storedMarks))
}

/**
 * Whole lines are taken with what floats beside them, also when they are selected from their first letter. What is typed over
 * words looks like them, and not like a drawing before them, which stays. Put back only afterwards, the drawing would also
 * part the deletion from the typing in the undo history.
 */
export function selectFor(
  use: 'typing' | 'deletion' | 'copying' | 'exchange',
  story: Story,
  { state, dispatch }: EditorView,
) {
  const { selection, doc, tr } = state
  let { $from, $to } = selection
  if (!(selection instanceof TextSelection) || selection.empty) return
  const isInLine = $from.sameParent($to)
  // Lines that are selected up to the next one often end behind what floats beside that.
  const reachesNext = !isInLine && isAtTextStart(story, $to) && $to.pos < $to.end()
  const takesFirst = {
    typing: false,
    // Who deletes a letter's text writes a new one below the same logo.
    deletion: reachesNext && !isFirstLine($from),
    // A letter's text that is copied to its end often goes below another logo.
    copying: /\S/.test(doc.textBetween($to.pos, doc.content.size)) && !isFirstLine($from),
    // The new lines bring a picture of their own.
    exchange: true,
  }[use]
  if (isInLine || use === 'typing') {
    while ($from.pos < $to.pos && isFloating(story, $from.nodeAfter))
      $from = doc.resolve($from.pos + 1)
  } else if (takesFirst && isAtTextStart(story, $from)) $from = doc.resolve($from.start())
  if (isInLine || reachesNext)
    while ($from.pos < $to.pos && isFloating(story, $to.nodeBefore)) $to = doc.resolve($to.pos - 1)
  const isOther = $from.pos !== selection.from || $to.pos !== selection.to
  if (isOther && $from.pos < $to.pos) dispatch(tr.setSelection(new TextSelection($from, $to)))
}
