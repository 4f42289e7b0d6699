/** The login cookies on their way to the core, and the steps that follow a login change or a logout. */
import { session } from 'electron'
import { createLoginSteps } from '../../src/core/cookies/login-steps'
import { lazy } from '../../src/lib/lazy'
import type { createRecentTasksStore } from '../../src/notify/tray/recent-tasks'
import type { Needs } from '../bootstrap'
import type { CoreSockets } from './core-sockets'

type BridgeModule = typeof import('../../src/core/cookies/cookie-bridge')

export interface LoginCookiesOptions extends Needs<'releases' | 'sls' | 'statistic'> {
  coreSockets: CoreSockets
  recentTasks: Pick<ReturnType<typeof createRecentTasksStore>, 'setAnalyticsContext'>
}

export type LoginCookies = ReturnType<typeof wireLoginCookies>

export function wireLoginCookies(options: LoginCookiesOptions) {
  const { coreSockets, recentTasks, releases, sls, statistic } = options
  const { loginChange, logout } = createLoginSteps()
  logout.add('statistics', () => statistic.setBaseData({ user_id: '' }))
  logout.add('recent tasks', () => recentTasks.setAnalyticsContext({ personal: false, userId: '' }))

  const cookieBridge = lazy(() => {
    const { createCookieBridge }: BridgeModule = require('../../src/core/cookies/cookie-bridge')
    const bridge = createCookieBridge({
      cookies: session.defaultSession.cookies,
      openCoreSocket: coreSockets.open,
      sls,
      onAuthCookieChanged: loginChange.run,
      onLogout: logout.run,
    })
    releases.add('cookie bridge', bridge.dispose)
    return bridge
  })

  const companions: (() => void)[] = []

  return {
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
    onLoginChange: loginChange.add,
    onLogout: logout.add,
  }
}
