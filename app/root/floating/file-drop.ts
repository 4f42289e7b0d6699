/** Files that the user drops on the desktop, on their way to quick chat or the main window's page. Windows only. */
import type { AcceptedFileDrop } from '../../src/intake/file-drop/channels'
import { createFileDropDeliveryQueue } from '../../src/intake/file-drop/delivery-queue'
import {
  broadcastDesktopFilesDrop,
  listenForFileDrop,
} from '../../src/intake/file-drop/main-window-messages'
import type { Windows } from '../shell/windows'
import type { DropCardNeeds } from './drop-card'
import type { FloatingBall } from './floating-ball'

interface Neighbours {
  floatingBall: FloatingBall
  windows: Windows
}

/** To be called before the first main window opens. */
export function wireFileDrop(client: DropCardNeeds, { floatingBall, windows }: Neighbours) {
  const { handlers, launches, releases } = client
  if (process.platform !== 'win32') return
  const mainQueue = createFileDropDeliveryQueue<AcceptedFileDrop>({
    broadcast: broadcastDesktopFilesDrop,
  })
  const { acknowledge } = mainQueue
  releases.add(
    'file drop',
    listenForFileDrop({
      handlers,
      getMainWindow: windows.main,
      acknowledge,
      onFileUnavailable: launches.deliveries.showFileFailure,
    }),
  )
  releases.add('file drop', mainQueue.dispose)
  launches.deliveries.dropTogetherWith(mainQueue)
  windows.onOpened(mainQueue.attachWindow)

  return {
    start() {
      const { startDropCard }: typeof import('./drop-card') = require('./drop-card')
      const openMain = () => windows.bringForward('[main] show-main-window')
      const openSmall = floatingBall.controller.openEntryWithFiles
      return startDropCard(client, { mainQueue, openMain, openSmall })
    },
  }
}
