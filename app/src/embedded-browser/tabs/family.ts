/**
 * A tab and all pop-ups that have come from it. What their pages do to the user unasked comes to an end, and may begin
 * anew only when he or an agent has done something in one of them.
 */
import type { WebContents } from 'electron'

const MAX_POPUPS = 50
/** The types of input by which somebody does something in a page. */
const ACTS = ['mouseDown', 'gestureTap', 'rawKeyDown', 'keyDown']

export type Family = ReturnType<typeof createFamily>

export function createFamily() {
  let popups = 0
  let mayAsk = true

  function noteAct() {
    popups = 0
    mayAsk = true
  }

  return {
    noteAct,
    /** Electron reports an agent's clicks and keys like the user's. */
    followPage: (page: WebContents) =>
      void page.on('input-event', (_event, { type }) => ACTS.includes(type) && noteAct()),

    mayOpenPopup: () => ++popups <= MAX_POPUPS,

    mayAskUser: () => mayAsk,
    /** The user has said no. */
    stopAsking() {
      mayAsk = false
    },
  }
}
