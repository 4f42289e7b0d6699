/** What the live preview's page and the main process tell each other. */
import { notice, push } from '../../lib/messages'

export const DEFAULT_NAME = 'Computer Use'

export interface PreviewSource {
  /** A capture source, or "pending:" or "fallback:" with the window's id; null once the window has closed. */
  id: string | null
  /** The window's title. */
  name?: string
  /** Data URLs. */
  icon?: string | null
  frame?: string | null
  /** False forbids a live stream. */
  capture?: false
  /** Advances with every change of target. The user can act only on a revision that the page has reported. */
  revision: number
}

export interface Shown {
  id: string | null
  revision: number
}

export type DisplayMode = 'video' | 'frame' | 'empty'
type ActivationFailure = 'CUA_TARGET_HIDDEN' | 'CUA_ACTIVATION_FAILED'
type Point = { x: number; y: number }

export const SOURCE = push<PreviewSource>('computer-use-preview:source')
export const FRAME = push<Shown & { frame: string }>('computer-use-preview:frame')
export const ACTIVATION_FAILED = push<ActivationFailure>('computer-use-preview:activation-failed')
export const STOP = push('computer-use-preview:stop')
export const STOPPED = notice('computer-use-preview:stopped')
export const ACTIVATE = notice('computer-use-preview:activate')
export const DISMISS = notice('computer-use-preview:dismiss')
export const LOST = notice<Shown>('computer-use-preview:lost')
export const STREAM_STATE = notice<Shown & { ready: boolean; mode: DisplayMode }>(
  'computer-use-preview:stream-state',
)
export const SOURCE_SIZE = notice<Shown & { width: number; height: number }>(
  'computer-use-preview:source-size',
)
/** Points are in screen pixels: the page's own coordinates shift while its view moves. */
export const DRAG_START = notice<Point>('computer-use-preview:drag-start')
export const DRAG_MOVE = notice<Point>('computer-use-preview:drag-move')
export const DRAG_END = notice<boolean>('computer-use-preview:drag-end')

/** What the page finds as `computerUsePreview`. */
export interface PreviewBridge {
  onSource(listener: (source: PreviewSource) => void): void
  onFrame(listener: (id: string | null, frame: string, revision: number) => void): void
  onActivationFailed(listener: (code: ActivationFailure) => void): void
  onStop(listener: () => void): void
  stopped(): void
  activate(): void
  dismiss(): void
  lost(id: string | null, revision: number): void
  streamState(ready: boolean, id: string | null, mode: DisplayMode, revision: number): void
  sourceSize(id: string | null, width: number, height: number, revision: number): void
  dragStart(x: number, y: number): void
  dragMove(x: number, y: number): void
  dragEnd(completed: boolean): void
}
