/** Requests that concern other machines: they go through the native library, which is loaded by the first one. */
import type { Sls } from '../../foundation/telemetry/sls'
import { errorMessage } from '../../lib/coded-error'
import { lazy } from '../../lib/lazy'
import { withTimeLimit } from '../../lib/time-limit'
import type { Diagnose } from './diagnostics'
import type { LanLibrary } from './lan-library'
import {
  callbackState,
  gatewayAddress,
  type PylonAnswer,
  type PylonCall,
  retryLater,
} from './pylon-request'

interface LibraryRoadOptions {
  loadLibrary: () => LanLibrary
  diagnose: Diagnose
  sls: Pick<Sls, 'log'>
  timeoutMs: number
}

export function createLibraryRoad({ loadLibrary, diagnose, sls, timeoutMs }: LibraryRoadOptions) {
  /** By gateway address. An entry stays until the library really returns, so that calls never pile up on one. */
  const inFlight = new Map<string, { timedOut: boolean }>()
  /** The library, or why there is none; either holds until the next start. */
  const getLibrary = lazy(load)

  return async function callLibrary(call: PylonCall): Promise<PylonAnswer> {
    const address = gatewayAddress(call.request) || 'unknown'
    const running = call.fn === 'set_headers' && inFlight.get(address)
    if (running) return refuse(call, running.timedOut)

    const library = getLibrary()
    if (typeof library === 'string') {
      diagnose(`调用中止：原生库不可用 → ${library}`)
      sls.log({ action: 'lan_invoke_call', attr: 'load', ext: library, ext1: 'fail' })
      return { succ: false, error: library }
    }
    const answer = invoke(library, call)
    if (call.fn !== 'set_headers') return answer

    const entry = { timedOut: false }
    inFlight.set(address, entry)
    return withTimeLimit(
      answer.finally(() => inFlight.delete(address)),
      timeoutMs,
      () => {
        entry.timedOut = true
        diagnose(`async-failed fn=${call.fn} reason=native-call-timeout timeout_ms=${timeoutMs}`)
        return retryLater('NATIVE_CALL_STUCK', 'native call did not return in time')
      },
    )
  }

  function refuse({ fn }: PylonCall, isStuck: boolean): PylonAnswer {
    const code = isStuck ? 'NATIVE_CALL_STUCK' : 'NATIVE_CALL_BUSY'
    diagnose(`guard-rejected fn=${fn} reason=${code.toLowerCase()}`)
    const error = isStuck ? 'native call is still running' : 'native call already in progress'
    return retryLater(code, error)
  }

  function load(): LanLibrary | string {
    try {
      const library = loadLibrary()
      diagnose(`原生库加载成功 path=${library.path}`)
      return library
    } catch (error) {
      diagnose(`原生库加载失败: ${errorMessage(error)}`)
      console.error(`[lan-discovery] load failed: ${errorMessage(error)}`)
      return errorMessage(error)
    }
  }

  async function invoke(library: LanLibrary, call: PylonCall): Promise<PylonAnswer> {
    const { fn } = call
    const record = (action: string, fields: object) => sls.log({ action, attr: fn, ...fields })
    try {
      const returned = library.invoke(JSON.stringify(call.request), {
        isOneShot: fn !== 'start_discovery',
        onResult(text) {
          // Only the length: a result can carry credentials and device ids.
          const callback = call.hasCallback ? 'present' : 'absent'
          diagnose(`③ 原生回调 callback=${callback} len=${text.length}`)
          record('lan_invoke_callback', { ext1: callbackState(call), ext2: text.length })
          call.post(text)
        },
      })
      diagnose(`async-dispatched fn=${fn}`)
      record('lan_invoke_call', { ext1: callbackState(call), ext2: 'async-dispatched' })

      const rc = await returned
      diagnose(`async-returned rc=${rc} fn=${fn}`)
      record('lan_invoke_return', { ext1: String(rc), ext2: 'async-returned' })
      return { succ: true, rc }
    } catch (error) {
      const message = errorMessage(error)
      diagnose(`async-failed fn=${fn} ${message}`)
      record('lan_invoke_return', { ext: message, ext1: 'fail', ext2: 'async-failed' })
      return { succ: false, error: message }
    }
  }
}
