/** What the plain-text editor's page and its host tell each other. The page never learns the file's path. */
import { push, request } from '../../../lib/messages'
import type { Theme } from '../channels'
import type { TextLabels } from './labels'

export type LoadError = 'encoding' | 'tooLarge' | 'unavailable'
export type SaveError = 'conflict' | 'tooLarge' | 'unavailable'

export interface LoadAnswer {
  ok: true
  text: string
  error: LoadError | null
  editable: boolean
  labels: TextLabels
}

export type Refused = { ok: false; error?: SaveError }
export type SaveAnswer = { ok: true } | Refused

/** Sent for every save, also for those that the client starts. */
export interface SaveNotice {
  saving: boolean
  text?: string
  error?: SaveError
}

/** The page's global `orvoTextEditor`. */
export interface TextEditorBridge {
  getTheme(): Promise<unknown>
  load(): Promise<LoadAnswer | Refused>
  edited(): Promise<unknown>
  save(text: string): Promise<SaveAnswer>
  onThemeChanged(callback: (theme: Theme) => void): () => void
  subscribeSaved(callback: (notice: SaveNotice) => void): () => void
}

export const TEXT_REQUEST = request<
  { action: 'theme' | 'load' | 'edited' | 'save'; text?: string },
  Theme | LoadAnswer | SaveAnswer
>('orvo-office-text:request')
export const TEXT_SAVED = push<SaveNotice>('orvo-office-text:saved')
