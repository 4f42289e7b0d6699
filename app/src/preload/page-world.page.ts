/**
 * What the bridge puts into the page's own world, as one function. The build writes all that it uses into its text,
 * since text is all of it that arrives there.
 */
import {
  type DesktopBridge,
  installPageCompatibility,
  type PageWorldSettings,
} from '../bridge/page/compatibility.page'
import type { PageFileDelivery } from '../bridge/page/file-delivery'
import { createVudeWsShimModule } from '../core/page-socket/fallback-socket.page'
import { createPageLocalCoreWsClient } from '../core/page-socket/local-socket.page'
import { installPageVideoAnnotationCards } from '../video-workspace/chat/summary-cards.page'
import { installPageVideoWorkbenchAdapter } from '../video-workspace/chat/workbench-adapter.page'

declare const orvoDesktopBridge: DesktopBridge

export function installPageWorld(settings: PageWorldSettings): PageFileDelivery {
  const { localPreview, officePreview } = orvoDesktopBridge
  const delivery = installPageCompatibility(orvoDesktopBridge, settings, {
    createShim: createVudeWsShimModule,
    createLocalClient: createPageLocalCoreWsClient,
  })
  if (localPreview) installPageVideoWorkbenchAdapter(localPreview as never, officePreview as never)
  installPageVideoAnnotationCards()
  return delivery
}
