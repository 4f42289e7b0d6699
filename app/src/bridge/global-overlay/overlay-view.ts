/** One window's overlay: a transparent native view that lies above the window's page and above its other views. */
import type { BrowserWindow, WebContents, WebContentsView } from 'electron'
import { runInFrame, topFrame } from '../../lib/frames'
import { keyboardOf } from '../../window/keyboard'
import { addView } from '../../window/view-layers'
import type { OverlayAnswer, OverlayMode } from './channels'
import { createDragRegions } from './drag-regions'
import { type Layout, viewBounds } from './overlay-requests'

const TRANSPARENT = '#00000000'
const PAINT_WAIT_MS = 150
const AFTER_PAINT = 'new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))'

export function createOverlayView(window: BrowserWindow, view: WebContentsView) {
  const page = view.webContents
  const keyboard = keyboardOf(window)
  const dragRegions = createDragRegions()
  let isVisible = false
  let mode: OverlayMode | undefined
  let pendingHide: { ended: Promise<OverlayAnswer>; end: () => void } | undefined

  view.setBackgroundColor(TRANSPARENT)
  view.setVisible(false)
  addView(window, view, 'page overlay')

  return {
    isVisible: () => isVisible,
    resurface,

    /** When it hides the overlay, the answer waits until the view is really hidden. */
    layOut(layout: Layout): OverlayAnswer | Promise<OverlayAnswer> {
      const tookInput = takesInput()
      const zoom = window.webContents.getZoomFactor()
      view.setBounds(viewBounds(layout.bounds, zoom, window.getContentBounds()))
      page.setZoomFactor(zoom)
      if (layout.visible) show(layout.mode)
      else hide()
      if (takesInput() && !tookInput) keyboard.give(page)
      if (!isVisible || (tookInput && !takesInput())) release()
      return pendingHide?.ended ?? { active: isVisible }
    },

    dispose() {
      isVisible = false
      pendingHide?.end()
      release()
      try {
        window.contentView.removeChildView(view)
      } catch {
        // The window is closing, and takes its views along.
      }
      if (!page.isDestroyed()) page.close()
    },
  }

  /** Never waits for a paint: a hidden page may get no animation frames. */
  function show(newMode: OverlayMode) {
    pendingHide?.end()
    mode = newMode
    isVisible = true
    view.setVisible(true)
    resurface()
  }

  function hide() {
    if (isVisible) hideAfterPaint()
    else if (!pendingHide) view.setVisible(false)
    isVisible = false
  }

  /**
   * Lets the page paint itself without its dialog first. Hidden any earlier, the old dialog can stay frozen on the
   * screen.
   */
  function hideAfterPaint() {
    const { promise: ended, resolve } = Promise.withResolvers<OverlayAnswer>()
    const wait = {
      ended,
      end() {
        pendingHide = undefined
        resolve({ active: false })
      },
    }
    pendingHide = wait
    void painted().then(() => {
      if (pendingHide !== wait) return
      wait.end()
      if (isAlive()) view.setVisible(false)
    })
  }

  async function painted() {
    const frame = topFrame(page)
    if (frame) await runInFrame(frame, AFTER_PAINT, { deadlineMs: PAINT_WAIT_MS })
  }

  function resurface() {
    if (!isVisible || !isAlive()) return
    if (takesInput()) dragRegions.suppress([window.webContents, ...coveredViewPages()])
    window.contentView.addChildView(view) // moves a view that is there already to the top
  }

  /** Gives the covered pages their drag regions and the keyboard back. */
  function release() {
    dragRegions.restore()
    keyboard.release(page)
  }

  /** A notification only shows something; the user goes on working below it, or types into it after a click. */
  function takesInput() {
    return isVisible && mode !== 'notification'
  }

  function isAlive() {
    return !window.isDestroyed() && !page.isDestroyed()
  }

  /** From the lowest view to the topmost. */
  function coveredViewPages(): WebContents[] {
    return window.contentView.children
      .filter(other => other !== view && other.getVisible())
      .flatMap(other => (other as Partial<WebContentsView>).webContents ?? [])
      .filter(other => !other.isDestroyed())
  }
}
