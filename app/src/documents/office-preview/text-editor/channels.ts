/** What the plain-text editor's page and its host tell each other. The page never learns the file's path. */
import { push, request } from '../../../lib/messages'
import type { Theme } from '../channels'
import type { TextLabels } from './labels'

export type LoadError = 'encoding' | 'tooLarge' | 'unavailable'
export const SAVE_ERRORS = ['conflict', 'tooLarge', 'readOnly', 'ENOSPC', 'unavailable'] as const
export type SaveError = (typeof SAVE_ERRORS)[number]

export interface LoadAnswer {
  ok: true
  text: string
  error: LoadError | null
  editable: boolean
  labels: TextLabels
}

/** `declined`: the user was offered a copy, and wants none. */
export type Refused = { ok: false; error?: SaveError; declined?: boolean }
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
  save(text: string, options?: { background: boolean }): Promise<SaveAnswer>
  onThemeChanged(callback: (theme: Theme) => void): () => void
  subscribeSaved(callback: (notice: SaveNotice) => void): () => void
}

export interface TextRequest {
  action: 'theme' | 'load' | 'edited' | 'save'
  text?: string
  /** The editor saves by itself, so a failure must not bring up a question. */
  background?: boolean
}

export const TEXT_REQUEST = request<TextRequest, Theme | LoadAnswer | SaveAnswer>(
  'orvo-office-text:request',
)
export const TEXT_SAVED = push<SaveNotice>('orvo-office-text:saved')
