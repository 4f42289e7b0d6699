/** Turns Chromium's reports of a navigation into Electron's events, and lets the client cancel it. */
import type { EventEmitter } from 'node:events'
import type { LoadURLOptions, WebFrameMain } from 'electron'
import { fromPageUrl, toPageUrl } from '../session/protocols.ts'
import { createEvent, emit, gap, tell } from '../shell-object.ts'
import type { Frame, FrameInfo, Frames } from './frames.ts'
import { createLoadError, numberOf } from './net-errors.ts'
import type { Page } from './page.ts'

interface NavigationOptions {
  page: Page
  frames: Frames
  refreshHistory: (url: string) => Promise<void>
  events: EventEmitter
}

interface CommitInfo {
  loaderId: string
  /** On an error page: the address that failed to load. */
  unreachableUrl?: string
}

interface Upload {
  url: string
  headers: Record<string, string>
  /** Turns the request into a POST. */
  body?: Buffer
}

interface Navigation {
  frame: Frame
  url: string
  /** Whether a page started the navigation, and not the main process. */
  byPage: boolean
  initiator: WebFrameMain | null
  isAnnounced: boolean
  isRefused?: boolean
  /** Whether a form has asked for the document. */
  isPost?: boolean
  hasArrived?: boolean
  status?: number
  statusText?: string
  error?: string
  /** Settles the promise of `loadURL`. */
  outcome: PromiseWithResolvers<void>
}

/** Addresses that load without a request which could be held back for the client's decision. */
const NOT_REQUESTED = /^(?!https?:|file:)/

export function createNavigations({ page, frames, refreshHistory, events }: NavigationOptions) {
  const navigations = new Map<string, Navigation>() // by Chromium's id of the document to come
  const wanted = new Map<string, string>() // addresses that pages ask for, by frame
  const loading = new Set<string>() // frames
  let shownUrl = ''
  let isFormResult = false
  let awaitedUrl = ''
  /** Until the awaited navigation has started, a stop belongs to the previous document's load. */
  let isAwaitedUnderway = false
  /** The page has been told to reload, and its navigation hasn't started yet. */
  let isReloadAwaited = false
  let isGone = false
  /** What `loadURL` sends with its request. */
  let upload: Upload | undefined

  const isMain = (frame: Frame) => frame === frames.main

  page.handle({
    'Page.frameAttached': ({ frameId, parentFrameId }) => frames.attach(frameId, parentFrameId),
    'Page.frameDetached'({ frameId }) {
      frames.detach(frameId)
      stopped(frameId)
      forgetRemoved()
    },

    'Page.frameRequestedNavigation'({ frameId, url, disposition }) {
      if (disposition === 'currentTab') wanted.set(frameId, url)
    },
    'Page.frameStartedNavigating'({ frameId, url, loaderId, navigationType }) {
      const frame = frames.byId(frameId)
      const byPage = wanted.get(frameId) === url
      wanted.delete(frameId)
      if (!frame || /sameDocument/i.test(navigationType)) return
      if (isMain(frame)) isAwaitedUnderway = true
      if (isMain(frame)) isReloadAwaited = false
      started(frameId) // Chromium sends no frameStartedLoading for a new window's first load
      const outcome = Promise.withResolvers<void>()
      outcome.promise.catch(() => {}) // often nobody waits
      const start = { frame, url: fromPageUrl(url), byPage, initiator: null, isAnnounced: false }
      navigations.set(loaderId, { ...start, outcome })
    },
    'Page.frameStartedLoading': ({ frameId }) => started(frameId),

    'Network.requestWillBeSent'({ requestId, loaderId, initiator, request, redirectResponse }) {
      const navigation = navigations.get(loaderId)
      if (!navigation || requestId !== loaderId) return
      navigation.isPost = request.method === 'POST'
      if (redirectResponse) return
      if (navigation.byPage)
        navigation.initiator = frames.findInitiator(navigation.frame, initiator, request.headers)
      announce(navigation)
      if (!NOT_REQUESTED.test(request.url) || mayStart(navigation)) return
      navigation.isRefused = true
      page.order('Page.stopLoading')
    },
    'Network.responseReceived'({ requestId, response }) {
      const { status, statusText } = response
      const navigation = navigations.get(requestId)
      if (navigation) Object.assign(navigation, { status, statusText })
    },
    'Network.loadingFailed'({ requestId, errorText }) {
      const navigation = navigations.get(requestId)
      if (navigation) navigation.error = errorText.replace('net::', '')
    },

    async 'Page.frameNavigated'({ frame: info }: { frame: FrameInfo & CommitInfo }) {
      const navigation = navigations.get(info.loaderId)
      if (navigation) {
        navigation.hasArrived = true
        announce(navigation)
      }
      const before = frames.byId(info.id)?.document.url
      const document = frames.replace(info)
      for (const id of loading) if (!frames.byId(id)) loading.delete(id)
      forgetRemoved()
      if (!document || !navigation) return // the blank document that every frame begins with
      forgetBefore(navigation)
      if (navigation.isRefused) {
        // The document committed before the refusal reached Chromium: go back.
        const url = toPageUrl(before || 'about:blank')
        return page.order('Page.navigate', { frameId: info.id, url })
      }
      if (isMain(document.frame)) {
        shownUrl = fromPageUrl(info.unreachableUrl ?? '') || document.url
        awaitedUrl = ''
        isFormResult = navigation.isPost === true
        await refreshHistory(info.unreachableUrl ?? info.url + (info.urlFragment ?? ''))
      }
      if (info.unreachableUrl) tellFailure(navigation)
      else tellArrival(navigation)
    },
    async 'Page.navigatedWithinDocument'({ frameId, url }) {
      const frame = frames.byId(frameId)
      if (!frame) return
      frame.document.url = fromPageUrl(url)
      if (isMain(frame)) {
        shownUrl = frame.document.url
        await refreshHistory(url)
      }
      const { url: address } = frame.document
      ask('did-start-navigation', { frame, url: address, initiator: null }, true)
      tell(events, 'did-navigate-in-page', address, isMain(frame), ...idsOf(frame))
    },

    'Page.lifecycleEvent'({ loaderId, name }) {
      const navigation = navigations.get(loaderId)
      if (!navigation) return
      const { frame, outcome, error, url } = navigation
      if (name === 'DOMContentLoaded') {
        tell(frame.document.webFrame, 'dom-ready')
        if (isMain(frame)) tell(events, 'dom-ready')
      }
      if (name === 'load') {
        tell(events, 'did-frame-finish-load', isMain(frame), ...idsOf(frame))
        if (isMain(frame)) tell(events, 'did-finish-load')
        if (error) outcome.reject(createLoadError(error, url))
        else outcome.resolve()
      }
      // The window passes on only the first of these. An empty page is never painted, so its load counts too.
      if (isMain(frame) && (name === 'firstPaint' || name === 'load')) tell(events, 'ready-to-show')
    },
    'Page.javascriptDialogClosed'({ result }) {
      // The document that is shown has refused to go, which Chromium tells after the stop.
      if (!result && isUnderWay(frames.main.id)) stopped(frames.main.id)
    },
    'Page.frameStoppedLoading'({ frameId }) {
      // The last document can report its end when the next one has been asked for already.
      if (!isUnderWay(frameId)) stopped(frameId)
    },
  })

  return {
    /** As in Electron, the last committed address: empty during the first load. */
    getUrl: () => shownUrl,
    isLoading: () => loading.size > 0 || awaitedUrl !== '',
    isLoadingMainFrame: () => loading.has(frames.main.id) || awaitedUrl !== '',
    isWaitingForResponse: () => awaitedUrl !== '' || isReloadAwaited || isUnderWay(frames.main.id),

    /** Asks the client's listeners whether the request for a document may go out. */
    mayRequest(loaderId: string, url: string, isRedirected: boolean): boolean {
      const navigation = navigations.get(loaderId)
      if (!navigation) return true
      return isRedirected ? mayRedirect(navigation, url) : mayStart(navigation)
    },

    load,

    /** Returns what the client has given `loadURL` for the request of this document, once. */
    takeUpload(url: string): Upload | undefined {
      const taken = upload?.url === url ? upload : undefined
      if (taken) upload = undefined
      return taken
    },

    /**
     * A first document that is still on its way is asked for again: Chromium itself would reload the blank one before it. What
     * a form has brought stays: Electron waits for the answer to a warning that it never shows.
     */
    reload() {
      if (isFormResult) return
      if (shownUrl) {
        isReloadAwaited = !NOT_REQUESTED.test(shownUrl)
        started(frames.main.id)
        page.order('Page.reload')
      } else if (awaitedUrl) load(awaitedUrl).catch(() => {}) // the failure reaches the listeners
    },

    /** Fails the pending loads of a page that has gone. */
    giveUp() {
      isGone = true
      for (const navigation of navigations.values()) fail(navigation, 'ERR_FAILED')
    },
  }

  async function load(url: string, options: LoadURLOptions = {}): Promise<void> {
    upload = readUpload(url, options)
    const { httpReferrer } = options
    const referrer = typeof httpReferrer === 'object' ? httpReferrer.url : httpReferrer
    awaitedUrl = url
    isAwaitedUnderway = false
    const answer = await page
      .send('Page.navigate', { url: toPageUrl(url), referrer })
      .catch(error => refuse(url, error))
    await page.caughtUp()
    const navigation = navigations.get(answer.loaderId)
    if (isGone) throw createLoadError('ERR_FAILED', url)
    if (navigation && answer.errorText === 'net::ERR_ABORTED') void endWithoutDocument(navigation)
    if (navigation) return navigation.outcome.promise
    // No navigation: the address lies within the same document, or `beforeunload` has refused.
    if (awaitedUrl === url) awaitedUrl = ''
    if (!answer.errorText) return
    const error = answer.errorText === 'net::ERR_ABORTED' ? 'ERR_ABORTED' : 'ERR_FAILED'
    if (error === 'ERR_ABORTED')
      tell(events, 'did-fail-load', numberOf(error), error, url, true, ...idsOf(frames.main))
    throw createLoadError(error, url)
  }

  /** A stop or the next navigation usually follows, but neither does when the page's process dies at that moment. */
  async function endWithoutDocument(navigation: Navigation) {
    await page.send('Page.getNavigationHistory').catch(() => {}) // Chromium has told of both by its reply
    await page.caughtUp()
    const isNextAwaited = awaitedUrl !== '' && !isAwaitedUnderway
    if (latestOf(frames.main.id) === navigation && !isNextAwaited) stopped(frames.main.id)
  }

  /** Emits `did-start-navigation`: once, and before any event that could cancel the navigation. */
  function announce(navigation: Navigation) {
    if (navigation.isAnnounced) return
    navigation.isAnnounced = true
    if (isMain(navigation.frame))
      for (const other of navigations.values())
        if (other !== navigation && isMain(other.frame)) fail(other, 'ERR_ABORTED')
    ask('did-start-navigation', navigation)
  }

  function fail({ outcome, url }: Navigation, error: string) {
    outcome.reject(createLoadError(error, url))
  }

  function mayStart(navigation: Navigation): boolean {
    if (!navigation.byPage) return true
    if (!ask('will-frame-navigate', navigation)) return false
    return !isMain(navigation.frame) || ask('will-navigate', navigation)
  }

  function mayRedirect(navigation: Navigation, url: string): boolean {
    navigation.url = fromPageUrl(url)
    if (!ask('will-redirect', navigation)) return false
    ask('did-redirect-navigation', navigation)
    return true
  }

  /** Emits a navigation event; returns false when a listener cancels it. */
  function ask(
    name: string,
    { frame, url, initiator }: Pick<Navigation, 'frame' | 'url' | 'initiator'>,
    isSameDocument = false,
  ): boolean {
    const isMainFrame = isMain(frame)
    const details = { url, isSameDocument, isMainFrame, frame: frame.document.webFrame, initiator }
    const event = createEvent(details)
    emit(events, name, event, url, isSameDocument, isMainFrame, ...idsOf(frame))
    return !event.defaultPrevented
  }

  function tellArrival({ frame, status = -1, statusText = '' }: Navigation) {
    const arrived = [frame.document.url, status, statusText]
    tell(events, 'did-frame-navigate', ...arrived, isMain(frame), ...idsOf(frame))
    if (isMain(frame)) tell(events, 'did-navigate', ...arrived)
  }

  function tellFailure({ frame, url, error = 'ERR_FAILED' }: Navigation) {
    const failure = [numberOf(error), error, url, isMain(frame), ...idsOf(frame)]
    tell(events, 'did-fail-provisional-load', ...failure)
    tell(events, 'did-fail-load', ...failure)
  }

  function started(frameId: string) {
    const wasLoading = loading.size > 0
    loading.add(frameId)
    if (!wasLoading) tell(events, 'did-start-loading')
  }

  /**
   * Whether the frame's latest navigation goes on. Chromium tells of one that ends without a document before the stop.
   */
  function isUnderWay(frameId: string): boolean {
    const latest = latestOf(frameId)
    return !!latest && !latest.hasArrived && !latest.error && !latest.isRefused
  }

  function latestOf(frameId: string): Navigation | undefined {
    return [...navigations.values()].findLast(({ frame }) => frame.id === frameId)
  }

  function stopped(frameId: string) {
    if (frameId === frames.main.id && isAwaitedUnderway) awaitedUrl = ''
    if (frameId === frames.main.id) isReloadAwaited = false
    for (const navigation of navigations.values())
      if (navigation.frame.id === frameId) fail(navigation, 'ERR_FAILED') // no effect on one that has loaded
    if (loading.delete(frameId) && loading.size === 0) tell(events, 'did-stop-loading')
  }

  /** Drops the frame's earlier navigations: those that never committed, and that of the replaced document. */
  function forgetBefore(arrived: Navigation) {
    for (const [loaderId, navigation] of navigations) {
      if (navigation === arrived) return
      if (navigation.frame === arrived.frame) navigations.delete(loaderId)
    }
  }

  /** Drops the navigations of frames that are no longer in the page. */
  function forgetRemoved() {
    for (const [loaderId, { frame }] of navigations)
      if (!frames.byId(frame.id)) navigations.delete(loaderId)
  }

  function refuse(url: string, { message }: Error): never {
    awaitedUrl = ''
    const error = message.includes('invalid URL') ? 'ERR_INVALID_URL' : 'ERR_FAILED' // the page has gone
    if (error === 'ERR_INVALID_URL')
      tell(events, 'did-fail-load', numberOf(error), error, url, true, ...idsOf(frames.main))
    throw createLoadError(error, url)
  }
}

function idsOf({ document }: Frame): [processId: number, routingId: number] {
  return [document.processId, document.routingId]
}

function readUpload(url: string, options: LoadURLOptions): Upload | undefined {
  const { httpReferrer: _referrer, extraHeaders = '', postData, ...others } = options
  for (const name of Object.keys(others)) throw gap(`loadURL with ${name}`)
  if (!extraHeaders && !postData) return undefined
  const lines = extraHeaders.split('\n').filter(Boolean)
  const headers = lines.map(line => line.split(/:\s*(.*)/, 2) as [string, string])
  const parts = postData?.map(part => {
    if (part.type === 'rawData') return part.bytes
    throw gap('loadURL with a file')
  })
  return {
    url: new URL(toPageUrl(url)).href,
    headers: Object.fromEntries(headers),
    ...(parts && { body: Buffer.concat(parts) }),
  }
}
