/** What a workspace page may have drawn in a modal overlay. The overlay's page gets nothing but the cleaned record. */
import { deployment } from '../../../foundation/deployment'
import { type Fields, fieldsOf, textOf } from '../../../lib/values'
import { sanitizeNotifyDesign } from './notify-design'

export const DEFAULT_NOTIFY_AVATAR_URL = deployment().defaultAvatarUrl

/**
 * Declared as unknown so that includes accepts an unchecked value without a cast.
 */
const BLOCKING_TYPES: unknown[] = ['share-link', 'share-overwrite', 'cloud-artifact-confirm']
const NOTIFY_TYPES: unknown[] = ['waitingSessions', 'cronJobSessions']
const MAX_CARDS = 2
const MAX_ITEMS = 20
/**
 * Counted in characters of the data address, not in bytes of the picture.
 */
const MAX_QR_LENGTH = 2 * 1024 * 1024
const SHARE_MODAL_LABEL_KEYS = [
  'titleShare',
  'titleQr',
  'close',
  'backToShare',
  'accessTitle',
  'accessOn',
  'accessOff',
  'permanentLinkLabel',
  'linkGenerating',
  'linkGenFailed',
  'qr',
  'copyLink',
  'copyQr',
  'qrGenerating',
  'qrImageAlt',
] as const

/**
 * The payload types are derived from the cleaning functions, so the page's drawing code can use
 * only fields that are really passed on. A new field has to be added there first.
 */
export type SharePayload = ReturnType<typeof sanitizeShareModalPayload>
export type ConfirmPayload =
  | ReturnType<typeof sanitizeShareOverwritePayload>
  | ReturnType<typeof sanitizeCloudArtifactConfirmPayload>
export type NotifyPayload = ReturnType<typeof sanitizeSessionNotifyPayload>
export type OfficeModalPayload = SharePayload | ConfirmPayload | NotifyPayload

/**
 * Notifications are the one known type that this leaves out.
 */
export const isBlockingModalType = (type: unknown) => BLOCKING_TYPES.includes(type)

/** Undefined for an unknown type. */
export function sanitizeOfficeModalPayload(payload: unknown): OfficeModalPayload | undefined {
  // Each cleaning function builds a new record field by field, so a field that isn't named there
  // never reaches the overlay.
  const input = fieldsOf(payload)
  switch (input.type) {
    case 'share-link':
      return sanitizeShareModalPayload(input)
    case 'share-overwrite':
      return sanitizeShareOverwritePayload(input)
    case 'cloud-artifact-confirm':
      return sanitizeCloudArtifactConfirmPayload(input)
    case 'session-notify':
      return sanitizeSessionNotifyPayload(input)
  }
}

function sanitizeShareModalPayload(input: Fields) {
  // Each known label is present afterwards, as an empty string if the page left it out, and the
  // drawing code needs no checks.
  const labels = SHARE_MODAL_LABEL_KEYS.map(key => [key, shortText(fieldsOf(input.labels)[key])])
  return {
    type: 'share-link' as const,
    visible: input.visible === true,
    viewMode: input.viewMode === 'qr' ? 'qr' : 'link',
    loading: input.loading === true,
    accessEnabled: input.accessEnabled === true,
    accessUpdating: input.accessUpdating === true,
    shareUrl: shortText(input.shareUrl, 4096),
    generationFailed: input.generationFailed === true,
    qrDataUrl: address(input.qrDataUrl, 'data:image/', MAX_QR_LENGTH),
    qrLoading: input.qrLoading === true,
    copyingLink: input.copyingLink === true,
    copyingQr: input.copyingQr === true,
    notice: shortText(input.notice),
    labels: Object.fromEntries(labels) as Record<(typeof SHARE_MODAL_LABEL_KEYS)[number], string>,
  }
}

function sanitizeShareOverwritePayload(input: Fields) {
  return { type: 'share-overwrite' as const, ...confirmation(input, 64) }
}

function sanitizeCloudArtifactConfirmPayload(input: Fields) {
  const loading = input.loading === true
  // The loading field sets this confirmation apart from the other one; the overlay's page tests
  // for its presence.
  return { type: 'cloud-artifact-confirm' as const, ...confirmation(input, 128), loading }
}

function confirmation(input: Fields, maxButtonText: number) {
  // Only a real true shows the dialog. Values such as 1 or 'true' leave it hidden.
  return {
    visible: input.visible === true,
    title: shortText(input.title, 128),
    content: shortText(input.content, 512),
    closeLabel: shortText(input.closeLabel, 64),
    cancelText: shortText(input.cancelText, maxButtonText),
    confirmText: shortText(input.confirmText, maxButtonText),
  }
}

function sanitizeSessionNotifyPayload(input: Fields) {
  // The list is cut before unknown types are filtered out, so an unknown card still takes one of
  // the two places: of [unknown, known, known] only the second stays.
  const cards = firstOf(input.cards, MAX_CARDS)
    .filter(card => NOTIFY_TYPES.includes(card.notificationType))
    .map(sanitizeCard)
  // Yields one of the two known words, or undefined for anything else.
  const theme = ['dark', 'light'].find(known => known === input.theme)
  // Without a card left there is nothing to show, whatever the page has asked. An unknown theme is
  // left out altogether, and the overlay then keeps the theme it has.
  return {
    type: 'session-notify' as const,
    visible: input.visible === true && cards.length > 0,
    ...(theme && { theme }),
    design: sanitizeNotifyDesign(input.design),
    cards,
  }
}

function sanitizeCard(card: Fields) {
  // Items are cut to the limit but never filtered, so the index in an open action is also the
  // item's index in the list that the workspace page sent. An avatar that isn't an https address
  // is replaced by the default, while an icon is simply left empty.
  return {
    notificationType: textOf(card.notificationType),
    title: shortText(card.title),
    subtitle: shortText(card.subtitle),
    iconUrl: address(card.iconUrl, 'https://', 2048),
    actionLabel: shortText(card.actionLabel, 64),
    laterLabel: shortText(card.laterLabel, 64),
    items: firstOf(card.items, MAX_ITEMS).map(item => ({
      title: shortText(item.title),
      agentName: shortText(item.agentName, 128),
      timeLabel: shortText(item.timeLabel, 64),
      avatarUrl: address(item.avatarUrl, 'https://', 2048) || DEFAULT_NOTIFY_AVATAR_URL,
    })),
  }
}

function firstOf(list: unknown, count: number): Fields[] {
  // Cutting first keeps a very long list from being converted in full. Array.from visits holes
  // too, which map would skip, so each place gets a record. Anything but an array counts as empty.
  return Array.isArray(list) ? Array.from(list.slice(0, count), fieldsOf) : []
}

function address(value: unknown, prefix: string, maxLength: number): string {
  // The prefix decides which kinds of address may be loaded, and its case matters:
  // 'DATA:image/png,' gives an empty string. An address that is too long is cut, not refused.
  return textOf(value).startsWith(prefix) ? shortText(value, maxLength) : ''
}

function shortText(value: unknown, maxLength = 256): string {
  // The limit counts UTF-16 units, so a character such as an emoji takes two.
  return textOf(value).slice(0, maxLength)
}
