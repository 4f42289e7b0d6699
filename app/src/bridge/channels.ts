/** What the pages of the main window and the main process tell each other, apart from the features' own tables. */
import { notice, query, request } from '../lib/messages'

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

/** What the bridge script keeps for the page's synchronous getters. */
export interface ShellIdentity {
  version: string
  mid: string
  /** Whether this is the maker's other client, which shares its pages with this one. Always false here. */
  isTarn: boolean
  pid: number
}

/** Empty for an untrusted frame, and for a child frame whose address the main process doesn't know yet. */
export const IDENTITY = query<void, Partial<ShellIdentity>>('bridge:identity')

/** A page's `window.open`: the address goes to the `openUrlCallback` of every frame of the window. */
export const WINDOW_OPEN = request<{ url: string }, Outcome>('bridge:window-open')

/** The user has clicked into a text of the page. */
export const TEXT_CLICKED = notice('window:text-clicked')

/** The user has tapped the page on a touchscreen, so many milliseconds ago: a busy page hears of it late. */
export const TAPPED = notice<{ age: number }>('window:tapped')

/** From the top frame: its child frame, the workspace itself, came up. */
export const CHILD_PAGE_ALIVE = notice<{ origin: string }>('whitescreen:child-page-alive')

/** A device as the account's device list names it. */
export interface VmEntry {
  id: string
  box_sn: string
}

/** The remembered box serial of a VM id. */
export const BOX_SERIAL = request<string, string | null>('bridge:box-serial')
export const BOX_SERIAL_NOW = query<string, string | null>('bridge:box-serial-now')
export const VM_MAP_UPDATE = notice<VmEntry[]>('bridge:vm-map-update')

/** The user gave the page this file. True when the grant was saved. */
export const GRANT_FILE = query<string, boolean>('bridge:grant-file')
/** The granted files, oldest first. */
export const GRANT_LIST = query<void, string[]>('bridge:grant-list')
/** True when the system opened the granted file. */
export const OPEN_GRANTED_FILE = request<{ path: string }, boolean>('bridge:open-granted-file')
