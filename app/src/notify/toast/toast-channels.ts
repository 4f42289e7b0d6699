/** What the toast's page and the main process tell each other. */
import { notice, push } from '../../lib/messages'

export interface ToastContent {
  title: string
  body: string
}

export interface ToastSize {
  width: number
  height: number
}

export interface ToastFadeout {
  reason: 'timeout' | 'manual'
}

export type ToastAction = 'view' | 'close' | 'pause' | 'resume'

export const TOAST_CONTENT = push<ToastContent>('toast:content')
export const TOAST_REPLAY_ENTRANCE = push<void>('toast:replay-entrance')
export const TOAST_FADEOUT = push<ToastFadeout>('toast:fadeout')
export const TOAST_ACTION = notice<ToastAction>('toast:action')
/** The window size that the card needs, margins included. */
export const TOAST_RESIZE = notice<ToastSize>('toast:resize')

/** Transparent on every side of the card, so that the window never clips its shadow. The style sheet has it too. */
export const TOAST_SHADOW_INSET = 12
/** The time the page takes to fade out, after which the window is hidden. */
export const TOAST_FADEOUT_MS = 220

/** What the page finds as `toastBridge`. Each `on` returns how to stop listening. */
export interface ToastBridge {
  onContent(listener: (content: ToastContent) => void): () => void
  onFadeout(listener: (fadeout: ToastFadeout) => void): () => void
  onReplayEntrance(listener: () => void): () => void
  send(action: ToastAction): void
  resize(size: ToastSize): void
}
