/** The native view of the live preview: it floats above the main window's page, follows that window, and can be dragged. */
import path from 'node:path'
import type { BrowserWindow, Point } from 'electron'
import type { ResolvePath } from '../../foundation/application'
import { sendToFrame, topFrame } from '../../lib/frames'
import type { PushChannel } from '../../lib/messages'
import { keepPageAtHome } from '../../lib/static-page'
import { keyboardOf } from '../../window/keyboard'
import { addView, makeView } from '../../window/view-layers'
import { previewPosition, previewSize } from './geometry'

/** Without "persist:", so nothing of it is stored. */
const PARTITION = 'orvo-computer-use-preview'
const CAPTURE_PERMISSIONS = ['media', 'display-capture']
/** The height of the title bar, which on Windows belongs to the page: it draws the window's buttons there. */
const TITLE_BAR = process.platform === 'win32' ? 40 : 0
const PARENT_EVENTS = ['show', 'restore', 'resize', 'focus', 'hide', 'minimize']
const DRAG_THRESHOLD = 5
/** Thumbnails and video differ by a pixel or two, and the view must not creep. */
const SIZE_TOLERANCE = 2

export interface PreviewViewOptions {
  electron: Pick<typeof import('electron'), 'WebContentsView' | 'session'>
  getMainWindow: () => BrowserWindow | null
  resolvePath: ResolvePath
}

export function createPreviewView(
  { electron, getMainWindow, resolvePath }: PreviewViewOptions,
  { hasTarget, onGone }: { hasTarget: () => boolean; onGone: () => void },
) {
  const view = makeView(electron.WebContentsView, {
    webPreferences: {
      partition: PARTITION,
      preload: resolvePath(path.join(__dirname, 'page', 'computer-use-preview.preload.js')),
      sandbox: true,
      backgroundThrottling: false,
    },
  })
  const contents = view.webContents
  keepPageAtHome(contents)
  let parent: BrowserWindow | null = null
  let drag: { pointer: Point; position: Point; hasMoved: boolean } | undefined

  const mayCapture = (asking: unknown, permission: string) =>
    asking === contents && CAPTURE_PERMISSIONS.includes(permission)
  const session = electron.session.fromPartition(PARTITION)
  session.setPermissionCheckHandler(mayCapture)
  session.setPermissionRequestHandler((asking, permission, answer) =>
    answer(mayCapture(asking, permission)),
  )
  view.setBackgroundColor('#00000000')
  view.setVisible(false)
  place(previewSize())
  contents.once('destroyed', onGone).once('render-process-gone', onGone)

  return {
    contents,
    update,
    load: () => contents.loadFile(path.join(__dirname, 'page', 'computer-use-window-preview.html')),
    send: <Payload>(channel: PushChannel<Payload>, payload: Payload) =>
      sendToFrame(topFrame(contents), channel, payload),

    /** The view keeps its right edge and its top. */
    fitPicture(picture: Parameters<typeof previewSize>[0]) {
      const size = previewSize(picture)
      const { x, y, width, height } = view.getBounds()
      if (Math.max(Math.abs(size.width - width), Math.abs(size.height - height)) <= SIZE_TOLERANCE)
        return
      drag = undefined
      place(size, { x: x + width - size.width, y })
    },

    startDrag(pointer: Point) {
      drag = { pointer, position: view.getBounds(), hasMoved: false }
    },

    moveDrag({ x, y }: Point) {
      if (!drag) return
      const [dx, dy] = [x - drag.pointer.x, y - drag.pointer.y]
      drag.hasMoved ||= Math.hypot(dx, dy) >= DRAG_THRESHOLD
      if (drag.hasMoved && isInSight())
        place(view.getBounds(), {
          x: Math.round(drag.position.x + dx),
          y: Math.round(drag.position.y + dy),
        })
    },

    /** Returns whether the pointer never left its place. The user goes on typing where he worked before. */
    endDrag(): boolean {
      const wasClick = drag?.hasMoved === false
      if (parent) keyboardOf(parent).release(contents)
      drag = undefined
      return wasClick
    },

    destroy() {
      contents.off('destroyed', onGone).off('render-process-gone', onGone)
      attachTo(null)
      if (!contents.isDestroyed()) contents.close()
    },
  }

  /** The view is visible exactly while there is a living target and the main window is in sight. */
  function update() {
    attachTo(getMainWindow())
    const isShown = hasTarget() && isInSight()
    if (isShown) place(view.getBounds(), view.getBounds())
    else drag = undefined
    view.setVisible(isShown)
  }

  function isInSight(): boolean {
    return !!parent && !parent.isDestroyed() && parent.isVisible() && !parent.isMinimized()
  }

  function attachTo(window: BrowserWindow | null) {
    if (window === parent) return
    listenToParent('off')
    if (parent && !parent.isDestroyed()) parent.contentView.removeChildView(view)
    parent = window
    if (parent) addView(parent, view, 'live preview')
    listenToParent('on')
  }

  function listenToParent(method: 'on' | 'off') {
    const emitter: NodeJS.EventEmitter | null = parent
    for (const event of PARENT_EVENTS) emitter?.[method](event, update)
    emitter?.[method]('closed', onGone)
  }

  function place({ width, height }: { width: number; height: number }, wanted?: Point) {
    view.setBounds({
      ...previewPosition(getMainWindow()?.getContentBounds(), { width, height }, wanted, TITLE_BAR),
      width,
      height,
    })
  }
}

export type PreviewView = ReturnType<typeof createPreviewView>
