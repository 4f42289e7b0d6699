/** The window that offers to do something with a copied screenshot. It is loaded ahead of time, and only ever hidden. */
import type { Display } from 'electron'
import { watchNavigations } from '../../window/navigation-watcher'
import { CHANNELS } from '../channels'
import { type FloatingServices, isShown } from './floating-window'
import { resolvePromptBounds } from './geometry'
import type { LocalWindows } from './local-windows'
import { type BallVisibility, type FloatingWindowRecord, pushToPage } from './page-records'

export function createPromptWindow(
  { reportProductEvent }: FloatingServices,
  localWindows: LocalWindows,
  visibility: Readonly<BallVisibility>,
) {
  const slot = localWindows.slot('prompt')
  // Belongs to the window now in the slot, so `open` sets it back for each new one.
  let isReady = false

  return {
    ensure,
    destroy: slot.destroy,
    isVisible: () => isShown(slot.record()?.window),

    /** A page that is still loading shows itself once it is ready. */
    show(handle: string, display: Display): boolean {
      if (visibility.suppressed) return false
      const record = ensure(display)
      // The handle is stored even while the page loads: `becomeReady` takes a non-empty handle as
      // the sign that a show is waiting.
      record.imageHandle = handle
      record.window.setBounds(resolvePromptBounds(display))
      if (isReady) present(record)
      return true
    },

    hide() {
      const record = slot.record()
      if (!record) return
      // Without this, a page that finishes loading after the hide would still present itself.
      record.imageHandle = ''
      record.window.hide()
    },
  }

  function ensure(display: Display): FloatingWindowRecord {
    // A window whose page has failed counts as absent here, and `slot.open` destroys it before
    // making the next.
    return slot.working() ?? open(display)
  }

  function open(display: Display): FloatingWindowRecord {
    const record = slot.open(resolvePromptBounds(display))
    record.imageHandle = ''
    isReady = false
    const becomeReady = () => {
      // Both signals below lead here and the first one wins. The record check drops a late signal
      // from a window that was replaced, closed or has failed.
      if (isReady || slot.working() !== record) return
      isReady = true
      if (record.imageHandle && !visibility.suppressed) present(record)
    }
    record.window.once('ready-to-show', becomeReady)
    watchNavigations(record.page, { loaded: becomeReady })
    return record
  }

  function present(record: FloatingWindowRecord) {
    const { window } = record
    // Read before showing, so a second screenshot offered while the prompt is still up is not
    // reported again.
    const wasHidden = !window.isVisible()
    pushToPage(record, CHANNELS.PROMPT_CHANGED, undefined)
    window.showInactive()
    if (wasHidden && window.isVisible())
      reportProductEvent({ page: 'floatball', action: 'block_show', block: 'screenshot_prompt' })
  }
}
