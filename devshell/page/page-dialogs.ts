/** `alert` and `confirm` of a page: as in Electron message boxes of its window, and `prompt` is always cancelled. */
import type { WebContents, WebPreferences } from 'electron'
import { dialog } from '../desktop/dialog.ts'
import { makers } from '../makers.ts'
import { emit } from '../shell-object.ts'
import type { Page } from './page.ts'

type Wanted = Record<'type' | 'message' | 'url', string>
/** The client may replace this method of Electron's, which is not in its documentation. */
type Owner = WebContents & { getLastWebPreferences(): WebPreferences }

export function createPageDialogs(page: Page) {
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

  return (wanted: Wanted, contents: WebContents): Promise<boolean> => {
    const answer = mayGoOn(wanted, contents as Owner)
    // Electron shows the box in the first listener of this event of its own.
    emit(
      contents,
      '-run-dialog',
      { dialogType: wanted.type, messageText: wanted.message },
      () => {},
    )
    return answer
  }

  async function mayGoOn({ type, message, url }: Wanted, owner: Owner): Promise<boolean> {
    const { disableDialogs, safeDialogs, safeDialogsMessage } = owner.getLastWebPreferences()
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
