/** Brings windows back into sight when a display goes away or changes its size, scale or work area. */
import type { BrowserWindow, Rectangle, Screen } from 'electron'
import { clampBoundsToWorkAreas } from './screen-geometry'

/** Changed metrics arrive in rapid series while the user drags the system's scaling slider. */
const DEFAULT_DEBOUNCE_MS = 300

type WatchedWindow = Pick<
  BrowserWindow,
  'isDestroyed' | 'isMaximized' | 'isFullScreen' | 'isMinimized' | 'getBounds' | 'setBounds'
>

export interface DisplayWatcherOptions<Window extends WatchedWindow> {
  screen: Pick<Screen, 'getAllDisplays' | 'on' | 'off'>
  getWindows: () => readonly (Window | null | undefined)[] | null | undefined
  /** Whether the client is just moving this window with the cursor. */
  isDragging?: (window: Window) => boolean
  debounceMs?: number
  log?: (line: string) => void
}

/** Returns how to stop watching. */
export function attachDisplayWatcher<Window extends WatchedWindow>({
  screen,
  getWindows,
  isDragging = () => false,
  debounceMs = DEFAULT_DEBOUNCE_MS,
  log,
}: DisplayWatcherOptions<Window>): () => void {
  let timer: NodeJS.Timeout | undefined
  // A display that is added hides no window.
  screen.on('display-removed', checkSoon)
  screen.on('display-metrics-changed', checkSoon)
  return () => {
    clearTimeout(timer)
    screen.off('display-removed', checkSoon)
    screen.off('display-metrics-changed', checkSoon)
  }

  function checkSoon() {
    clearTimeout(timer)
    timer = setTimeout(checkWindows, debounceMs)
  }

  function checkWindows() {
    const workAreas = screen.getAllDisplays().map(display => display.workArea)
    for (const window of getWindows() ?? []) {
      if (!window || !isFreelyPlaced(window) || isDragging(window)) continue
      const bounds = window.getBounds()
      const clamped = clampBoundsToWorkAreas(bounds, workAreas)
      if (!clamped || isSameRectangle(clamped, bounds)) continue
      window.setBounds(clamped)
      log?.(`window clamped to work area: ${JSON.stringify(clamped)}`)
    }
  }
}

function isFreelyPlaced(window: WatchedWindow): boolean {
  return !(
    window.isDestroyed() ||
    window.isMaximized() ||
    window.isFullScreen() ||
    window.isMinimized()
  )
}

function isSameRectangle(one: Rectangle, other: Rectangle): boolean {
  return (
    one.x === other.x &&
    one.y === other.y &&
    one.width === other.width &&
    one.height === other.height
  )
}
