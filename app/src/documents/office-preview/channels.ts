/** The messages between workspace pages and their document views. A page deals in ids and never sees a path. */
import { push, request } from '../../lib/messages'
import type { VideoOpenDiagnostic } from '../../video-workspace/engine/open-failure'

export type Theme = 'light' | 'dark'

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

export interface OfficeViewStatus {
  viewId: string
  resourceId: string
  state: 'loading' | 'ready' | 'error'
  /** Only in the answer to a status query: the editor shows a prompt before its document. */
  awaitingInput?: true
  error?: OpenError
}

interface OpenError {
  code: string
  /** Why a film didn't open. */
  diagnostic?: VideoOpenDiagnostic
}

/** While a film is being opened: whether the user is being asked for access to its folder. */
interface AuthorizingStatus {
  requestId: string
  state: 'authorizing'
  awaitingInput: boolean
}

interface AnalyticsStatus {
  viewId: string
  resourceId: string
  state: 'analytics'
  analyticsEvent: object
}

export interface OfficeModalEvent {
  type: string
  action: string
  notificationType?: string
  itemIndex?: number
}

export type OfficeSelectionEvent =
  | { type: 'submit'; request: object }
  | { type: 'cancel'; viewId: string; resourceId: string; requestId: string }
  | { type: 'login'; viewId: string; resourceId: string }
  | { type: 'analytics'; viewId: string; resourceId: string; [field: string]: unknown }

export interface OpenRequest {
  resourceId: string
  kind: string
  requestId?: string
  theme?: Theme
  mode?: 'edit' | 'preview'
  bounds?: Bounds
  visible?: boolean
  surface?: 'right-panel' | 'preview-modal'
}

interface LayoutRequest {
  viewId: string
  bounds: Bounds
  visible?: boolean
  fullscreen?: boolean
}

interface TooltipRequest {
  viewId: string
  anchorBounds: Bounds
  content: string
  visible: boolean
}

export type Done = { succ: boolean }
export type OpenResult = { succ: true; viewId: string } | { succ: false; error: OpenError }
export type StatusResult = { succ: true; status: OfficeViewStatus } | { succ: false }
type CloseResult = { succ: boolean; proceed: boolean }
export type SelectionCheck =
  | { succ: true; fresh: true }
  | { succ: true; fresh: false; reason: 'closed' | 'not_owner' | 'changed' }
  | { succ: false }

type OfView<Fields = unknown> = { viewId: string } & Fields

export const VIEW_CONFIGURE = request<{ surface: string; pdfInitialZoom: string }, Done>(
  'office-preview:configure',
)
export const VIEW_OPEN = request<OpenRequest, OpenResult>('office-preview:open')
export const VIEW_CANCEL_OPEN = request<string, Done>('office-preview:cancel-open')
export const VIEW_GET_STATUS = request<OfView, StatusResult>('office-preview:get-status')
export const VIEW_THEME = request<OfView<{ theme: Theme }>, Done>('office-preview:theme')
export const VIEW_LAYOUT = request<LayoutRequest, Done>('office-preview:layout')
export const VIEW_LAYOUT_RELAY = request<LayoutRequest, Done>('office-preview:layout-relay')
export const VIEW_TOOLTIP = request<TooltipRequest, Done>('office-preview:tooltip')
export const VIEW_TOOLTIP_RELAY = request<TooltipRequest, Done>('office-preview:tooltip-relay')
export const VIEW_MODAL = request<{ type: string; visible: boolean }, Done & { active: boolean }>(
  'office-preview:modal',
)
export const VIEW_PLAY = request<string, Done>('office-preview:play')
export const VIEW_REQUEST_CLOSE = request<OfView<{ backgroundSave?: boolean }>, CloseResult>(
  'office-preview:request-close',
)
export const VIEW_SAVE = request<string, Done>('office-preview:save')
export const VIEW_DISCARD = request<string, Done>('office-preview:discard')
export const VIEW_CLOSE = request<string, Done>('office-preview:close')

export const SELECTION_CONFIGURE = request<OfView, Done>('office-selection:configure')
export const SELECTION_COMPLETE = request<OfView, Done>('office-selection:complete')
export const SELECTION_CHECK = request<OfView<{ since: number }>, SelectionCheck>(
  'office-selection:check',
)

export const VIEW_STATUS = push<OfficeViewStatus | AnalyticsStatus | AuthorizingStatus>(
  'office-preview:status',
)
export const VIEW_MODAL_EVENT = push<OfficeModalEvent>('office-preview:modal-event')
export const SELECTION_EVENT = push<OfficeSelectionEvent>('office-selection:event')
