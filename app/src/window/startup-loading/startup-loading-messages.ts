/** What the loading window's page and the main process share. */
import { push, request } from '../../lib/messages'

export interface StartupProgress {
  phase: string
  /** The archive being worked on. */
  artifact: string | null
  /** 0 to 100 */
  progress: number
  errorCode: string | null
  /** Whether the user is offered another try. */
  retryable: boolean
}

export interface RepairAnswer {
  succ: boolean
  state?: string
  error?: { code: string }
}

export const STARTUP_PROGRESS_CHANNEL = push<StartupProgress>('startup-loading:progress')
export const STARTUP_REPAIR_CHANNEL = request<void, RepairAnswer>('startup-loading:repair')
export const STARTUP_CONTINUE_CHANNEL = request<void, { succ: boolean }>('startup-loading:continue')

/** The page's global `startupLoading`. */
export interface StartupLoadingBridge {
  /** The listener hears the last report at once. Returns how to stop listening. */
  onProgress(listener: (progress: StartupProgress) => void): () => void
  retryRepair(): Promise<RepairAnswer>
  continueToApp(): Promise<{ succ: boolean }>
}

export const STARTUP_WINDOW_GEOMETRY = {
  width: 800,
  height: 500,
  minWidth: 640,
  minHeight: 480,
  /** On macOS the page draws its own shadow, in a transparent margin of this width. */
  macShadowInset: 36,
}
