/** The account service's answers that decide the first page. */
import { app, net, session } from 'electron'
import { createAccountApi } from '../../src/startup/first-page/account-api'
import { chooseFirstPage } from '../../src/startup/first-page/first-page'
import type { Needs } from '../bootstrap'

const UID_LIMIT_MS = 2500

export function wireFirstPage({
  identity,
  sls,
  userConfig,
}: Needs<'identity' | 'sls' | 'userConfig'>) {
  const api = createAccountApi({
    fetch: net.fetch,
    getDeviceId: identity.getDeviceId,
    getUserAgent: () => app.userAgentFallback,
  })

  return {
    api,

    async choose(isFirstPreparation: boolean) {
      const { url, uid, report } = await chooseFirstPage({
        api,
        sls,
        session: session.defaultSession,
        isPackaged: app.isPackaged,
        isFirstPreparation,
        getDeviceIdSource: identity.getDeviceIdSource,
        lastVMId: userConfig.get('lastVMId'),
      })
      // In a later turn, so that the window doesn't wait for the records.
      setImmediate(() => {
        report()
        // The report on the device's identity names the device's user.
        if (uid) identity.identityObserver.flush(uid)
        else api.fetchUid(UID_LIMIT_MS).then(identity.identityObserver.flush)
      })
      return url
    },
  }
}
