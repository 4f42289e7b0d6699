/**
 * A sample of the workspace service, on this computer alone: one server behind all hosts of the
 * deployment, which Chromium finds through the host rules. It keeps what the client reports.
 */
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import deployment from '../app/deployment.json' with { type: 'json' }
import { createCertificate } from './certificate.ts'
import { type Behaviour, createRoutes, type Records } from './routes.ts'
import { SAMPLE_CLOUD_CONFIG, SAMPLE_DEVICES } from './samples.ts'

const HOSTS = [deployment.webDomain, ...deployment.makerDomains].flatMap(domain => [
  domain,
  `*.${domain}`,
])

export async function startSandboxService(options: Partial<Behaviour> = {}) {
  const behaviour: Behaviour = {
    answers: {},
    offline: false,
    loggedOut: false,
    devices: SAMPLE_DEVICES,
    cloudConfig: SAMPLE_CLOUD_CONFIG,
    pages: 'normal',
    ...options,
  }
  const records: Records = { logs: [], statistics: [], beacons: [] }
  const route = createRoutes(behaviour, records)

  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (behaviour.offline) return request.socket.destroy()
    const { method = 'GET', headers } = request
    const url = new URL(request.url ?? '/', `https://${headers.host}`)
    const usual = route({ method, url, cookies: headers.cookie ?? '', body: await text(request) })
    const { delayMs = 0, hang, ...changed } = behaviour.answers[url.pathname] ?? {}
    await pause(delayMs, undefined, { ref: false })
    if (hang) return
    const answer = { status: 200, ...usual, ...changed }
    response.writeHead(answer.status, answer.headers).end(answer.body)
  }

  // In a certificate a wildcard stands for one label only; device pages have one more.
  const { key, cert, fingerprint } = createCertificate([...HOSTS, `*.${deployment.workHost}`])
  const server = https.createServer({ key, cert }, (request, response) => {
    serve(request, response).catch(error => response.writeHead(400).end(String(error)))
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  return {
    port,
    /** For a client in Node.js, as its `ca`. */
    certificate: cert,
    /** For Chromium's `--ignore-certificate-errors-spki-list`. */
    fingerprint,
    /** For Chromium's `--host-resolver-rules`. */
    hostRules: HOSTS.map(host => `MAP ${host} 127.0.0.1:${port}`).join(', '),
    behaviour,
    records,
    async close() {
      const closed = once(server, 'close')
      server.close()
      server.closeAllConnections()
      await closed
    },
  }
}
