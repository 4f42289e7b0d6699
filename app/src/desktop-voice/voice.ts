/** What all modules of the voice service share: its state and its collaborators. Each works over this one record. */
import type Electron from 'electron'
import type { BrowserWindow } from 'electron'
import type { Log, VoiceHost } from '../floating-ball/contracts'
import type { OpenMainTarget, Result } from '../floating-ball/records'
import type { FrameIdentity } from '../lib/frames'
import type { GivePageArguments } from '../window/page-arguments'
import type { VoiceKeyAdapter } from './keys/key-adapter'
import type { VoiceRequest } from './request'

export interface VoiceServices extends Omit<VoiceHost, 'openVoiceEntry'> {
  platform: string
  electron: Pick<typeof Electron, 'BrowserWindow' | 'clipboard' | 'powerMonitor' | 'screen'>
  givePageArguments: GivePageArguments
  getEntryUrl(): string | null
  /** Without it, the voice window itself becomes the chat. */
  openVoiceEntry?: VoiceHost['openVoiceEntry']
  openMain(target: OpenMainTarget): Promise<Result>
  /** For a window that appears over other programs, and may be hidden while it has the keyboard. */
  returnKeyboardOf(window: BrowserWindow): void
  /** Called when the user has spoken. The answer tells later whether he still waits for quick chat. */
  noteOpening(): () => boolean
  onUnavailable(code: string): void
  isQuitAllowed(): boolean
  log: Log
}

/** A request with its window and its timers. */
export interface VoiceRecord extends VoiceRequest {
  win: BrowserWindow
  contentsId: number
  url: string
  /** A warm window is of no use once the workspace's address has changed. */
  entryUrl: string
  startedAt: number
  releasedAt?: number
  /** Whether the user has done nothing else since he has spoken. */
  isAwaited?: () => boolean
  finalAt?: number
  /** The one deadline; each new one replaces it. */
  timer?: NodeJS.Timeout
  watchdog?: NodeJS.Timeout
  /** The frame that claimed the request. */
  owner?: FrameIdentity
  /** The window shows the local card in place of the voice page. */
  fallback?: boolean
  /** A failed request whose text is kept, hidden, behind a newer one. */
  superseded?: boolean
  expanded?: boolean
  /** The transcript went to quick chat. */
  inQuickChat?: boolean
  handoffPending?: boolean
  warmReady?: boolean
  preparingWindow?: BrowserWindow
}

/** The microphone in the hands of a page that records on its own. */
export interface Lease {
  owner: string
  leaseId: string
  cleanup(): void
}

export interface Voice extends VoiceServices {
  fallbackUrl: string
  preloadPath: string
  /** By the id of the window's page, the oldest first. */
  records: Map<number, VoiceRecord>
  preparingWindows: Map<number, VoiceRecord>
  /** The request that owns the shortcut. */
  active?: VoiceRecord
  /** Loaded in advance, so that a press shows a card at once. */
  idle?: VoiceRecord
  captureOwner?: VoiceRecord | Lease
  native?: VoiceKeyAdapter
  disposed: boolean
  scheduleWarmup(): void
  cancelWarmup(): void
}

/** Every deferred step asks this first. */
export function isLive(voice: Voice, record: VoiceRecord): boolean {
  return (
    !voice.disposed && !record.win.isDestroyed() && voice.records.get(record.contentsId) === record
  )
}

/** The user who may speak now, if any. */
export function availableUser(voice: Voice): string | undefined {
  const context = voice.getContext()
  return (context?.cloudAvailable && context.userId) || undefined
}

export function note(voice: Voice, event: string, { requestId }: VoiceRecord, details = '') {
  voice.log(`voice ${event} request=${requestId}${details && ` ${details}`}`)
}

export const since = (time = performance.now()) => Math.round(performance.now() - time)
