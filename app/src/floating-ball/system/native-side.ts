/**
 * Turns what the system reports (copied images, fullscreen applications, lock and sleep) into the ball's state. These
 * reports act at once, between the controller's queued steps, and each ends with a broadcast.
 */
import type { EventEmitter } from 'node:events'
import { errorMessage } from '../../lib/coded-error'
import type { NativeHooks, NativeServices, NativeSide } from '../contracts'
import { refusal } from '../records'
import { type ClipboardImage, createFloatingImageStore } from '../screenshot/image-store'

/**
 * Feeds three sources into one shared state: power events, clipboard callbacks and the fullscreen
 * poller. Power and fullscreen changes are written first, then suppression is worked out and
 * applied to the monitor, the images and the windows, and then the state is broadcast. Clipboard
 * images are stored and offered, or wiped when they are not wanted. The native services are made
 * on the first request, while the power listeners run from the start until they are stopped
 * separately.
 */
export interface NativeCallbacks {
  onImage(image: ClipboardImage): void
  onStatus(status: string): void
  onFullscreen(isFullscreen: boolean): void
}

export interface PlatformServices extends NativeServices {
  /** Only the monitor of macOS pauses; that of Windows has its session guard. */
  monitor: NativeServices['monitor'] & { setPaused?(isPaused: boolean): void }
  dispose(): unknown
}

export interface NativeSideOptions {
  platform: string
  powerMonitor: Pick<EventEmitter, 'on' | 'off'>
  createNativeServices(callbacks: NativeCallbacks): PlatformServices
}

export function createNativeSide(options: NativeSideOptions, hooks: NativeHooks): NativeSide {
  const { platform, powerMonitor } = options
  const { state, windows, broadcast } = hooks
  const images = createFloatingImageStore({ onExpired: () => windows()?.hidePrompt() })
  // Sleep and lock are separate entries in `powerPauses`, so waking up while the screen is still
  // locked leaves `lock` in place.
  const powerHandlers = Object.entries({
    suspend: () => change(() => state.powerPauses.add('suspend')),
    resume: () => change(() => state.powerPauses.delete('suspend')),
    'lock-screen': () => change(() => state.powerPauses.add('lock')),
    'unlock-screen': () => change(() => state.powerPauses.delete('lock')),
  })
  let services: PlatformServices | undefined
  for (const [name, handler] of powerHandlers) powerMonitor.on(name, handler)

  return {
    images,
    services: () => services,
    applySuppression,
    dispose: () => services?.dispose(),

    ensureNativeServices(trace) {
      try {
        // When the creation throws, `services` stays undefined and the next call tries again.
        services ??= options.createNativeServices({ onImage, onStatus, onFullscreen })
        return { ok: true, value: services }
      } catch (error) {
        // Cut to 240 characters and quoted, which also keeps line breaks in the message out of the
        // trace line.
        const text = JSON.stringify(errorMessage(error).slice(0, 240))
        trace(`runtime stage=native-init outcome=failed error=${text}`)
        return refusal('UNAVAILABLE')
      }
    },

    stopPowerListeners() {
      for (const [name, handler] of powerHandlers) powerMonitor.off(name, handler)
    },
  }

  function onImage(image: ClipboardImage) {
    // An image that is not wanted is overwritten with zeros, so its content does not linger in
    // memory. The pauses are tested apart from the suppression, because on Windows without a pet a
    // lock does not suppress.
    if (!hooks.effectiveScreenshotPrompt() || state.powerPauses.size > 0 || isSuppressed())
      return void image.bytes.fill(0)
    const stored = images.put(image)
    state.clipboardStatus = stored.ok ? 'IMAGE' : stored.code
    if (stored.ok) windows()?.showPrompt(stored.value)
    broadcast()
  }

  function onStatus(status: string) {
    state.clipboardStatus = status
    // Other statuses leave an offered image alone.
    if (status === 'EMPTY' || status === 'TOO_LARGE') images.clearOffered('CLIPBOARD_CHANGED')
    broadcast()
  }

  function onFullscreen(isFullscreen: boolean) {
    change(() => {
      state.fullscreen = isFullscreen
    })
  }

  // The order matters: suppression reads the state just written, and the broadcast has to show the
  // result of both.
  function change(write: () => unknown) {
    write()
    applySuppression()
    broadcast()
  }

  function applySuppression(): boolean {
    const suppressed = isSuppressed()
    services?.monitor.setPaused?.(suppressed)
    // Stored images go for any cause of suppression, a lock or a collapsed pet included, although
    // the reason given is FULLSCREEN.
    if (suppressed) images.clear('FULLSCREEN')
    windows()?.setSuppressed(suppressed)
    return suppressed
  }

  /** Worked out from all causes each time: they overlap, and end in any order. */
  function isSuppressed(): boolean {
    const { selectedPetId, petCollapsed } = hooks.pet()
    const hasPet = !!selectedPetId
    // With `win32`, no pet and a locked screen this is false, so the lock alone does not hide the
    // ball; with `darwin` it does.
    const hidesInPause = platform === 'darwin' || hasPet
    return (
      hooks.isFullscreenSuppressed() ||
      (hasPet && petCollapsed) ||
      (hidesInPause && state.powerPauses.size > 0)
    )
  }
}
