/**
 * Releases views, and forgets what a frame configured, once their owner's document or window is gone. A window that
 * the user closes waits for the answers about its drafts.
 */
import type { BrowserWindow, Event } from 'electron'
import { allFrames, isSameFrame } from '../../../lib/frames'
import { type Navigation, watchNavigations } from '../../../window/navigation-watcher'
import type { ViewOwner } from '../contracts'
import { abandonView, mayHoldDraft, requestCloseViews } from './guards'
import type { Stage } from './stage'
import { releaseView } from './view-life'

export function createWindowCleanup(stage: Stage) {
  const stops = new Map<BrowserWindow, () => void>()

  return {
    ensureWindowCleanup(win: BrowserWindow) {
      if (stops.has(win)) return
      const stopWatching = watchNavigations(win.webContents, { replaced })
      let mayClose = false
      win.on('close', closing).on('closed', closed)
      stops.set(win, stop)

      /** Asks about drafts before a window closes. The main window only hides: its closing is cancelled by now. */
      async function closing(event: Event) {
        const drafts = stage.views().filter(view => view.win === win && mayHoldDraft(view))
        if (event.defaultPrevented || mayClose || !drafts.length) return
        event.preventDefault()
        if (!(await requestCloseViews(stage, drafts))) return
        mayClose = true
        if (!win.isDestroyed()) win.close()
        mayClose = false
      }

      /** A frame takes its children with it, and after a move to another process its ids are new. */
      function replaced({ isMainFrame, from }: Navigation) {
        const frames = allFrames(win.webContents).filter(frame => !frame.detached)
        const isThere = (owner: ViewOwner) => frames.some(frame => isSameFrame(frame, owner))
        const isGone = (owner: ViewOwner) =>
          isMainFrame || isSameFrame(from, owner) || !isThere(owner)
        releaseOwners(win, isGone, abandonView)
      }

      function closed() {
        releaseOwners(win, () => true, releaseView)
        stop()
      }

      function stop() {
        stopWatching()
        win.off('close', closing).off('closed', closed)
        stops.delete(win)
        stage.windowThemes.delete(win)
      }
    },

    dispose() {
      for (const stop of stops.values()) stop()
    },
  }

  function releaseOwners(
    win: BrowserWindow,
    isGone: (owner: ViewOwner) => boolean,
    release: typeof releaseView,
  ) {
    const isOrphan = ({ owner }: { owner: ViewOwner }) => owner.win === win && isGone(owner)
    for (const defaults of stage.previewDefaults) {
      if (isOrphan(defaults)) stage.previewDefaults.delete(defaults)
    }
    for (const view of stage.views().filter(isOrphan)) release(stage, view)
  }
}
