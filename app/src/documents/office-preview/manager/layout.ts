/** Keeps a view where its owner wants it, in its window's theme. */
import type { BrowserWindow } from 'electron'
import { sendToFrame, topFrame } from '../../../lib/frames'
import { sanitizeBounds } from '../bounds'
import type { UncheckedLayout } from '../contracts'
import { MENU_COMMAND, THEME_CHANGED } from '../editor-channels'
import type { Stage, View } from './stage'

const BACKGROUNDS = { light: '#ffffff', dark: '#1e1e1e' }

/** An editor in error keeps its place too: it shows again once its file has been mended. */
export function layoutView(stage: Stage, view: View, layout: UncheckedLayout): boolean {
  if (view.life === 'failed') return false
  const wasVisible = view.desiredVisible
  view.lastBounds = sanitizeBounds(view.win, layout.bounds)
  view.desiredVisible = layout.visible !== false
  if (view.desiredVisible && view.life === 'kept') view.life = 'open' // its owner has come back to it
  syncSelection(stage, view)
  if (!view.desiredVisible) stage.overlays.deactivate(view)
  if (view.playback) {
    view.playback.cover()
    return true
  }

  view.host.setBounds(view.lastBounds)
  syncFullscreenZoom(view, layout.fullscreen)
  showAsDesired(view)
  const hasAppeared = !wasVisible && view.desiredVisible && view.state === 'ready'
  if (hasAppeared) stage.overlays.emitModalAvailability(view)
  return view.state !== 'error'
}

/** Until the document shows, the owner draws its own loading or error state there. */
export function showAsDesired(view: View) {
  view.host.setVisible(view.state === 'ready' && view.desiredVisible)
}

/** The theme belongs to the window, whichever page names it. */
export function setWindowTheme(stage: Stage, win: BrowserWindow, theme: unknown): boolean {
  if (theme !== 'light' && theme !== 'dark') return false
  if (theme === stage.themeForWindow(win)) return true
  stage.windowThemes.set(win, theme)
  for (const view of stage.views()) if (view.win === win) syncRecordTheme(stage, view)
  return true
}

export function syncRecordTheme(stage: Stage, view: View) {
  const { page } = view
  if (view.life === 'gone' || view.state === 'error' || page.isDestroyed() || page.isCrashed())
    return
  const theme = stage.themeForWindow(view.win)
  view.view.setBackgroundColor(BACKGROUNDS[theme])
  sendToFrame(topFrame(page), THEME_CHANGED, theme)
  syncSelection(stage, view)
  stage.overlays.setTheme(view, theme)
}

export function syncSelection(stage: Stage, view: View) {
  stage.selection.sync(view.viewId, stage.themeForWindow(view.win))
}

/** A command that came while the editor was loading is delivered once it is ready. */
export function applyFullscreenZoom(view: View) {
  const command = view.pendingFullscreenZoomCommand
  if (!command || view.state !== 'ready') return
  view.pendingFullscreenZoomCommand = undefined
  sendToFrame(topFrame(view.page), MENU_COMMAND, command)
}

function syncFullscreenZoom(view: View, fullscreen: unknown) {
  if (view.kind !== 'docx' || typeof fullscreen !== 'boolean') return
  if (fullscreen === view.fullscreen) return
  view.fullscreen = fullscreen
  // An editor that is still loading has never entered full screen, so it needs no command to leave it.
  const exit = view.state === 'loading' ? undefined : 'zoom-exit-fullscreen'
  view.pendingFullscreenZoomCommand = fullscreen ? 'zoom-enter-fullscreen' : exit
  applyFullscreenZoom(view)
}
