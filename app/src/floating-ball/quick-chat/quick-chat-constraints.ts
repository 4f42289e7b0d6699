/** Keeps the quick-chat window inside its display's work area, and at the user's size when the display's scale changes. */
import { isDeepStrictEqual } from 'node:util'
import type { BrowserWindow, Display, Screen } from 'electron'
import { errorMessage } from '../../lib/coded-error'
import type { Log } from '../contracts'
import { cappedTo, keepInside, MOVED_DEBOUNCE_MS } from '../windows/geometry'

/** Clamps in physical pixels. On Windows, logical bounds are rounded at each scale, and the window would keep growing. */
export interface NativeBounds {
  apply(maxWidth: number): unknown
  reset(): void
}

export interface ConstraintOptions {
  maxWidth: number
  initialMaximum: [width: number, height: number]
  /** Only for a window with the system's frame on Windows. */
  nativeBounds?: NativeBounds
  log: Log
}

export type QuickChatConstraints = ReturnType<typeof createQuickChatConstraints>

/** Its listeners end with the window. */
export function createQuickChatConstraints(
  window: BrowserWindow,
  screen: Screen,
  { maxWidth, initialMaximum, nativeBounds, log }: ConstraintOptions,
) {
  const currentDisplay = () => screen.getDisplayMatching(window.getBounds())
  let maximum = initialMaximum
  let timer: NodeJS.Timeout | undefined
  let isApplying = false
  let hasReportedFailure = false
  let lastApplied: string | undefined
  /** The content size that the user chose, and the scale at which the window last had it. */
  const chosen = nativeBounds && {
    size: window.getContentSize(),
    scale: currentDisplay().scaleFactor,
  }

  window.on('move', applyAfterChange).on('resize', applyAfterChange)
  window.on('hide', cancel).on('closed', cancel)
  // Unlike 'resize', this comes only when the user lets go of an edge, never from a change of scale.
  window.on('resized', () => {
    if (chosen && !isApplying && !window.isDestroyed()) chosen.size = window.getContentSize()
  })

  return {
    refresh() {
      lastApplied = undefined
      nativeBounds?.reset()
      apply()
    },
  }

  function applyAfterChange() {
    if (!isApplying && !window.isDestroyed() && window.isVisible()) applyLater()
  }

  function applyLater() {
    cancel()
    timer = setTimeout(apply, MOVED_DEBOUNCE_MS)
  }

  function cancel() {
    clearTimeout(timer)
  }

  function apply() {
    cancel()
    if (isApplying || window.isDestroyed()) return
    isApplying = true
    try {
      constrain(currentDisplay())
      hasReportedFailure = false
    } catch (error) {
      if (!hasReportedFailure)
        log(`entry constraints unavailable code=${errorMessage(error) || 'UNKNOWN'}`)
      hasReportedFailure = true
    } finally {
      isApplying = false
    }
  }

  function constrain(display: Display) {
    const hasNewMaximum = updateMaximum(display)
    if (!nativeBounds) return clampLogically(display)
    if (hasNewMaximum) return applyLater() // Windows settles the new maximum first
    restoreChosenSize(display)
    nativeBounds.apply(maxWidth)
  }

  function updateMaximum({ workArea }: Display): boolean {
    const wanted: typeof maximum = [Math.min(maxWidth, workArea.width), workArea.height]
    if (isDeepStrictEqual(wanted, maximum)) return false
    window.setMaximumSize(...wanted)
    maximum = wanted
    return true
  }

  function restoreChosenSize({ scaleFactor }: Display) {
    if (!chosen || chosen.scale === scaleFactor) return
    window.setContentSize(chosen.size[0]!, chosen.size[1]!)
    chosen.scale = scaleFactor
    log(
      `entry DPI content restored scale=${scaleFactor} target=${chosen.size.join('x')} actual=${window.getContentSize().join('x')}`,
    )
  }

  function clampLogically({ workArea, scaleFactor }: Display) {
    const signature = () => JSON.stringify([window.getBounds(), workArea, scaleFactor])
    if (signature() === lastApplied) return
    const bounds = window.getBounds()
    const size = cappedTo(workArea, {
      width: Math.min(bounds.width, maxWidth),
      height: bounds.height,
    })
    const clamped = keepInside({ ...bounds, ...size }, workArea)
    if (isDeepStrictEqual(clamped, bounds)) return
    window.setBounds(clamped)
    lastApplied = signature()
  }
}
