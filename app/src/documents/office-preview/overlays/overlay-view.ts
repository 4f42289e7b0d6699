/** What all overlays have in common: a transparent native view with one fixed, sandboxed page. */
import type { BrowserWindow, WebContentsView, WebPreferences } from 'electron'
import { runInFrame, topFrame } from '../../../lib/frames'
import { quietly } from '../../../lib/quietly'
import { addView } from '../../../window/view-layers'

/** A crashed page never answers. */
const DRAW_DEADLINE_MS = 10_000

export interface OverlayNeeds {
  createView: (options: { webPreferences: WebPreferences }) => WebContentsView
}

interface OverlayPage {
  html: string
  partition: string
  preload?: string
}

export type OverlayView = ReturnType<typeof createOverlayView>

/** The view starts hidden. */
export function createOverlayView(
  { createView }: OverlayNeeds,
  win: BrowserWindow,
  { html, ...preferences }: OverlayPage,
) {
  const { contentView } = win
  const view = createView({
    webPreferences: {
      ...preferences,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
    },
  })
  const page = view.webContents
  view.setBackgroundColor('#00000000')
  view.setVisible(false)
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.on('will-navigate', event => event.preventDefault())
  addView(win, view, 'tooltip') // until it shows something
  const ready = page.loadURL(`data:text/html;base64,${Buffer.from(html).toString('base64')}`).then(
    () => true,
    () => false,
  )

  return {
    view,
    page,

    /** Runs a script once the page has loaded. Undefined when the page or the script has failed. */
    async run(code: string): Promise<unknown> {
      const frame = (await ready) && topFrame(page)
      return frame ? runInFrame(frame, code, { deadlineMs: DRAW_DEADLINE_MS }) : undefined
    },

    /** Calls back when the menu's Reload, which acts on the page that has the keyboard, has emptied this one. */
    async onReloaded(listener: () => void) {
      if (await ready) page.on('did-finish-load', listener)
    },

    close() {
      quietly(() => contentView.removeChildView(view)) // a closing window has dropped it already
      if (!page.isDestroyed()) page.close()
    },
  }
}
