/** Reopens main windows where the user left them. All of them share one small file; the last write wins. */
import fs from 'node:fs'
import type { BrowserWindow, Rectangle } from 'electron'
import { writeFileAtomic } from '../lib/atomic-file'
import {
  clampBoundsToWorkAreas,
  isVisibleOnWorkAreas,
  readRectangle,
  roundRectangle,
} from './movement/screen-geometry'

/** Smallest size of a main window, and of a saved one. */
export const MIN_WIDTH = 800
export const MIN_HEIGHT = 600
export const DEFAULT_SIZE = { width: 1280, height: 800 }

export interface SavedWindowState {
  /** The last bounds while not maximized. */
  bounds: Rectangle | null
  isMaximized: boolean
}

/** Without a position the system centres the window. */
export interface InitialWindowPlan {
  x?: number
  y?: number
  width: number
  height: number
  isMaximized: boolean
}

/** The saved place when it can still be seen on a display, else the default size, maximized. */
export function resolveInitialWindow(
  state: SavedWindowState,
  workAreas: readonly Rectangle[],
): InitialWindowPlan {
  const { bounds, isMaximized } = sanitizeState(state)
  if (!bounds || !isVisibleOnWorkAreas(bounds, workAreas)) {
    return { ...DEFAULT_SIZE, isMaximized: true }
  }
  return { ...(clampBoundsToWorkAreas(bounds, workAreas) ?? bounds), isMaximized }
}

/** Returns an empty state if the file is missing or damaged. */
export function readWindowState(filePath: string): SavedWindowState {
  try {
    return sanitizeState(JSON.parse(fs.readFileSync(filePath, 'utf8')))
  } catch {
    return { bounds: null, isMaximized: false }
  }
}

export function writeWindowState(filePath: string, state: SavedWindowState) {
  try {
    writeFileAtomic(filePath, JSON.stringify(sanitizeState(state)))
  } catch {
    // The window works without the file, which is written again at the next move or when the window closes.
  }
}

/** Returns null if the value isn't a rectangle, or is too small for a main window. */
export function sanitizeBounds(raw: unknown): Rectangle | null {
  const bounds = readRectangle(raw)
  if (!bounds || bounds.width < MIN_WIDTH || bounds.height < MIN_HEIGHT) return null
  return roundRectangle(bounds)
}

function sanitizeState({ bounds, isMaximized }: Partial<SavedWindowState>): SavedWindowState {
  return { bounds: sanitizeBounds(bounds), isMaximized: isMaximized === true }
}

type MaximizableWindow = Pick<BrowserWindow, 'maximize'>
type PersistedWindow = Pick<
  BrowserWindow,
  'on' | 'isDestroyed' | 'isFullScreen' | 'isMinimized' | 'isMaximized' | 'getBounds'
>

export interface BoundsPersistenceOptions {
  filePath: string
  debounceMs?: number
  log?: (line: string) => void
}

/** Saves the places of open windows, and maximizes hidden windows when they are shown. */
export function createWindowStateKeeper() {
  /** Maximizing a hidden window would show it, so these windows are maximized later. */
  const pendingMaximize = new WeakSet<object>()

  return {
    /** Returns true if the window has been maximized now. */
    applyInitialMaximize(
      window: MaximizableWindow | null | undefined,
      { isMaximized = false, show = true } = {},
    ): boolean {
      if (!window || !isMaximized) return false
      if (show) window.maximize()
      else pendingMaximize.add(window)
      return show
    },

    /** To be called right before a window is shown; true when it was still to be maximized. */
    restoreDeferredMaximize(window: MaximizableWindow): boolean {
      if (!pendingMaximize.delete(window)) return false
      window.maximize()
      return true
    },

    /** Saves the window's place soon after each move or resize, and whenever it is asked to close. */
    attachBoundsPersistence(
      window: PersistedWindow,
      { filePath, debounceMs = 400, log }: BoundsPersistenceOptions,
    ) {
      let timer: NodeJS.Timeout | undefined
      const saveSoon = () => {
        clearTimeout(timer)
        timer = setTimeout(save, debounceMs)
      }
      window.on('move', saveSoon)
      window.on('resize', saveSoon)
      window.on('close', () => {
        clearTimeout(timer)
        save()
      })
      log?.(`bounds persistence attached (${filePath})`)

      function save() {
        if (window.isDestroyed() || window.isFullScreen() || window.isMinimized()) return
        const isMaximized = window.isMaximized() || pendingMaximize.has(window)
        const bounds = isMaximized ? readWindowState(filePath).bounds : window.getBounds()
        writeWindowState(filePath, { bounds, isMaximized })
      }
    },
  }
}

export type WindowStateKeeper = ReturnType<typeof createWindowStateKeeper>
