/** A link that shows its own address leads to what it shows, also after the words have changed. */
import type { Mark, Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { addressIn, showsAddress } from '../../page/link-address'

interface LinkText {
  mark: Mark
  from: number
  to: number
  text: string
}

type IsLink = (mark: Mark) => boolean

/** Chinese and Japanese have no blanks. Behind an address their letters and signs are the sentence's. */
const END_OF_ADDRESS = /[\s“”‘’…—\u2e80-\uffff]/

/** `change` is what the user or an agent did, `next` the marks for the next letter, and `tr` goes on from the result. */
export function followAddresses(
  change: Transaction,
  next: readonly Mark[] | null,
  tr: Transaction,
  isLink: IsLink,
) {
  const isContinued = continueAddress(change, next, tr, isLink)
  changeTargets(change, tr, isLink)
  if (isContinued) tr.setStoredMarks(tr.selection.$from.nodeBefore!.marks)
}

/**
 * What the user types over the end of such an address belongs to it, with the letters that follow. A blank or a Chinese
 * letter ends that, and so does a move of the cursor, with which the editor forgets the marks for the next letter.
 */
function continueAddress(
  { steps, before }: Transaction,
  next: readonly Mark[] | null,
  tr: Transaction,
  isLink: IsLink,
): boolean {
  const [step, more] = steps
  if (!(step instanceof ReplaceStep) || more) return false
  const { from, to, slice } = step
  const end = from + slice.size
  const link = tr.doc.resolve(from).nodeBefore?.marks.find(isLink)
  const isOver = from < to && link?.isInSet(before.resolve(from).nodeAfter?.marks ?? [])
  const isContinued = next?.some(isLink) || (isOver && slice.size < 2)
  const isAtEnd = tr.selection.head === end && !tr.doc.resolve(end).nodeAfter?.marks.some(isLink)
  if (!link?.attrs.showsAddress || !isContinued || !isAtEnd) return false
  const typed = tr.doc.textBetween(from, end, ' ', ' ')
  const stop = typed.search(END_OF_ADDRESS)
  if (stop < 0) tr.addMark(from, end, link)
  if (stop < 0) return true
  // A comma or full stop before the blank is the sentence's.
  const whole = tr.doc.textBetween(tr.doc.resolve(from).start(), from) + typed.slice(0, stop)
  const signs = /[.,;:!?)\]'"]*$/.exec(whole)![0]
  tr.addMark(from, from + stop, link).removeMark(from + stop - signs.length, end, link)
  return false
}

function changeTargets(change: Transaction, tr: Transaction, isLink: IsLink) {
  const start = change.before.content.findDiffStart(tr.doc.content)
  const end = change.before.content.findDiffEnd(tr.doc.content)
  if (start === null || !end) return
  const hasNewWords = change.steps.some(step => step instanceof ReplaceStep)
  const isTyped = change.steps.every(step => step instanceof ReplaceStep && step.slice.size < 2)
  tr.doc.nodesBetween(Math.min(start, end.b), Math.max(start, end.b), (paragraph, position) => {
    if (!paragraph.isTextblock) return true
    changeTargetsIn(paragraph, position + 1, { hasNewWords, isTyped }, tr, isLink)
    return false
  })
}

/** `start` is where the paragraph's content begins. */
export function changeTargetsIn(
  paragraph: Node,
  start: number,
  { hasNewWords, isTyped }: { hasNewWords: boolean; isTyped: boolean },
  tr: Transaction,
  isLink: IsLink,
) {
  for (const { mark, from, to, text } of linksIn(paragraph, isLink)) {
    const { attrs, type } = mark
    const isShown = showsAddress(text, attrs.href)
    if (isShown === attrs.showsAddress) continue
    // A target that was chosen for the same words stays.
    const href = isShown || !hasNewWords ? undefined : addressIn(text, attrs.href)
    // An address that is being typed needn't be one yet.
    if (!isShown && !href && isTyped) continue
    const now = type.create({
      ...attrs,
      href: href ?? attrs.href,
      showsAddress: isShown || !!href,
    })
    tr.addMark(start + from, start + to, now)
  }
}

function linksIn(paragraph: Node, isLink: IsLink): LinkText[] {
  const links: LinkText[] = []
  paragraph.forEach((node, from) => {
    const mark = node.marks.find(isLink)
    if (!mark) return
    const last = links.at(-1)
    const to = from + node.nodeSize
    if (last?.to === from && last.mark.eq(mark))
      Object.assign(last, { to, text: last.text + node.textContent })
    else links.push({ mark, from, to, text: node.textContent })
  })
  return links
}
