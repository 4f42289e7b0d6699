/**
 * Decides which page the main window loads first: the account's own device page when the service names one in time,
 * so that the launcher page is skipped. In any doubt it returns no address, and the launcher opens.
 */
import type { Session } from 'electron'
import { deployment } from '../../foundation/deployment'
import { errorMessage } from '../../lib/coded-error'
import { type AccountApi, isLoggedIn } from './account-api'
import { selectStartupVm } from './device-selection'

/** A shorter limit sends slow networks to the launcher; a longer one keeps everybody waiting for the first page. */
const DEFAULT_TIMEOUT_MS = 2500
/** The user id is wanted for diagnosis alone. */
const UID_TIMEOUT_MS = 1500

export interface StartupUrlOptions {
  session: Pick<Session, 'cookies'>
  api: Pick<AccountApi, 'fetchMyDevices' | 'fetchUid'>
  /** This computer's identity, under which its device was bound. */
  deviceIdSource: string | undefined
  wsBase: string | undefined
  lastVMId?: string
  timeoutMs?: number
  log?: (line: string) => void
  /** Filled in place with the verdict of every step. */
  trace?: Record<string, unknown>
}

/** The device page's address, or nothing. Never rejects. */
export async function resolveStartupUrl({
  session,
  api,
  deviceIdSource,
  wsBase,
  lastVMId,
  timeoutMs = DEFAULT_TIMEOUT_MS,
  log = () => {},
  trace = {},
}: StartupUrlOptions): Promise<string | undefined> {
  const useLauncher = (reason: string, line: string): undefined => {
    Object.assign(trace, { decision: 'parent', reason })
    log(line)
  }
  Object.assign(trace, { deviceIdSource: deviceIdSource ?? '', hasWsBase: Boolean(wsBase) })
  if (!deviceIdSource || !wsBase)
    return useLauncher('missing_input', 'missing deviceIdSource/wsBase → fallback')

  try {
    trace.loggedIn = await isLoggedIn(session)
    if (!trace.loggedIn) return useLauncher('not_logged_in', 'no login cookies → fallback')

    const [devices, uid] = await Promise.all([
      api.fetchMyDevices(timeoutMs, log),
      api.fetchUid(Math.min(timeoutMs, UID_TIMEOUT_MS)),
    ])
    const { list, outcome, status = '', attempts, raw } = devices
    Object.assign(trace, {
      uid,
      myOk: outcome === 'ok',
      myOutcome: outcome,
      myAttempts: attempts,
      myStatus: status,
    })
    if (!list?.length) {
      trace.myRaw = raw
      const reason = outcome === 'ok' ? 'my_empty' : `my_${outcome}`
      const answer = `my devices ${outcome} status=${status} (attempts=${attempts})`
      return useLauncher(reason, `${answer} → fallback reason=${reason} raw=${raw.slice(0, 300)}`)
    }

    const pick = selectStartupVm(list, { deviceIdSource, lastVMId, trace })
    if (!pick) {
      const reason = String(trace.reason)
      return useLauncher(reason, `no fast-path vm (reason=${reason}) → fallback`)
    }
    Object.assign(trace, {
      decision: 'child',
      pickVmId: pick.vmId,
      pickStatus: pick.status,
      pickType: pick.device.type,
    })
    log(`fast-path hit vmId=${pick.vmId} status=${pick.status} type=${pick.device.type}`)
    return buildChildUrl(pick.vmId, pick.status)
  } catch (error) {
    trace.error = errorMessage(error)
    return useLauncher('error', `error → fallback: ${errorMessage(error)}`)
  }
}

/**
 * The address of a device's page. It names no gateway: the page finds its gateway by its own host, and asks the user whether
 * to trust any other that an address names.
 */
export function buildChildUrl(vmId: string, status: string): string {
  const query = new URLSearchParams({ vm_target: 'elec', status })
  return `https://${vmId}.${deployment().workHost}?${query}`
}

/** A local test run may want the launcher; an installed client never does, whatever it inherits. */
export function shouldForceParentForLocalTest({
  buildEnv = process.env.BUILD_ENV,
  forceParent = process.env.E2E_FORCE_PARENT,
  isPackaged = false,
}: {
  buildEnv?: string
  forceParent?: string
  isPackaged?: boolean
} = {}): boolean {
  return !isPackaged && buildEnv === 'test' && forceParent === '1'
}
