/** How a request ends: its deadline, its failure, its cancellation, and what it gives back each time. */
import { fieldsOf } from '../lib/values'
import { closePreparing, place, publish, reveal, syncCancelShortcut } from './presentation'
import { transition } from './request'
import { isLive, note, type Voice, type VoiceRecord } from './voice'

export const LOAD_ABORTED = -3
const DEADLINES_MS = {
  START_TIMEOUT: 15_000,
  RECORDING_TIMEOUT: 600_000,
  FINAL_TIMEOUT: 15_000,
  WINDOW_FAILED: 15_000,
  SEND_UNKNOWN: 30_000,
}

/** After these the voice page can't be relied on to stop recording: the local card takes its place. */
const LOCAL_CARD_FAILURES = [
  'WINDOW_FAILED',
  'START_TIMEOUT',
  'FINAL_TIMEOUT',
  'RECORDING_TIMEOUT',
  'INTERRUPTED',
]

export function armDeadline(voice: Voice, record: VoiceRecord, code: keyof typeof DEADLINES_MS) {
  clearTimeout(record.timer)
  record.timer = setTimeout(() => fail(voice, record, code), DEADLINES_MS[code]).unref()
}

export function fail(voice: Voice, record: VoiceRecord, code: string) {
  if (!isLive(voice, record)) return
  if (record.phase === 'idle') {
    voice.log(`voice preload failed code=${code}`)
    return destroy(voice, record)
  }
  if (!transition(record, 'error', { code })) return
  note(voice, 'failed', record, `code=${code}`)
  if (record.inQuickChat) voice.onVoiceFailure(record.requestId)
  record.handoffPending = false
  release(voice, record)
  place(record)
  publish(voice, record)
  if (LOCAL_CARD_FAILURES.includes(code) && !record.fallback) showLocalCard(voice, record)
  else reveal(voice, record)
}

export function cancel(voice: Voice, record: VoiceRecord) {
  if (!isLive(voice, record) || !transition(record, 'cancel')) return
  release(voice, record)
  publish(voice, record)
  destroy(voice, record)
  showSuperseded(voice)
}

/** The transcript that a recording had hidden is still the latest one that was not sent. */
function showSuperseded(voice: Voice) {
  for (const record of voice.records.values()) {
    if (!record.superseded || record.submitted) continue
    record.superseded = false
    reveal(voice, record)
  }
}

export function clearSuperseded(voice: Voice) {
  for (const record of [...voice.records.values()])
    if (record.superseded && !record.submitted) destroy(voice, record)
}

/** Gives back the timers, the shortcut and the microphone. */
export function release(voice: Voice, record: VoiceRecord) {
  clearTimeout(record.timer)
  clearInterval(record.watchdog)
  releaseShortcut(voice, record)
  releaseMicrophone(voice, record)
}

export function releaseShortcut(voice: Voice, record: VoiceRecord) {
  if (voice.active !== record) return
  voice.active = undefined
  voice.scheduleWarmup()
}

export function releaseMicrophone(voice: Voice, record: VoiceRecord) {
  if (voice.captureOwner === record) voice.captureOwner = undefined
}

/** Also for a window that has closed already. */
export function destroy(voice: Voice, record: VoiceRecord) {
  if (!voice.records.delete(record.contentsId)) return
  if (voice.idle === record) voice.idle = undefined
  release(voice, record)
  closePreparing(record)
  if (!record.win.isDestroyed()) record.win.destroy()
  syncCancelShortcut(voice)
}

function showLocalCard(voice: Voice, record: VoiceRecord) {
  record.fallback = true
  record.owner = undefined
  record.win.loadURL(voice.fallbackUrl).then(
    () => reveal(voice, record),
    error => {
      // Electron can report the abort of the voice page's unfinished load as the end of this one.
      if (fieldsOf(error).errno === LOAD_ABORTED) reveal(voice, record)
      else if (isLive(voice, record)) voice.onUnavailable('WINDOW_FAILED')
    },
  )
}
