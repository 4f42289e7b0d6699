/** Turns the key's press into a request, and its release, Escape, a chord or an interruption into that request's end. */
import { MODIFIER_SHORTCUTS } from './channels'
import type { KeyEvent } from './keys/key-adapter'
import { armDeadline, cancel, destroy, fail } from './outcomes'
import { endedByEscape, place, publish, reveal, setVoiceLevel } from './presentation'
import { isIn, transition } from './request'
import { availableUser, note, type Voice, type VoiceRecord } from './voice'
import { createWindow, showPreparing } from './voice-windows'

const WATCHDOG_MS = 250

export function followPresses(voice: Voice, mayBegin: () => boolean) {
  /** True until the key is up, even when its request has failed: the system repeats a shortcut while the key is held. */
  let shortcutHeld = false
  let modifierGestureRecord: VoiceRecord | undefined

  return { onTrigger, onKey }

  function onTrigger(shortcut: string) {
    if (voice.native?.shortcutPressed(shortcut) === false)
      return voice.onUnavailable('NATIVE_UNAVAILABLE')
    const before = voice.active
    begin()
    const isGesture = MODIFIER_SHORTCUTS.includes(shortcut) && voice.active !== before
    modifierGestureRecord = isGesture ? voice.active : undefined
  }

  function onKey(event: KeyEvent) {
    if (event === 'cancel') {
      const target = endedByEscape(voice)
      return target && cancel(voice, target)
    }
    const gesture = modifierGestureRecord
    shortcutHeld = false
    modifierGestureRecord = undefined
    if (event === 'chord' && gesture) cancel(voice, gesture)
    if (event === 'interrupted' && voice.active) fail(voice, voice.active, 'INTERRUPTED')
    if (event === 'release' && voice.active) finishRecording(voice.active)
  }

  function begin() {
    if (!mayBegin() || shortcutHeld) return
    shortcutHeld = true
    if (voice.active) return showAgain(voice.active)
    if (voice.captureOwner) return voice.onUnavailable('CAPTURE_BUSY')
    const userId = availableUser(voice)
    if (!userId) return voice.onUnavailable('AUTH_REQUIRED')

    retireEarlierCards()
    voice.cancelWarmup()
    discardStaleIdle(voice)
    const record = voice.idle ?? createWindow(voice, userId, false)
    if (record) startRecording(record)
  }

  function showAgain({ handoffPending, preparingWindow, win }: VoiceRecord) {
    if (handoffPending) voice.onUnavailable('STILL_SENDING')
    else (preparingWindow ?? win).showInactive()
  }

  /** The latest failed transcript stays, hidden, until something newer is sent or cancelled. */
  function retireEarlierCards() {
    const earlier = [...voice.records.values()].filter(
      record => !record.submitted && (record.superseded || isIn(record, 'empty', 'failed')),
    )
    const kept = earlier.findLast(({ phase, text }) => phase === 'failed' && text.trim())
    for (const record of earlier) if (record !== kept) destroy(voice, record)
    if (!kept) return
    kept.superseded = true
    kept.win.hide()
  }

  function startRecording(record: VoiceRecord) {
    const { win } = record
    voice.idle = undefined
    record.phase = 'preparing'
    record.revision++
    record.startedAt = performance.now()
    record.display = voice.native!.display()
    voice.active = record
    voice.captureOwner = record

    place(record, record.warmReady ? win.getBounds().height : undefined)
    win.setFocusable(true)
    win.setSkipTaskbar(true) // Windows gives a window that becomes focusable its taskbar button back
    win.setIgnoreMouseEvents(false)
    setVoiceLevel(voice, win, true)
    note(voice, 'preparing', record, `preloaded=${!!record.warmReady}`)
    armDeadline(voice, record, 'START_TIMEOUT')
    // A lost key-up must not leave the microphone on.
    record.watchdog = setInterval(releaseIfKeyIsUp, WATCHDOG_MS).unref()
    if (record.owner) reveal(voice, record)
    else showPreparing(voice, record)
    releaseIfKeyIsUp()
    publish(voice, record)
  }

  function releaseIfKeyIsUp() {
    if (!voice.native?.isShortcutDown()) onKey('release')
  }

  function finishRecording(record: VoiceRecord) {
    if (!transition(record, 'release')) return
    record.releasedAt = performance.now()
    record.isAwaited = voice.noteOpening()
    note(voice, 'finalizing', record)
    clearInterval(record.watchdog)
    armDeadline(voice, record, 'FINAL_TIMEOUT')
    publish(voice, record)
  }
}

/** A warm window serves only the user and the address that it was loaded for. */
export function discardStaleIdle(voice: Voice) {
  const { idle } = voice
  if (idle && (idle.userId !== availableUser(voice) || idle.entryUrl !== voice.getEntryUrl()))
    destroy(voice, idle)
}
