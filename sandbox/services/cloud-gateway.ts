/** The cloud gateway. Where the real one tunnels to a device, this one challenges and answers as a device would. */
import { randomUUID } from 'node:crypto'
import { type WebSocket, WebSocketServer } from 'ws'
import deployment from '../../app/deployment.json' with { type: 'json' }
import { type ArtifactStore, createArtifactStore } from '../artifact-store.ts'
import type { Sandbox, Upgrade } from '../routes.ts'

const { cloudHost, workHost } = deployment

export default function cloudGateway({ upgrade }: Sandbox) {
  const artifacts = createArtifactStore()
  artifacts.put(1, '周报.md', '# 周报\n\n这是云端任务写的文件。\n')
  /** While `isDown`, every handshake is refused; so is one whose query says `down`. */
  const state = { isDown: false, artifacts }
  // Like the real gateway, it takes the first of the offered subprotocols.
  const sockets = new WebSocketServer({ noServer: true })

  const accept: Upgrade = ({ request, url }, connection, head) => {
    const isDown = state.isDown || url.searchParams.has('down')
    if (isDown) connection.on('error', () => {}).end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    else sockets.handleUpgrade(request, connection, head, socket => converse(socket, artifacts))
  }
  for (const host of [cloudHost, workHost]) upgrade(`${host}/api/vude/ws`, accept)
  upgrade(`*.${workHost}/`, accept)
  return state
}

function converse(socket: WebSocket, artifacts: ArtifactStore) {
  const send = (frame: object) => socket.send(JSON.stringify(frame))
  socket.on('error', () => {}) // the socket closes itself
  socket.on('message', async data => {
    try {
      const { id, method, params } = JSON.parse(String(data))
      if (!method.startsWith('artifact.edit.'))
        return send({ type: 'res', id, ...answer(method, params) })
      const { ok, result, error } = await artifacts.call(method, params)
      send({ type: 'res', id, ok, payload: result, error })
    } catch {
      socket.close(1008, 'invalid frame')
    }
  })
  send({ type: 'event', event: 'connect.challenge', payload: { nonce: randomUUID() } })
}

function answer(method: string, params: { text?: string }) {
  if (method === 'connect') return { ok: true, payload: { protocol: 3 } }
  if (method === 'sample.echo') return { ok: true, payload: { text: params.text, cloud: true } }
  return { ok: false, error: { code: 'UNKNOWN_METHOD' } }
}
