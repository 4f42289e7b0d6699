/** Electron's views: areas of a window, each above its parent, the later ones above the earlier ones. */
import type {
  Rectangle,
  View as ShellView,
  WebContentsView as ShellWebContentsView,
  WebContents,
  WebContentsViewConstructorOptions,
} from 'electron'
import { createContents } from '../page/contents.ts'
import { controlOf, focusContents, webContents } from '../page/web-contents.ts'
import { shellObject } from '../shell-object.ts'

/** What devshell knows of a view. */
export interface ViewArea {
  view: ShellView
  bounds: Rectangle
  isVisible: boolean
  children: ViewArea[]
  parent?: ViewArea
  contents?: WebContents
  /** Only on a window's content view: the window's position on the screen. */
  origin?: { x: number; y: number }
  /** Only there too. A window that hasn't been shown yet isn't hidden: Electron draws its pages. */
  isWindowHidden?: boolean
}

const areas = new WeakMap<ShellView, ViewArea>()

export const areaOf = (view: ShellView): ViewArea => areas.get(view)!

export const View = function View() {
  return createView()
} as unknown as typeof import('electron').View

export const WebContentsView = function WebContentsView(
  options: WebContentsViewConstructorOptions = {},
) {
  const { webContents, webPreferences } = options
  if (webContents) controlOf(webContents).adopt(webPreferences)
  return createView(webContents ?? createContents(webPreferences))
} as unknown as typeof import('electron').WebContentsView

export function createView(contents?: WebContents): ShellView {
  const view = shellObject<ShellWebContentsView>('View', {
    /** As in Electron, a view loses its page when that is destroyed. */
    get webContents() {
      return contents?.isDestroyed() ? undefined : contents
    },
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
      if (areaOf(view).parent !== area) return
      detach(areaOf(view))
      loseKeyboard(areaOf(view))
    },
    getBounds: () => ({ ...area.bounds }),
    setBounds({ x, y, width, height }) {
      area.bounds = { x, y, width, height }
      arrange(area)
    },
    getVisible: () => area.isVisible,
    setVisible(isVisible) {
      const isChanged = isVisible !== area.isVisible
      area.isVisible = isVisible
      if (isChanged) arrange(area)
      if (!isVisible) loseKeyboard(area)
    },
    setBorderRadius() {}, // pictures show square corners
    setBackgroundColor(color) {
      if (contents) controlOf(contents).surface.setBackground(color)
    },
  })
  const bounds = { x: 0, y: 0, width: 0, height: 0 }
  const area: ViewArea = { view, bounds, isVisible: true, children: [], contents }
  areas.set(view, area)
  return view
}

/** Tells the pages of a view and of its descendants where they are now, and whether anybody can see them there. */
export function arrange(area: ViewArea): void {
  if (area.contents) {
    const { surface, setInSight } = controlOf(area.contents)
    surface.setPlace(placeOf(area))
    setInSight(isInSight(area))
  }
  for (const child of area.children) arrange(child)
}

/** The pages of a view and of its visible descendants, from the lowest to the topmost. */
export function visiblePages(area: ViewArea): { contents: WebContents; place: Rectangle }[] {
  const { contents, children } = area
  const place = placeOf(area)
  const isDrawn = contents && !contents.isDestroyed() && place.width > 0 && place.height > 0
  const above = children.filter(({ isVisible }) => isVisible).flatMap(visiblePages)
  return isDrawn ? [{ contents, place }, ...above] : above
}

export function holds({ contents, children }: ViewArea, wanted: WebContents): boolean {
  return contents === wanted || children.some(child => holds(child, wanted))
}

/** When the page with the keyboard disappears, keys reach nobody until the client, or a click, chooses another page. */
function loseKeyboard(area: ViewArea) {
  const focused = webContents.getFocusedWebContents()
  if (focused && holds(area, focused)) focusContents(undefined)
}

function isInSight({ isVisible, isWindowHidden, parent }: ViewArea): boolean {
  return isVisible && !isWindowHidden && (!parent || isInSight(parent))
}

function placeOf({ parent, origin, bounds }: ViewArea): Rectangle {
  const outer = parent ? placeOf(parent) : (origin ?? { x: 0, y: 0 })
  return { ...bounds, x: outer.x + bounds.x, y: outer.y + bounds.y }
}

function detach(area: ViewArea) {
  const siblings = area.parent?.children
  siblings?.splice(siblings.indexOf(area), 1)
  area.parent = undefined
}
