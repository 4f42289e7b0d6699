/** Whether a page can be sent something that must not get lost: its document has loaded, and is not about to go. */
import type { WebContents } from 'electron'
import { watchNavigations } from './navigation-watcher'

export interface ReadinessOptions {
  /** Whether the document that is there now counts. */
  isLoaded: boolean
  /** After a finished load, and after a navigation that came to nothing. */
  onReady: () => void
  /** The top frame has begun to navigate to another document. */
  onLeaving?: () => void
}

export function watchPageReadiness(
  page: WebContents,
  { isLoaded, onReady, onLeaving }: ReadinessOptions,
) {
  let isLeaving = false
  const isReady = () => isLoaded && !isLeaving && !page.isDestroyed()

  const stop = watchNavigations(page, {
    started({ isMainFrame }) {
      if (!isMainFrame) return
      isLeaving = true
      onLeaving?.()
    },
    replaced({ isMainFrame }) {
      if (!isMainFrame) return
      isLoaded = false
      isLeaving = false
    },
    stayed({ isMainFrame }) {
      if (!isMainFrame) return
      isLeaving = false
      if (isReady()) onReady()
    },
    loaded() {
      isLoaded = true
      if (isReady()) onReady()
    },
  })
  return { isReady, stop }
}

export type PageReadiness = ReturnType<typeof watchPageReadiness>
