/** What the two failure pages and the main process tell each other. */
import type { Outcome } from '../bridge/channels'
import { notice, query, request } from '../lib/messages'

export interface NeterrorRecord {
  action: 'neterror_page_view' | 'neterror_refresh_click'
  page: 'neterror'
  target_url: string
}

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
