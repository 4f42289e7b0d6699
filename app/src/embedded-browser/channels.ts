/** The messages between a workspace page and the embedded browser. */
import { push, request } from '../lib/messages'

/**
 * Given only to pages that get the session operations; the entry site's object reports 1 instead.
 */
export const EMBEDDED_BROWSER_API_VERSION = 2
/**
 * In Electron the prefix "persist:" keeps the session's data on disk. Under another name the tabs
 * would start with an empty store, without their cookies and logins.
 */
export const EMBEDDED_BROWSER_PARTITION = 'persist:orvo-embedded-browser'
export const SESSION_CAPABILITIES = ['sessionTargetsV1', 'actorVisualStateV1', 'popupTargetsV1']
/**
 * The const assertion lets ActorState be derived from this list, so a new state is added here
 * alone.
 */
export const ACTOR_STATES = ['active', 'waiting', 'completed', 'interrupted'] as const
/** What a child frame posts to the top frame to have a tab placed. */
export const BROWSER_LAYOUT_ACTION = 'orvo-embedded-browser-layout'

export type ActorState = (typeof ACTOR_STATES)[number]
export type TargetEventName = 'created' | 'updated' | 'activated' | 'closed'

export interface EmbeddedBrowserState {
  apiVersion: number
  browserId: string
  sessionId?: string
  targetId: string
  openerId?: string
  actorState?: ActorState
  url: string
  title: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  error?: { code: string }
}

/**
 * Shares BROWSER_STATE with plain states; a listener tells the two apart by the event field.
 */
export type TargetEvent = EmbeddedBrowserState & { event: TargetEventName }

interface LayoutInput {
  browserId: string
  /** In the CSS pixels of the window's page. */
  bounds?: { x: number; y: number; width: number; height: number }
  /**
   * When a layout is relayed for a child frame, only an explicit false hides the tab; a missing
   * value counts as true.
   */
  visible?: boolean
  appearance?: unknown
}

type OpenInput = LayoutInput & { sessionId?: string; initialUrl: string }
export type Refusal = { succ: false; error: { code: string } }
export type OpenAnswer = { succ: true; apiVersion: number; state: EmbeddedBrowserState } | Refusal
/**
 * Unlike a Refusal, a failure of this form carries no code.
 */
type Done = { succ: boolean }

export const refusal = (code: string): Refusal => ({ succ: false, error: { code } })

export const BROWSER_REGISTER_SESSION = request<
  { sessionId: string },
  (Done & { apiVersion: number }) | Refusal
>('embedded-browser:register-session')
/**
 * tabs is required even when succ is false, so a caller can always go through the list.
 */
export const BROWSER_LIST = request<
  { sessionId: string },
  Done & { apiVersion?: number; tabs: EmbeddedBrowserState[] }
>('embedded-browser:list')
export const BROWSER_ACTIVATE = request<{ sessionId: string; targetId: string }, Done>(
  'embedded-browser:activate',
)
export const BROWSER_OPEN = request<OpenInput, OpenAnswer>('embedded-browser:open')
export const BROWSER_LAYOUT = request<LayoutInput, Done>('embedded-browser:layout')
/**
 * Sent by the top frame for a child, with bounds already converted to the window's coordinates.
 */
export const BROWSER_LAYOUT_RELAY = request<LayoutInput, Done>('embedded-browser:layout-relay')
export const BROWSER_NAVIGATE = request<{ browserId: string; url: string }, Done | Refusal>(
  'embedded-browser:navigate',
)
export const BROWSER_ACTION = request<{ browserId: string; action: string }, Done>(
  'embedded-browser:action',
)
/**
 * Takes a bare id or an object, so the receiver has to handle both.
 */
export const BROWSER_CLOSE = request<string | { browserId: string }, Done>('embedded-browser:close')
export const BROWSER_STATE = push<EmbeddedBrowserState | TargetEvent>('embedded-browser:state')
