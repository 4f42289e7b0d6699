/** The recorder extension's background page: one target that all agent sessions share, until its page ends. */
import type { WebContents } from 'electron'
import type { Target } from './tab'

type RecorderHost = Target & { extensionId: string }

export function createRecorderHost(onClosed: (host: Target) => void) {
  let host: RecorderHost | undefined

  function clear() {
    const closed = host
    if (!closed) return
    // Cleared before the callback runs, so `current` no longer returns the closed host inside it,
    // and a second `clear` ends at the check above: `onClosed` runs once per host.
    host = undefined
    closed.webContents.off('destroyed', clear).off('render-process-gone', clear)
    onClosed(closed)
  }

  return {
    current: () => host,
    clear,

    set({ extensionId, webContents }: { extensionId: string; webContents: WebContents }): boolean {
      if (!extensionId || webContents.isDestroyed() || webContents.isCrashed()) return false
      // Setting the same page again keeps the present record and adds no second pair of listeners.
      // Another page first ends the present host through `clear`.
      if (host?.webContents === webContents) return true
      clear()
      host = {
        targetId: `recorder:${extensionId}`,
        type: 'service_worker',
        extensionId,
        webContents,
      }
      webContents.on('destroyed', clear).on('render-process-gone', clear)
      return true
    },
  }
}
