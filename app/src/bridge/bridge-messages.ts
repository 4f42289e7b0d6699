/** Answers the messages that the bridge script sends by itself, and that belong to no other subsystem. */
import type { BrowserWindow } from 'electron'
import type { MessageHandlers } from '../lib/message-handlers'
import { textOf } from '../lib/values'
import { BOX_SERIAL, BOX_SERIAL_NOW, IDENTITY, VM_MAP_UPDATE, WINDOW_OPEN } from './channels'
import { broadcastOpenUrlCallback } from './open-url-callback'
import { trustedSender } from './trusted-hosts'
import type { VmMapStore } from './vm-map'

interface BridgeMessagesOptions {
  handlers: MessageHandlers
  windows: Pick<typeof BrowserWindow, 'fromWebContents'>
  clientVersion: string
  getDeviceId: () => string
  vmMap: VmMapStore
}

/** The handlers stay for the life of the process. */
export function answerBridgeMessages(options: BridgeMessagesOptions) {
  const { handlers, windows, clientVersion, getDeviceId, vmMap } = options

  handlers.answerNow(IDENTITY, trustedSender, {}, () => ({
    version: clientVersion,
    mid: getDeviceId(),
    isTarn: false,
    pid: process.pid,
  }))
  handlers.answer(WINDOW_OPEN, trustedSender, { succ: false }, ({ url }, { contents }) =>
    broadcastOpenUrlCallback(windows.fromWebContents(contents), textOf(url)),
  )
  handlers.answer(BOX_SERIAL, trustedSender, null, vmMap.getBoxSn)
  handlers.answerNow(BOX_SERIAL_NOW, trustedSender, null, vmMap.getBoxSn)
  handlers.listen(VM_MAP_UPDATE, trustedSender, vmMap.putEntries)
}
