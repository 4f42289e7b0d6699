/** What the pages of the main window and the main process tell each other. */
import { notice, query, request } from '../lib/messages'

export interface Outcome {
  succ: boolean
}

/** What a page asks for with `AppCmd`. */
export interface AppCommand {
  eventName: string
  p1?: string
  p2?: string
}

export interface NeterrorRecord {
  action: 'neterror_page_view' | 'neterror_refresh_click'
  page: 'neterror'
  target_url: string
}

export const APP_COMMAND = request<AppCommand, string | object>('bridge:app-command')

/** From the top frame: its child frame, the workspace itself, came up. */
export const CHILD_PAGE_ALIVE = notice<{ origin: string }>('whitescreen:child-page-alive')

/**
 * Which of the client's own pages lies at this local address. Asked before a frame's address has arrived in the main
 * process, so the frame names it.
 */
export const OWN_PAGE = query<string, 'neterror' | 'recovery' | null>('bridge:own-page')

/** From the client's own failure pages; an empty address stands for the first page of all. */
export const NETERROR_RETRY = request<{ url: string }, Outcome>('neterror:retry')
export const NETERROR_LOG = notice<NeterrorRecord>('neterror:log')
export const RECOVERY_RECONNECT = request<{ url: string }, Outcome>('recovery:reconnect')
export const RECOVERY_RESTART = request<void, Outcome>('recovery:restart')
