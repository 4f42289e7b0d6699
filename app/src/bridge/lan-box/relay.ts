/**
 * The LAN box relay: for the workspace pages it finds agent boxes on the local network and hands request headers
 * to a box's gateway. Its answer says whether the relay did its part; what a box said is posted to the page later.
 */
import type { OpenCoreSocket } from '../../core/socket/local-core-socket'
import { type CoreAddress, parseCoreAddr } from '../../foundation/core/core-paths'
import type { Sls } from '../../foundation/telemetry/sls'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import { createDiagnostics, type Diagnose } from './diagnostics'
import { callLocalCore } from './direct-road'
import type { FramePoster } from './frame-poster'
import { type LanLibrary, loadLanLibrary } from './lan-library'
import { createLibraryRoad } from './library-road'
import {
  callbackState,
  functionName,
  type PylonAnswer,
  type PylonCall,
  retryLater,
  summarize,
  targetsLocalCore,
} from './pylon-request'

const DEFAULT_NATIVE_CALL_TIMEOUT_MS = 15_000

interface CoreStatus {
  status: string
  healthOk?: boolean
}

export interface LanBoxRelayOptions {
  getCoreStatus: () => CoreStatus | Promise<CoreStatus>
  openCoreSocket: OpenCoreSocket
  sls: Pick<Sls, 'log'>
  getCoreAddress?: () => CoreAddress
  loadLibrary?: () => LanLibrary
  diagnose?: Diagnose
  timeoutMs?: number
}

export type LanBoxRelay = ReturnType<typeof createLanBoxRelay>

export function createLanBoxRelay({
  getCoreStatus,
  openCoreSocket,
  sls,
  getCoreAddress = parseCoreAddr,
  loadLibrary = loadLanLibrary,
  diagnose = createDiagnostics(),
  timeoutMs = DEFAULT_NATIVE_CALL_TIMEOUT_MS,
}: LanBoxRelayOptions) {
  const shared = { diagnose, sls, timeoutMs }
  const callLibrary = createLibraryRoad({ ...shared, loadLibrary })

  return { invokePylon }

  async function invokePylon(text: string, post: FramePoster): Promise<PylonAnswer> {
    const call = readCall(text, post)
    if (!call) {
      const error = 'invalid p1 json'
      diagnose('调用中止：p1 非法 json')
      sls.log({ action: 'lan_invoke_call', attr: 'parse', ext: error, ext1: 'fail' })
      return { succ: false, error }
    }
    const { fn: attr } = call
    const ext = JSON.stringify(summarize(call))
    diagnose(`① 进入 invokePylon ${ext}`)
    sls.log({ action: 'lan_invoke_call', attr, ext, ext1: callbackState(call), ext2: 'enter' })

    const core = getCoreAddress()
    if (!targetsLocalCore(call.request, core)) return callLibrary(call)
    if (await isCoreReady()) {
      return callLocalCore(call, { ...shared, openSocket: () => openCoreSocket(core) })
    }
    diagnose(`guard-rejected fn=${attr} reason=core-not-ready`)
    sls.log({ action: 'lan_invoke_guard', attr, ext: 'CORE_NOT_READY', ext1: 'guard-rejected' })
    return retryLater('CORE_NOT_READY', 'ovcore is not ready')
  }

  async function isCoreReady(): Promise<boolean> {
    try {
      const { status, healthOk } = await getCoreStatus()
      return status === 'running' && healthOk === true
    } catch {
      return false
    }
  }
}

function readCall(text: string, post: FramePoster): PylonCall | undefined {
  const parsed = parseJson(text)
  if (parsed === undefined) return
  const request = fieldsOf(parsed)
  const callback = textOf(request.callback)
  return {
    request,
    fn: functionName(request),
    hasCallback: callback !== '',
    post(result) {
      if (callback) post(callback, result)
    },
  }
}
