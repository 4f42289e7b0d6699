/** Below an answer that links to a film's project, a card that opens it. The answer's own links are left alone. */
import { element, icon } from './elements.page'

interface Entry {
  key: string
  href: string
  label: string
}

const PRESENTATION = ['ov_preview', 'ov_card', 'ov_name', 'ov_size', 'ov_type']
const FOOTER = 'data-orvo-video-workbench-footer'
const NOT_IN_TEXT = 'table, pre, code, chat-artifact-card'
const TITLE = '流光视频编辑器'

export const LINK_CARD_STYLE = `
.orvo-video-workbench-footer { display: grid; gap: 12px; margin-top: 16px }
.chat-text [data-orvo-video-workbench-arrow] { flex: 0 0 20px; color: var(--ui-color-text-secondary, currentColor) }
`

/** Links that differ only in how the page shows them name one project. Undefined for any other link. */
export function workbenchKey(href: string): string | undefined {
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
  const footers = new Map<Element, { node: HTMLElement; signature: string }>()

  function decorateLinks() {
    const answers = findAnswers()
    for (const answer of footers.keys()) if (!answers.includes(answer)) forget(answer)
    for (const answer of answers) decorate(answer)
  }

  function decorate(answer: Element) {
    const entries = findEntries(answer)
    if (!entries.length) return forget(answer)
    const footer = footers.get(answer) ?? { node: createFooter(), signature: '' }
    footers.set(answer, footer)
    const signature = JSON.stringify(entries)
    if (footer.signature !== signature) {
      footer.node.replaceChildren(...entries.map(entry => createCard(answer, entry)))
      footer.signature = signature
    }
    if (answer.lastElementChild !== footer.node || footer.node.nextSibling)
      answer.append(footer.node)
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

const findAnswers = () =>
  [...document.querySelectorAll('.chat-text')].filter(
    answer => !answer.closest('.chat-user-query-body'),
  )

const findLinks = (answer: Element) =>
  [...answer.querySelectorAll<HTMLAnchorElement>('a[href]')].filter(
    link => link.closest('.chat-text') === answer && !link.closest(NOT_IN_TEXT),
  )

function findEntries(answer: Element): Entry[] {
  const links = findLinks(answer).flatMap(link => {
    const key = workbenchKey(link.href)
    return key ? [{ key, href: link.href, label: link.textContent.trim() }] : []
  })
  if (!links.length) return []
  const shown = [...answer.querySelectorAll<HTMLAnchorElement>('chat-artifact-card a[href]')]
    .filter(link => !link.closest(`[${FOOTER}]`))
    .map(link => workbenchKey(link.href))
  return links.filter(
    ({ key }, index) =>
      !shown.includes(key) && links.findIndex(other => other.key === key) === index,
  )
}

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
  link.addEventListener('click', event => {
    event.preventDefault()
    event.stopPropagation()
    if (!answer.isConnected) return
    // An answer that is still being written replaces its links.
    findLinks(answer)
      .find(link => workbenchKey(link.href) === key)
      ?.click()
  })
  return element('chat-artifact-card', { class: 'chat-artifact-card' }, link)
}
