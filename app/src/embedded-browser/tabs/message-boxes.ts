/**
 * A page's `alert` and `confirm` are boxes of the window, which the user must answer before he can reach the tab and close
 * it. Electron lets him silence one origin, but a site has any number of subdomains. So documents that he hasn't touched
 * show a few boxes only, and a tab that was made for an agent shows only those that the user has just brought up himself.
 */
import type { EventEmitter } from 'node:events'
import type { WebPreferences } from 'electron'
import { keyboardOf } from '../../window/keyboard'
import type { Tab } from './tab'

/**
 * Not in Electron's documentation. Electron shows the boxes in a listener of its own for "-run-dialog", which asks for the
 * preferences each time. Without the two, it shows all boxes.
 */
interface Internals {
  getLastWebPreferences?(): WebPreferences | null
}

export function limitMessageBoxes({ webContents, family, owner }: Tab) {
  const page: EventEmitter & Internals = webContents
  const keyboard = keyboardOf(owner.win)
  const isTouched = () => keyboard.hasTouched(webContents)
  const readPreferences = page.getLastWebPreferences?.bind(page)
  if (!readPreferences) return
  page.getLastWebPreferences = () => {
    const preferences = readPreferences()
    const isShown = preferences?.disableDialogs
      ? keyboard.hasJustActed({ page: webContents })
      : isTouched() || family.mayShowBox()
    return { ...preferences, disableDialogs: !isShown }
  }
  page.on('-run-dialog', ({ dialogType }: { dialogType: string }) => {
    // Electron never shows a `prompt`.
    if (dialogType !== 'prompt' && !isTouched()) family.noteBox()
  })
}
