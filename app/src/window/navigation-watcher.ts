/**
 * Tells how a page's navigations end. One that starts need not arrive: a download, a mail link or a refused address
 * leaves the old document alive, and Electron says so only by `did-stop-loading` without a commit.
 */
import type { WebContents } from 'electron'
import { errorMessage } from '../lib/coded-error'
import { allFrames, type FrameSnapshot, isSameFrame, readFrameSnapshot } from '../lib/frames'

const ABORTED = -3

export interface Navigation {
  url: string
  isMainFrame: boolean
  /** The frame and its document at the start of the navigation. */
  from?: FrameSnapshot
  /** Set if loading has failed and Chromium's error page has replaced the old document. */
  errorCode?: number
}

export interface NavigationListener {
  /** Another document was asked for; the old one is still there. */
  started?(navigation: Navigation): void
  /** The old document is gone. */
  replaced?(navigation: Navigation): void
  /** The navigation came to nothing, and the old document lives on. */
  stayed?(navigation: Navigation): void
  /** Only the address has changed. */
  movedInPage?(navigation: Navigation): void
  /** The top document has finished loading. */
  loaded?(): void
}

/** All watchers of a page share one set of Electron's events. */
const listenersByPage = new WeakMap<WebContents, Set<NavigationListener>>()

/** Returns how to stop watching. */
export function watchNavigations(page: WebContents, listener: NavigationListener): () => void {
  const listeners = listenersByPage.get(page) ?? follow(page)
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

type PageDocument = Pick<FrameSnapshot, 'frameTreeNodeId' | 'processId' | 'routingId'> & {
  contents: WebContents
}

/**
 * For `replaced`: whether the document is gone, since it or a frame above it was replaced. The ids alone don't tell: a
 * page of the same site may get those of the last one.
 */
export function hasEnded(document: PageDocument, { isMainFrame, from }: Navigation): boolean {
  if (isMainFrame || from?.frameTreeNodeId === document.frameTreeNodeId) return true
  return !allFrames(document.contents).some(frame => isSameFrame(frame, document))
}

/**
 * Calls back once when a frame's present document is gone: it or a frame above it was replaced, or the page crashed
 * or closed. Electron tells nobody of an iframe that is merely removed; that is noticed at the page's next navigation.
 */
export function watchDocument(document: PageDocument, onGone: () => void): () => void {
  const { contents } = document
  const stopWatching = watchNavigations(contents, {
    replaced(navigation) {
      if (hasEnded(document, navigation)) gone()
    },
  })
  contents.on('render-process-gone', gone).on('destroyed', gone)
  return stop

  function gone() {
    stop()
    onGone()
  }

  function stop() {
    stopWatching()
    contents.off('render-process-gone', gone).off('destroyed', gone)
  }
}

function follow(page: WebContents): Set<NavigationListener> {
  const listeners = new Set<NavigationListener>()
  listenersByPage.set(page, listeners)
  /** By the frame's position in the tree, which stays the same when its document changes. */
  const pending = new Map<number | 'top' | undefined, Navigation>()

  page.on('did-start-navigation', ({ url, isMainFrame, isSameDocument, frame }) => {
    if (isSameDocument) return
    const navigation = { url, isMainFrame, from: readFrameSnapshot(frame) }
    pending.set(isMainFrame ? 'top' : navigation.from?.frameTreeNodeId, navigation)
    tell(listener => listener.started?.(navigation))
  })
  page.on('did-navigate', (_event, url) => replace('top', url))
  page.on('did-frame-navigate', (_event, url, _status, _text, isMainFrame, ...ids) => {
    if (!isMainFrame) replace(placeOf(...ids), url)
  })
  page.on('did-fail-load', (_event, code, _text, url, isMainFrame, ...ids) => {
    if (code !== ABORTED) replace(isMainFrame ? 'top' : placeOf(...ids), url, code)
  })
  page.on('did-stop-loading', () => {
    const abandoned = [...pending.values()]
    pending.clear()
    for (const navigation of abandoned) tell(listener => listener.stayed?.(navigation))
  })
  page.on('did-navigate-in-page', (_event, url, isMainFrame) => {
    tell(listener => listener.movedInPage?.({ url, isMainFrame }))
  })
  page.on('did-finish-load', () => tell(listener => listener.loaded?.()))
  return listeners

  function replace(place: number | 'top' | undefined, url: string, errorCode?: number) {
    const navigation = { ...pending.get(place), url, isMainFrame: place === 'top', errorCode }
    if (place === 'top') pending.clear()
    else pending.delete(place)
    tell(listener => listener.replaced?.(navigation))
  }

  function placeOf(processId: number, routingId: number) {
    return allFrames(page).find(frame => isSameFrame(frame, { processId, routingId }))
      ?.frameTreeNodeId
  }

  /** Catches exceptions, since one in an Electron event would end the client. */
  function tell(call: (listener: NavigationListener) => void) {
    for (const listener of [...listeners]) {
      try {
        if (listeners.has(listener)) call(listener)
      } catch (error) {
        console.error(`[window] navigation listener failed: ${errorMessage(error)}`)
      }
    }
  }
}
