/**
 * Native views cover whatever the workspace page draws. A modal overlay draws the page's dialogs and session
 * notifications above them, and reports what the user does there.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { BrowserWindow, WebContents } from 'electron'
import type { ResolvePath } from '../../../foundation/application'
import type { MessageHandlers } from '../../../lib/message-handlers'
import { pageScript } from '../../../lib/page-script'
import { quietly } from '../../../lib/quietly'
import { fieldsOf } from '../../../lib/values'
import { keyboardOf } from '../../../window/keyboard'
import { addView, setViewVisible } from '../../../window/view-layers'
import { fullscreenBounds } from '../bounds'
import type { Bounds, Theme } from '../channels'
import {
  OFFICE_MODAL_OVERLAY_ACTION_CHANNEL,
  type OfficeModalAction,
  parseOfficeModalAction,
} from './actions'
import type { NotifyDesign } from './notify-design'
import { createOverlayView, type OverlayNeeds, type OverlayView } from './overlay-view'
import {
  DEFAULT_NOTIFY_AVATAR_URL,
  type OfficeModalPayload,
  sanitizeOfficeModalPayload,
} from './payload'

const OFFICE_MODAL_OVERLAY_PARTITION = 'orvo-office-preview-modal-overlay'
/** Until the page has measured its cards. */
const FIRST_NOTIFICATION_HEIGHT = 720
/** Stays free on the left of the cards and below them. */
const NOTIFICATION_MARGIN = 20
/** After each of these the overlay is laid out and raised again: macOS can also have changed the order of the views. */
const WINDOW_EVENTS = [
  'resize',
  'maximize',
  'unmaximize',
  'restore',
  'enter-full-screen',
  'leave-full-screen',
]

type OnAction = (action: OfficeModalAction) => void

export interface ModalOverlayOptions extends OverlayNeeds {
  handlers: Pick<MessageHandlers, 'listen'>
  resolvePath: ResolvePath
}

export type OfficeModalOverlay = ReturnType<typeof controlOverlay>
export type CreateModalOverlay = (win: BrowserWindow, onAction: OnAction) => OfficeModalOverlay

/** One listener serves the pages of all overlays that the returned function makes. */
export function createModalOverlayFactory(options: ModalOverlayOptions): CreateModalOverlay {
  const listeners = new WeakMap<WebContents, OnAction>()
  options.handlers.listen(
    OFFICE_MODAL_OVERLAY_ACTION_CHANNEL,
    sender => listeners.get(sender.contents) ?? null,
    (text, onAction) => {
      const action = parseOfficeModalAction(text)
      if (action) onAction(action)
    },
  )

  return function createOfficeModalOverlay(win, onAction) {
    const overlay = createOverlayView(options, win, {
      html: buildOfficeModalOverlayHtml(),
      partition: OFFICE_MODAL_OVERLAY_PARTITION,
      preload: options.resolvePath(pageFile('modal-overlay.preload.js')),
    })
    listeners.set(overlay.page, onAction)
    return controlOverlay(overlay, win)
  }
}

function controlOverlay({ view, page, run, onReloaded, close }: OverlayView, win: BrowserWindow) {
  const windowEvents: NodeJS.EventEmitter = win
  /** The latest payload, even while it is still being drawn. A drawing that ends after a later `show` has no effect. */
  let wanted: { payload: OfficeModalPayload; height: number } | undefined
  let isRendered = false
  let theme: Theme | undefined

  void onReloaded(() => {
    if (theme) setTheme(theme)
    if (wanted) void show(wanted.payload)
  })

  return {
    /** True already while the first payload is being drawn. */
    get visible() {
      return !!wanted
    },
    get type() {
      return wanted?.payload.type
    },
    show,
    hide,
    setTheme,
    dispose() {
      hide()
      close()
    },
  }

  function setTheme(next: Theme) {
    theme = next
    void run(`document.documentElement.dataset.theme = ${JSON.stringify(next)}`)
  }

  /** An overlay that is up stays up while it is redrawn, and also when the payload is refused. */
  async function show(input: unknown): Promise<boolean> {
    const payload = sanitizeOfficeModalPayload(input)
    if (!payload?.visible) return false
    if (!wanted) for (const name of WINDOW_EVENTS) windowEvents.on(name, followWindow)
    const request = { payload, height: FIRST_NOTIFICATION_HEIGHT }
    wanted = request
    try {
      place()
      const { width } = boundsFor(request)
      const drawn = fieldsOf(
        await run(`window.__orvoSetOfficeModal?.(${JSON.stringify(payload)}, ${width})`),
      )
      request.height = Number(drawn.height)
      if (wanted === request && drawn.rendered === true && (isDialog() || request.height > 0)) {
        commit()
        if (isDialog()) keyboardOf(win).give(page)
        return true
      }
    } catch {
      // The window is closing. False tells the workspace page to draw for itself.
    }
    if (wanted === request) hide()
    return false
  }

  function isDialog(): boolean {
    return !!wanted && wanted.payload.type !== 'session-notify'
  }

  function commit() {
    place()
    isRendered = true
    view.setVisible(true)
    addView(win, view, isDialog() ? 'dialog' : 'notification')
  }

  function hide() {
    // The page whose dialog it was goes on.
    if (isDialog()) quietly(() => keyboardOf(win).release(page, win.webContents))
    wanted = undefined
    isRendered = false
    for (const name of WINDOW_EVENTS) windowEvents.off(name, followWindow)
    quietly(() => setViewVisible(win, view, false))
  }

  function followWindow() {
    quietly(place)
    raise()
  }

  function raise() {
    if (isRendered) quietly(() => commit())
  }

  function place() {
    if (wanted) view.setBounds(boundsFor(wanted))
  }

  function boundsFor({ payload, height }: NonNullable<typeof wanted>): Bounds {
    const area = fullscreenBounds(win)
    return payload.type === 'session-notify'
      ? notificationBounds(area, height, payload.design)
      : area
  }
}

/** The top right corner of the window, as far as the cards fit. */
export function notificationBounds(
  area: Pick<Bounds, 'width' | 'height'>,
  cardsHeight: number,
  design: NotifyDesign,
): Bounds {
  const right = Math.min(design.right, area.width - 1)
  const top = Math.min(design.top, area.height - 1)
  const width = Math.max(1, Math.min(design.width, area.width - right - NOTIFICATION_MARGIN))
  const room = Math.max(1, area.height - top - NOTIFICATION_MARGIN)
  // A design may have fractions, which Electron refuses.
  return {
    x: Math.round(Math.max(0, area.width - width - right)),
    y: Math.round(top),
    width: Math.round(width),
    height: Math.round(Math.min(Math.ceil(cardsHeight), room)),
  }
}

/** The page is loaded as a data URL, so its style and script travel inside it. */
function buildOfficeModalOverlayHtml(): string {
  const read = (name: string) => fs.readFileSync(pageFile(name), 'utf8')
  const style = ['base.css', 'dialogs.css', 'cards.css'].map(read).join('')
  const script = pageScript(pageFile('modal-overlay.page.js'), DEFAULT_NOTIFY_AVATAR_URL)
  return read('modal-overlay.html')
    .replace('</head>', () => `<style>${style}</style></head>`)
    .replace('</body>', () => `<script>${script}</script></body>`)
}

const pageFile = (name: string) => path.join(__dirname, 'page', name)
