/** One short conversation with the core: wait for its challenge, then send each request after the previous one's ok. */
import { errorMessage } from '../../lib/coded-error'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'
import { isChallenge } from './gateway-frames'
import type { CoreSocket } from './local-core-socket'

const NORMAL_CLOSURE = 1000

export type ExchangeOutcome =
  /** The response to the last request, or to the first one that the core refused. Its content is untrusted. */
  | { kind: 'answered'; ok: boolean; requestIndex: number; response: Fields; text: string }
  | { kind: 'send-failed'; message: string }
  | { kind: 'error' | 'closed' | 'timeout' }

export interface ExchangeOptions {
  timeoutMs: number
  /** Waits until the time limit, even when the core has closed the socket. */
  ignoreClose?: boolean
}

/** Never rejects. The first outcome wins, and the socket is closed whatever it is. */
export function exchangeWithCore(
  socket: CoreSocket,
  requests: { id: unknown }[],
  { timeoutMs, ignoreClose }: ExchangeOptions,
): Promise<ExchangeOutcome> {
  return new Promise(resolve => {
    let requestIndex = -1
    const timer = setTimeout(() => settle({ kind: 'timeout' }), timeoutMs)
    socket.on('message', receive)
    socket.on('error', () => settle({ kind: 'error' }))
    if (!ignoreClose) socket.on('close', () => settle({ kind: 'closed' }))

    function receive(data: unknown) {
      const text = String(data)
      const frame = fieldsOf(parseJson(text))
      if (requestIndex < 0) return isChallenge(frame) ? sendNext() : undefined
      if (frame.type !== 'res' || frame.id !== requests[requestIndex]?.id) return
      const ok = frame.ok === true
      if (ok && requestIndex < requests.length - 1) sendNext()
      else settle({ kind: 'answered', ok, requestIndex, response: frame, text })
    }

    function sendNext() {
      try {
        socket.send(JSON.stringify(requests[++requestIndex]))
      } catch (error) {
        settle({ kind: 'send-failed', message: errorMessage(error) })
      }
    }

    function settle(outcome: ExchangeOutcome) {
      clearTimeout(timer)
      socket.off('message', receive)
      resolve(outcome)
      socket.close(NORMAL_CLOSURE)
    }
  })
}
