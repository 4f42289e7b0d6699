/** A link that shows its own address leads to what it shows, also after the words have changed. */
import type { Mark, Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'

interface LinkText {
  mark: Mark
  from: number
  to: number
  text: string
}

const WEB_ADDRESS = /^(https?|ftp):\/\/\S+$/i
const MAIL_ADDRESS = /^[^\s@/:]+@[^\s@/]+\.[^\s@/]+$/
const WITHOUT_SCHEME = /^www\.\S+$/i

/** `change` is what the user or an agent did, and `tr` goes on from its result. */
export function followAddresses(
  change: Transaction,
  tr: Transaction,
  isLink: (mark: Mark) => boolean,
) {
  const start = change.before.content.findDiffStart(tr.doc.content)
  const end = change.before.content.findDiffEnd(tr.doc.content)
  if (start === null || !end) return
  const back = change.mapping.invert()
  tr.doc.nodesBetween(Math.min(start, end.b), Math.max(start, end.b), (paragraph, position) => {
    if (!paragraph.isTextblock) return true
    for (const link of linksIn(paragraph, isLink)) {
      const from = position + 1 + link.from
      const $old = change.before.resolve(back.map(from))
      const old = linksIn($old.parent, isLink).find(
        one =>
          one.mark.eq(link.mark) && one.from <= $old.parentOffset && $old.parentOffset < one.to,
      )
      const isOwn = old && old.text !== link.text && addressIn(old.text) === link.mark.attrs.href
      const href = isOwn && addressIn(link.text)
      if (href)
        tr.addMark(
          from,
          from + link.text.length,
          link.mark.type.create({ ...link.mark.attrs, href }),
        )
    }
    return false
  })
}

function linksIn(paragraph: Node, isLink: (mark: Mark) => boolean): LinkText[] {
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

/** Where a link leads that is made of these words alone. */
function addressIn(text: string): string | undefined {
  if (MAIL_ADDRESS.test(text)) return `mailto:${text}`
  if (WITHOUT_SCHEME.test(text)) return `http://${text}`
  return WEB_ADDRESS.test(text) || MAIL_ADDRESS.test(text.replace(/^mailto:/i, ''))
    ? text
    : undefined
}
