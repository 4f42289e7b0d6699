/** What the pages of the main window and the main process tell each other, apart from the features' own tables. */
import { notice, request } from '../lib/messages'

export interface Outcome {
  succ: boolean
}

/** What a page asks for with `AppCmd`. */
export interface AppCmdRequest {
  eventName: string
  p1?: string
  p2?: string
}

export const APP_COMMAND = request<AppCmdRequest, string | object>('bridge:app-cmd')

/** From the top frame: its child frame, the workspace itself, came up. */
export const CHILD_PAGE_ALIVE = notice<{ origin: string }>('whitescreen:child-page-alive')
