/** Asks an editor's page. A renderer that hangs must not hold a save, and with it the quit, for ever. */
import type { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import { withTimeLimit } from '../../lib/time-limit'
import { DOCUMENT_USE, type DocumentUse } from './editor-channels'

/** Long enough for a renderer that is laying out a large document. */
const SCRIPT_LIMIT_MS = 30_000
/** For a file on a server that is gone. */
const LOOK_LIMIT_MS = 2000

/** Rejects when the page is gone, the script fails or no answer comes. */
export async function askEditor(
  page: WebContents,
  script: string,
  limitMs = SCRIPT_LIMIT_MS,
): Promise<unknown> {
  return withTimeLimit(page.executeJavaScript(script), limitMs, () => {
    throw new Error('the editor did not answer')
  })
}

/** An editor loads its page again to show what others have written. A change of the document that it leaves would be lost. */
export async function waitForReload(page: WebContents) {
  await announceUse(page).mayBegin
}

/** Whether others have written the document's file since, and its editor doesn't show that yet. */
export async function isOutdated(page: WebContents): Promise<boolean> {
  const looking = announceUse(page).isOutdated?.()
  return !!looking && withTimeLimit(looking, LOOK_LIMIT_MS, () => false)
}

function announceUse(page: WebContents): DocumentUse {
  const use: DocumentUse = {}
  ;(page as EventEmitter).emit(DOCUMENT_USE, use)
  return use
}
