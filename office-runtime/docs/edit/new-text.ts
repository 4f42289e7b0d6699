/** Gives new text the format that Word would give it, where ProseMirror's own rules give it none. */

import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Mark, Node, ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, Plugin, type Selection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { keepOverwritten, overwritesOf } from '../../page/inline-content'
import { RUN } from '../format/properties'
import type { Story } from '../model'
import { isWrapper, runOf } from '../schema'
import { isFloating } from './floating'

export function formatNewText(story: Story): Plugin {
  return new Plugin({
    // With nothing to delete, there would be a step to undo that changes nothing.
    props: {
      handleKeyDown: ({ state }, { key }) =>
        /^(Backspace|Delete)$/.test(key) && areEmptyCells(state.selection),
    },
    appendTransaction(changes, before, state) {
      // Changing marks would end the input method's composition.
      if (changes.some(one => one.getMeta('composition') !== undefined)) return
      const { tr } = state
      if (state.doc !== before.doc && !changes.some(isHistoryTransaction)) {
        if (changes.length === 1) {
          keepOverwritten(changes[0]!, tr, isWrapper)
          endLinkLook(story, changes[0]!, tr)
          formatEmptiedCells(before, changes[0]!, tr)
        }
        settleRuns(story, before, tr)
      }
      const { empty, $from } = tr.selection
      const run = empty && (runForText(story, $from) ?? runBehindLink(story, $from))
      if (state.storedMarks && tr.docChanged) tr.setStoredMarks(state.storedMarks)
      else if (!state.storedMarks && run) tr.setStoredMarks(run.addToSet($from.marks()))
      return tr.docChanged || tr.storedMarksSet ? tr : undefined
    },
  })
}

/** Selected cells that are emptied or typed over get new paragraphs, which look like those that were there. */
function formatEmptiedCells({ selection }: EditorState, change: Transaction, tr: Transaction) {
  if (!(selection instanceof CellSelection) || change.getMeta('uiEvent') === 'paste') return
  for (const { $from } of selection.ranges) {
    const old = $from.parent.children.find(node => node.isTextblock)!
    const place = change.mapping.mapResult($from.pos + 1, -1)
    const $start = tr.doc.resolve(place.pos)
    const line = $start.nodeAfter
    const isNew = place.deleted && $start.parent.type === $from.parent.type && line?.isTextblock
    if (!isNew || !line.hasMarkup(line.type)) continue
    tr.setNodeMarkup(place.pos, null, { ...old.attrs, wrapper: null })
    const words = old.children.find(node => node.isText && !linkOf(node))
    const run = words && runOf(words)
    if (run) tr.addMark(place.pos + 1, place.pos + 1 + line.content.size, run)
  }
}

const areEmptyCells = (selection: Selection) =>
  selection instanceof CellSelection &&
  selection.ranges.every(
    ({ $from: { parent } }) =>
      parent.childCount === 1 && parent.firstChild!.isTextblock && !parent.firstChild!.childCount,
  )

/** In an empty paragraph, and behind a note's number, whose own format is superscript. */
function runForText(story: Story, $place: ResolvedPos): Mark | undefined {
  const { parent, nodeBefore } = $place
  const isEmpty = parent.children.every(node => isFloating(story, node))
  if (!parent.isTextblock || !(isEmpty || isNoteNumber(story, nodeBefore))) return
  const text = parent.children.slice(0, $place.index()).findLast(node => node.isText)
  return (text && runOf(text)) ?? runOfParagraph(story, parent)
}

/** What is written at a link's end is no part of it, and doesn't look like one. */
export function runBehindLink(story: Story, $place: ResolvedPos): Mark | undefined {
  const { nodeBefore, nodeAfter } = $place
  const link = linkOf(nodeBefore)
  const isInside = link?.isInSet(nodeAfter?.marks ?? [])
  return link && !isInside ? withoutLinkLook(story, $place, runOf(nodeBefore!)) : undefined
}

/** The first letter that is typed over a link's end. */
function endLinkLook(story: Story, change: Transaction, tr: Transaction) {
  for (const { mark, from, to } of overwritesOf(change, isWrapper)) {
    const $letter = tr.doc.resolve(from)
    const isOutside = to - from === 1 && mark.type.spec.isLink?.(mark) && !linkOf($letter.nodeAfter)
    const run = isOutside && withoutLinkLook(story, $letter, runOf($letter.nodeAfter!))
    if (run) tr.addMark(from, to, run)
  }
}

export const linkOf = (node: Node | null) => node?.marks.find(mark => mark.type.spec.isLink?.(mark))

/** In the colour of the words before the link. */
function withoutLinkLook(story: Story, $place: ResolvedPos, run: Mark | undefined) {
  const { parent } = $place
  const words = parent.children
    .slice(0, $place.index())
    .findLast(node => node.isText && !linkOf(node))
  const { color } = ((words && runOf(words)) ?? runOfParagraph(story, parent)).attrs
  return run?.type.create({ ...run.attrs, properties: null, underline: null, color })
}

/** In the text, where it refers to the note. */
export const isNoteNumber = (story: Story, node: Node | null) =>
  /noteReference$/.test(story.objects[node?.attrs.id]?.node.name ?? '')

/** The format of the paragraph's own mark. */
export function runOfParagraph(story: Story, paragraph: Node): Mark {
  const properties = story.markProperties[paragraph.attrs.properties] ?? null
  const formats = RUN.read(story.runProperties[properties ?? -1])
  return paragraph.type.schema.mark('run', { properties, ...formats })
}

/** Fields and the like bring their own runs. */
export const takesFormat = (story: Story, node: Node) =>
  node.isInline && story.objects[node.attrs.id]?.level !== 'inline'

function settleRuns(story: Story, before: EditorState, tr: Transaction) {
  const { doc } = tr
  const start = before.doc.content.findDiffStart(doc.content)
  if (start === null) return
  const end = before.doc.content.findDiffEnd(doc.content)!.b
  doc.nodesBetween(Math.min(start, end), Math.max(start, end), (paragraph, position) => {
    if (!paragraph.isTextblock) return true
    let last = runOfParagraph(story, paragraph)
    paragraph.forEach((node, offset) => {
      const [from, run] = [position + 1 + offset, runOf(node)]
      if (!takesFormat(story, node)) tr.removeMark(from, from + node.nodeSize, last.type)
      else if (run) last = run
      else tr.addMark(from, from + node.nodeSize, last)
    })
    return false
  })
}
