/** Lists that were copied in Word, where an item is a paragraph that begins with its bullet or number. */
import { html } from './dom.page'

export const WORD_LABEL = 'span[style*="mso-list"][style*="Ignore"]'

const labelOf = (line: Element) => line.querySelector(WORD_LABEL)?.textContent.trim()

export function wordListKind(line: Element): 'bullet' | 'ordered' | undefined {
  const label = labelOf(line)
  return label ? (/^\D$/.test(label) ? 'bullet' : 'ordered') : undefined
}

/** Makes real lists of them, as other programs copy them and markdown has them. */
export function nestWordLists(page: string): string {
  if (!page.includes('mso-list:')) return page
  const { body } = new DOMParser().parseFromString(page, 'text/html')
  /** The lists that can go on, by their levels. */
  let open: HTMLElement[] = []
  for (const line of body.querySelectorAll(`p:has(${WORD_LABEL})`)) {
    const label = labelOf(line)
    const tag = wordListKind(line) === 'bullet' ? 'ul' : 'ol'
    const level = Number(/ level(\d)/.exec(line.getAttribute('style') ?? '')?.[1] ?? 1)
    if (line.previousElementSibling !== open.find(Boolean)) open = []
    const outer = open.slice(0, level).findLast(Boolean)?.lastElementChild
    // Clauses such as "1.1" and "(a)" are referred to, and markdown would number them anew.
    if (!label || /\d\D+\d/.test(label) || (!outer && !/^(\D|\W?\d+\W?)$/.test(label))) continue

    let list = open[level]
    const number = /\d+/.exec(label)?.[0]
    const goesOn =
      list?.matches(tag) &&
      (!number || Number(number) === Number(list.getAttribute('start')) + list.childElementCount)
    if (!list || !goesOn) {
      list = html(tag)
      if (tag === 'ol') list.setAttribute('start', number ?? '1')
      if (outer) outer.append(list)
      else line.before(list)
    }
    open.length = level
    open.push(list)
    line.querySelector(WORD_LABEL)!.remove()
    list.append(html('li', {}, ...line.childNodes))
    line.remove()
  }
  return body.innerHTML
}
