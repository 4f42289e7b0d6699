/** What the page's host offers it, as two globals that exist before any script of the page runs. */
import type { VideoPrepared, VideoSubmission } from '../../shared/videoEdit'
import type { VideoEditApi } from '../../shared/videoEditApi'

export type VideoRequests = VideoEditApi

export interface SessionBinding {
  sessionId: string
  theme: 'light' | 'dark'
  visible: boolean
  transferMode?: 'copy'
}

export interface VideoBatch {
  sessionId: string
  batchId: string
  items: VideoPrepared[]
  revision: string
  preserve: unknown[]
}

interface InSession {
  sessionId: string
}

export interface VideoHost {
  initialize(): Promise<SessionBinding>
  onTheme(listener: (theme: 'light' | 'dark') => void): () => void
  onVisibility(listener: (isVisible: boolean) => void): () => void
  editability(input: InSession): Promise<{ allowed: boolean }>
  transfer(batch: VideoBatch): Promise<VideoSubmission>
  generationStatus?(input: InSession): Promise<VideoSubmission | undefined>
  repairRequest?(input: InSession): Promise<{ filled: boolean; sent: false }>
  cancelGeneration?(input: unknown): Promise<VideoSubmission>
  /** Tells why changes that are in no version yet aren't kept, and an empty text once they are. */
  onStorageProblem?(listener: (problem: string) => void): () => void
  /** Escape was pressed, and the editor has no use for it. */
  escape?(): Promise<void>
}

declare global {
  interface Window {
    orvoVideoHost: VideoHost
    workGui?: { videoEdit?: VideoRequests }
  }
}
