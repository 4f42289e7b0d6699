/** Starts the receivers of shared cards and attached files. Only a desktop device's page gets either. */
import { contextBridge } from 'electron'
import type { FileIntake } from '../../bridge/page/file-delivery'
import { isExactElecPreviewHost } from '../../bridge/workspace-pages'
import { lazy } from '../../lib/lazy'
import { subscribe, tell } from '../../lib/messages.preload'
import { installDesktopFileAttachPageBridge } from '../file-attach/file-attach-receiver'
import { createMainWorldShareDelivery } from '../share-open/share-delivery.page'
import { installDesktopShareOpenPageBridge } from '../share-open/share-open-receiver'
import type { PagePort } from './channels'

export function receiveLaunchContent(intake: FileIntake) {
  if (!isExactElecPreviewHost(location.href)) return
  const port = { subscribe, tell } as PagePort
  installDesktopShareOpenPageBridge({
    port,
    getDelivery: lazy(() =>
      contextBridge.executeInMainWorld({ func: createMainWorldShareDelivery }),
    ),
  })
  installDesktopFileAttachPageBridge({ port, ...intake })
}
