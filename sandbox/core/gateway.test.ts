import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { askGateway, startGateway } from './gateway-fixture.ts'

test('admits only its own Origin, and serves nobody before a signed connect', async () => {
  const gateway = await startGateway()
  onTestFinished(gateway.close)
  const { port } = gateway.address
  const open = (origin?: string) => new WebSocket(`ws://127.0.0.1:${port}`, { origin })

  for (const origin of [undefined, 'https://evil.test', `http://evil.test:${port}`]) {
    await expect(once(open(origin), 'open')).rejects.toThrow('403')
  }

  const socket = open(`http://127.0.0.1:${port}`)
  await once(socket, 'message')
  for (const [method, code] of [
    ['connect', 'UNAUTHORIZED'],
    ['sample.echo', 'NOT_CONNECTED'],
  ]) {
    const params = { minProtocol: 3, maxProtocol: 3 }
    socket.send(JSON.stringify({ type: 'req', id: '1', method, params }))
    expect(JSON.parse((await once(socket, 'message'))[0])).toMatchObject({ error: { code } })
  }

  const echo = await askGateway({ port, stateDir: gateway.stateDir }, 'sample.echo', { text: 'a' })
  expect(echo).toMatchObject({ text: 'a', signedIn: false })
})
