/** `alert` and `confirm` of a page: as in Electron message boxes of its window, and `prompt` is always cancelled. */
import type { WebPreferences } from 'electron'
import { dialog } from '../desktop/dialog.ts'
import { makers } from '../makers.ts'
import type { Page } from './page.ts'

type Wanted = Record<'type' | 'message' | 'url', string>
type Owner = Parameters<typeof makers.windowOf>[0]

export function createPageDialogs(page: Page, getPreferences: () => WebPreferences) {
  /** How many each origin has shown. */
  const shown = new Map<string, number>()
  const silenced = new Set<string>()
  let closing = new AbortController()

  page.handle({
    gone: () => closing.abort(),
    'Page.javascriptDialogClosed'() {
      closing.abort() // the page has gone elsewhere, or the user has answered
      closing = new AbortController()
    },
  })

  return async function mayGoOn({ type, message, url }: Wanted, owner: Owner): Promise<boolean> {
    const { disableDialogs, safeDialogs, safeDialogsMessage } = getPreferences()
    const origin = url.startsWith('file:') ? url : new URL(url).origin
    if (disableDialogs || type === 'prompt' || silenced.has(origin)) return false
    const count = (shown.get(origin) ?? 0) + 1
    shown.set(origin, count)
    const isQuestion = type === 'confirm'
    const options = {
      message,
      checkboxLabel: count > 1 && safeDialogs ? safeDialogsMessage : '',
      signal: closing.signal,
      buttons: isQuestion ? ['OK', 'Cancel'] : ['OK'],
      cancelId: isQuestion ? 1 : 0,
    }
    const window = makers.windowOf(owner)
    const { response, checkboxChecked } = await (window
      ? dialog.showMessageBox(window, options)
      : dialog.showMessageBox(options))
    if (options.checkboxLabel && checkboxChecked) silenced.add(origin)
    return response === 0
  }
}
