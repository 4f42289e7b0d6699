/** What both rich-text editors ask about the content of a paragraph. */
import type { Mark, Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'

/** The paragraph's text with one character for every position, so that an index into it is an offset. */
export const textByPosition = (paragraph: Node, filler: string) =>
  paragraph.children.map(node => node.text ?? filler.repeat(node.nodeSize)).join('')

/** Words written over a link's text stay its text. A typed character begins something new. */
export function keepOverwritten(
  change: Transaction,
  tr: Transaction,
  isWrapper: (mark: Mark) => boolean,
) {
  for (const { mark, from, to } of overwritesOf(change, isWrapper)) {
    if (to - from > 1 && !tr.doc.rangeHasMark(from, to, mark.type)) tr.addMark(from, to, mark)
  }
}

/** The steps that wrote text over a part of one wrapper, such as a link: its mark, and where the text is now. */
export function overwritesOf(
  { steps, docs, mapping }: Transaction,
  isWrapper: (mark: Mark) => boolean,
) {
  return steps.flatMap((step, index) => {
    if (!(step instanceof ReplaceStep) || !step.slice.content.firstChild?.isText) return []
    const [$from, $to] = [docs[index]!.resolve(step.from), docs[index]!.resolve(step.to)]
    const mark = $from.nodeAfter?.marks.find(isWrapper)
    if (!mark || step.from === step.to || !$from.sameParent($to)) return []
    const old = $from.parent.content.cut($from.parentOffset, $to.parentOffset).content
    if (!old.every(node => mark.isInSet(node.marks))) return []
    const later = mapping.slice(index + 1)
    return [{ mark, from: later.map(step.from), to: later.map(step.from + step.slice.size, -1) }]
  })
}
