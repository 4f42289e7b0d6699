/** Learns from the workspace's answers who is logged in, and tells the telemetry and the local core. */
import { exchangeWithCore } from '../../core/socket/exchange'
import { connectRequest } from '../../core/socket/gateway-frames'
import type { CoreSocket, OpenCoreSocket } from '../../core/socket/local-core-socket'
import { parseCoreAddr } from '../../foundation/core/core-address'
import type { Sls } from '../../foundation/telemetry/sls'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf, isRecord } from '../../lib/values'
import { isUserInfoUrl, isWorkBusinessApiHost } from '../classification'
import { offlineCacheLog } from '../forwarder'

export const USER_INFO_NOTIFY_TIMEOUT_MS = 8000

export interface SeedOptions {
  slsLogger: Pick<Sls, 'setBaseData'>
  statisticClient: { setBaseData(data: { user_id: string }): void }
  notifyUserInfoSet: (userInfo: unknown) => void
}

export function trySeedUserIdentity(url: string, body: Buffer, options: SeedOptions): void {
  if (!isUserInfoUrl(url)) return
  try {
    // Any site can answer under that path; only the workspace may say who the user is.
    const { protocol, hostname } = new URL(url)
    if (protocol !== 'https:' || !isWorkBusinessApiHost(hostname)) return
    const { code, data } = fieldsOf(JSON.parse(body.toString()))
    if (code !== 0 || !data) return

    const user = fieldsOf(data)
    const uid = String(user.uid || '')
    const username = String(user.displayname || user.username || '')
    if (uid) {
      options.slsLogger.setBaseData({ uid })
      options.statisticClient.setBaseData({ user_id: uid })
    }
    if (username) options.slsLogger.setBaseData({ username })
    options.notifyUserInfoSet(data)
    offlineCacheLog(`seed user identity: uid=${uid} username=${username}`)
  } catch {
    // The page gets its answer all the same, and the next one seeds again.
  }
}

interface NotifyOptions {
  openCoreSocket: OpenCoreSocket
  slsLogger: Pick<Sls, 'log'>
}

/** Tells the core who the user is, which it must know when the workspace runs offline. Never rejects. */
export async function notifyLocalUserInfoSet(
  userInfo: unknown,
  { openCoreSocket, slsLogger }: NotifyOptions,
): Promise<void> {
  if (!isRecord(userInfo)) return
  const address = parseCoreAddr()
  const name = `ws://${address.addr}`
  let socket: CoreSocket
  try {
    socket = openCoreSocket(address)
  } catch (error) {
    return offlineCacheLog(`user.info.set notify connect failed: ${errorMessage(error)}`)
  }

  const requests = [
    connectRequest('user-info-bridge-1'),
    { type: 'req', id: 'user-info-bridge-2', method: 'system.user.info.set', params: { userInfo } },
  ]
  const timeoutMs = USER_INFO_NOTIFY_TIMEOUT_MS
  const outcome = await exchangeWithCore(socket, requests, { timeoutMs, ignoreClose: true })
  if (outcome.kind === 'timeout')
    return offlineCacheLog(`user.info.set notify timeout after ${timeoutMs}ms (${name})`)

  const ok = outcome.kind === 'answered' && outcome.ok
  let detail = `ws error ${name}`
  if (outcome.kind === 'send-failed') detail = outcome.message
  if (outcome.kind === 'answered')
    detail = ok ? 'ok' : JSON.stringify(outcome.response.error ?? outcome.response)
  offlineCacheLog(
    ok ? `user.info.set notify ok (${detail})` : `user.info.set notify failed: ${detail}`,
  )
  slsLogger.log({ action: 'user_info_notify', attr: ok ? 'ok' : 'fail', ext: detail })
}
