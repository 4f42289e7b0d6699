/** What each editor's host does with its view: it lays it into a window, and keeps its page from loading another. */
import type { BrowserWindow, WebContents, WebContentsView } from 'electron'
import { keepPageAtHome } from '../../lib/static-page'
import { addView, setViewVisible } from '../../window/view-layers'
import type { Bounds } from './channels'

/** The browsing session of the office runtime's views, in memory only. */
export const OFFICE_PARTITION = 'orvo-office-preview'

export type ViewSlot = ReturnType<typeof createViewSlot>

/** Holds one view at a time. */
export function createViewSlot(owner: BrowserWindow) {
  let win = owner
  // The page is kept beside its view, because a view loses its `webContents` once that is destroyed.
  let held: { view: WebContentsView; page: WebContents } | undefined

  return {
    empty,
    window: () => win,
    page: () => (held?.page.isDestroyed() ? undefined : held?.page),
    setBounds: (bounds: Bounds) => held?.view.setBounds(bounds),
    setVisible(visible: boolean) {
      if (held) setViewVisible(win, held.view, visible)
    },

    /** Above the window's other documents. */
    raise() {
      if (held && !win.isDestroyed()) addView(win, held.view, 'content')
    },

    moveTo(next: BrowserWindow) {
      if (held && !win.isDestroyed()) win.contentView.removeChildView(held.view)
      win = next
      if (held) addView(win, held.view, 'content')
    },

    fill(view: WebContentsView, bounds: Bounds, visible = false) {
      empty()
      held = { view, page: view.webContents }
      view.setVisible(false)
      addView(win, view, 'content')
      view.setBounds(bounds)
      setViewVisible(win, view, visible)
      return view
    },
  }

  function empty() {
    if (!held) return
    const { view, page } = held
    held = undefined
    setViewVisible(win, view, false)
    if (!win.isDestroyed()) win.contentView.removeChildView(view)
    if (!page.isDestroyed()) page.close()
  }
}

/** No navigation and no new window. With `onEscape` the page never gets that key. */
export function confinePage(page: WebContents, onEscape?: () => void) {
  keepPageAtHome(page)
  if (!onEscape) return
  page.on('before-input-event', (event, { type, key }) => {
    if (type !== 'keyDown' || key !== 'Escape') return
    event.preventDefault()
    onEscape()
  })
}
