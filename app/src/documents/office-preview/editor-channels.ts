/** The messages between the manager and the editors' own pages. */
import { notice, push } from '../../lib/messages'
import type { Theme } from './channels'

export interface RendererStatus {
  kind: string
  state: 'ready' | 'awaiting-input' | 'resuming' | 'error'
  code?: string
}

export type ZoomCommand = 'zoom-enter-fullscreen' | 'zoom-exit-fullscreen'

/** Where each editor's page keeps its auto-save switch, in its local storage. */
export const OFFICE_AUTO_SAVE_STORAGE_KEYS: Partial<Record<string, string>> = {
  docx: 'aidocs.autoSave',
  xlsx: 'ai-sheets-auto-save',
  pptx: 'ai-slides-auto-save',
  markdown: 'mdapp.autoSave',
  text: 'orvoText.autoSave',
}

export const OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL = notice<RendererStatus>(
  'orvo-office-preview:status',
)
/** Emitted on an editor's contents before an agent uses its document. The editor names what the agent must wait for. */
export const DOCUMENT_USE = 'orvo-document-use'
export interface DocumentUse {
  mayBegin?: Promise<void>
  /** Whether others have written the file since, and the editor doesn't show that yet. */
  isOutdated?(): Promise<boolean>
  /** A question about the document is open. */
  isUserAsked?: true
}
export const THEME_CHANGED = push<Theme>('app:theme-changed')
export const MENU_COMMAND = push<ZoomCommand>('menu:command')

/** The user has started a slide show in the editor. */
export const SLIDE_SHOW_STARTED = notice('slides:show-started')
export const WORKBOOK_PENDING_EDITS = notice<number>('workbook:pending-edits')
export const MARKDOWN_DIRTY_CHANGED = notice<boolean>('markdown:dirty-changed')
export const DOCS_CLOSE_CHECK = push('docs:close-check')
export const DOCS_CLOSE_CHECK_RESULT = notice<boolean | { dirty: boolean }>(
  'docs:close-check-result',
)
