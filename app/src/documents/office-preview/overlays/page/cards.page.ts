/** The cards of session notifications, in the design that the workspace page has chosen. */
import type { NotifyPayload } from '../payload'
import { copyOf, fill, find } from './elements.page'

type Card = NotifyPayload['cards'][number]

interface Surroundings {
  defaultAvatarUrl: string
  emit(action: string): void
}

export function drawCards(region: Element, { design, cards }: NotifyPayload, page: Surroundings) {
  // The design reaches the stylesheet as custom properties on the root element, so titleFontSize
  // 16 becomes --notify-title-font-size: 16px. A font weight has no unit, and colours are strings,
  // which get none either.
  for (const [key, value] of Object.entries(design)) {
    const name = key.replace(/[A-Z]/g, capital => `-${capital.toLowerCase()}`)
    const unit = typeof value === 'number' && key !== 'titleFontWeight' ? 'px' : ''
    document.documentElement.style.setProperty(`--notify-${name}`, `${value}${unit}`)
  }
  // Each draw builds all cards anew. The old elements go together with their listeners, so nothing
  // has to be unregistered.
  region.replaceChildren(...cards.map(card => buildCard(card, page)))
}

function buildCard(card: Card, { defaultAvatarUrl, emit }: Surroundings) {
  const { notificationType: type, subtitle, iconUrl } = card
  const element = copyOf('#card')
  element.dataset.type = type
  // These two events don't bubble, so moving between the children of a card doesn't report a pause
  // or resume again.
  element.addEventListener('pointerenter', () => emit(`notify-pause:${type}`))
  element.addEventListener('pointerleave', () => emit(`notify-resume:${type}`))
  // Without an icon, whatever the template holds in its status element stays.
  if (iconUrl) find('.status', element).replaceChildren(picture(iconUrl))
  fill('.card-title', { textContent: card.title }, element)
  fill('.subtitle', { textContent: subtitle, hidden: !subtitle }, element)
  // Buttons get no listeners of their own: the page's click listener finds the nearest data-action
  // and reports it.
  find('.dismiss', element).dataset.action = `notify-close:${type}`
  fill('.later', { textContent: card.laterLabel }, element).dataset.action = `notify-later:${type}`

  for (const [index, item] of card.items.entries()) {
    const row = copyOf('#item')
    fill('.item-title', { textContent: item.title }, row)
    fill('.agent', { textContent: item.agentName }, row)
    fill('.time', { textContent: item.timeLabel }, row)
    find('.avatar', row).append(avatar(item.avatarUrl, defaultAvatarUrl))
    const open = fill('.open', { textContent: card.actionLabel }, row)
    // The index is the item's place in the payload, which the receiver reads back:
    // 'notify-open:waitingSessions:0' is the first item.
    open.dataset.action = `notify-open:${type}:${index}`
    find('ul', element).append(row)
  }
  return element
}

function avatar(url: string, defaultUrl: string) {
  const image = picture(url)
  image.addEventListener('error', () => {
    // The attribute holds the address as it was set, while the src property would give the
    // resolved one. A failed avatar is tried once more with the default; if that fails too, the
    // image goes, since setting it again could repeat the error for ever.
    if (image.getAttribute('src') === defaultUrl) image.remove()
    else image.src = defaultUrl
  })
  return image
}

const picture = (src: string) => Object.assign(new Image(), { src, alt: '' })
