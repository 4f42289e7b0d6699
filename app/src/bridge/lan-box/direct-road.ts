/** Sends headers for this computer's own core straight to its WebSocket, without the native library. */
import { exchangeWithCore } from '../../core/socket/exchange'
import type { CoreSocket } from '../../core/socket/local-core-socket'
import type { Sls } from '../../foundation/telemetry/sls'
import { errorMessage } from '../../lib/coded-error'
import type { Diagnose } from './diagnostics'
import {
  callbackState,
  messagesOf,
  type PylonAnswer,
  type PylonCall,
  retryLater,
} from './pylon-request'

interface DirectRoadOptions {
  openSocket: () => CoreSocket
  diagnose: Diagnose
  sls: Pick<Sls, 'log'>
  timeoutMs: number
}

/** A refusal by the gateway is still a success of the relay: the page reads it in the posted response. */
export async function callLocalCore(
  call: PylonCall,
  { openSocket, diagnose, sls, timeoutMs }: DirectRoadOptions,
): Promise<PylonAnswer> {
  const { fn } = call
  // Both records of a call carry the same fn. The second is written only for an answered call, so
  // a lone lan_invoke_call means that the exchange ended in some other way.
  const record = (action: string, ext1: string) =>
    sls.log({ action, attr: fn, ext1, ext2: 'direct-ws' })
  // Filtering comes before numbering, so the made-up ids count only the messages that are kept: if
  // the first of three has no method and the others have no id, these become lan-direct-1 and
  // lan-direct-2. An empty type or id is replaced like a missing one.
  const requests = messagesOf(call.request)
    .filter(({ method }) => typeof method === 'string')
    .map((message, index) => ({
      ...message,
      type: message.type || 'req',
      id: message.id || `lan-direct-${index + 1}`,
    }))
  // Checked before the socket is opened, so a call with nothing to send makes no connection and
  // leaves no log line.
  if (!requests.length) return { succ: false, error: 'set_headers messages are required' }

  let socket: CoreSocket
  try {
    // A throw while opening becomes an ordinary answer, and the call is not logged as dispatched.
    socket = openSocket()
  } catch (error) {
    return { succ: false, error: errorMessage(error) }
  }
  diagnose(`direct-ws-dispatched fn=${fn}`)
  record('lan_invoke_call', callbackState(call))

  const outcome = await exchangeWithCore(socket, requests, { timeoutMs })
  switch (outcome.kind) {
    case 'answered':
      call.post(outcome.text)
      diagnose(`direct-ws-returned fn=${fn} ok=${outcome.ok}`)
      record('lan_invoke_return', outcome.ok ? '0' : 'gateway-error')
      return { succ: true, rc: 0 }
    // From here on nothing is posted, so the returned answer is all that the caller learns. Only
    // the timeout goes through retryLater, with a code.
    case 'timeout':
      diagnose(`direct-ws-failed fn=${fn} reason=call-timeout timeout_ms=${timeoutMs}`)
      return retryLater('NATIVE_CALL_STUCK', 'local core call did not return in time')
    case 'send-failed':
      return { succ: false, error: outcome.message }
    case 'error':
      return { succ: false, error: 'local core websocket error' }
    case 'closed':
      return { succ: false, error: 'local core websocket closed' }
  }
}
