/** Takes the launches that ask for the small window. Until the floating ball has started, it keeps them. */
import type { Launch } from '../../launch/launch'
import type { Lazy } from '../../lib/lazy'
import type { VisibilityRequest } from '../../window/visibility-wish'
import type { SmallWindowLaunchController } from './small-window-launch'

export interface SmallWindowRequestsOptions {
  platform: NodeJS.Platform
  /** Whether files for the small window wait to be delivered. */
  hasSmallWindowFiles: () => boolean
}

export interface SmallWindowOpener {
  coordinator: Lazy<SmallWindowLaunchController>
  /** Withdraws the launches that the floating ball holds itself. */
  cancelPendingEntry(): void
}

export function createSmallWindowRequests({
  platform,
  hasSmallWindowFiles,
}: SmallWindowRequestsOptions) {
  let opener: SmallWindowOpener | undefined
  let kept: { forFileAttach: boolean } | undefined

  return {
    requestSmallWindowLaunch,
    refresh: () => void opener?.coordinator.ifMade()?.refresh(),

    /** A share is for the main window, whatever else its launch says, and an image handoff opens a window itself. */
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

    /** A request for the main window replaces an earlier one for the small window, unless files wait for that. */
    onMainWindowRequested({ preserveSmallWindowLaunch }: VisibilityRequest) {
      if (preserveSmallWindowLaunch || hasSmallWindowFiles()) return
      kept = undefined
      opener?.cancelPendingEntry()
      opener?.coordinator.ifMade()?.cancel()
    },

    /** Call it once the floating ball has started. */
    initializeSmallWindowLaunch(made: SmallWindowOpener) {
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
