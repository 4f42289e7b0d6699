/** The messages between the manager and the editors' own pages. */
import { notice, push } from '../../lib/messages'
import type { Theme } from './channels'

export interface RendererStatus {
  kind: string
  state: 'ready' | 'awaiting-input' | 'resuming' | 'error'
  code?: string
}

export type ZoomCommand = 'zoom-enter-fullscreen' | 'zoom-exit-fullscreen'

export const OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL = notice<RendererStatus>(
  'orvo-office-preview:status',
)
export const THEME_CHANGED = push<Theme>('app:theme-changed')
export const MENU_COMMAND = push<ZoomCommand>('menu:command')

export const WORKBOOK_PENDING_EDITS = notice<number>('workbook:pending-edits')
export const MARKDOWN_DIRTY_CHANGED = notice<boolean>('markdown:dirty-changed')
export const DOCS_CLOSE_CHECK = push('docs:close-check')
export const DOCS_CLOSE_CHECK_RESULT = notice<boolean | { dirty: boolean }>(
  'docs:close-check-result',
)
