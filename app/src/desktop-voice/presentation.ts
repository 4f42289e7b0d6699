/** Shows requests: places their cards, brings them up without taking the focus, and tells their pages of changes. */
import type { BrowserWindow } from 'electron'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { allFrames, isSameFrame, sendToFrame } from '../lib/frames'
import { CHANGED } from './channels'
import { isIn, snapshotOf, voiceBounds } from './request'
import { isLive, note, since, type Voice, type VoiceRecord } from './voice'

export function reveal(voice: Voice, record: VoiceRecord) {
  if (!isLive(voice, record) || record.superseded || record.handoffPending) return
  if (record.phase === 'idle') return
  const recording = !isChat(record) && (!record.inQuickChat || record.phase === 'failed')
  setVoiceLevel(voice, record.win, recording)
  record.win.showInactive()
  syncCancelShortcut(voice)
  if (recording) record.win.moveTop()
  note(voice, 'shown', record, `elapsed_ms=${since(record.startedAt)}`)
  closePreparing(record)
}

export function setVoiceLevel({ platform }: Voice, window: BrowserWindow, recording: boolean) {
  // A change of the process type would take the Dock icon and the focus away.
  if (platform === 'darwin')
    window.setVisibleOnAllWorkspaces(true, {
      visibleOnFullScreen: true,
      skipTransformProcessType: true,
    })
  window.setAlwaysOnTop(true, recording ? 'screen-saver' : 'floating')
}

export function closePreparing(record: VoiceRecord) {
  const card = record.preparingWindow
  record.preparingWindow = undefined
  if (card && !card.isDestroyed()) card.destroy()
}

/** Without a height the card takes the default of its phase. */
export function place(record: VoiceRecord, height?: number) {
  record.win.setBounds(voiceBounds(record.display, isChat(record), record.phase, height))
}

export function isChat({ expanded, submitted }: VoiceRecord): boolean {
  return !!expanded || submitted
}

export function followDisplays({ records, electron: { screen } }: Voice) {
  for (const record of records.values()) {
    const { win, preparingWindow: card, phase } = record
    record.display =
      screen.getAllDisplays().find(({ id }) => id === record.display.id) ??
      screen.getPrimaryDisplay()
    if (!win.isDestroyed()) place(record, win.getBounds().height)
    if (card && !card.isDestroyed())
      card.setBounds(voiceBounds(record.display, false, phase, card.getBounds().height))
  }
}

export function publish(voice: Voice, record: VoiceRecord) {
  syncCancelShortcut(voice)
  if (!isLive(voice, record)) return
  for (const frame of allFrames(record.win.webContents)) {
    const mayListen = (!record.owner || isSameFrame(record.owner, frame)) && isAllowedUrl(frame.url)
    if (mayListen || isLocalCard(voice, record, frame.url))
      sendToFrame(frame, CHANGED, snapshotOf(record))
  }
}

export function isLocalCard(voice: Voice, record: VoiceRecord, url: string): boolean {
  return !!record.fallback && url === voice.fallbackUrl
}

/** On macOS an armed Escape is lost to every other application, so it is armed only while it can cancel. */
export function syncCancelShortcut(voice: Voice) {
  voice.native?.setCancelEnabled?.(!!endedByEscape(voice))
}

/** Escape may be meant for another program: once the final text is there, only the card itself gives it up. */
export function endedByEscape({ active }: Voice): VoiceRecord | undefined {
  return active && isIn(active, 'preparing', 'listening', 'finalizing') ? active : undefined
}
