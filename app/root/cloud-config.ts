/** What the maker configures in the cloud. Its code is loaded with the first question. */
import { app, net } from 'electron'
import { getSharePrompt, SHARE_MENU } from '../src/launch/system-share/share-menu'
import { lazy } from '../src/lib/lazy'

type CloudConfigModule = typeof import('../src/foundation/cloud-config')

export const cloudConfig = lazy(() => {
  const { createCloudConfig }: CloudConfigModule = require('../src/foundation/cloud-config')
  return createCloudConfig({
    fetch: net.fetch,
    version: app.getVersion(),
    shareEntries: SHARE_MENU,
    getSharePrompt,
  })
})
