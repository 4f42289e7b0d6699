/** All windows of the client, and how they are stacked on the desktop. */
import type { BrowserWindow, WebContents } from 'electron'

interface WindowControl {
  /** Resolves with whether the window has closed. */
  requestClose(): Promise<boolean>
  /** A counter value that is higher the later the window was brought to the front. */
  raisedAt: number
  ignoresMouse: boolean
  skipsTaskbar: boolean
  /** The parts of the window that receive the mouse, or empty if all of it does. Pictures show the whole window. */
  outline: Electron.Rectangle[]
  /** macOS doesn't tell such a window when another program takes the keyboard from it. */
  isPanel: boolean
  /** The client's window that was active before this one; null after another program. */
  activatedAfter: BrowserWindow | null
  /** Had the keyboard when the window was last active. */
  lastPage: WebContents | null
  /** A dialog of macOS hangs from the window and has the keyboard. */
  hasSheet: boolean
  /** The foremost window of another program when this one last became active. */
  activatedAbove?: number
}

/** In the order of their ids. */
export const windows = new Map<BrowserWindow, WindowControl>()

/** The windows that the user sees, from the lowest to the topmost. */
export function stackedWindows(): BrowserWindow[] {
  const seen = [...windows.keys()].filter(window => window.isVisible())
  const sorted = seen.toSorted(
    (one, other) =>
      Number(one.isAlwaysOnTop()) - Number(other.isAlwaysOnTop()) ||
      windows.get(one)!.raisedAt - windows.get(other)!.raisedAt,
  )
  // A child window lies directly above its parent, unless it is always on top.
  const ownerOf = (window: BrowserWindow) =>
    window.isAlwaysOnTop() ? undefined : seen.find(other => other === window.getParentWindow())
  const above = (owner?: BrowserWindow): BrowserWindow[] =>
    sorted.filter(window => ownerOf(window) === owner).flatMap(window => [window, ...above(window)])
  return above()
}

/** Asks all windows to close, as a quit does: the others close even if one refuses. */
export async function closeAllWindows(): Promise<boolean> {
  const results = await Promise.all([...windows.values()].map(({ requestClose }) => requestClose()))
  return results.every(Boolean)
}
