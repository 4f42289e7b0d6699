/** Whether something is fullscreen on the ball's display of a Mac. The cheap tests come first. */
import type { BrowserWindow } from 'electron'
import { lazy } from '../../lib/lazy'
import type { Rectangle } from '../../lib/rectangle'
import { type Result, refusal } from '../records'
import * as macReaders from './mac-readers'

/**
 * Answers whether the ball's display shows something fullscreen, in steps that stop at the first
 * certain answer. The type of the current Space and the application's own windows are asked first;
 * the window list is read last, and just when another application is in front. An error in a
 * required step becomes UNAVAILABLE, so the caller can tell "no" from "unknown".
 */
const FULLSCREEN_SPACE = 4
const TOLERANCE = 1

interface MacDisplay {
  id: number
  bounds: Rectangle
}

export interface MacProbeOptions {
  getTargetDisplay(): MacDisplay | undefined
  getOwnWindows(): BrowserWindow[]
  getWindowDisplay(window: BrowserWindow): MacDisplay
  readers?: Omit<typeof macReaders, 'createPasteboardSequenceReader'>
}

export function createMacFullscreenProbe({
  getTargetDisplay,
  getOwnWindows,
  getWindowDisplay,
  readers = macReaders,
}: MacProbeOptions) {
  // Made at once, so missing window keys fail the creation of the probe. The other two readers are
  // made when a probe first needs them.
  const windowList = readers.createWindowListReader()
  const frontmostPidReader = lazy(readers.createFrontmostPidReader)
  // SkyLight is a private framework, which a later macOS may lack.
  const spaceTypeReader = lazy(() => orUndefined(readers.createActiveSpaceTypeReader))

  return {
    isAnyFullscreenWindow: (): Result<boolean> => orUndefined(probe) ?? refusal('UNAVAILABLE'),
    dispose: windowList.dispose,
  }

  function probe(): Result<boolean> {
    const display = getTargetDisplay()
    if (!display) return { ok: true, value: false }
    // An unknown type is no refusal: the probe goes on with the tests that do without it.
    const spaceType = orUndefined(() => spaceTypeReader()?.(display.id))
    if (spaceType === FULLSCREEN_SPACE || hasOwnFullscreenWindow(display))
      return { ok: true, value: true }

    const frontmostPid = frontmostPidReader()()
    if (!frontmostPid) return refusal('UNAVAILABLE')
    const isFullscreenWindow = ({ layer, ownerPid, bounds }: macReaders.WindowListEntry) =>
      layer === 0 && ownerPid === frontmostPid && coversDisplay(bounds, display.bounds)
    // With this application in front, its own windows have already been tested above, so the list
    // is not read.
    const value = frontmostPid !== process.pid && windowList.read().some(isFullscreenWindow)
    return { ok: true, value }
  }

  function hasOwnFullscreenWindow(display: MacDisplay): boolean {
    // A window can be fullscreen in a Space that is not showing, so `isFullScreen` alone is not
    // enough.
    return getOwnWindows().some(
      window =>
        !window.isDestroyed() &&
        window.isFullScreen() &&
        getWindowDisplay(window).id === display.id &&
        readers.isOnActiveSpace(window.getNativeWindowHandle()),
    )
  }
}

/**
 * On a display of 1440 by 900 at 0,0, a window at 1,1 of 1438 by 898 still counts, as its edges
 * end at 1439 and 899. One that starts at y 25 does not.
 */
function coversDisplay({ x, y, width, height }: Rectangle, display: Rectangle): boolean {
  return (
    x <= display.x + TOLERANCE &&
    y <= display.y + TOLERANCE &&
    x + width >= display.x + display.width - TOLERANCE &&
    y + height >= display.y + display.height - TOLERANCE
  )
}

function orUndefined<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch {
    return // each caller has its own answer for "unknown"
  }
}
