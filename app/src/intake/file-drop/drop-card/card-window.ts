/**
 * The drop card's window. It keeps one size and never moves during a drag: the page cross-fades two layers, and only the
 * region that takes input changes.
 */
import path from 'node:path'
import type { Point } from 'electron'
import type { ResolvePath } from '../../../foundation/application'
import { publicErrorCode } from '../../../lib/coded-error'
import { sendToFrame, topFrame } from '../../../lib/frames'
import { keepPageAtHome } from '../../../lib/static-page'
import { HIDE, RESET } from './channels'

const RECEIVER_HINT_WIDTH = 256
const RECEIVER_HINT_HEIGHT = 54
const RECEIVER_WIDTH = 360
const RECEIVER_HEIGHT = 168
const RECEIVER_MARGIN = 24
const RECEIVER_SHADOW_INSET = 12
const RECEIVER_FADE_MS = 220

const CANVAS = regionOf(RECEIVER_WIDTH, RECEIVER_HEIGHT)
const HINT = regionOf(RECEIVER_HINT_WIDTH, RECEIVER_HINT_HEIGHT)

export interface CardWindowOptions {
  electron: Pick<typeof import('electron'), 'BrowserWindow' | 'screen'>
  resolvePath: ResolvePath
  log: (line: string) => void
}

export function createCardWindow(
  { electron, resolvePath, log }: CardWindowOptions,
  { onReady, onClosed }: { onReady: () => void; onClosed: () => void },
) {
  const window = new electron.BrowserWindow({
    width: CANVAS.width,
    height: CANVAS.height,
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    thickFrame: false,
    resizable: false,
    maximizable: false,
    minimizable: false,
    fullscreenable: false,
    skipTaskbar: true,
    hasShadow: false,
    roundedCorners: false,
    webPreferences: { preload: resolvePath(path.join(__dirname, 'page', 'card.preload.js')) },
  })
  const contents = window.webContents
  let isReady = false
  let fade: NodeJS.Timeout | undefined

  keepPageAtHome(contents)
  window.setAlwaysOnTop(true, 'pop-up-menu')
  // A hidden transparent window may never paint.
  window.once('ready-to-show', () => becomeReady('first-paint'))
  contents.once('did-finish-load', () => becomeReady('page-loaded'))
  contents.on('did-fail-load', (_event, code, _text, _url, isMainFrame) => {
    if (isMainFrame) log(`receiver load failed code=${code}`)
  })
  // A dead page would leave an invisible window that swallows drops; the next drag makes a new one.
  contents.once('render-process-gone', () => window.destroy())
  window.once('closed', () => {
    clearTimeout(fade)
    onClosed()
  })
  window
    .loadFile(path.join(__dirname, 'page', 'index.html'))
    .catch(error => log(`receiver load rejected code=${publicErrorCode(error, 'UNAVAILABLE')}`))

  return {
    contents,
    isReady: () => isReady,
    expand: () => window.setShape([CANVAS]),
    destroy: () => window.destroy(),

    /** In the lower right corner of the display that holds the point. */
    place(point: Point) {
      const { x, y, width, height } = electron.screen.getDisplayNearestPoint(point).workArea
      const margin = RECEIVER_MARGIN - RECEIVER_SHADOW_INSET
      window.setBounds({
        ...CANVAS,
        x: x + width - CANVAS.width - margin,
        y: y + height - CANVAS.height - margin,
      })
    },

    /** As the hint, without the focus, and in front of the floating ball. */
    reveal() {
      clearTimeout(fade)
      window.setShape([HINT])
      sendToFrame(topFrame(contents), RESET, undefined)
      window.showInactive()
      window.moveTop()
    },

    fadeOut() {
      clearTimeout(fade)
      if (!isReady || !window.isVisible()) return window.hide()
      sendToFrame(topFrame(contents), HIDE, undefined)
      fade = setTimeout(() => window.hide(), RECEIVER_FADE_MS).unref()
    },
  }

  function becomeReady(source: string) {
    if (isReady) return
    isReady = true
    log(`receiver ready source=${source}`)
    onReady()
  }
}

export type CardWindow = ReturnType<typeof createCardWindow>

/** A layer with its shadow, in the canvas's lower right corner. */
function regionOf(width: number, height: number) {
  return {
    x: RECEIVER_WIDTH - width,
    y: RECEIVER_HEIGHT - height,
    width: width + 2 * RECEIVER_SHADOW_INSET,
    height: height + 2 * RECEIVER_SHADOW_INSET,
  }
}
