/** Reloads an editor's page when another program changes its file. */
import type { openDocumentFile } from '../../app/src/documents/saving/document-file'
import type { createPageCalls } from './page-calls'

/** A changed file is read once two looks find it the same, so that the other program has time to finish. */
const LOOK_MS = 500

interface FollowOptions {
  opening: ReturnType<typeof openDocumentFile>
  calls: ReturnType<typeof createPageCalls>
  /** Whether the page has the focus, so that the user may be typing into it. */
  hasFocus(): boolean
  /** False while the other program is still writing. */
  isWhole(bytes: Uint8Array): Promise<boolean>
  /** Changes with each edit of an agent, if the backend passes these on. */
  version(): unknown
}

export function followFile({ opening, calls, hasFocus, isWhole, version }: FollowOptions) {
  let seenStamp: string | undefined
  let unfinishedStamp: string | undefined
  let accept: (() => void) | undefined
  let isLooking = false
  const timer = setInterval(async () => {
    if (isLooking) return
    isLooking = true
    await look().catch(() => {}) // the file or the page is gone, and a save will report it
    isLooking = false
  }, LOOK_MS).unref()

  return {
    /** Whether the page doesn't show yet what another program has written. */
    isOutdated: async () => (await (await opening).readChange()) !== undefined,
    /** For a page that is being loaded again: it shows the file as it is now. */
    acceptChange: () => accept?.(),
    stop: () => clearInterval(timer),
  }

  async function look() {
    const file = await opening
    const stamp = await file.foreignStamp()
    const isWritten = stamp === seenStamp
    seenStamp = stamp
    if (!stamp || !isWritten || stamp === unfinishedStamp) return
    const isUserHere = hasFocus()
    const idleVersion = version()
    const inputs = calls.countInputs()
    if ((await calls.ask(`isIdle(${isUserHere})`)) !== true) return
    const change = await file.readChange()
    if (!change) return
    if (!(await isWhole(change.bytes))) {
      unfinishedStamp = stamp
      return
    }
    if (hasFocus() && !isUserHere) return
    // A page refuses to go when an agent has changed its document meanwhile, but Chromium heeds that only once the user
    // has touched the page.
    if (version() !== idleVersion) return
    // It may also agree and go before it has handled the key that the user has just pressed.
    if (calls.countInputs() !== inputs) return
    accept = change.accept
    await calls.reload()
    accept = undefined
  }
}
