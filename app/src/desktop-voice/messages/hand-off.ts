/** The transcript's way from the voice window into a chat, and what quick chat reports of the sent message. */
import type { QuickChatReply } from '../../floating-ball/contracts'
import { OK, type Refusal, refusal } from '../../floating-ball/records'
import { armDeadline, clearSuperseded, destroy, fail, releaseShortcut } from '../outcomes'
import { closePreparing, place, publish, reveal, setVoiceLevel } from '../presentation'
import { isIn, transition } from '../request'
import { isLive, note, type Voice, type VoiceRecord } from '../voice'

export const STALE_REQUEST = refusal('STALE_REQUEST')

/**
 * The failures that quick chat may report. Any other code is refused and leaves the request as it
 * was.
 */
const ENTRY_ERRORS = ['AUTH_REQUIRED', 'WINDOW_FAILED', 'SEND_UNKNOWN']

type EntryCommand = (voice: Voice, record: VoiceRecord, code: string) => QuickChatReply

/**
 * A map, so that a type such as `constructor` finds nothing, as it would not in a plain object.
 */
const ENTRY_COMMANDS = new Map(
  Object.entries<EntryCommand>({
    supersede(voice, record) {
      destroy(voice, record)
      return OK
    },
    // A failure ends the hand-off, so that a chat which opens too late sends nothing.
    submit(voice, record) {
      // The transition is tried only while a hand-off is pending. Since the flag is cleared next,
      // a repeated submit is refused.
      if (!record.handoffPending || !transition(record, 'submit')) return STALE_REQUEST
      record.handoffPending = false
      awaitReceipt(voice, record)
      note(voice, 'submit', record, 'via=entry')
      publish(voice, record)
      return OK
    },
    accepted(voice, record) {
      // Read before the transition, which can change the phase. It tells quick chat that the
      // receipt came after the outcome had been given up as unknown.
      const recovered = record.phase === 'unknown'
      if (!transition(record, 'accepted')) return STALE_REQUEST
      note(voice, 'accepted', record, 'via=entry')
      destroy(voice, record)
      return { ok: true, recovered }
    },
    answerStopped(voice, record) {
      // In any other phase there is no answer under way that could be stopped.
      if (record.phase !== 'sending') return STALE_REQUEST
      note(voice, 'answer stopped', record, 'via=entry')
      destroy(voice, record)
      return OK
    },
    error(voice, record, code) {
      if (!ENTRY_ERRORS.includes(code)) return refusal('INVALID_ARGUMENT')
      fail(voice, record, code)
      return OK
    },
  }),
)

/** Returns the refusal, if there is one. */
export async function openChat(voice: Voice, record: VoiceRecord): Promise<Refusal | undefined> {
  const { requestId, userId, text, win } = record
  if (!isIn(record, 'ready', 'failed') || !text || record.handoffPending) return STALE_REQUEST
  // Set before anything is awaited, so that a second call meets the check above instead of opening
  // another chat.
  record.handoffPending = true
  setVoiceLevel(voice, win, false)
  win.hide()
  closePreparing(record)
  armDeadline(voice, record, 'WINDOW_FAILED')
  // Without quick chat the voice window itself grows into the chat. It stays hidden until
  // `chatReady` reveals it.
  if (!voice.openVoiceEntry) return void expandInPlace(record)

  // `entryCommand` finds records by this flag, and quick chat may report before the promise below
  // has settled.
  record.inQuickChat = true
  // A failed transcript is sent when the user asks for it.
  const isAwaited = isIn(record, 'ready') ? record.isAwaited : undefined
  // A rejection becomes an ordinary refusal, so there is one path for failures.
  const result = await voice
    .openVoiceEntry({ requestId, userId, text, isAwaited })
    .catch(() => refusal('WINDOW_FAILED'))
  // While the chat opened, the request may have ended or been submitted. It must not be marked as
  // failed then.
  if (!isLive(voice, record) || !isIn(record, 'ready', 'failed')) return STALE_REQUEST
  if (result.ok) return
  // The request records the general failure, while the caller gets the more exact code if there is
  // one.
  fail(voice, record, 'WINDOW_FAILED')
  return refusal(result.code || 'WINDOW_FAILED')
}

/**
 * Undefined means success. The later phases are accepted too, because the message may be under way
 * before the page is ready.
 */
export function chatReady(voice: Voice, record: VoiceRecord): Refusal | undefined {
  if (!record.handoffPending || !isIn(record, 'ready', 'failed', 'sending', 'sent'))
    return STALE_REQUEST
  record.handoffPending = false
  reveal(voice, record)
}

export function entryCommand(
  voice: Voice,
  requestId: string,
  type: string,
  code?: string | null,
): QuickChatReply {
  const record = [...voice.records.values()].find(
    other => other.inQuickChat && other.requestId === requestId,
  )
  // The account is compared again for each command: after a change of user the old request counts
  // as gone.
  if (!record || !isLive(voice, record) || voice.getContext()?.userId !== record.userId)
    return refusal('SOURCE_GONE')
  // A superseded request can only be cleared away. A late submit or receipt must not revive it.
  if (record.superseded && type !== 'supersede') return STALE_REQUEST
  return ENTRY_COMMANDS.get(type)?.(voice, record, code ?? '') ?? refusal('INVALID_ARGUMENT')
}

/** A submitted request keeps its window until the receipt, but the shortcut is free again. */
export function awaitReceipt(voice: Voice, record: VoiceRecord) {
  clearSuperseded(voice)
  // If no receipt comes in time, nobody can tell whether the message was sent, hence this code.
  armDeadline(voice, record, 'SEND_UNKNOWN')
  releaseShortcut(voice, record)
}

function expandInPlace(record: VoiceRecord) {
  record.expanded = true
  place(record)
  record.win.setResizable(true)
}
