/** Ties the main window's frames to the pet: they hear of its changes, and their tasks leave with their documents. */
import type { BrowserWindow, WebContents } from 'electron'
import { sendToTrustedFrames } from '../../floating-ball/settings/import-actions'
import { allFrames, type FrameSnapshot, isSameFrame } from '../../lib/frames'
import { oncePerBurst } from '../../lib/once-per-burst'
import { watchNavigations } from '../../window/navigation-watcher'
import { CHANGED, SETTINGS_CHANGED } from '../channels'
import { withoutPictures } from '../pictures'
import type { DesktopPetState, PetState } from '../records'
import type { PetBridge } from './pet-bridge'

export interface PetPushesOptions {
  getMainWindow(): BrowserWindow | null | undefined
  getDesktopPetState(): DesktopPetState
}

/** Returns the listener for the controller's broadcasts: agents report many times a second. */
export function createPetPushes({ getMainWindow, getDesktopPetState }: PetPushesOptions) {
  let latest: PetState
  let pushedRevision: number | undefined
  const pushSoon = oncePerBurst(push)

  return (state: PetState) => {
    latest = state
    pushSoon()
  }

  function push() {
    const window = getMainWindow()
    if (!window || window.isDestroyed()) return
    sendToTrustedFrames(window, CHANGED, withoutPictures(latest))
    if (latest.revision === pushedRevision) return
    pushedRevision = latest.revision
    sendToTrustedFrames(window, SETTINGS_CHANGED, getDesktopPetState())
  }
}

/** For every main window: a frame's tasks leave the pet's cards once its document has been replaced, removed or closed. */
export function watchPetPublishers(
  contents: WebContents,
  bridge: Pick<PetBridge, 'releaseSender' | 'releaseFrame'>,
) {
  const { id } = contents // unreadable once the page is destroyed
  const releaseAll = () => bridge.releaseSender(id)
  const release = (frame: FrameSnapshot) =>
    bridge.releaseFrame(id, frame.processId, frame.routingId)
  let framesBefore: FrameSnapshot[] = []

  contents.on('render-process-gone', releaseAll).once('destroyed', releaseAll)
  watchNavigations(contents, {
    started: releaseVanishedFrames,
    replaced({ isMainFrame, from }) {
      if (isMainFrame) releaseAll()
      else if (from) release(from)
      releaseVanishedFrames()
    },
  })

  /** Electron tells nobody of a frame that is removed, or that goes with the one above it. */
  function releaseVanishedFrames() {
    const frames = allFrames(contents)
    for (const frame of framesBefore) {
      if (!frames.some(living => isSameFrame(living, frame))) release(frame)
    }
    framesBefore = frames
  }
}
