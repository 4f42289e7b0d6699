/** The messages of voice input, and the process arguments that tie a voice window to its request. */
import type { Result } from '../floating-ball/records'
import { push, request } from '../lib/messages'

export type VoicePhase =
  | 'idle'
  | 'preparing'
  | 'listening'
  | 'finalizing'
  | 'ready'
  | 'empty'
  | 'sending'
  | 'sent'
  | 'unknown'
  | 'failed'
  | 'cancelled'

/** A page's copy of a request. */
export interface VoiceSnapshot {
  version: 1
  revision: number
  requestId: string
  userId: string
  phase: VoicePhase
  text: string
  error: string | null
  submitted: boolean
}

export interface VoiceCommand {
  type: string
  requestId: string
  width?: number
  height?: number
  revision?: number
  target?: object
  code?: string
  text?: string
}

export type VoiceReply = Result<VoiceSnapshot | undefined>

export const COMMAND = request<VoiceCommand, VoiceReply>('desktop-voice:command')
export const CHANGED = push<VoiceSnapshot>('desktop-voice:changed')
export const CAPTURE = request<
  { action: 'acquire' | 'release'; leaseId?: unknown },
  { ok: boolean; leaseId?: string }
>('desktop-voice:capture')
export const SHORTCUT_CAPTURED = push<{ token: unknown; shortcut: string }>(
  'desktop-voice:shortcut-captured',
)

export const REQUEST_ARGUMENT = '--desktop-voice-request'
export const FALLBACK_ARGUMENT = '--desktop-voice-fallback'

/** The modifiers that macOS can watch when they are held alone. */
export const MODIFIER_SHORTCUTS = ['Super', 'Alt', 'Control', 'Shift']
