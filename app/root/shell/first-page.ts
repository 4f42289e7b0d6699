/** The account service's answers that decide the first page. */
import { app, net, session } from 'electron'
import { cookieHeader } from '../../src/interception/forwarders/cookies'
import { createAccountApi } from '../../src/startup/first-page/account-api'
import { chooseFirstPage } from '../../src/startup/first-page/first-page'
import type { Needs } from '../bootstrap'

type RequestModule = typeof import('../../src/auth/account/isolated-request')

/**
 * In milliseconds, so the account service gets at most two and a half seconds to name the user for
 * the report on the device's identity.
 */
const UID_LIMIT_MS = 2500

export function wireFirstPage({
  identity,
  sls,
  userConfig,
}: Needs<'identity' | 'sls' | 'userConfig'>) {
  const api = createAccountApi({
    fetch: net.fetch,
    // The default session's cookies for this url are read anew at each call, so a login or logout
    // since the last request counts. They are spread last and so win over a header of the same key
    // in init.
    async requestDirect(url, init) {
      const {
        createIsolatedRequest,
      }: RequestModule = require('../../src/auth/account/isolated-request')
      const cookies = await session.defaultSession.cookies.get({ url })
      return createIsolatedRequest(net)(url, {
        ...init,
        headers: { ...init.headers, ...cookieHeader(cookies) },
      })
    },
    getDeviceId: identity.getDeviceId,
    // Read at each call, because nameClientInUserAgent extends the fallback and a copy taken here
    // could miss that.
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
        // The uid that the choice already found is used at once. Without one, the service is asked
        // again, and flush gets whatever fetchUid resolves to. There flush is handed over without
        // its object, so it must work without this.
        report()
        // The report on the device's identity names the device's user.
        if (uid) identity.identityObserver.flush(uid)
        else api.fetchUid(UID_LIMIT_MS).then(identity.identityObserver.flush)
      })
      return url
    },
  }
}
