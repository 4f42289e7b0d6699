/** A link that shows its address leads to the one that it shows, also after the words have changed. */
import type { Mark, Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { AddMarkStep, ReplaceStep } from '@tiptap/pm/transform'
import { linksIn, ownAfterSave, showsAddress, targetOf } from '../../page/link-address'

type IsLink = (mark: Mark) => boolean

/** The links of the last save, each by its own address before and its target. */
let saved = new Set<string>()
const keyOf = ({ attrs }: Mark) => `${attrs.ownAddress} ${attrs.href}`

/** From each save on, the address that a link shows is its own one. */
export function keepAddresses(doc: Node) {
  saved = new Set()
  doc.descendants(({ marks }) => {
    for (const mark of marks) if (mark.attrs.ownAddress) saved.add(keyOf(mark))
  })
}

/** `change` is what the user or an agent did, and `tr` goes on from the result. */
export function followAddresses(change: Transaction, tr: Transaction, isLink: IsLink) {
  const start = change.before.content.findDiffStart(tr.doc.content)
  const end = change.before.content.findDiffEnd(tr.doc.content)
  if (start === null || !end) return
  const hasNewWords = change.steps.some(step => step instanceof ReplaceStep)
  const chosen = hasNewWords ? [] : change.steps.filter(step => step instanceof AddMarkStep)
  tr.doc.nodesBetween(Math.min(start, end.b), Math.max(start, end.b), (paragraph, position) => {
    if (!paragraph.isTextblock) return true
    followAddressesIn(paragraph, position + 1, tr, isLink, chosen)
    return false
  })
}

/** `start` is where the paragraph's content begins. */
export function followAddressesIn(
  paragraph: Node,
  start: number,
  tr: Transaction,
  isLink: IsLink,
  chosen: AddMarkStep[] = [],
) {
  let last: Mark | undefined
  const texts = paragraph.children.map(node => {
    const mark = node.marks.find(isLink)
    if (!mark || !last?.eq(mark)) last = mark
    return { link: last, text: node.text ?? ' '.repeat(node.nodeSize) }
  })
  for (const link of linksIn(texts)) {
    const { attrs, type } = link.link
    let { href, ownAddress } = attrs
    const isChosen = chosen.some(({ mark }) => mark.eq(link.link))
    if (isChosen) ownAddress = showsAddress(link, href) ? href : null
    // Letters that were typed beside an unchanged address are no part of it.
    else if (href === ownAddress && showsAddress({ ...link, before: '', after: '' }, href)) continue
    else if (ownAddress !== null) {
      if (saved.has(keyOf(link.link))) ownAddress = ownAfterSave(href, ownAddress)
      href = targetOf(link, ownAddress)
    }
    if (href === attrs.href && !isChosen) continue
    const from = start + link.from
    tr.addMark(from, from + link.words.length, type.create({ ...attrs, href, ownAddress }))
  }
}
