/** Runs a presentation over the whole window, until the user leaves the show in the editor. */
import { keyboardOf } from '../../../window/keyboard'
import { fullscreenBounds } from '../bounds'
import { askEditor } from '../view-script'
import { showAsDesired, syncSelection } from './layout'
import type { Stage, View } from './stage'

const PLAYBACK_POLL_MS = 100
const PLAYBACK_START_TIMEOUT_MS = 2000
const PLAYBACK_FULLSCREEN_TIMEOUT_MS = 5000

/** `isOpen`: the user has started the show in the editor itself, which needs only the window. */
export function playSlideShow(stage: Stage, view: View, { isOpen = false } = {}): boolean {
  if (view.kind !== 'pptx' || view.state !== 'ready' || view.playback) return false
  const { win, page, host } = view
  const isMac = process.platform === 'darwin'
  const entersFullScreen = !win.isFullScreen() && !(isMac && win.isSimpleFullScreen())
  const playback = { cover, finish }
  let timer: NodeJS.Timeout | undefined
  let startedAt = 0
  let wasSeen = isOpen

  view.playback = playback
  syncSelection(stage, view)
  stage.overlays.renderTooltip(view, { visible: false })
  win.on('resize', cover)
  // On macOS an F5 before the window is in full screen would make the editor enter the simple full screen instead.
  const waitsForWindow = isMac && entersFullScreen && !isOpen
  if (waitsForWindow) {
    win.once('enter-full-screen', start)
    timer = setTimeout(finish, PLAYBACK_FULLSCREEN_TIMEOUT_MS).unref()
  }
  if (entersFullScreen) win.setFullScreen(true)
  if (!waitsForWindow) start()
  return true

  function start() {
    clearTimeout(timer)
    startedAt = performance.now()
    cover()
    keyboardOf(win).give(page)
    if (!isOpen) {
      page.sendInputEvent({ type: 'keyDown', keyCode: 'F5' })
      page.sendInputEvent({ type: 'keyUp', keyCode: 'F5' })
    }
    timer = setTimeout(poll, PLAYBACK_POLL_MS).unref()
  }

  function cover() {
    host.setBounds(fullscreenBounds(win))
    host.setVisible(true)
  }

  async function poll() {
    const isShowing = await askEditor(page, `!!document.querySelector('.slideshow')`).catch(finish)
    if (view.playback !== playback) return
    const isOver = wasSeen || performance.now() - startedAt >= PLAYBACK_START_TIMEOUT_MS
    if (isShowing) wasSeen = true
    else if (isOver) return finish()
    timer = setTimeout(poll, PLAYBACK_POLL_MS).unref()
  }

  function finish() {
    if (view.playback !== playback) return
    view.playback = undefined
    clearTimeout(timer)
    win.off('resize', cover).off('enter-full-screen', start)
    if (win.isDestroyed()) return
    if (view.life !== 'gone') {
      host.setBounds(view.lastBounds)
      showAsDesired(view)
      syncSelection(stage, view)
    }
    if (entersFullScreen) win.setFullScreen(false)
  }
}
