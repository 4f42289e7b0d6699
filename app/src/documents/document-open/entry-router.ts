/** A document needs a page that can take it. Signed out, the main window may show none; it then goes to the entry page. */
import type { BrowserWindow, WebContents } from 'electron'
import { deployment } from '../../foundation/deployment'
import { runInFrame } from '../../lib/frames'
import { documentRecipientFrames } from './recipient-frames'

export const DOCUMENT_ENTRY_URL = `https://${deployment().bootstrapEntryHost}/chat?vm_target=elec`
const WORKSPACE_PROBE_MS = 1000
const WORKSPACE_PROBE = `window.orvoDocumentOpen?.apiVersion === 1 &&
  document.querySelector('dizevozo-app')?.documentWorkspace?.bridge === window.orvoDocumentOpen`

interface EntryRouterOptions {
  whenReady: () => Promise<unknown>
  isLoggedIn: () => Promise<boolean>
  getWindow: () => BrowserWindow | null | undefined
}

export function createDocumentOpenEntryRouter(options: EntryRouterOptions) {
  let pendingUrl: string | undefined

  return {
    async opened() {
      await options.whenReady()
      if (await options.isLoggedIn()) return
      const window = options.getWindow()
      if (!window || window.isDestroyed()) {
        pendingUrl = DOCUMENT_ENTRY_URL
        return
      }
      const contents = window.webContents
      if (isEntryPage(contents.getURL()) || (await hasMountedWorkspace(contents))) return
      await window.loadURL(DOCUMENT_ENTRY_URL).catch(() => {}) // the window shows its own error page
    },

    /** The first page of the next main window, handed out once. */
    takePendingUrl() {
      const url = pendingUrl
      pendingUrl = undefined
      return url
    },
  }
}

function isEntryPage(address: string): boolean {
  const [shown, entry] = [URL.parse(address), new URL(DOCUMENT_ENTRY_URL)]
  return shown?.origin === entry.origin && shown.pathname === entry.pathname
}

/** Whether a frame shows a workspace that is ready for documents. It takes them even when its login has expired. */
async function hasMountedWorkspace(contents: WebContents): Promise<boolean> {
  for (const probed of documentRecipientFrames(contents)) {
    const answer = await runInFrame(probed, WORKSPACE_PROBE, { deadlineMs: WORKSPACE_PROBE_MS })
    const now = documentRecipientFrames(contents).find(({ frame }) => frame === probed.frame)
    if (answer === true && now && new URL(now.url).origin === new URL(probed.url).origin)
      return true
  }
  return false
}
