/** The shell's views: areas of a window, each above its parent, the later ones above the earlier ones. */
import type {
  Rectangle,
  View as ShellView,
  WebContentsView as ShellWebContentsView,
  WebContents,
  WebContentsViewConstructorOptions,
} from 'electron'
import { createContents } from '../page/contents.ts'
import type { Place } from '../page/page-surface.ts'
import { controlOf } from '../page/web-contents.ts'
import { shellObject } from '../shell-object.ts'

/** What the layer knows of a view. */
export interface ViewArea {
  view: ShellView
  bounds: Rectangle
  isVisible: boolean
  children: ViewArea[]
  parent?: ViewArea
  contents?: WebContents
  /** Of a window's whole content: where the window is. */
  origin?: { x: number; y: number }
}

const areas = new WeakMap<ShellView, ViewArea>()

export const areaOf = (view: ShellView): ViewArea => areas.get(view)!

export const View = function View() {
  return createView()
} as unknown as typeof import('electron').View

export const WebContentsView = function WebContentsView(
  options: WebContentsViewConstructorOptions = {},
) {
  return createView(options.webContents ?? createContents(options.webPreferences))
} as unknown as typeof import('electron').WebContentsView

export function createView(contents?: WebContents): ShellView {
  const view = shellObject<ShellWebContentsView>('View', {
    webContents: contents,
    get children() {
      return area.children.map(({ view }) => view)
    },
    addChildView(view, index = Number.POSITIVE_INFINITY) {
      const child = areaOf(view)
      detach(child)
      child.parent = area
      area.children.splice(index, 0, child)
      arrange(child)
    },
    removeChildView(view) {
      if (areaOf(view).parent === area) detach(areaOf(view))
    },
    getBounds: () => ({ ...area.bounds }),
    setBounds({ x, y, width, height }) {
      area.bounds = { x, y, width, height }
      arrange(area)
    },
    getVisible: () => area.isVisible,
    setVisible(isVisible) {
      area.isVisible = isVisible
      arrange(area)
    },
    setBackgroundColor(color) {
      if (contents) controlOf(contents).surface.setBackground(color)
    },
  })
  const bounds = { x: 0, y: 0, width: 0, height: 0 }
  const area: ViewArea = { view, bounds, isVisible: true, children: [], contents }
  areas.set(view, area)
  return view
}

/** Tells the pages in it where they are now, and whether anybody sees them. */
export function arrange(area: ViewArea): void {
  if (area.contents) controlOf(area.contents).surface.setPlace(placeOf(area))
  for (const child of area.children) arrange(child)
}

export function placeOf({ parent, origin, bounds, isVisible }: ViewArea): Place {
  const outer = parent ? placeOf(parent) : { x: 0, y: 0, isShown: true, ...origin }
  return {
    ...bounds,
    x: outer.x + bounds.x,
    y: outer.y + bounds.y,
    isShown: outer.isShown && isVisible,
  }
}

function detach(area: ViewArea) {
  const siblings = area.parent?.children
  siblings?.splice(siblings.indexOf(area), 1)
  area.parent = undefined
}
