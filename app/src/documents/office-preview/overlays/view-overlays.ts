/**
 * The overlays of each document view: a tooltip and, in the right panel, one overlay for dialogs and one for session
 * notifications. The owner page hears "available" when it may ask for them, and "fallback" when one is taken away.
 * Each overlay costs a renderer process and most documents never need one, so it is made when it is first shown.
 */
import type { BrowserWindow } from 'electron'
import { errorMessage } from '../../../lib/coded-error'
import { type Lazy, lazy } from '../../../lib/lazy'
import { quietly } from '../../../lib/quietly'
import { type Fields, textOf } from '../../../lib/values'
import { keyboardOf } from '../../../window/keyboard'
import { sanitizeBounds } from '../bounds'
import type { Theme } from '../channels'
import type { OfficeViewRecord, UncheckedTooltip, ViewOverlays } from '../contracts'
import { isNotificationClick, type OfficeModalAction } from './actions'
import type { CreateModalOverlay, OfficeModalOverlay } from './modal-overlay'
import { isBlockingModalType } from './payload'
import { drawTooltipInPage, type TooltipOverlay } from './tooltip'

interface ViewOverlayOptions {
  createModalOverlay: CreateModalOverlay
  createTooltipOverlay: (win: BrowserWindow) => TooltipOverlay
  log: (line: string) => void
}

/**
 * Dialogs and session notifications are kept apart, so one of each can be up over the same view,
 * and taking one down leaves the other alone.
 */
type Layer = 'dialog' | 'notification'

/** An overlay that could not be made stays undefined. */
interface Overlays extends Partial<Record<Layer, Lazy<OfficeModalOverlay | undefined>>> {
  tooltip: Lazy<TooltipOverlay | undefined>
  /**
   * Kept so that a dialog or notification overlay made after the theme was set starts with that
   * theme.
   */
  theme?: Theme
}

export function createViewOverlays(options: ViewOverlayOptions): ViewOverlays {
  // Holds a view's overlays from `attach` to `dispose`. For a record without an entry the lookups
  // give undefined, so `setTheme` and `hideTooltip` do nothing and `renderTooltip` answers false.
  const attached = new WeakMap<OfficeViewRecord, Overlays>()

  return {
    attach,
    setModal,
    renderTooltip,
    hideTooltip,

    setTheme(record, theme) {
      const overlays = attached.get(record)
      if (overlays) overlays.theme = theme
      overlayOf(record, 'dialog')?.setTheme(theme)
      overlayOf(record, 'notification')?.setTheme(theme)
    },

    emitModalAvailability(record) {
      // A dialog entry exists only for views in the right panel. It is tested here without being
      // called, so announcing the overlays starts no renderer.
      if (record.life === 'gone' || !attached.get(record)?.dialog) return
      emit(record, 'share-link', { action: 'available' })
      emit(record, 'session-notify', { action: 'available' })
    },

    deactivate(record) {
      takeDown(record, 'dialog', 'fallback')
      takeDown(record, 'notification', 'fallback')
    },

    dispose(record) {
      for (const layer of ['notification', 'dialog'] as const) {
        // Comes before the disposal, while the overlay can still tell which type was showing,
        // because the page hears "fallback" under that type.
        takeDown(record, layer, 'fallback')
        overlayOf(record, layer)?.dispose()
      }
      attached.get(record)?.tooltip.ifMade()?.dispose()
      attached.delete(record)
    },
  }

  function attach(record: OfficeViewRecord) {
    // Builds the entry of either layer; only the function that serves its actions differs. The
    // callback reads `overlays`, which is declared further down, and that works because the
    // overlay is made on first use, after `attach` has filled it.
    const modal = (serve: typeof serveDialogAction) =>
      whenNeeded('modal', () => {
        const overlay = options.createModalOverlay(record.win, action => {
          // An action can still arrive when the view is gone, and is dropped then.
          if (record.life !== 'gone') serve(record, action)
        })
        if (overlays.theme) overlay.setTheme(overlays.theme)
        return overlay
      })
    const overlays: Overlays = {
      tooltip: whenNeeded('tooltip', () => options.createTooltipOverlay(record.win)),
      ...(record.surface === 'right-panel' && {
        dialog: modal(serveDialogAction),
        notification: modal(serveNotificationAction),
      }),
    }
    attached.set(record, overlays)
  }

  function whenNeeded<Overlay>(name: string, create: () => Overlay) {
    // A failure is logged and gives undefined instead of an exception. Callers go on from there:
    // `setModal` tries another view, and `renderTooltip` draws in the page.
    return lazy(() => {
      try {
        return create()
      } catch (error) {
        options.log(`${name} overlay unavailable: ${errorMessage(error)}`)
      }
    })
  }

  /** Shows a dialog or notifications above one of these views, and takes them down from the others. */
  async function setModal(candidates: OfficeViewRecord[], input: Fields): Promise<boolean> {
    const layer = isBlockingModalType(input.type) ? 'dialog' : 'notification'
    if (layer === 'notification' && input.type !== 'session-notify') return false
    // Anything but an exact true hides. That reaches every candidate, on screen or not, and counts
    // as done even when nothing was showing.
    if (input.visible !== true) {
      for (const record of candidates) takeDown(record, layer)
      return true
    }
    // The last suitable candidate wins. Being on screen is tested first, so that a hidden view
    // starts no renderer. With candidates a and b, a is chosen when b is playing, and also when b
    // is on screen but its overlay can't be made.
    const chosen = candidates.findLast(
      record => isOnScreen(record) && attached.get(record)?.[layer]?.(),
    )
    if (!chosen) return false
    // Done only once a view is chosen: a request that no view can take leaves whatever is showing
    // in place.
    for (const record of candidates) if (record !== chosen) takeDown(record, layer)
    hideTooltip(chosen)
    return !!(await overlayOf(chosen, layer)?.show(input))
  }

  /** The confirmation for a cloud file stays up while the page carries out the choice. */
  function serveDialogAction(record: OfficeViewRecord, detail: OfficeModalAction) {
    // Read before the dialog is taken down, since the event must name the dialog that the action
    // came from.
    const type = overlayOf(record, 'dialog')?.type ?? 'share-link'
    const isChoice = detail.action === 'confirm' || detail.action === 'cancel'
    // Confirming a `share-link` dialog hides it at once, while confirming `cloud-artifact-confirm`
    // only tells the page. A "close" takes down either of them.
    if (detail.action === 'close' || (isChoice && type !== 'cloud-artifact-confirm'))
      takeDown(record, 'dialog')
    emit(record, type, detail)
  }

  function serveNotificationAction(record: OfficeViewRecord, detail: OfficeModalAction) {
    if (isNotificationClick(detail)) quietly(() => keyboardOf(record.win).give()) // the window may be closing
    emit(record, 'session-notify', detail)
  }

  function takeDown(record: OfficeViewRecord, layer: Layer, action?: 'fallback') {
    const overlay = overlayOf(record, layer)
    const type = overlay?.type
    // An overlay without a type shows nothing, so there is nothing to hide and no event to send.
    if (!type) return
    overlay.hide()
    if (action) emit(record, type, { action })
  }

  function renderTooltip(record: OfficeViewRecord, request: UncheckedTooltip): boolean {
    const tooltip = attached.get(record)?.tooltip
    // During playback no tooltip may appear, but a request to hide one still goes through.
    if (!tooltip || record.page.isDestroyed() || (record.playback && request.visible)) return false
    const text = request.visible ? textOf(request.content) : ''
    const anchor = sanitizeBounds(record.win, request.anchorBounds)
    // Only a text is worth making an overlay for. A hidden or empty tooltip uses the overlay if it
    // exists; otherwise the empty text goes to the drawing in the page, where an earlier tooltip
    // may have ended up.
    const overlay = text ? tooltip() : tooltip.ifMade()
    if (!overlay) return drawTooltipInPage(record.page, record.lastBounds, anchor, text)
    if (text) return overlay.show(anchor, text)
    overlay.hide()
    return true
  }

  function hideTooltip(record: OfficeViewRecord) {
    attached.get(record)?.tooltip.ifMade()?.hide()
  }

  // Looks up an overlay without making it, so hiding, theming and disposing never start a
  // renderer.
  function overlayOf(record: OfficeViewRecord, layer: Layer) {
    return attached.get(record)?.[layer]?.ifMade()
  }
}

function isOnScreen({ life, state, desiredVisible, playback }: OfficeViewRecord): boolean {
  return life !== 'gone' && state === 'ready' && desiredVisible && !playback
}

function emit(record: OfficeViewRecord, type: string, detail: OfficeModalAction) {
  quietly(() => record.onModalEvent?.({ type, ...detail }))
}
