/** What the client keeps of a tab, and what pages and agents are told of it. */
import type { PostBody, Referrer, WebContents, WebContentsView } from 'electron'
import type { FrameOwner } from '../../bridge/frame-owner'
import { textOf } from '../../lib/values'
import {
  type ActorState,
  EMBEDDED_BROWSER_API_VERSION,
  type EmbeddedBrowserState,
} from '../channels'
import type { Family } from './family'

export const BLANK_URL = 'about:blank'
const MAX_URL_LENGTH = 8192
const MAX_TITLE_LENGTH = 256

/** What an agent can attach to: a tab, or the recorder's background page. */
export interface Target {
  targetId: string
  webContents: WebContents
  /** Only the recorder has one. */
  type?: 'service_worker'
  sessionId?: string
  openerTargetId?: string
  windowId?: number
  actorState?: ActorState
}

/** What a form sends to the page that it opens, and from where. */
export type SentForm = PostBody & { referrer: Referrer }

export interface Tab extends Target, Loading {
  browserId: string
  owner: FrameOwner
  view: WebContentsView
  family: Family
  /** Opened without an agent session: the owner gets the plain state after each change. */
  pushesState: boolean
  desiredVisible: boolean
  backgroundColor?: string
  /** The address that the tab shows or is loading. */
  requestedUrl: string
  removeListeners?: () => void
  disposed: boolean
}

export const NOTHING_LOADED = {
  /** Stays true while a later page loads, so that the previous one remains visible. */
  pageReady: false,
  hasLoadedPage: false,
  navigationPending: false,
  /** The navigation waits for the login cookies; the page's events belong to an earlier one. */
  navigationPreparing: false,
  /** The client loads something, for a button anywhere in the window, and the page hasn't been asked yet whether it may go. */
  isLeftByClient: false,
  /** Counts navigations. A step that comes late does nothing once this has moved on. */
  navigationGeneration: 0,
  readyNavigationGeneration: -1,
  downloadGeneration: -1,
  errorCode: '',
  /** Of a link or a step in the history that has failed. */
  failedUrl: '',
  initialNavigationPending: true,
}

type Loading = typeof NOTHING_LOADED

export function stateFor(tab: Tab): EmbeddedBrowserState {
  const { browserId, sessionId, targetId, openerTargetId, actorState, errorCode } = tab
  const page = tab.webContents.isDestroyed() ? undefined : tab.webContents
  const { url, title } = describePage(tab, shown => normalizeBrowserUrl(shown) ?? tab.requestedUrl)
  return {
    apiVersion: EMBEDDED_BROWSER_API_VERSION,
    browserId,
    ...(sessionId && { sessionId }),
    targetId,
    ...(openerTargetId && { openerId: openerTargetId }),
    ...(actorState && { actorState }),
    url,
    title,
    loading: tab.navigationPending || !!page?.isLoading(),
    canGoBack: !!page?.navigationHistory.canGoBack(),
    canGoForward: !!page?.navigationHistory.canGoForward(),
    ...(errorCode && { error: { code: errorCode } }),
  }
}

/** A page chooses its own title and address, so both are cut. It may also have closed itself. */
export function describePage({ webContents }: Target, chooseUrl = (shown: string) => shown) {
  const page = webContents.isDestroyed() ? undefined : webContents
  return {
    title: (page?.getTitle() ?? '').slice(0, MAX_TITLE_LENGTH),
    url: (chooseUrl(page?.getURL() ?? '') || BLANK_URL).slice(0, MAX_URL_LENGTH),
  }
}

/** Undefined for whatever a tab must not load. */
export function normalizeBrowserUrl(
  value: unknown,
  { allowBlank = false } = {},
): string | undefined {
  const text = textOf(value).trim()
  if (allowBlank && (text === '' || text === BLANK_URL)) return BLANK_URL
  const url = text.length > MAX_URL_LENGTH ? null : URL.parse(text)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url.href : undefined
}

export const isAtGeneration = (tab: Tab, generation: number) =>
  !tab.disposed && tab.navigationGeneration === generation
