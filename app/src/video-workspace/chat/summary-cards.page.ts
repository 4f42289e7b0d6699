/**
 * Shows a message of film notes as one card in place of its long text. Whatever isn't exactly such a message keeps the
 * page's own look.
 */
import {
  type AnnotationMessage,
  type AttachmentDescriptor,
  matchesAttachments,
  mayHoldNotes,
  parseVisibleMessage,
} from './annotation-message'
import { createStyle, element, icon } from './elements.page'

/**
 * Both fields are unknown because the page sets them; readNotes checks that a part is text holding
 * a string before it uses it.
 */
interface MessagePart {
  type?: unknown
  text?: unknown
}
interface UserAttachment {
  name?: string
  url?: string
  mimeType?: string
  type?: string
  file?: { type?: string }
}
interface Display extends Element {
  message?: { role?: string; content?: MessagePart[]; dizevozoUserAttachments?: UserAttachment[] }
}
/**
 * The key serializes the visible text, the parsed message and the attachments, so an equal key
 * means that a card already built still fits.
 */
interface ReadMessage {
  message: AnnotationMessage
  key: string
}

/**
 * These two attributes do the hiding through STYLE: the first hides the bubble and the
 * attachments, and the second, set while the details are open, brings the attachments back below
 * the card.
 */
const DECORATED = 'data-orvo-video-note-message'
const DETAILS = 'data-orvo-video-note-details'
const ALWAYS_SHOWN = 3
const SCAN_MS = 1000
/**
 * Elements in the message body that a card built from plain text would lose. One match is enough
 * to leave the message as it is.
 */
const RICH =
  'a, button, input, textarea, img, video, canvas, picture, [role="button"], [contenteditable="true"]'
const NO_FILES = 'button, [role="button"], video, canvas, picture'
const CARD_LINK = 'a.chat-user-query-attach-card'

const STYLE = `
[${DECORATED}] > .chat-bubble { display: none !important }
[${DECORATED}]:not([${DETAILS}]) > .chat-user-query-attachments-shell { display: none !important }
[${DETAILS}] > .chat-user-query-attachments-shell { order: 2 }
.orvo-video-notes {
  box-sizing: border-box; width: 490px; max-width: 100%; padding: 16px; border-radius: 12px;
  background: var(--ui-color-bg-secondary, Canvas); color: var(--ui-color-text-primary, CanvasText);
  font-size: 14px; line-height: 1.6;
}
.orvo-video-notes__header { display: flex; align-items: center; gap: 8px }
.orvo-video-notes__count, .orvo-video-notes__location, .orvo-video-notes__summary {
  color: var(--ui-color-text-secondary, GrayText);
}
.orvo-video-notes__list { margin: 12px 0; padding: 0; list-style: none }
.orvo-video-notes__row { display: flex; align-items: flex-start; gap: 8px; margin-top: 8px }
.orvo-video-notes__row[hidden] { display: none }
.orvo-video-notes__number {
  flex: none; min-width: 22px; padding: 0 4px; box-sizing: border-box; border-radius: 11px 11px 11px 4px;
  background: var(--ui-color-primary, Highlight); color: var(--ui-color-on-primary, HighlightText);
  font-size: 12px; line-height: 22px; text-align: center;
}
.orvo-video-notes :is(.orvo-video-notes__note, .orvo-video-notes__additional) {
  margin: 0; white-space: pre-wrap; overflow-wrap: anywhere;
}
.orvo-video-notes__location { margin: 4px 0 0; overflow-wrap: anywhere }
.orvo-video-notes__more {
  padding: 0; border: 0; background: none; color: var(--ui-color-primary, LinkText); font: inherit; cursor: pointer;
}
.orvo-video-notes__summary { cursor: pointer }
:is(.orvo-video-notes__more, .orvo-video-notes__summary):focus-visible {
  outline: 2px solid var(--ui-color-primary, Highlight); outline-offset: 2px;
}
`

/**
 * Keeps one card in step with each message that readNotes accepts. Mutations and a timer both lead
 * to scan, which hands the messages to decorate; leaving the page undoes everything. Without a
 * usable document or MutationObserver nothing is installed.
 */
export function installPageVideoAnnotationCards() {
  if (!document.querySelectorAll || typeof MutationObserver !== 'function') return
  const style = createStyle(STYLE)
  // Keyed by the message element. An entry exists exactly while the message counts as decorated,
  // and restore is the one place that removes it.
  const cards = new Map<Element, { card: HTMLElement; key: string }>()
  let isScanning = false

  // Brings the page's own look back by removing the card and both attributes. It does no harm on a
  // message that has no entry.
  function restore(message: Element) {
    cards.get(message)?.card.remove()
    cards.delete(message)
    message.removeAttribute(DECORATED)
    message.removeAttribute(DETAILS)
  }

  function scan() {
    // A nested call returns at once, and the finally block clears the flag so that an error in one
    // scan doesn't stop later ones.
    if (isScanning) return
    isScanning = true
    try {
      // Elements that the page has dropped would otherwise stay in the map. Deleting the current
      // key while iterating over a Map is allowed.
      for (const message of cards.keys()) if (!message.isConnected) restore(message)
      for (const message of document.querySelectorAll('.chat-user-query-message')) decorate(message)
    } finally {
      isScanning = false
    }
  }

  function decorate(element: Element) {
    const read = readNotes(element)
    const known = cards.get(element)
    // An unchanged message is left untouched. This also ends the cycle in which appending a card
    // wakes the observer again. The parent is compared too, because the page may have thrown the
    // card out while the text stayed the same.
    if (read && known?.key === read.key && known.card.parentElement === element) return
    // The old card goes before the message is judged further, so a message that no longer
    // qualifies gets its bubble back and a changed one never holds two cards.
    if (known) restore(element)
    if (!read) return
    const card = buildCard(read.message, element)
    element.append(card)
    element.setAttribute(DECORATED, '')
    cards.set(element, { card, key: read.key })
  }

  const observer = new MutationObserver(() => {
    style.keep()
    scan()
  })
  observer.observe(document, { subtree: true, childList: true, characterData: true })
  // Setting a property such as the display's message causes no mutation record, so the timer finds
  // what the observer can't.
  const timer = setInterval(scan, SCAN_MS)
  addEventListener(
    'pagehide',
    () => {
      observer.disconnect()
      clearInterval(timer)
      for (const message of [...cards.keys()]) restore(message)
      style.remove()
    },
    { once: true },
  )
  scan()
}

/**
 * Returns undefined at the first thing that doesn't fit, and decorate then leaves or restores the
 * bubble. The test on the body's text comes first, so that ordinary messages skip the rest.
 */
function readNotes(element: Element): ReadMessage | undefined {
  if (!mayHoldNotes(element.querySelector('.chat-user-query-body')?.textContent ?? '')) return
  // The direct-child selectors keep the lookup to this message's own bubble and attachments.
  const display = element.querySelector<Display>(':scope > .chat-bubble chat-user-query-display')
  const shell = element.querySelector(':scope > .chat-user-query-attachments-shell')
  const { role, content, dizevozoUserAttachments: files = [] } = display?.message ?? {}
  const body = display?.querySelector('.chat-user-query-body')
  if (role !== 'user' || !Array.isArray(content) || !shell || !body || body.querySelector(RICH))
    return
  if (!content.every(({ type, text }) => type === 'text' && typeof text === 'string')) return
  const visible = body.textContent
  // Parsing gets both what the reader sees and the message's raw parts, joined by line breaks,
  // since the visible text may have its line breaks collapsed.
  const message = parseVisibleMessage(visible, content.map(({ text }) => text).join('\n'))
  if (!message || !hasOnlyCards(shell)) return
  const attachments = [...shell.querySelectorAll<HTMLAnchorElement>(CARD_LINK)].map(link =>
    describe(link, Array.isArray(files) ? files : []),
  )
  // Notes and files have to belong together; otherwise the result stays undefined and nothing is
  // hidden.
  if (matchesAttachments(message.notes, attachments))
    return { message, key: JSON.stringify([visible, message, attachments]) }
}

/**
 * Hiding the attachments must not hide anything but file cards, so a button, a foreign link or an
 * image outside a card fails here. An empty shell passes, and matchesAttachments then decides.
 */
const hasOnlyCards = (shell: Element) =>
  !shell.querySelector(NO_FILES) &&
  [...shell.querySelectorAll('a')].every(link => link.matches(CARD_LINK)) &&
  [...shell.querySelectorAll('img')].every(image => image.closest(CARD_LINK))

/** After a reload the page has no list of attachments any more, and only the card's link says what the file is. */
function describe(link: HTMLAnchorElement, files: UserAttachment[]): AttachmentDescriptor {
  const name = link.querySelector('.chat-user-query-attach-card__name')?.textContent.trim()
  // The href property is the resolved address, so an entry has to carry the full address to match.
  // With two equal entries it is unclear which one is meant, and neither is used.
  const matching = files.filter(file => file?.name === name && file.url === link.href)
  const [file] = matching.length === 1 ? matching : []
  // Sources of the type, the link's own first. Those that are unknown stay in the list as
  // undefined.
  const types = [
    link.getAttribute('type') || undefined,
    file?.mimeType,
    file?.type,
    file?.file?.type,
  ]
  return { name, url: link.href, types }
}

function buildCard({ notes, prefix, suffix }: AnnotationMessage, message: Element) {
  // An empty prefix or suffix gives an empty list, so no blank paragraph appears.
  const additional = (text: string) =>
    text ? [element('p', { class: 'orvo-video-notes__additional' }, text)] : []
  const rows = notes.map(({ number, note }) =>
    element(
      'li',
      { class: 'orvo-video-notes__row' },
      element('span', { class: 'orvo-video-notes__number' }, String(number)),
      element('p', { class: 'orvo-video-notes__note' }, note),
    ),
  )
  const details = buildDetails(notes)
  const card = element(
    'article',
    { class: 'orvo-video-notes', 'aria-label': '视频修改批注' },
    ...additional(prefix),
    element(
      'header',
      { class: 'orvo-video-notes__header' },
      icon('comment', 20, { 'data-orvo-video-comment-icon': '' }),
      element('strong', { class: 'orvo-video-notes__title' }, '视频修改'),
      element('span', { class: 'orvo-video-notes__count' }, `${notes.length} 条批注`),
    ),
    element('ol', { class: 'orvo-video-notes__list' }, ...rows),
    ...(rows.length > ALWAYS_SHOWN ? [buildMore(rows.slice(ALWAYS_SHOWN))] : []),
    details,
    ...additional(suffix),
  )
  // The toggle event arrives after the details have changed, when the card may already be
  // replaced. The parent check keeps such a late event from marking a message that has another
  // card or none.
  details.addEventListener('toggle', () => {
    if (card.parentElement === message) message.toggleAttribute(DETAILS, details.open)
  })
  return card
}

/**
 * Takes the rows after the first three. With four notes it hides one row and the button reads
 * "展开其余 1 条".
 */
function buildMore(rows: HTMLElement[]) {
  const button = element('button', { class: 'orvo-video-notes__more', type: 'button' })
  const show = (isExpanded: boolean) => {
    for (const row of rows) row.hidden = !isExpanded
    button.setAttribute('aria-expanded', String(isExpanded))
    button.textContent = isExpanded ? '收起批注' : `展开其余 ${rows.length} 条`
  }
  show(false)
  // The aria-expanded attribute is the only record of the state, so what assistive technology
  // reads and what a click does can't drift apart.
  button.addEventListener('click', () => show(button.getAttribute('aria-expanded') !== 'true'))
  return button
}

/**
 * Notes without a location get no line here, while their number and text still stand in the list.
 */
const buildDetails = (notes: AnnotationMessage['notes']) =>
  element(
    'details',
    { class: 'orvo-video-notes__details' },
    element('summary', { class: 'orvo-video-notes__summary' }, '查看批注详情'),
    ...notes
      .filter(({ location }) => location)
      .map(({ number, location }) =>
        element('p', { class: 'orvo-video-notes__location' }, `标记 ${number} · ${location}`),
      ),
  ) as HTMLDetailsElement
