/** Starts the receiver of dropped files, in a desktop device's page on Windows. */
import type { FileIntake } from '../../bridge/page/file-delivery'
import { isExactElecPreviewHost } from '../../bridge/workspace-pages'
import type { PagePort } from '../../launch/delivery/channels'
import { subscribe, tell } from '../../lib/messages.preload'
import { installDesktopFileDropPageBridge } from './file-drop-receiver'

type ChatFiles = typeof import('../../bridge/files/chat-files')

export function receiveDroppedFiles(intake: FileIntake) {
  if (process.platform !== 'win32' || !isExactElecPreviewHost(location.href)) return
  const port = { subscribe, tell } as PagePort
  installDesktopFileDropPageBridge({ port, hostname: location.hostname, readFile, ...intake })
}

/** Loaded with the first drop, as every page starts this script. */
async function readFile(filePath: string) {
  const { readChatFile }: ChatFiles = require('../../bridge/files/chat-files')
  return readChatFile(filePath, 'dropped')
}
