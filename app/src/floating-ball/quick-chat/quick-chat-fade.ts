/** Fades the quick-chat window in, where the system does not animate it. */
import type { BrowserWindow } from 'electron'
import { runInFrame, topFrame } from '../../lib/frames'
import { quietly } from '../../lib/quietly'
import { isAlive } from '../windows/floating-window'

const FADE_FRAMES = 10
const FADE_FRAME_MS = 16
const PAINT_WAIT_MS = 250
/**
 * Evaluated in the page. The second callback can only run in a later frame than the first, so by
 * then one frame has been through drawing.
 */
const TWO_FRAMES_DRAWN =
  'new Promise(resolve => requestAnimationFrame(() => requestAnimationFrame(resolve)))'

export interface FadeOptions {
  platform: string
  hasSystemFrame: boolean
  prefersReducedMotion(): boolean
}

export function createQuickChatFade({
  platform,
  hasSystemFrame,
  prefersReducedMotion,
}: FadeOptions) {
  type Fade = { window: BrowserWindow; timer?: NodeJS.Timeout }
  // At most one fade runs at a time. The object also serves as its identity: a step that belongs
  // to a replaced or stopped fade no longer matches and is dropped.
  let running: Fade | undefined

  return {
    stop,

    /** To be called just before the window is shown. */
    start(window: BrowserWindow) {
      // Reduced motion isn't asked about here for Windows, but `draw` checks it at each step and
      // then jumps straight to full opacity.
      const isWanted =
        platform === 'darwin' ? !prefersReducedMotion() : platform === 'win32' && !hasSystemFrame
      if (!isWanted) return
      stop()
      // If the window refuses the opacity, no fade is started and it is simply shown as it is.
      if (!setOpacity(window, 0)) return
      const fade = { window }
      running = fade
      if (platform === 'darwin') schedule(fade, 1)
      else void painted(window).then(() => schedule(fade, 1))
    },
  }

  function schedule(fade: Fade, step: number) {
    if (running === fade) fade.timer = setTimeout(draw, FADE_FRAME_MS, fade, step)
  }

  function draw(fade: Fade, step: number) {
    const { window } = fade
    const progress = prefersReducedMotion() ? 1 : step / FADE_FRAMES
    const goesOn = progress < 1 && isAlive(window) && window.isVisible()
    // Fast at first, then slower: step 1 gives 0.271, step 5 gives 0.875. Step 10 reaches progress
    // 1 and goes to `stop`, which sets the full opacity.
    if (goesOn && setOpacity(window, 1 - (1 - progress) ** 3)) schedule(fade, step + 1)
    else stop()
  }

  function stop() {
    if (!running) return
    const { window, timer } = running
    // Whatever ends a fade, the window is put back to full opacity, so an interrupted one doesn't
    // stay half visible.
    running = undefined
    clearTimeout(timer)
    quietly(() => window.setOpacity(1))
  }
}

function setOpacity(window: BrowserWindow, opacity: number): boolean {
  try {
    window.setOpacity(opacity)
    return true
  } catch {
    return false
  }
}

/** A transparent window on Windows is empty until its page has drawn again. */
async function painted(window: BrowserWindow) {
  const frame = topFrame(window.webContents)
  if (frame) await runInFrame(frame, TWO_FRAMES_DRAWN, { deadlineMs: PAINT_WAIT_MS })
}
