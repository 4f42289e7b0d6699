/** Blinks the tray icon until the user comes back. */
import type { NativeImage, Tray } from 'electron'
import { attempt } from '../attempt'
import { createTrayIcon } from './tray-icon'

const BLINK_MS = 500

export interface TrayAttentionOptions {
  electron: Pick<typeof import('electron'), 'nativeImage'>
  getTray: () => Tray | null | undefined
  platform?: NodeJS.Platform
}

export type TrayAttention = ReturnType<typeof createTrayAttention>

export function createTrayAttention({ electron, getTray, platform }: TrayAttentionOptions) {
  // Also the sign that blinking is on: a second `start()` finds it set and adds no second timer.
  let blinking: { tray: Tray; icon: NativeImage; timer: NodeJS.Timeout } | undefined

  return {
    /** False when there is no icon to blink. */
    start(): boolean {
      return blinking !== undefined || attempt(blink, false)
    },
    stop,
  }

  function blink(): boolean {
    const tray = getTray()
    if (!tray || tray.isDestroyed()) return false
    // Throws when the picture cannot be read; `start()` then answers false and no timer has been
    // set.
    const icon = createTrayIcon(electron.nativeImage, { platform })
    const nothing = electron.nativeImage.createEmpty()
    let isHidden = false
    const timer = setInterval(() => {
      isHidden = !isHidden
      try {
        tray.setImage(isHidden ? nothing : icon)
      } catch {
        stop() // the tray is gone
      }
    }, BLINK_MS)
    // The blinking alone must not keep the process running.
    timer.unref()
    blinking = { tray, icon, timer }
    return true
  }

  function stop() {
    if (!blinking) return
    const { tray, icon, timer } = blinking
    blinking = undefined
    clearInterval(timer)
    // Blinking may end in its hidden half, so the icon is put back. `attempt` is needed because
    // `setImage` throws on a destroyed tray, which is also how a failing tick gets here.
    attempt(() => tray.setImage(icon))
  }
}
