/** Whether a page can get a message that must not be lost: its document has loaded, and isn't being replaced. */
import type { WebContents } from 'electron'
import { watchNavigations } from './navigation-watcher'

export interface ReadinessOptions {
  /** Whether the present document has already loaded. */
  isLoaded: boolean
  /** Called when a document has loaded, and when a navigation has led to nothing. */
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
