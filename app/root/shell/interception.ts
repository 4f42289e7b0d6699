/** Takes over the default session's http and https requests. Both steps come before any page loads. */
import { app, net, session } from 'electron'
import { installChannelHeaders } from '../../src/foundation/install-channel/install-channel'
import { clearOfflineCache, getOfflineCacheDir } from '../../src/interception/cache/cache-store'
import { applyDevCertBypass, extraCertificateHosts } from '../../src/interception/dev-certificates'
import type { Forwarder } from '../../src/interception/forwarder'
import { parseProxyConfig } from '../../src/interception/local-proxy'
import { interceptRequests } from '../../src/interception/registration'
import type { RequestHooks } from '../../src/interception/request-hooks'
import type { CoreSockets } from '../agent/core-sockets'
import type { LoginCookies } from '../agent/login-cookies'
import type { Needs } from '../bootstrap'
import { getCloudAccountHash } from '../documents/cloud-edits'

type RequestModule = typeof import('../../src/auth/account/isolated-request')

/**
 * Does its work only in an unpackaged client. The span is closed either way, so the timeline has
 * an entry for packaged starts too.
 */
export function trustDevelopmentCertificates({ sls, timeline }: Needs<'sls' | 'timeline'>) {
  const extraHosts = extraCertificateHosts(parseProxyConfig())
  const endSpan = timeline.markSpan('证书与会话')
  if (!app.isPackaged) {
    // Loaded inside the branch, so a packaged client neither reads this module here nor creates
    // the isolated partition, which fromPartition would do on first use.
    const { ISOLATED_PARTITION }: RequestModule = require('../../src/auth/account/isolated-request')
    // Certificate checks are set for each session separately, so the partition of the isolated
    // requests needs the same treatment as the default session.
    for (const each of [session.defaultSession, session.fromPartition(ISOLATED_PARTITION)])
      applyDevCertBypass(each, { isPackaged: false, sls, extraHosts })
  }
  endSpan()
}

type ClientNeeds = Needs<'installChannel' | 'sls' | 'statistic' | 'timeline'>

interface Neighbours {
  coreSockets: Pick<CoreSockets, 'open'>
  loginCookies: Pick<LoginCookies, 'account'>
  previews: { handleRequest: Forwarder }
  requestHooks: RequestHooks
}

export function wireInterception(
  { installChannel, sls, statistic, timeline }: ClientNeeds,
  { coreSockets, loginCookies, previews, requestHooks }: Neighbours,
) {
  // One folder for both the interception and the returned clearOfflineCache, so that clearing
  // empties the very cache that requests are answered from.
  const cacheDir = getOfflineCacheDir(app.getPath('userData'))
  const endSpan = timeline.markSpan('离线缓存注册')
  // The cache is on unless OFFLINE_CACHE is exactly '0': an unset variable or 'false' leaves it
  // on. The account's hash, the login and the core's socket are handed over as functions or live
  // objects, because they can change after this registration, which happens once.
  interceptRequests(session.defaultSession, {
    net,
    fromPartition: name => session.fromPartition(name),
    requestHooks,
    login: loginCookies.account,
    isPackaged: app.isPackaged,
    cacheDir,
    readOwner: getCloudAccountHash,
    cacheEnabled: process.env.OFFLINE_CACHE !== '0',
    requestHeaders: installChannelHeaders(installChannel.channel),
    localPreviewHandler: previews.handleRequest,
    openCoreSocket: coreSockets.open,
    sls,
    statisticClient: statistic,
  })
  endSpan()
  // Callers get the clearing without having to know the folder.
  return { clearOfflineCache: () => clearOfflineCache(cacheDir) }
}
