/** Starts the receiver of dropped files, in a desktop device's page on Windows. */
import type { FileIntake } from '../../bridge/page/file-delivery'
import { isExactElecPreviewHost } from '../../bridge/workspace-pages'
import type { PagePort } from '../../launch/delivery/channels'
import { subscribe, tell } from '../../lib/messages.preload'
import { installDesktopFileDropPageBridge } from './receiver'

export function receiveDroppedFiles(intake: FileIntake) {
  if (process.platform !== 'win32' || !isExactElecPreviewHost(location.href)) return
  const port = { subscribe, tell } as PagePort
  installDesktopFileDropPageBridge({ port, hostname: location.hostname, readFile, ...intake })
}

async function readFile(filePath: string) {
  const fs: typeof import('node:fs/promises') = require('node:fs/promises')
  const path: typeof import('node:path') = require('node:path')
  // Copied, because a small Buffer is a view on a pool that holds other data too.
  return { bytes: new Uint8Array(await fs.readFile(filePath)), name: path.basename(filePath) }
}
