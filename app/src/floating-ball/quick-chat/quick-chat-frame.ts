/** The quick-chat window's frame: the system's own where that looks right without a title bar, else the page's. */
import type { BrowserWindowConstructorOptions } from 'electron'
import { isWindows11 } from '../../window/system/windows-window'
import type { FrameStyle, Insets } from './page/frame-arguments'

/**
 * Measures of the visible panel alone. The window is larger by the insets on each side.
 */
const PANEL = { width: 360, height: 540, maxWidth: 860, minHeightOutsideWindows: 426 }
const NO_INSETS: Insets = { side: 0, top: 0, bottom: 0 }
/** Room for a shadow that the page draws. */
const SHADOW_INSETS: Insets = { side: 25, top: 17, bottom: 33 }

export type QuickChatFrame = ReturnType<typeof quickChatFrame>

/**
 * On Linux the insets add 50 each way: the window opens at 410 by 590, with a minimum height of
 * 476 and a maximum width of 910. On Windows the opening height is also the minimum height.
 */
export function quickChatFrame(platform: string, osRelease: string) {
  const style = frameStyle(platform, osRelease)
  const insets = style === 'transparent' ? SHADOW_INSETS : NO_INSETS
  const across = 2 * insets.side
  const down = insets.top + insets.bottom
  const size = { width: PANEL.width + across, height: PANEL.height + down }
  const limits = {
    minWidth: size.width,
    minHeight: platform === 'win32' ? size.height : PANEL.minHeightOutsideWindows + down,
    maxWidth: PANEL.maxWidth + across,
  }
  return { style, insets, size, limits }
}

export function frameOptions(style: FrameStyle, isDark: boolean): BrowserWindowConstructorOptions {
  const isNative = style === 'native'
  // Only 'transparent-compact' gives up the system's resizing altogether. 'transparent' keeps it,
  // although its page draws the shadow.
  const isResizedBySystem = style !== 'transparent-compact'
  const opaqueColor = isDark ? '#1e1e1e' : '#ffffff'
  return {
    transparent: !isNative,
    backgroundColor: isNative ? opaqueColor : '#00000000',
    hasShadow: isNative,
    roundedCorners: isNative,
    thickFrame: isResizedBySystem,
    resizable: isResizedBySystem,
  }
}

/**
 * Any platform other than Windows and macOS gets the transparent frame with room for a shadow,
 * whatever its release.
 */
function frameStyle(platform: string, osRelease: string): FrameStyle {
  if (platform === 'win32') return isWindows11(osRelease) ? 'native' : 'transparent-compact'
  return platform === 'darwin' ? 'native' : 'transparent'
}
