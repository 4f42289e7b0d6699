/** Below an answer that links to a film's project, a card that opens it. The answer's own links are left alone. */
import { element, icon } from './elements.page'

/**
 * One card. `key` tells projects apart, while `href` and `label` come from the first link in the
 * text that has this key.
 */
interface Entry {
  key: string
  href: string
  label: string
}

const PRESENTATION = ['ov_preview', 'ov_card', 'ov_name', 'ov_size', 'ov_type']
const FOOTER = 'data-orvo-video-workbench-footer'
/** Chromium finds these few by itself, in a chat of any length. */
const FILM_LINK = 'a[href*="workbench" i]'
const MOST_KEYS = 10_000
const TITLE = '流光视频编辑器'

export const LINK_CARD_STYLE = `
.orvo-video-workbench-footer { display: grid; gap: 12px; margin-top: 16px }
.chat-text [data-orvo-video-workbench-arrow] { flex: 0 0 20px; color: var(--ui-color-text-secondary, currentColor) }
`

/** Links that differ only in how the page shows them name one project. Undefined for any other link. */
export function workbenchKey(href: string): string | undefined {
  // The path `/a.workbench?b=2&ov_card=1&a=1#top` becomes `/a.workbench?a=1&b=2`: the display
  // parameter and the hash go, and sorting makes the order of the rest irrelevant. If there is a
  // `file_name`, it alone decides whether the link counts, whatever the path ends in.
  const url = URL.parse(href)
  if (!url || (url.protocol !== 'http:' && url.protocol !== 'https:')) return
  const name = url.searchParams.get('file_name') ?? url.pathname
  if (!/\.workbench$/i.test(name)) return
  for (const parameter of PRESENTATION) url.searchParams.delete(parameter)
  url.searchParams.sort()
  url.hash = ''
  return url.href
}

export function createLinkCards() {
  // One footer for each decorated answer. `signature` is the JSON of the entries it shows, so
  // unchanged cards are not built again.
  const footers = new Map<Element, { node: HTMLElement; signature: string }>()
  /** Keys by address, since parsing all addresses each time would be most of the work. */
  const keys = new Map<string, string | undefined>()

  function decorateLinks() {
    const links = document.querySelectorAll<HTMLAnchorElement>(`.chat-text ${FILM_LINK}`)
    const answers = Map.groupBy(links, answerOf)
    // Removes the footers of answers that have left the document or no longer contain a matching
    // link.
    for (const answer of footers.keys()) if (!answers.has(answer)) forget(answer)
    // Links outside an answer are grouped under undefined and skipped.
    for (const [answer, links] of answers) if (answer) decorate(answer, links)
  }

  function decorate(answer: Element, links: HTMLAnchorElement[]) {
    const entries = findEntries(links)
    // The footer's own cards match the selector too, so an answer whose text has lost its links
    // can still turn up here. With no entries left, its footer is removed.
    if (!entries.length) return forget(answer)
    const footer = footers.get(answer) ?? { node: createFooter(), signature: '' }
    footers.set(answer, footer)
    const signature = JSON.stringify(entries)
    if (footer.signature !== signature) {
      footer.node.replaceChildren(...entries.map(entry => createCard(answer, entry)))
      footer.signature = signature
    }
    // `nextSibling` also finds text after the footer, which `lastElementChild` ignores. A footer
    // that already stands last isn't moved, so a repeated call leaves the document as it is.
    if (answer.lastElementChild !== footer.node || footer.node.nextSibling)
      answer.append(footer.node)
  }

  function findEntries(links: HTMLAnchorElement[]): Entry[] {
    // Projects for which the page shows a card itself get no second one.
    const shown = new Set(links.filter(isCardOfPage).map(keyOf))
    const entries = new Map<string, Entry>()
    for (const link of links) {
      const key = isInText(link) ? keyOf(link) : undefined
      if (key && !shown.has(key) && !entries.has(key))
        entries.set(key, { key, href: link.href, label: link.textContent.trim() })
    }
    return [...entries.values()]
  }

  function keyOf({ href }: HTMLAnchorElement): string | undefined {
    // The whole cache is emptied once it has grown past 10,000 addresses. That costs only parsing
    // them again.
    if (keys.size > MOST_KEYS) keys.clear()
    // Addresses that aren't projects are stored as undefined, so `has` is needed to tell them from
    // unknown ones.
    if (!keys.has(href)) keys.set(href, workbenchKey(href))
    return keys.get(href)
  }

  function forget(answer: Element) {
    footers.get(answer)?.node.remove()
    footers.delete(answer)
  }

  return {
    decorateLinks,
    removeAll: () => {
      for (const answer of [...footers.keys()]) forget(answer)
    },
  }
}

/** None for a link in what the user has written. */
function answerOf(link: Element): Element | undefined {
  const answer = link.closest('.chat-text')
  return answer && !answer.closest('.chat-user-query-body') ? answer : undefined
}

/**
 * Links in tables, code and cards don't count as text. That also excludes the cards made here,
 * which sit in a `chat-artifact-card`.
 */
const isInText = (link: Element) => !link.closest('table, pre, code, chat-artifact-card')
/**
 * The footer's attribute tells our cards from the page's. Without that test the next run would
 * take our own card for the page's and remove it.
 */
const isCardOfPage = (link: Element) =>
  link.closest('chat-artifact-card') !== null && !link.closest(`[${FOOTER}]`)

const createFooter = () =>
  element('div', {
    class: 'orvo-video-workbench-footer',
    [FOOTER]: '',
    role: 'group',
    'aria-label': `${TITLE}入口`,
  })

function createCard(answer: Element, { key, href, label }: Entry) {
  const name = element('span', { class: 'chat-artifact-file-card__name' }, TITLE)
  const tooltip = element(
    'ui-tooltip',
    { class: 'chat-artifact-card__name-tooltip', content: '', block: '', position: 'top' },
    name,
  )
  const link = element(
    'a',
    {
      href,
      title: label,
      class: 'chat-artifact-file-card',
      'data-artifact-file-name': label,
      'data-orvo-video-workbench-card': '',
    },
    element('span', { class: 'chat-artifact-file-card__icon-wrap' }, icon('film', 24)),
    element('span', { class: 'chat-artifact-file-card__col' }, tooltip),
    icon('arrow', 20, { 'data-orvo-video-workbench-arrow': '' }),
  )
  // The card doesn't navigate itself but passes the click to the answer's link, so the page opens
  // the project in its usual way.
  link.addEventListener('click', event => {
    event.preventDefault()
    event.stopPropagation()
    if (!answer.isConnected) return
    // An answer that is still being written replaces its links.
    const links = [...answer.querySelectorAll<HTMLAnchorElement>(FILM_LINK)]
    // Searches by key at the time of the click, since the link the card was made from may be gone.
    // `isInText` leaves out the card's own link, which would otherwise click itself. If no link
    // matches, nothing happens.
    links
      .find(link => answerOf(link) === answer && isInText(link) && workbenchKey(link.href) === key)
      ?.click()
  })
  return element('chat-artifact-card', { class: 'chat-artifact-card' }, link)
}
