/** What an editor's page and its host tell each other. The page never learns the file's path. */
import type { Theme } from '../../app/src/documents/office-preview/channels'
import type { Saved, SaveOptions } from '../../app/src/documents/office-preview/contracts'
import type {
  RendererStatus,
  ZoomCommand,
} from '../../app/src/documents/office-preview/editor-channels'
import { notice, request } from '../../app/src/lib/messages'

export interface OpenedDocument<Content = unknown> {
  /** Identifies the file, so that the page can remember settings for it without knowing its path. */
  fileKey: string
  content: Content
}

export type OpenAnswer = OpenedDocument | { failure: string }
export const SAVE_ERRORS = ['conflict', 'readOnly', 'unencodable', 'ENOSPC', 'unavailable'] as const
export type SaveError = (typeof SAVE_ERRORS)[number]
export type SaveAnswer = { error?: SaveError }
export type Question = { message: string; detail?: string; accept: string }

export const OPEN = request<void, OpenAnswer>('orvo-office:open')
/** With `background` the editor saves by itself, so a failure must not bring up a question. */
export const SAVE = request<{ draft: unknown; background: boolean }, SaveAnswer>('orvo-office:save')
export const GET_THEME = request<void, Theme>('orvo-office:theme')
export const CONFIRM = request<Question, boolean>('orvo-office:confirm')
export const ESCAPE = notice('orvo-office:escape')
/** From a page to its backend. */
export const MODEL_CALL = request<{ message: unknown }, unknown>('orvo-office:model-call')

/** The page's global `orvoOfficeHost`. */
export interface HostBridge {
  open(): Promise<OpenAnswer>
  save(draft: unknown, background: boolean): Promise<SaveAnswer>
  getTheme(): Promise<Theme>
  confirm(question: Question): Promise<boolean>
  escape(): void
  callModel(message: unknown): Promise<unknown>
  reportStatus(status: RendererStatus): void
  reportOperation(type: 'edit' | 'parse-start' | 'parse-result', failure?: string): void
  reportDirty(kind: string, isDirty: boolean): void
  reportSlideShow(): void
  onThemeChanged(listener: (theme: Theme) => void): void
  onMenuCommand(listener: (command: ZoomCommand) => void): void
  answerCloseCheck(isDirty: () => boolean): void
}

/** The page's global `orvoOfficeEditor`, which the host calls. */
export interface PageControls {
  save(options: SaveOptions): Promise<Saved>
  /** In the user's words, if the last save failed before the host got the draft. */
  whyUnwritten(): Promise<string | undefined>
  /** Waits for a running save first. */
  hasUnsavedChanges(): Promise<boolean>
  /** Whether reloading the page would lose nothing of the user's. */
  isIdle(isUserHere: boolean): Promise<boolean>
  /** Resolves once a click meets what the user sees there. */
  whenDrawn(): Promise<void>
  /**
   * Tells the user that something he typed or clicked during a reload may be lost, or stand at the old caret. With
   * `keepsKeyboard` what he types next goes nowhere until he has chosen a place.
   */
  tellOfMissedInput(keepsKeyboard: boolean): void
}
