/** Puts the whole interception in place on the workspace's session, before its first page loads. */
import type { Net, Session } from 'electron'
import type { OpenCoreSocket } from '../core/socket/local-core-socket'
import { deployment } from '../foundation/deployment'
import type { Sls } from '../foundation/telemetry/sls'
import { errorMessage } from '../lib/coded-error'
import { lazy } from '../lib/lazy'
import { makeCacheDir } from './cache/cache-store'
import { notifyLocalUserInfoSet } from './cache/user-identity'
import { FAQ_INJECT_HEADERS } from './classification'
import { applyDevCertBypass, extraCertificateHosts, isDevCertificateHost } from './dev-certificates'
import { type Forwarder, offlineCacheLog as log } from './forwarder'
import { type CookieSession, withCookies } from './forwarders/cookies'
import { keepWayForDocuments } from './forwarders/document-way'
import { createFaithfulForwarder, type FaithfulOptions } from './forwarders/faithful'
import { createPlainFetch } from './forwarders/plain-fetch'
import { createRequestClient, type RequestClient } from './forwarders/request-client'
import type { UploadSession } from './forwarders/upload'
import { addForwardingSession } from './forwarding-sessions'
import { parseProxyConfig } from './local-proxy'
import { createPreflight } from './preflight'
import { createRequestHooks, type RequestHooks, WEB_URLS } from './request-hooks'
import { createRequestRouter, type RouterOptions } from './router'
import { createSchemeHandler } from './scheme-handler'
import { createServerAddresses } from './server-addresses'

/** Both sessions exist only in memory and have no scheme handler, so their requests never come back to the router. */
const FORWARDING_PARTITION = 'faithful-proxy'
const SPARE_PARTITION = 'faithful-proxy-documents'
const REMOTE_IP_REPORT_DELAY_MS = 30_000

interface RegistrationOptions
  extends Pick<
    RouterOptions,
    | 'cacheDir'
    | 'cacheEnabled'
    | 'readOwner'
    | 'requestHeaders'
    | 'localPreviewHandler'
    | 'statisticClient'
  > {
  net: Pick<Net, 'request'>
  fromPartition: (name: string) => Session
  /** The hooks of the workspace's session. */
  requestHooks: RequestHooks
  login: CookieSession['login']
  isPackaged: boolean
  sls: Pick<Sls, 'log' | 'setBaseData'>
  openCoreSocket: OpenCoreSocket
}

export function interceptRequests(session: Session, options: RegistrationOptions): void {
  const { cacheDir, requestHooks, isPackaged, sls, openCoreSocket } = options
  const cacheEnabled = options.cacheEnabled !== false && hasCacheDir(cacheDir)
  const addresses = createServerAddresses(sls)
  requestHooks.onResponseStarted(WEB_URLS, addresses.capture)

  const staticLocalProxy = parseProxyConfig()
  const extraHosts = extraCertificateHosts(staticLocalProxy)
  const openPartition = (name: string) => {
    const partition = options.fromPartition(name)
    addForwardingSession(session, partition)
    const hooks = createRequestHooks(partition.webRequest)
    applyDevCertBypass(partition, { isPackaged, sls, extraHosts })
    hooks.onResponseStarted(WEB_URLS, addresses.capture)
    return createRequestClient(options.net, { session: partition }, hooks)
  }
  const spare = lazy(() => openPartition(SPARE_PARTITION))
  const forwarding = keepWayForDocuments(openPartition(FORWARDING_PARTITION), request =>
    spare()(request),
  )
  setTimeout(() => addresses.report(deployment().cloudHost), REMOTE_IP_REPORT_DELAY_MS).unref()

  const anonymous = createRequestClient(options.net, { session, credentials: 'omit' })
  const isDebugging = staticLocalProxy.enabled
  const router = createRequestRouter({
    ...buildForwarders({ session, anonymous, forwarding, isDebugging }, options),
    cacheDir,
    cacheEnabled,
    readOwner: options.readOwner,
    requestHeaders: options.requestHeaders,
    localPreviewHandler: options.localPreviewHandler,
    statisticClient: options.statisticClient,
    notifyUserInfoSet: user => notifyLocalUserInfoSet(user, { openCoreSocket, slsLogger: sls }),
    ipMap: addresses.ipMap,
    staticLocalProxy,
    persistAsync: true,
    slsLogger: sls,
    log,
  })
  const handler = createSchemeHandler(router, requestHooks, log, createPreflight(anonymous))
  session.protocol.handle('http', handler)
  session.protocol.handle('https', handler)
  log(`enabled, dir=${cacheDir}, cache=${cacheEnabled ? 'on' : 'off(debug)'}`)
}

/** False when the folder can't be made. The forwarders are put in place all the same: pages need them to log in. */
function hasCacheDir(cacheDir: string): boolean {
  try {
    makeCacheDir(cacheDir)
    return true
  } catch (error) {
    log(`no cache folder: ${errorMessage(error)}`)
    return false
  }
}

interface Sessions {
  session: Session
  /** A client that sends no cookies. */
  anonymous: RequestClient
  /** A client that sends only the cookies in a request's own headers. */
  forwarding: RequestClient
  isDebugging: boolean
}

function buildForwarders(
  { session: browser, anonymous, forwarding, isDebugging }: Sessions,
  { net, isPackaged, login, requestHooks, sls: slsLogger }: RegistrationOptions,
) {
  const session: UploadSession = {
    cookies: browser.cookies,
    resolveProxy: url => browser.resolveProxy(url),
    login,
  }
  // In the pages' own session, for its HTTP cache on disk, which holds nothing for a foreign page.
  const inSession = createRequestClient(net, { session: browser }, requestHooks)
  const ownPages = keepWayForDocuments(inSession, forwarding)
  const plain = withCookies(
    request => (request.isForeign ? forwarding : ownPages)(request),
    session,
  )
  const fetchImpl = createPlainFetch(plain)
  const reporting = { log, slsLogger }
  const faithful = (variant: Partial<FaithfulOptions>) =>
    createFaithfulForwarder(forwarding, session, { ...reporting, ...variant })
  const manual = faithful({ redirect: 'manual' })
  const following = faithful({ redirect: 'follow' })
  const allowDevCertificate = (host: string) => !isPackaged && isDevCertificateHost(host)

  const workspaceForwarder: Forwarder = request =>
    // A document must follow its redirects itself, or a foreign page would run under the workspace's address.
    request.headers.accept?.startsWith('text/html') ? manual(request) : following(request)
  const localVmApiForwarder = onFirstUse(() =>
    load('local-vm-api').createLocalVmApiForwarder(session, { log, allowDevCertificate }),
  )

  return {
    fetchImpl,
    workspaceForwarder,
    faithfulForwarder: manual,
    downloadForwarder: following,
    imageForwarder: faithful({ redirect: 'follow', stripContentDisposition: true }),
    faqForwarder: faithful({ redirect: 'follow', injectHeaders: FAQ_INJECT_HEADERS }),
    localVmApiForwarder: isDebugging ? localVmApiForwarder : undefined,
    uploadForwarder: onFirstUse(() =>
      load('upload').createDiskUploadForwarder(session, { allowDevCertificate }),
    ),
    mediaForwarder: onFirstUse(() =>
      load('media').createStreamingMediaForwarder(forwarding, reporting),
    ),
    webOfficeForwarder: onFirstUse(() =>
      load('web-office').createWebOfficeForwarder(anonymous, reporting),
    ),
    vkpassPspJumpForwarder: onFirstUse(() =>
      load('login-jump').createVkpassPspJumpForwarder(fetchImpl, reporting),
    ),
    pushPlatformForwarder: onFirstUse(() =>
      load('push-platform').createPushPlatformForwarder(plain, { log }),
    ),
  }
}

/** Loaded at the first use, since the first page needs none of these. */
interface LateForwarders {
  'local-vm-api': typeof import('./forwarders/local-vm-api')
  'login-jump': typeof import('./forwarders/login-jump')
  media: typeof import('./forwarders/media')
  'push-platform': typeof import('./forwarders/push-platform')
  upload: typeof import('./forwarders/upload')
  'web-office': typeof import('./forwarders/web-office')
}

function load<Name extends keyof LateForwarders>(name: Name): LateForwarders[Name] {
  return require(`./forwarders/${name}`)
}

function onFirstUse(build: () => Forwarder): Forwarder {
  const forwarder = lazy(build)
  return async request => forwarder()(request)
}
