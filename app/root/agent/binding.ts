/** Binding this computer to the user's account, and renewing the credentials that the core gets from it. */
import { app, net, session } from 'electron'
import { bindCommands } from '../../src/auth/bind-task/commands'
import { resolveOrvodeskStateDir } from '../../src/foundation/core/core-paths'
import { keepTrying } from '../../src/lib/keep-trying'
import { lazy } from '../../src/lib/lazy'
import { withTimeLimit } from '../../src/lib/time-limit'
import { MY_DEVICES_URL } from '../../src/startup/first-page/account-api'
import type { Needs } from '../bootstrap'
import type { Documents } from '../documents/documents'
import type { FloatingBall } from '../floating/floating-ball'
import type { Windows } from '../shell/windows'
import type { Core } from './core'
import type { LoginCookies } from './login-cookies'

/** The user is waiting for his binding. The core's start goes on after it. */
const CORE_RETRY_MS = 20_000

type AccountModule = typeof import('../../src/auth/account/account-client')
type CookiesModule = typeof import('../../src/auth/account/auth-cookies')
type RequestModule = typeof import('../../src/auth/account/isolated-request')
type TasksModule = typeof import('../../src/auth/bind-task/window-bind-tasks')
type BindingModule = typeof import('../../src/auth/binding/device-binding')
type HostModule = typeof import('../../src/auth/device-credentials/renewal-host')

const authCookies = (): CookiesModule => require('../../src/auth/account/auth-cookies')
const readClientLogin = () => authCookies().readClientLogin(session.defaultSession.cookies)

type ClientNeeds = Needs<'documentOpen' | 'identity' | 'launches' | 'quit' | 'releases' | 'sls'>

interface Neighbours {
  core: Pick<Core, 'activateExternalLoginRuntime' | 'lifecycle' | 'onLoginRuntime'>
  documents: Pick<Documents, 'drafts'>
  floatingBall: Pick<FloatingBall, 'controller'>
  loginCookies: LoginCookies
  windows: Pick<Windows, 'main'>
}

export function wireBinding(client: ClientNeeds, neighbours: Neighbours) {
  const { launches, releases } = client
  const { core, loginCookies } = neighbours
  const binding = lazy(() => loadBinding(client, neighbours))
  const tasks = lazy(() => {
    const {
      createWindowDeviceBindTasks,
    }: TasksModule = require('../../src/auth/bind-task/window-bind-tasks')
    return createWindowDeviceBindTasks(binding().runCurrentDeviceBinding)
  })

  core.onLoginRuntime(() =>
    launches.externalLogin.controller.setRuntime({
      ensureBound: (login, runtime) => binding().ensureBound(login, runtime),
    }),
  )
  loginCookies.onBridgeStart(() => {
    const host = loadRenewalHost(client, loginCookies)
    const start = keepTrying(host.start, () =>
      console.error('[qt-recovery] QT_RECOVERY_START_FAILED'),
    )
    releases.add('credential refresh', () => {
      start.stop()
      return host.stop()
    })
  })

  const commands = bindCommands({
    ensureCurrentDeviceBound: () => binding().runCurrentDeviceBinding(),
    managerOf: owner => tasks().managerOf(owner),
    clearOrvoAuthCookies: () =>
      authCookies().clearOrvoAuthCookies(
        session.defaultSession.cookies,
        loginCookies.account.noteChange,
      ),
  })
  return {
    commands,
    invalidateForAuthChange: () => tasks.ifMade()?.invalidateForAuthChange(),
    invalidateCurrent: () => tasks.ifMade()?.invalidateCurrent(),
  }
}

function loadBinding(
  { documentOpen, identity, launches, quit, sls }: ClientNeeds,
  { core, documents, floatingBall, loginCookies, windows }: Neighbours,
) {
  const { createAccountClient }: AccountModule = require('../../src/auth/account/account-client')
  const { createDeviceBinding }: BindingModule = require('../../src/auth/binding/device-binding')
  const bridge = loginCookies.cookieBridge()
  return createDeviceBinding({
    account: createAccountClient({
      request: loadRequest(),
      getUserAgent: () => app.userAgentFallback,
    }),
    getIdentity: () => ({
      orvoSn: identity.ensureDeviceId(),
      orvoSnSource: identity.getDeviceIdSource(),
      mid: identity.getDeviceId(),
    }),
    getClientLogin: readClientLogin,
    syncCredentials: bridge.syncBoundCredentials,
    syncBrowserLogin: bridge.syncImportedBrowserCookies,
    emit: sls.log,
    waitForAuthCookiePair: () =>
      authCookies().waitForOrvoAuthCookiePair(session.defaultSession.cookies),
    async waitForCoreStartup() {
      const start = await core.lifecycle().waitForStartup()
      // What has failed the start may be over, such as a full disk. A service would ask for an administrator's password.
      const mayRetry = start.desiredMode === 'child' && !quit.isQuitting()
      if (start.status !== 'error' || !mayRetry) return start
      return withTimeLimit(core.lifecycle().retry(), CORE_RETRY_MS, () => start)
    },
    activateRuntime: () => core.activateExternalLoginRuntime({ forceCoreSync: true }),
    clearWebContext: floatingBall.controller.clearContext,
    prepareReload: documents.drafts.prepareReload,
    holdContentFor(reload) {
      launches.deliveries.holdFor(reload)
      void documentOpen.service().holdFor(reload)
      void launches.imageEdit.holdFor(reload)
    },
    getMainWindow: windows.main,
    handleConfirmedLogin(result) {
      launches.externalLogin.handleConfirmedLogin(result)
      // The answer is stored. A next start without a network finds the workspace by it.
      if (result.code === 0) net.fetch(MY_DEVICES_URL, { credentials: 'include' }).catch(() => {})
    },
  })
}

function loadRenewalHost({ identity }: ClientNeeds, loginCookies: LoginCookies) {
  const {
    createCredentialRenewalHost,
  }: HostModule = require('../../src/auth/device-credentials/renewal-host')
  return createCredentialRenewalHost({
    stateDir: resolveOrvodeskStateDir(),
    getLogin: readClientLogin,
    getSn: identity.ensureDeviceId,
    request: loadRequest(),
    // The core now holds a newer refresh token than the binding's, which must not be delivered again.
    onRecovered: loginCookies.cookieBridge().discardBoundCredentials,
  })
}

function loadRequest() {
  const {
    createIsolatedRequest,
  }: RequestModule = require('../../src/auth/account/isolated-request')
  return createIsolatedRequest(net)
}
