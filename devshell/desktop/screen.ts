/** Electron's `screen`: one display, until a test plugs in others with `screen.setDisplays`. */
import { isDeepStrictEqual } from 'node:util'
import type { Display, Point, Rectangle, Screen } from 'electron'
import { shellObject, tell } from '../shell-object.ts'

const TASKBAR_HEIGHT = 40
const METRICS = ['bounds', 'workArea', 'scaleFactor', 'rotation'] as const

type WantedDisplay = Pick<Display, 'id' | 'bounds'> & Partial<Display>

let displays = [createDisplay({ id: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 } })]

/** Called when the displays have changed, and before anybody hears of it: the system lays out its windows first. */
export const displayFollowers = new Set<() => void>()

/** Moved by the played user (user.ts). */
export const cursor: Point = { x: 0, y: 0 }

interface ControlledScreen extends Screen {
  /** Emits the events for the displays that were added, changed or removed. */
  setDisplays(wanted: WantedDisplay[]): void
}

export const screen: ControlledScreen = shellObject<ControlledScreen>('screen', {
  getAllDisplays: () => displays,
  getPrimaryDisplay: () => displays[0]!,
  getDisplayNearestPoint: ({ x, y }) => nearestTo({ x, y, width: 0, height: 0 }),
  getDisplayMatching: nearestTo,
  getCursorScreenPoint: () => ({ ...cursor }),
  dipToScreenPoint: point => scaled(point, screen.getDisplayNearestPoint(point).scaleFactor),
  screenToDipPoint: point => scaled(point, 1 / displays[0]!.scaleFactor),
  screenToDipRect(_window, { width, height, ...corner }) {
    const size = screen.screenToDipPoint({ x: width, y: height })
    return { ...screen.screenToDipPoint(corner), width: size.x, height: size.y }
  },

  setDisplays(wanted) {
    const before = new Map(displays.map(display => [display.id, display]))
    displays = wanted.map(createDisplay)
    for (const follow of displayFollowers) follow()
    for (const display of displays) {
      const old = before.get(display.id)
      before.delete(display.id)
      if (!old) tell(screen, 'display-added', display)
      const changed = METRICS.filter(name => old && !isDeepStrictEqual(old[name], display[name]))
      if (changed.length) tell(screen, 'display-metrics-changed', display, changed)
    }
    for (const gone of before.values()) tell(screen, 'display-removed', gone)
  },
})

function createDisplay({ id, bounds, ...rest }: WantedDisplay): Display {
  const workArea = { ...bounds, height: bounds.height - TASKBAR_HEIGHT }
  const { width, height } = bounds
  return {
    id,
    bounds,
    workArea,
    size: { width, height },
    workAreaSize: { width, height: workArea.height },
    scaleFactor: 1,
    rotation: 0,
    label: `Display ${id}`,
    internal: false,
    detected: true,
    nativeOrigin: { x: bounds.x, y: bounds.y },
    colorDepth: 24,
    colorSpace: '',
    depthPerComponent: 8,
    displayFrequency: 60,
    monochrome: false,
    maximumCursorSize: { width: 64, height: 64 },
    touchSupport: 'unavailable',
    accelerometerSupport: 'unavailable',
    ...rest,
  }
}

/** The display that shows most of the area, or else the closest one. */
function nearestTo(area: Rectangle): Display {
  return displays.toSorted(
    (one, other) =>
      overlap(area, other.bounds) - overlap(area, one.bounds) ||
      distance(area, one.bounds) - distance(area, other.bounds),
  )[0]!
}

function overlap(one: Rectangle, other: Rectangle): number {
  const span = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.min(one[start] + one[size], other[start] + other[size]) -
    Math.max(one[start], other[start])
  return Math.max(0, span('x', 'width')) * Math.max(0, span('y', 'height'))
}

function distance(one: Rectangle, other: Rectangle): number {
  const gap = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.max(0, other[start] - one[start] - one[size], one[start] - other[start] - other[size])
  return Math.hypot(gap('x', 'width'), gap('y', 'height'))
}

function scaled({ x, y }: Point, factor: number): Point {
  return { x: Math.round(x * factor), y: Math.round(y * factor) }
}
