/** The login cookies on their way to the core, and the list of what ends with a login. */
import { session } from 'electron'
import { watchAccount } from '../../src/auth/account/account-watch'
import { type LoginList, runLoginSteps } from '../../src/core/cookies/login-steps'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import type { CoreSockets } from './core-sockets'

type BridgeModule = typeof import('../../src/core/cookies/cookie-bridge')

interface Neighbours {
  coreSockets: Pick<CoreSockets, 'open'>
}

export type LoginCookies = ReturnType<typeof wireLoginCookies>

export function wireLoginCookies(
  { releases, sls }: Needs<'releases' | 'sls'>,
  { coreSockets }: Neighbours,
) {
  const { cookies } = session.defaultSession
  let list: LoginList = []
  const account = watchAccount({
    cookies,
    onReplaced: endedAt => runLoginSteps(list, 'replaced', endedAt),
  })

  const cookieBridge = lazy(() => {
    const { createCookieBridge }: BridgeModule = require('../../src/core/cookies/cookie-bridge')
    const bridge = createCookieBridge({
      cookies,
      openCoreSocket: coreSockets.open,
      sls,
      onAuthCookieChanged: () => runLoginSteps(list, 'changed'),
      onLogout: () => runLoginSteps(list, 'signedOut', account.endedAt()),
    })
    releases.add('cookie bridge', bridge.dispose)
    return bridge
  })

  const companions: (() => void)[] = []

  return {
    account,
    /** The bridge, whether it watches yet or not: credentials may be bound and imported before. */
    cookieBridge,
    /** The bridge, watching. Not before the core's start has run, with which its retries would compete. */
    ensureCookieBridge: lazy(() => {
      for (const start of companions) start()
      cookieBridge().startCookieBridge()
      return cookieBridge()
    }),
    /** For a service that starts just before the bridge's watch. */
    onBridgeStart: (start: () => void) => void companions.push(start),
    /** Once everything on the list exists, and before the first page loads. */
    endWithLogin(steps: LoginList) {
      list = steps
    },
  }
}
