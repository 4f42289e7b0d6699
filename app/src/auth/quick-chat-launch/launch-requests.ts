/** Takes the launches that ask for quick chat, their "small window", and keeps them until the floating ball has started. */
import type { Launch } from '../../launch/launch'
import type { Lazy } from '../../lib/lazy'
import type { VisibilityRequest } from '../../window/visibility-wish'
import type { QuickChatLaunchController } from './launch-controller'

export interface QuickChatRequestsOptions {
  platform: NodeJS.Platform
  /** Whether files for quick chat wait to be delivered. */
  hasQuickChatFiles: () => boolean
}

export interface QuickChatOpener {
  coordinator: Lazy<QuickChatLaunchController>
  /** Removes the requests that the floating ball itself has queued. */
  cancelPendingEntry(): void
}

export function createQuickChatRequests({ platform, hasQuickChatFiles }: QuickChatRequestsOptions) {
  let opener: QuickChatOpener | undefined
  let kept: { forFileAttach: boolean } | undefined

  return {
    requestSmallWindowLaunch,
    refresh: () => void opener?.coordinator.ifMade()?.refresh(),

    /** A share always goes to the main window, and an image handoff opens its own window. */
    takeFirstLaunch({
      window,
      fileAttach,
      fileDrop,
      imageHandoff,
      shareOpen,
      systemShare,
    }: Launch) {
      const hasOtherPurpose = fileDrop || imageHandoff || shareOpen || systemShare
      if (window === 'small' && (fileAttach?.ok || !hasOtherPurpose))
        requestSmallWindowLaunch({ forFileAttach: fileAttach?.ok })
    },

    /** A request for the main window replaces an earlier one for quick chat, unless files wait for that. */
    onMainWindowRequested({ preserveSmallWindowLaunch }: VisibilityRequest) {
      if (preserveSmallWindowLaunch || hasQuickChatFiles()) return
      kept = undefined
      opener?.cancelPendingEntry()
      opener?.coordinator.ifMade()?.cancel()
    },

    /** Call it once the floating ball has started. */
    initializeSmallWindowLaunch(made: QuickChatOpener) {
      opener = made
      if (kept) requestSmallWindowLaunch(kept)
    },
  }

  function requestSmallWindowLaunch({ forFileAttach = false } = {}) {
    if (platform !== 'win32') return
    if (opener) void opener.coordinator().request({ forFileAttach })
    else kept = { forFileAttach: forFileAttach || !!kept?.forFileAttach }
  }
}
