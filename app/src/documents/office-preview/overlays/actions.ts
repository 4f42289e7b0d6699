/** What the user did in a dialog or on a notification card. The overlay's page reports it as one short text. */
import { notice } from '../../../lib/messages'

export const OFFICE_MODAL_OVERLAY_ACTION_CHANNEL = notice<string>(
  'orvo-office-preview:modal-overlay-action',
)
export const MAX_ACTION_LENGTH = 128

const OFFICE_MODAL_ACTIONS = [
  'close',
  'toggle-access',
  'open-qr',
  'back',
  'copy-link',
  'copy-qr',
  'confirm',
  'cancel',
]
const CARD_ACTION =
  /^notify-(close|later|open|pause|resume):(waitingSessions|cronJobSessions)(?::(\d{1,2}))?$/

export interface OfficeModalAction {
  action: string
  notificationType?: string
  itemIndex?: number
}

/** Undefined for any text outside the grammar. */
export function parseOfficeModalAction(text: unknown): OfficeModalAction | undefined {
  if (typeof text !== 'string' || text.length > MAX_ACTION_LENGTH) return
  if (OFFICE_MODAL_ACTIONS.includes(text)) return { action: text }
  const [, verb, notificationType, index] = CARD_ACTION.exec(text) ?? []
  if (!verb || (verb === 'open' && !index)) return
  return {
    action: verb === 'open' ? 'open-item' : verb,
    notificationType,
    ...(index && { itemIndex: Number(index) }),
  }
}

/** A click gives the notification's view the keyboard focus; a pointer that only rests on it does not. */
export function isNotificationClick({ action }: OfficeModalAction): boolean {
  return action === 'close' || action === 'later' || action === 'open-item'
}
