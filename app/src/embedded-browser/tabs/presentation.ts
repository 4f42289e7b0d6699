/** Where a tab's view lies in its window, in which colour, and whether it is shown. */
import type { Rectangle } from 'electron'
import { fieldsOf, isRecord } from '../../lib/values'
import { setViewVisible } from '../../window/view-layers'
import { DEFAULT_SIZE } from '../../window/window-state'
import type { Tab } from './tab'

const BROWSER_BACKGROUND_BY_SCHEME = { light: '#ffffff', dark: '#1a1d25' }

/**
 * Where a tab lies until its page has placed it. Its agent already looks at it and clicks there, so it has a usual size;
 * and it lies beside the window, since the page may show it first and place it later.
 */
export const UNPLACED: Rectangle = { x: -DEFAULT_SIZE.width, y: 0, ...DEFAULT_SIZE }

/** A layout as the page has sent it, unchecked. */
export interface Layout {
  bounds?: unknown
  visible?: unknown
  appearance?: unknown
}

/** `onVisibility` is called after everything that can show or hide a tab. */
export function createPresentation(onVisibility: (tab: Tab, hasChanged: boolean) => void) {
  function syncVisibility(tab: Tab) {
    if (tab.disposed) return
    const isShown = tab.desiredVisible && tab.pageReady && !tab.errorCode
    const hasChanged = isShown !== tab.view.getVisible()
    setViewVisible(tab.owner.win, tab.view, isShown)
    onVisibility(tab, hasChanged)
  }

  return {
    syncVisibility,

    /** A new view needs a colour, whatever the page has said. */
    present(tab: Tab, { appearance, bounds }: Layout) {
      paint(tab, appearance)
      if (isUsableBounds(bounds)) place(tab, bounds)
      tab.view.setVisible(false)
    },

    applyLayout(tab: Tab, { appearance, bounds, visible }: Layout) {
      if (isRecord(appearance)) paint(tab, appearance)
      tab.desiredVisible = visible !== false
      if (isUsableBounds(bounds)) place(tab, bounds)
      syncVisibility(tab)
    },
  }
}

function paint(tab: Tab, appearance: unknown) {
  const scheme = fieldsOf(appearance).colorScheme === 'dark' ? 'dark' : 'light'
  const color = BROWSER_BACKGROUND_BY_SCHEME[scheme]
  if (color !== tab.backgroundColor) tab.view.setBackgroundColor(color)
  tab.backgroundColor = color
}

function place({ view, owner: { win } }: Tab, bounds: unknown) {
  view.setBounds(sanitizeBounds(win.getContentBounds(), bounds, win.webContents.getZoomFactor()))
}

/** A page reports a collapsed element as 0 or 1 pixel; the tab keeps its size meanwhile. */
export function isUsableBounds(bounds: unknown): boolean {
  const { width, height } = fieldsOf(bounds)
  return scale(width, 1) > 1 && scale(height, 1) > 1
}

/** From the page's CSS pixels to whole pixels inside the window's content area. */
export function sanitizeBounds(
  area: { width: number; height: number },
  bounds: unknown,
  zoomFactor: number,
): Rectangle {
  const zoom = Number.isFinite(zoomFactor) && zoomFactor > 0 ? zoomFactor : 1
  const asked = fieldsOf(bounds)
  const clamp = (value: unknown, least: number, most: number) =>
    Math.max(least, Math.min(Math.trunc(scale(value, zoom)), most))
  const x = clamp(asked.x, 0, area.width - 1)
  const y = clamp(asked.y, 0, area.height - 1)
  return {
    x,
    y,
    width: clamp(asked.width, 1, area.width - x),
    height: clamp(asked.height, 1, area.height - y),
  }
}

function scale(value: unknown, zoom: number): number {
  const scaled = typeof value === 'object' ? 0 : Number(value) * zoom
  return Number.isFinite(scaled) ? scaled : 0
}
