/** Puts together the clipboard monitor and the fullscreen poller of each system. */
import path from 'node:path'
import type { ResolvePath } from '../../foundation/application'
import type { NativeHooks } from '../contracts'
import { createMacImageClipboardMonitor } from '../screenshot/mac-clipboard'
import { createWindowsImageClipboardMonitor } from '../screenshot/windows-clipboard'
import { createFullscreenPoller } from './fullscreen-poller'
import { createWindowsLifetimeHost } from './lifetime-host'
import { createMacFullscreenProbe } from './mac-fullscreen'
import type { NativeCallbacks, PlatformServices } from './native-side'
import { createWindowsSensitiveSessionGuard } from './session-guard'
import { createWindowsNativeAbi } from './windows-abi'
import { createWindowsFullscreenProbe } from './windows-fullscreen'

/**
 * Wires up the native services of each system and defines the order in which they end. On macOS
 * the monitor and the probe stand side by side. On Windows they form a chain: the lifetime host
 * supplies the window, the guard decides over it when the clipboard may be watched, and the
 * monitor depends on the guard. On both systems a poller turns the probe's answers into
 * `onFullscreen` calls.
 */
const LIFECYCLE_PAGE = path.join(__dirname, '..', 'pages', 'lifecycle.html')

export interface PlatformOptions extends NativeCallbacks, Pick<NativeHooks, 'windows' | 'log'> {
  electron: Pick<
    typeof import('electron'),
    'BrowserWindow' | 'clipboard' | 'powerMonitor' | 'screen'
  >
  resolvePath: ResolvePath
  isQuitting: () => boolean
}

export function createMacServices(options: PlatformOptions): PlatformServices {
  const { onImage, onStatus, onFullscreen, windows } = options
  const { BrowserWindow, clipboard, screen } = options.electron
  const monitor = createMacImageClipboardMonitor({ clipboard, onImage, onStatus })
  const probe = createMacFullscreenProbe({
    // Asked anew for each probe, since the windows may not exist yet or may have moved to another
    // display.
    getTargetDisplay: () => windows()?.currentDisplay(),
    getOwnWindows: () => BrowserWindow.getAllWindows(),
    getWindowDisplay: window => screen.getDisplayMatching(window.getBounds()),
  })
  const poller = createFullscreenPoller({ probe, onChange: onFullscreen })

  return {
    monitor,
    poller,
    dispose() {
      // Stopped first, because the probe's window keys are released below and a later reading
      // would lack them.
      poller.stop()
      try {
        monitor.dispose()
      } finally {
        // Runs even when the monitor's disposal throws, or the probe's Core Foundation strings
        // would leak. The error still reaches the caller.
        probe.dispose()
      }
    },
  }
}

export function createWindowsServices(options: PlatformOptions): PlatformServices {
  const { onImage, onStatus, onFullscreen, resolvePath, isQuitting, windows } = options
  const { BrowserWindow, clipboard, powerMonitor } = options.electron
  const log = (message: string) => options.log(`native ${message}`)
  const abi = createWindowsNativeAbi()
  const lifetimeHost = createWindowsLifetimeHost({
    BrowserWindow,
    abi,
    lifecyclePath: LIFECYCLE_PAGE,
    resolvePath,
    isQuitting,
    log,
  })
  const guard = createWindowsSensitiveSessionGuard({ lifetimeHost, abi, powerMonitor, log })
  const monitor = createWindowsImageClipboardMonitor({ guard, abi, clipboard, onImage, onStatus })
  const probe = createWindowsFullscreenProbe({
    // Null stands for a ball window that is not there.
    getTargetWindowHandle: () => windows()?.getBallNativeWindowHandle() ?? null,
  })
  const poller = createFullscreenPoller({ probe, onChange: onFullscreen })

  return {
    monitor,
    poller,
    async dispose() {
      poller.stop()
      // Ends in the reverse order of creation, each step awaited, so the monitor still has its
      // guard while it shuts down. The guard disposes of the lifetime host itself.
      await monitor.dispose()
      await guard.dispose()
    },
  }
}
