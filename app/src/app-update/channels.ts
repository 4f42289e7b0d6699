/** What pages are told about the client's own update. */
import { push } from '../lib/messages'

export interface AppUpdateStatusSnapshot {
  status: 'installing' | 'ready' | 'downloading' | 'failed' | 'checking' | 'idle'
  currentVersion: string
  targetVersion?: string
  appName?: string
  packageType?: string
  force?: boolean
  errorCode?: string
  /** When the snapshot was handed out. */
  updatedAt: string
}

/** Only changes are pushed; a page reads the first state with `GetAppUpdateStatus`. */
export const APP_UPDATE_STATUS = push<AppUpdateStatusSnapshot>('app-update:status')
