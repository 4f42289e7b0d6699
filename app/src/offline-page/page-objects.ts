/** What the failure pages find in their window, given by the main window's bridge script. */
import type { Outcome } from '../bridge/channels'
import type { NeterrorRecord } from './channels'

export interface NeterrorPage {
  retry(url: string): Promise<Outcome>
}

export interface RecoveryPage {
  reconnect(url: string): Promise<Outcome>
  restart(): Promise<Outcome>
}

/** Comes from a script beside the network-error page. */
export interface PageLogger {
  log(record: NeterrorRecord): void
}

/** Carries a record from the page's logger to the bridge script. */
export const PAGE_LOG_EVENT = 'orvodesk-page-log'
