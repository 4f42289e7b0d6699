/** The floating ball's windows. Loaded when the first of them is needed. */
import os from 'node:os'
import electron from 'electron'
import type { WindowCallbacks, WindowManager } from '../../src/floating-ball/contracts'
import {
  createFloatingBallWindows,
  type FloatingWindowsOptions,
} from '../../src/floating-ball/windows/window-manager'
import { createFileDropDeliveryQueue } from '../../src/intake/file-drop/delivery-queue'
import { createWindowCommands } from '../../src/window/movement/window-commands'
import { createWindowsQuickChatBounds } from '../../src/window/system/windows-quick-chat-bounds'
import { hideWindowsWindowBorder } from '../../src/window/system/windows-window'

type CardsModule = typeof import('../../src/floating-ball/cards/cards-window')

export function makeFloatingWindows(
  client: Pick<
    FloatingWindowsOptions,
    'givePageArguments' | 'handlers' | 'resolvePath' | 'noteOpening' | 'onEntryWindowCreated'
  >,
  callbacks: WindowCallbacks,
): WindowManager {
  const { applyWindowCommand, stopWindowDrag } = createWindowCommands({ screen: electron.screen })
  return createFloatingBallWindows({
    ...callbacks,
    ...client,
    electron,
    applyWindowCommand,
    stopWindowDrag,
    platform: process.platform,
    osRelease: os.release(),
    createCardsWindow(services, surroundings) {
      const {
        createCardsWindow,
      }: CardsModule = require('../../src/floating-ball/cards/cards-window')
      return createCardsWindow(services, surroundings)
    },
    createFileDropQueue: createFileDropDeliveryQueue,
    createNativeBounds: createWindowsQuickChatBounds,
    hideWindowsWindowBorder: window => hideWindowsWindowBorder(window, { log: callbacks.log }),
  })
}
