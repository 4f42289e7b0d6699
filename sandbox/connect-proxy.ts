/** A company's proxy: it opens CONNECT tunnels, all of them to one port of this computer. */
import { once } from 'node:events'
import http from 'node:http'
import net, { type AddressInfo } from 'node:net'
import { pipeline } from 'node:stream'

export async function startConnectProxy(targetPort: number) {
  /** Each as "host:port". */
  const tunnels: string[] = []
  /** With another status the proxy refuses, with 0 it stays silent. */
  const behaviour = { status: 200 }
  const clients = new Set<{ destroy(): void }>()

  const server = http.createServer().on('connect', (request, client) => {
    tunnels.push(request.url!)
    clients.add(client.on('error', () => {})) // a client may leave at any time
    if (behaviour.status) client.write(`HTTP/1.1 ${behaviour.status} Sample\r\n\r\n`)
    if (behaviour.status === 200)
      pipeline(client, net.connect(targetPort, '127.0.0.1'), client, () => {})
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')

  return {
    /** As `session.resolveProxy` names it. */
    rule: `PROXY 127.0.0.1:${(server.address() as AddressInfo).port}`,
    tunnels,
    behaviour,
    close() {
      for (const client of clients) client.destroy()
      server.close()
    },
  }
}
