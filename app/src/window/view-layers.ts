/**
 * The one order of the native views in a window. Electron draws them all above the window's own page; among each other
 * they lie by their layers, and within a layer the view that was added last lies on top.
 */
import type {
  BrowserWindow,
  View,
  WebContentsView,
  WebContentsViewConstructorOptions,
} from 'electron'
import { keyboardOf } from './keyboard'

const LAYERS = {
  /** Documents, films and browser tabs. */
  content: 0,
  /** What an agent does on the desktop must be seen, whatever the user opens meanwhile. */
  'live preview': 1,
  tooltip: 2,
  notification: 3,
  dialog: 4,
  /** The overlay into which the workspace page draws its own dialogs. */
  'page overlay': 5,
}

/** A window emits it when a view has appeared in it. */
export const VIEW_APPEARED = 'orvo-view-appeared'

/** On the view itself, because the office runtime brings a copy of this module. */
const LAYER = Symbol.for('orvodesk.view-layer')

type Layered = View & { [LAYER]?: number }

/** Makes every native view. Electron would give the keyboard to its page at each navigation, whoever causes it. */
export function makeView(
  ShellView: typeof WebContentsView,
  { webPreferences, ...options }: WebContentsViewConstructorOptions,
): WebContentsView {
  return new ShellView({
    ...options,
    webPreferences: { ...webPreferences, focusOnNavigation: false },
  })
}

/** Adds the view, or moves it to the top of its layer. */
export function addView(window: BrowserWindow, view: View, layer: keyof typeof LAYERS) {
  const layerOf = (one: Layered) => one[LAYER] ?? LAYERS.content
  const { contentView } = window
  Object.assign(view, { [LAYER]: LAYERS[layer] })
  const above = contentView.children.filter(
    other => other !== view && layerOf(other) > LAYERS[layer],
  )
  // Electron moves a view that is there already to the top.
  for (const each of [view, ...above]) contentView.addChildView(each)
  keyboardOf(window).followView(view, { opensViews: layer !== 'content' })
  if (view.getVisible()) announce(window, view)
}

export function setViewVisible(window: BrowserWindow, view: View, isVisible: boolean) {
  const appears = isVisible && !view.getVisible()
  view.setVisible(isVisible)
  if (appears) announce(window, view)
  if (!isVisible) keyboardOf(window).viewHidden(view)
}

function announce(window: BrowserWindow, view: View) {
  const events: NodeJS.EventEmitter = window
  events.emit(VIEW_APPEARED)
  keyboardOf(window).viewAppeared(view)
}
