/** The events by which the voice page moves its request on, and what follows each of them. */
import { refusal } from '../../floating-ball/records'
import type { Fields } from '../../lib/values'
import { armDeadline, cancel, release, releaseMicrophone } from '../outcomes'
import { place, publish, reveal } from '../presentation'
import { transition } from '../request'
import { note, since, type Voice, type VoiceRecord } from '../voice'
import { awaitReceipt, STALE_REQUEST } from './hand-off'

const EMPTY_CARD_MS = 3000

/**
 * The keys double as the list of events that a page may raise: `release`, `cancel` and `error` are
 * transitions of the request too, but have no entry here, so `applyStateEvent` refuses them.
 */
const FOLLOW_UPS = {
  listening(voice, record) {
    note(voice, 'listening', record)
    armDeadline(voice, record, 'RECORDING_TIMEOUT')
  },
  // Nothing follows, yet the entry must stay, or `isStateEvent` would reject the event.
  text() {},
  final(voice, record) {
    record.finalAt = performance.now()
    note(voice, 'final', record, `elapsed_ms=${since(record.releasedAt)}`)
    if (record.phase === 'empty') return showEmptyCard(voice, record)
    // Replaces the running deadline, as a record has one timer. Only the microphone is given back
    // next: the record stays `voice.active`, so another press brings up this card instead of
    // recording.
    armDeadline(voice, record, 'WINDOW_FAILED')
    releaseMicrophone(voice, record)
  },
  submit(voice, record) {
    note(voice, 'submit', record, `after_final_ms=${since(record.finalAt)}`)
    // `submitted` is already true here, so the window takes the chat size, up to 510 by 680.
    place(record)
    record.win.setResizable(true)
    if (!record.handoffPending) record.win.show()
    awaitReceipt(voice, record)
  },
  accepted(voice, record) {
    note(voice, 'accepted', record)
    release(voice, record)
  },
} satisfies Record<string, (voice: Voice, record: VoiceRecord) => void>

/** Returns the refusal, if there is one. */
export function applyStateEvent(voice: Voice, record: VoiceRecord, { type, text }: Fields) {
  if (!isStateEvent(type)) return refusal('INVALID_ARGUMENT')
  if (!transition(record, type, { text })) return STALE_REQUEST
  FOLLOW_UPS[type](voice, record)
  publish(voice, record)
}

function isStateEvent(type: unknown): type is keyof typeof FOLLOW_UPS {
  return typeof type === 'string' && Object.hasOwn(FOLLOW_UPS, type)
}

function showEmptyCard(voice: Voice, record: VoiceRecord) {
  release(voice, record)
  place(record)
  reveal(voice, record)
  // This timer is not kept in `record.timer`, so `release` can't clear it; hence the phase is
  // checked again when it fires.
  setTimeout(() => record.phase === 'empty' && cancel(voice, record), EMPTY_CARD_MS).unref()
}
