/** A plain HTTP service for one test. */
import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

/** Returns its origin. */
export async function startHttpService(answer: http.RequestListener): Promise<string> {
  // Port 0 lets the system pick a free one, so the address is known only after 'listening'.
  const server = http.createServer(answer).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    // `close` alone would wait for requests that are still unanswered.
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
