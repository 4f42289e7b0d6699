/** Whether the user works in a fullscreen application on the ball's monitor. Much on Windows only looks like one. */
import path from 'node:path'
import { type Result, refusal } from '../records'
import type { FullscreenProbe } from './fullscreen-poller'
import { decodeHwnd } from './windows-abi'
import { createWindowsDesktop, type Edges, type WindowsDesktop } from './windows-desktop'

const WS_DISABLED = 0x08000000
const WS_CAPTION = 0x00c00000
const WS_EX_TOOLWINDOW = 0x00000080
const WS_EX_APPWINDOW = 0x00040000
const WS_EX_NOACTIVATE = 0x08000000
const TOLERANCE = 1
const SCREENSHOT_OVERLAY_EXECUTABLES = [
  'screenclippinghost.exe',
  'screensketch.exe',
  'snippingtool.exe',
]

export interface WindowsProbeOptions {
  /** The ball's window. Its monitor is taken from Windows, since Electron's displays are not in physical pixels. */
  getTargetWindowHandle?: () => Buffer | null
  desktop?: WindowsDesktop
}

export function createWindowsFullscreenProbe({
  getTargetWindowHandle,
  desktop = createWindowsDesktop(),
}: WindowsProbeOptions = {}): FullscreenProbe {
  return {
    isAnyFullscreenWindow() {
      try {
        if (!getTargetWindowHandle) return { ok: true, value: findFullscreenWindow(desktop) }
        const handle = getTargetWindowHandle()
        return handle ? probeMonitorOf(handle) : { ok: true, value: false }
      } catch {
        return refusal('UNAVAILABLE')
      }
    },
  }

  function probeMonitorOf(handle: Buffer): Result<boolean> {
    const ball = decodeHwnd(handle)
    if (!ball.ok) return ball
    const monitor = desktop.nearestMonitor(ball.value)
    const target = desktop.monitorRect(monitor)
    // While the focus changes hands no window has it, and the ball must not flash.
    const foreground = desktop.foregroundWindow()
    const focusedMonitor = foreground && desktop.nearestMonitor(foreground)
    if (!target || !focusedMonitor) return refusal('UNAVAILABLE')
    return { ok: true, value: focusedMonitor === monitor && findFullscreenWindow(desktop, target) }
  }
}

/** Without a target, each window is measured against its own monitor. */
function findFullscreenWindow(desktop: WindowsDesktop, target?: Edges): boolean {
  const [shellWindow, desktopWindow] = [desktop.shellWindow(), desktop.desktopWindow()]
  const shellProcessId = shellWindow ? desktop.processId(shellWindow) : undefined
  const executables = new Map<number, string>()

  return desktop.someWindow(hwnd => {
    try {
      return hwnd !== shellWindow && hwnd !== desktopWindow && isFullscreenCandidate(hwnd)
    } catch {
      return false // this window is skipped, and the others still count
    }
  })

  /** Each fact is read only when it is needed: most windows are invisible, and cost one call. */
  function isFullscreenCandidate(hwnd: bigint): boolean {
    if (!desktop.isVisible(hwnd) || desktop.isIconic(hwnd) || desktop.isCloaked(hwnd)) return false
    const processId = desktop.processId(hwnd)
    // The shell's worker windows cover the whole desktop.
    if (processId === process.pid || processId === shellProcessId) return false
    if (isTransientOverlayWindow(desktop.extendedStyle(hwnd))) return false
    const style = desktop.style(hwnd)
    // Screen recorders and data-loss-prevention tools keep a disabled overlay over the screen.
    if (style & WS_DISABLED || isScreenshotOverlay(executableOf(processId))) return false

    const monitor = target ?? desktop.monitorRect(desktop.nearestMonitor(hwnd))
    if (!rectCoversMonitor(desktop.rect(hwnd), monitor)) return false
    // Under some themes a maximized window covers the monitor too. A browser's F11 stays maximized but drops the caption.
    return !(style & WS_CAPTION && desktop.isZoomed(hwnd))
  }

  function executableOf(processId: number): string {
    if (!executables.has(processId)) executables.set(processId, desktop.executablePath(processId))
    return executables.get(processId)!
  }
}

/** Screenshot selections, colour pickers and annotations are tool windows, whichever program draws them. */
function isTransientOverlayWindow(extendedStyle: number): boolean {
  const isToolWindow = (extendedStyle & (WS_EX_TOOLWINDOW | WS_EX_APPWINDOW)) === WS_EX_TOOLWINDOW
  return isToolWindow || (extendedStyle & WS_EX_NOACTIVATE) !== 0
}

function isScreenshotOverlay(executablePath: string): boolean {
  return SCREENSHOT_OVERLAY_EXECUTABLES.includes(path.win32.basename(executablePath).toLowerCase())
}

function rectCoversMonitor(rect: Edges | undefined, monitor: Edges | undefined): boolean {
  if (!rect || !monitor) return false
  return (
    rect.left <= monitor.left + TOLERANCE &&
    rect.top <= monitor.top + TOLERANCE &&
    rect.right >= monitor.right - TOLERANCE &&
    rect.bottom >= monitor.bottom - TOLERANCE
  )
}
