/**
 * A tab and all pop-ups that have come from it. What their pages do to the user unasked comes to an end, and may begin
 * anew only when he or an agent has done something in one of them.
 */
import type { WebContents } from 'electron'

const MAX_POPUPS = 50
/** Of documents that the user hasn't touched. */
const MAX_MESSAGE_BOXES = 3
/** In such a pause he can close the tab, so a page that tells him something now and then goes on doing so. */
const BOX_PAUSE_MS = 60_000
/** The types of input by which somebody does something in a page. */
const ACTS = ['mouseDown', 'gestureTap', 'rawKeyDown', 'keyDown']

export type Family = ReturnType<typeof createFamily>

export function createFamily() {
  let popups = 0
  let boxes = 0
  let lastBoxAt = 0
  let mayAsk = true

  function noteAct() {
    popups = 0
    boxes = 0
    mayAsk = true
  }

  return {
    noteAct,
    /** Electron reports an agent's clicks and keys like the user's. */
    followPage(page: WebContents) {
      const follow = (_event: unknown, { type }: { type: string }) => {
        if (ACTS.includes(type)) noteAct()
      }
      // The last one has the taps, but nothing from frames of other sites.
      page
        .on('before-mouse-event', follow)
        .on('before-input-event', follow)
        .on('input-event', follow)
    },

    mayOpenPopup: () => ++popups <= MAX_POPUPS,

    mayShowBox() {
      if (performance.now() - lastBoxAt > BOX_PAUSE_MS) boxes = 0
      return boxes < MAX_MESSAGE_BOXES
    },
    noteBox() {
      boxes++
      lastBoxAt = performance.now()
    },

    mayAskUser: () => mayAsk,
    /** The user has said no. */
    stopAsking() {
      mayAsk = false
    },
  }
}
