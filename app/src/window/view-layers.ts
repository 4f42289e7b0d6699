/**
 * Defines the order of the native views in a window. Electron draws all of them above the window's own page. Their
 * layers decide which lies above which; within a layer, the view that was added last is on top.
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
  /** Above the content, since the user must always see what an agent does on the desktop. */
  'live preview': 1,
  tooltip: 2,
  notification: 3,
  dialog: 4,
  /** The overlay into which the workspace page draws its own dialogs. */
  'page overlay': 5,
}

/** The event of a window when one of its views has appeared. */
export const VIEW_APPEARED = 'orvo-view-appeared'

/** Stored on the view, since the office runtime has its own copy of this module. */
const LAYER = Symbol.for('orvodesk.view-layer')

type Layered = View & { [LAYER]?: number }

/** Creates every native view. By default, Electron would give its page the keyboard at each navigation. */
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
  // If a view has already been added, Electron moves it to the top.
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
