/** Tabs and agent sessions belong to one document of one frame, and end with it. */
import type { WebContents } from 'electron'
import type { FrameOwner } from '../../bridge/frame-owner'
import { isSameFrame, readFrameSnapshot, sendToFrame } from '../../lib/frames'
import { hasEnded, watchNavigations } from '../../window/navigation-watcher'
import { BROWSER_STATE, type EmbeddedBrowserState, type TargetEvent } from '../channels'

export type IsGone = (owner: FrameOwner) => boolean

/** Calls `release` with a test for the owners that have gone. One watch serves all owners of a window's page. */
export function createOwnerWatch(release: (isGone: IsGone) => void) {
  const stops = new Map<WebContents, () => void>()

  return {
    watch({ win, contents }: FrameOwner) {
      if (stops.has(contents)) return
      const releaseIf = (isGone: IsGone) =>
        release(owner => owner.contents === contents && isGone(owner))
      const releaseAll = () => releaseIf(() => true)

      const stopWatching = watchNavigations(contents, {
        // Not when one starts: a download and a mail link leave the page as it is.
        replaced: navigation => releaseIf(owner => hasEnded(owner, navigation)),
      })
      const onClosed = () => {
        releaseAll()
        stop()
      }
      const stop = () => {
        stops.delete(contents)
        stopWatching()
        win.off('closed', onClosed)
      }
      win.on('closed', onClosed)
      stops.set(contents, stop)
    },

    stopAll() {
      for (const stop of stops.values()) stop()
    },
  }
}

/** A saved frame follows its place in the page to the next document, so the ids are compared too. */
export function ownerIsLive(owner: FrameOwner): boolean {
  if (owner.win.isDestroyed() || owner.contents.isDestroyed()) return false
  const now = readFrameSnapshot(owner.frame)
  return isSameFrame(now, owner) && !now?.detached
}

export function tellOwner(owner: FrameOwner, message: EmbeddedBrowserState | TargetEvent) {
  if (ownerIsLive(owner)) sendToFrame(owner, BROWSER_STATE, message)
}
