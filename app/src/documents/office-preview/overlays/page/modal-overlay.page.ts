/** The page of a modal overlay. It changes nothing by itself: it reports each action and draws the next payload. */
import type { OfficeModalPayload } from '../payload'
import { drawCards } from './cards.page'
import { drawConfirmation, drawShare } from './dialogs.page'
import { find } from './elements.page'

/** The address of the default avatar. */
declare const scriptArgument: string

const { orvoOfficeModalOverlay } = window as {
  orvoOfficeModalOverlay?: { emit(action: string): void }
}
const backdrop = find('#backdrop')
const region = find('#notifications')

function draw(payload: OfficeModalPayload, width: number) {
  const isNotification = payload.type === 'session-notify'
  backdrop.dataset.type = payload.type
  backdrop.hidden = isNotification || !payload.visible
  region.hidden = !isNotification || !payload.visible
  if (isNotification) {
    if (payload.theme) document.documentElement.dataset.theme = payload.theme
    drawCards(region, payload, { defaultAvatarUrl: scriptArgument, emit })
    // Chromium gives the page its new width only once its view is shown, and that needs the height first.
    region.style.width = `${width}px`
    const { height } = region.getBoundingClientRect()
    region.style.width = ''
    return { rendered: true, height: Math.ceil(height) }
  }
  if (payload.type === 'share-link') drawShare(payload)
  else drawConfirmation(payload)
  return { rendered: true }
}

function emit(action: string) {
  const declines = action === 'close' && backdrop.dataset.type === 'share-overwrite'
  orvoOfficeModalOverlay?.emit(declines ? 'cancel' : action)
}

document.addEventListener('click', ({ target }) => {
  const control = (target as Element).closest<HTMLButtonElement>('[data-action]')
  if (target === backdrop) emit('close')
  else if (control?.dataset.action && !control.disabled) emit(control.dataset.action)
})
document.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') emit('close')
})
Object.assign(window, { __orvoSetOfficeModal: draw })
