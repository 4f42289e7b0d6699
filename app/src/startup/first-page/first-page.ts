/** Chooses the page that the main window opens first, and can report how the choice was made. */
import type { Session } from 'electron'
import type { Sls } from '../../foundation/telemetry/sls'
import { resolveGatewayWsBase } from '../../foundation/workspace-addresses'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import type { AccountApi } from './account-api'
import { resolveStartupUrl, shouldForceParentForLocalTest } from './fast-path'

export interface FirstPageOptions {
  api: AccountApi
  session: Session
  sls: Pick<Sls, 'log' | 'setBaseData'>
  isPackaged: boolean
  /** The runtimes are deployed first, and the main window waits for that. */
  isFirstPreparation: boolean
  getDeviceIdSource: () => string
  lastVMId: Parameters<typeof resolveStartupUrl>[0]['lastVMId']
}

type Trace = Record<string, unknown>

/** The signed-in user's own device page; no address when the launcher is to open. */
export async function chooseFirstPage(options: FirstPageOptions) {
  const { sls, isPackaged, isFirstPreparation: resLoading } = options
  const startedAt = steadyNow()
  const trace: Trace = {}
  const url = await findDevicePage(options, trace)
  if (trace.uid) sls.setBaseData({ uid: trace.uid })
  Object.assign(trace, { resLoading, packaged: isPackaged, ms: steadyNow() - startedAt })
  const uid = trace.uid ? String(trace.uid) : undefined
  return { url, uid, report: () => reportFirstPage(options, trace) }
}

async function findDevicePage(
  { api, session, isPackaged, getDeviceIdSource, lastVMId }: FirstPageOptions,
  trace: Trace,
) {
  try {
    const deviceIdSource = getDeviceIdSource()
    if (shouldForceParentForLocalTest({ isPackaged })) {
      Object.assign(trace, { decision: 'parent', reason: 'forced_local_test', deviceIdSource })
      logFastPath('forced parent for local test')
      return
    }
    return await resolveStartupUrl({
      api,
      trace,
      deviceIdSource,
      session,
      wsBase: resolveGatewayWsBase(),
      lastVMId,
      log: logFastPath,
    })
  } catch (error) {
    // Another program may hold the identity's file at this moment, which is no reason to end the start.
    const message = errorMessage(error)
    Object.assign(trace, { decision: 'parent', reason: 'resolve_throw', error: message })
    logFastPath(`resolve error → fallback: ${message}`)
  }
}

function reportFirstPage({ sls }: FirstPageOptions, trace: Trace) {
  const { decision, reason, pickVmId = '', uid = '', deviceIdSource = '' } = trace
  const choice = `decision=${decision} reason=${reason}`
  logFastPath(`SUMMARY ${choice} vmId=${pickVmId} uid=${uid} did=${deviceIdSource}`)
  sls.log({
    action: 'desktop_fastpath_obs',
    event: 'desktop.startup.fast_path',
    feature: 'desktop-startup',
    attr: decision,
    ext: trace,
    ext1: reason,
    ext2: deviceIdSource,
  })
}

function logFastPath(line: string) {
  console.log(`[startup-fast-path] ${line}`)
}
