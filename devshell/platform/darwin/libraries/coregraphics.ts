/** The window server's list of what other programs have on the screen. */
import type { Rectangle } from 'electron'
import { readOtherWindows } from '../../other-windows.ts'
import { objectAt, ownedPointerTo, pointerTo } from '../objects.ts'

export function CGWindowListCopyWindowInfo() {
  const entries = readOtherWindows()
    .reverse()
    .map(({ pid, bounds }) => {
      const fields = {
        kCGWindowOwnerPID: pointerTo(pid),
        kCGWindowLayer: pointerTo(0),
        kCGWindowBounds: pointerTo(bounds),
      }
      // Fields are parts of their entry and entries are parts of the array, so one release of the
      // array frees everything: for two windows, 1 + 2 + 6 objects.
      return pointerTo(fields, Object.values(fields))
    })
  return ownedPointerTo(entries, entries)
}

export function CGRectMakeWithDictionaryRepresentation(dictionary: number, rect: Float64Array) {
  const { x, y, width, height } = objectAt<Rectangle>(dictionary)
  rect.set([x, y, width, height])
  return true
}
