/** What takes shared cards, system shares and attached files to the page. It exists before the desktop, and keeps them meanwhile. */

import path from 'node:path'
import { app, dialog } from 'electron'
import { createDeliveries } from '../../src/launch/delivery/deliveries'
import type { SystemShareIntent } from '../../src/launch/system-share/system-share-intent'
import { lazy } from '../../src/lib/lazy'
import type { MessageHandlers } from '../../src/lib/message-handlers'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowSlot } from '../../src/window/main-window-slot'
import type { VisibilityWish } from '../../src/window/visibility-wish'
import { cloudConfig } from '../cloud-config'

type PromptModule = typeof import('../../src/launch/system-share/prompt-delivery')
type SpillModule = typeof import('../../src/launch/system-share/text-spill')

export interface DeliveriesOptions {
  handlers: MessageHandlers
  mainWindow: MainWindowSlot
  releases: Releases
  visibility: VisibilityWish
}

/**
 * Derived from the return value, so a member added to or removed from the object below changes
 * this type too.
 */
export type Deliveries = ReturnType<typeof wireDeliveries>

export function wireDeliveries({ handlers, mainWindow, releases, visibility }: DeliveriesOptions) {
  // On Windows `app.focus` would choose the oldest window, which may be the ball.
  const activate = () =>
    process.platform === 'darwin' ? app.focus({ steal: true }) : mainWindow.bringForward()
  const deliveries = createDeliveries({
    activate,
    // Records the wish for a visible window before bringing the window forward. The wish is
    // separate from the slot, so it is stated even while the slot has no window to raise.
    showMainWindow() {
      visibility.request()
      mainWindow.bringForward()
    },
    // The answer to the box is dropped, and `void` marks that nothing waits for it.
    showMessageBox: (window, box) => void dialog.showMessageBox(window, box),
  })

  // Listening starts on this line: `listenForShareOpen` runs now, and what it returns is kept for
  // the release. `dispose` on the next line is passed uncalled and runs only at the release. The
  // file attach pair works in the same way.
  releases.add('share open', deliveries.listenForShareOpen(handlers))
  releases.add('share open', deliveries.shareOpen.dispose)
  releases.add('file attach', deliveries.listenForFileAttach(handlers))
  releases.add('file attach', deliveries.fileAttach.dispose)
  mainWindow.onOpened(deliveries.attachMainWindow)

  // Made at the first system share. Its `dispose` is registered at that moment, so a run without
  // such a share has nothing to release and does not load the module.
  const systemShares = lazy(() => {
    const {
      createSystemSharePromptDelivery,
    }: PromptModule = require('../../src/launch/system-share/prompt-delivery')
    const promptDelivery = createSystemSharePromptDelivery({
      // Wrapped in a function because `whenReady` has to be called on `app`. The service can thus
      // be made before Electron is ready and wait for it by itself.
      whenReady: () => app.whenReady(),
      resolvePrompts,
      accept: deliveries.acceptSystemShareResult,
      spillText: process.platform === 'win32' ? spillText : undefined,
    })
    releases.add('system share', promptDelivery.dispose)
    return promptDelivery
  })

  // The spread comes first, so `activate` and `acceptSystemShareIntent` take precedence over
  // members of the same name in `deliveries`.
  return {
    ...deliveries,
    activate,

    acceptSystemShareIntent: (intent: SystemShareIntent, source: string) =>
      systemShares().accept(intent, source),
  }
}

function resolvePrompts() {
  return cloudConfig().resolveSystemSharePrompts()
}

/**
 * Passed on under Windows alone; elsewhere the option is undefined. The text is staged in
 * `system-share/inbox` below the user-data folder, and that path is read anew for each call.
 */
function spillText(text: string) {
  const { stageWindowsShareText }: SpillModule = require('../../src/launch/system-share/text-spill')
  return stageWindowsShareText(text, path.join(app.getPath('userData'), 'system-share', 'inbox'))
}
