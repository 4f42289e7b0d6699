/** Has an editor's page show what others write to its file. */
import type { openDocumentFile } from '../../app/src/documents/saving/document-file'
import type { createPageCalls } from './page-calls'

/** A program that writes is given until the next look to finish. */
const LOOK_MS = 500

interface FollowOptions {
  opening: ReturnType<typeof openDocumentFile>
  calls: ReturnType<typeof createPageCalls>
}

export function followFile({ opening, calls }: FollowOptions) {
  let seenStamp: string | undefined
  let accept: (() => void) | undefined
  let isLooking = false
  const timer = setInterval(async () => {
    if (isLooking) return
    isLooking = true
    await look().catch(() => {}) // the file or the page has gone: a save will tell
    isLooking = false
  }, LOOK_MS).unref()

  return {
    /** For a page that is being loaded again: it shows the file as it is now. */
    acceptChange: () => accept?.(),
    stop: () => clearInterval(timer),
  }

  async function look() {
    const file = await opening
    const stamp = await file.foreignStamp()
    const isWritten = stamp === seenStamp
    seenStamp = stamp
    if (!stamp || !isWritten || (await calls.ask('isIdle()')) !== true) return
    accept = (await file.readChange())?.accept
    // The page refuses when the user has begun to type meanwhile.
    if (accept) await calls.reload()
    accept = undefined
  }
}
