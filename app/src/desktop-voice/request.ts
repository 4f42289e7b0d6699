/** One press of the voice shortcut: its phases, the events that move it on, and where its card stands. */
import { randomUUID } from 'node:crypto'
import type { Display, Rectangle } from 'electron'
import type { VoicePhase, VoiceSnapshot } from './channels'

/**
 * Counted in UTF-16 units and inclusive: 32768 pass, 32769 do not.
 */
const MAX_TEXT_LENGTH = 32768
const BOTTOM_MARGIN = 16

export type VoiceDisplay = Pick<Display, 'id' | 'workArea'>

export interface VoiceRequest extends Omit<VoiceSnapshot, 'version'> {
  display: VoiceDisplay
}

interface Payload {
  text?: unknown
  code?: string
}

/** Each returns what changes, or false when the event does not apply. */
const EVENTS = {
  release: request => isIn(request, 'preparing', 'listening') && { phase: 'finalizing' },
  listening: request => isIn(request, 'preparing') && { phase: 'listening' },
  // The new text replaces the old one instead of being appended, and the phase stays.
  text: (request, { text }) =>
    isIn(request, 'preparing', 'listening', 'finalizing') && isTranscript(text) && { text },
  // Applies only after the release: a final text that comes while still listening is refused.
  final: (request, { text }) =>
    isIn(request, 'finalizing') &&
    isTranscript(text) && { text: text.trim(), phase: text.trim() ? 'ready' : 'empty' },
  // `failed` is allowed so that a kept transcript can still be sent; `submitted` bars a second
  // sending.
  submit: request =>
    isIn(request, 'ready', 'failed') &&
    !request.submitted &&
    request.text.trim() !== '' && { submitted: true, phase: 'sending', error: null },
  // A receipt that comes after the request has turned `unknown` still settles it.
  accepted: request =>
    isIn(request, 'sending', 'unknown') && { phase: 'sent', text: '', error: null },
  // Once submitted, the text may have got through, so the outcome is `unknown` rather than
  // `failed`. An empty code becomes UNAVAILABLE as well.
  error: (request, { code }) =>
    !isIn(request, 'sent', 'cancelled') && {
      phase: request.submitted ? 'unknown' : 'failed',
      error: code || 'UNAVAILABLE',
    },
  cancel: request => !request.submitted && { phase: 'cancelled', text: '', error: null },
} satisfies Record<
  string,
  (request: VoiceRequest, payload: Payload) => Partial<VoiceRequest> | false
>

export type VoiceEvent = keyof typeof EVENTS

export function createVoiceRequest(userId: string, display: VoiceDisplay): VoiceRequest {
  return {
    revision: 0,
    requestId: randomUUID(),
    userId,
    display,
    phase: 'preparing',
    text: '',
    error: null,
    submitted: false,
  }
}

/** Changes the request in place. False when the event does not apply; the request then stays as it was. */
export function transition(request: VoiceRequest, event: VoiceEvent, payload: Payload = {}) {
  const change = EVENTS[event](request, payload)
  // The revision rises by one for each applied event, even if the values stay the same, and never
  // for a refused one.
  if (change) Object.assign(request, change, { revision: request.revision + 1 })
  return change !== false
}

export function isIn({ phase }: VoiceRequest, ...phases: VoicePhase[]): boolean {
  return phases.includes(phase)
}

/**
 * Picks the fields by name, because the request holds more than a page should get, such as its
 * display.
 */
export function snapshotOf(request: VoiceRequest): VoiceSnapshot {
  const { revision, requestId, userId, phase, text, error, submitted } = request
  return { version: 1, revision, requestId, userId, phase, text, error, submitted }
}

/** At the bottom centre of the display's work area. */
export function voiceBounds(
  { workArea }: VoiceDisplay,
  expanded = false,
  phase: VoicePhase = 'preparing',
  measuredHeight?: number,
): Rectangle {
  const card = phase === 'empty' ? { width: 440, height: 144 } : { width: 480, height: 192 }
  const width = Math.min(workArea.width, expanded ? 510 : card.width)
  // A measured height counts only for the small card; the expanded one takes 680 or the whole work
  // area, whichever is less.
  const height = Math.min(workArea.height, expanded ? 680 : (measuredHeight ?? card.height))
  // For the phase `empty` on a work area of 1920 by 1040 at the origin, x is (1920 - 440) / 2 =
  // 740 and y is 1040 - 144 - 16 = 880. Where the height leaves no room for the margin, the margin
  // gives way and the card starts at the top of the area.
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: workArea.y + Math.max(0, workArea.height - height - BOTTOM_MARGIN),
    width,
    height,
  }
}

/**
 * An empty string passes too; `final` then leads to the phase `empty`.
 */
function isTranscript(text: unknown): text is string {
  return typeof text === 'string' && text.length <= MAX_TEXT_LENGTH
}
