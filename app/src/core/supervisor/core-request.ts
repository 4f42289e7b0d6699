/** One HTTP request to the core's port. Whatever holds the port, the request ends, and in bounded time and memory. */
import http from 'node:http'
import { codedError } from '../../lib/coded-error'

const MAX_BODY_CHARACTERS = 65_536

export interface CoreRequest {
  host: string
  port: number
  path: string
  method?: 'POST'
  headers?: http.OutgoingHttpHeaders
  body?: string
  /** The longest silence. A trickling answer gets twice this time in all. */
  timeoutMs: number
  /** Ends the request at once. */
  signal?: AbortSignal
}

/** Rejects with the system's error, or with the code ETIMEDOUT. */
export function requestCore({ body, timeoutMs, ...target }: CoreRequest) {
  let request: http.ClientRequest | undefined
  let deadline: NodeJS.Timeout | undefined
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const timeOut = () => reject(codedError('ETIMEDOUT', 'health timeout'))
    const cutOff = () => reject(codedError('ECONNRESET', 'aborted'))
    // Always a new connection: a core that is well may have closed a kept one, and the request would fail.
    request = http.request({ ...target, agent: false, timeout: timeoutMs }, response => {
      let text = ''
      const finish = () => resolve({ status: response.statusCode ?? 0, text })
      response.setEncoding('utf8')
      response.on('data', chunk => {
        if (text.length < MAX_BODY_CHARACTERS) text += chunk
        else finish()
      })
      // A core that dies in the middle of its answer causes neither an end nor a request error.
      response.on('end', finish).on('error', cutOff).on('close', cutOff)
    })
    deadline = setTimeout(timeOut, 2 * timeoutMs)
    request
      .on('timeout', timeOut)
      .on('error', reject)
      .on('upgrade', (_response, socket) => {
        socket.destroy()
        cutOff()
      })
    request.end(body)
  }).finally(() => {
    clearTimeout(deadline)
    request?.destroy()
  })
}
