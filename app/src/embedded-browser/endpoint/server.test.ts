import { EventEmitter, once } from 'node:events'
import http from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { agentAddress, connectAgent } from '../../../../tests/agent'
import { createLoopbackServer } from '../../lib/loopback-server'
import { createBrowser } from '../tabs/browser.fixture'
import { MAX_UNREAD_BYTES } from './connections'
import { createEmbeddedBrowserCdpServer } from './server'

function createEndpoint(port = 0) {
  const browser = createBrowser()
  const log = vi.fn()
  const endpoint = createEmbeddedBrowserCdpServer({
    manager: browser.manager,
    log,
    port,
    retryMs: 10,
  })
  onTestFinished(endpoint.close)
  browser.manager.registerSession('task', browser.owner)
  return { ...browser, endpoint, log }
}

async function connect() {
  const scene = createEndpoint()
  const { port } = await scene.endpoint.start()
  return { ...scene, port, agent: await connectAgent(agentAddress(port, 'task')) }
}

test('only a live session gets in, and no web page', async () => {
  const { port, frame, agent } = await connect()
  const address = agentAddress(port, 'task')
  const status = async (target: string, method = 'GET') =>
    (await fetch(`http://127.0.0.1:${port}${target}`, { method })).status
  await expect(connectAgent(agentAddress(port, 'other'))).rejects.toThrow('404')
  await expect(connectAgent(address.replace('orvo-embedded', 'other'))).rejects.toThrow('404')
  expect(await status('/json/version')).toBe(503)
  expect(await status('/json/list?sessionId=task')).toBe(404)
  expect(await status('/json/version?sessionId=task', 'POST')).toBe(404)
  expect(await status('/json/version?sessionId=task')).toBe(200)

  frame.detached = true
  expect(await status('/json/version?sessionId=task')).toBe(503)
  expect(await agent.closed).toBe('1008 session revoked')
})

test.each([
  ['null', 404], // a sandboxed frame on any site
  ['https://evil.test', 404],
  ['chrome-extension://other', 404],
  ['chrome-extension://recorder', 200],
  ['http://127.0.0.1:PORT', 200], // some WebSocket libraries name the address they connect to
  [undefined, 404, 'rebound.test:PORT'],
])(
  'a caller with the Origin %s gets %i (Host: %s)',
  async (given, expected, givenHost?: string) => {
    const { port, manager } = await connect()
    const isAlive = { isDestroyed: () => false, isCrashed: () => false }
    const webContents = Object.assign(new EventEmitter(), isAlive) as never
    manager.setRecorderHost({ extensionId: 'recorder', webContents })
    const origin = given?.replace('PORT', `${port}`)
    const host = givenHost?.replace('PORT', `${port}`) ?? `127.0.0.1:${port}`
    const headers = { host, ...(origin && { origin }) }
    const asked = http.get(`http://127.0.0.1:${port}/json/version?sessionId=task`, { headers })
    const [answer] = await once(asked, 'response')
    expect(answer.resume().statusCode).toBe(expected)

    const connected = connectAgent(agentAddress(port, 'task'), headers)
    if (expected === 200) await connected
    else await expect(connected).rejects.toThrow('404')
  },
)

test('a malformed message is dropped, and its connection stays open', async () => {
  const { agent } = await connect()
  const malformed = [
    '{',
    'null',
    '{"method":"Target.getTargets"}',
    '{"id":"1","method":"a"}',
    '{"id":9}',
  ]
  for (const text of malformed) agent.socket.send(text)
  agent.socket.send(Buffer.from([0xff, 0xfe]), { binary: false })
  await expect(agent.call('constructor')).rejects.toThrow('ORVO_EMBEDDED_CDP_SESSION_NOT_FOUND')
  expect(agent.heard).toHaveLength(1)
})

test('protocol sessions share a debugger, which the last one detaches', async () => {
  const { agent, views } = await connect()
  const { targetId } = await agent.call('Target.createTarget')
  const [one, two] = [await agent.attach(targetId), await agent.attach(targetId)]
  const inspector = views[0]!.webContents.debugger
  inspector.emit('message', {}, 'Page.loadEventFired')
  expect(await two.send('Page.enable')).toEqual({ echo: 'Page.enable' })
  expect(
    agent.heard.map(({ id, method, sessionId }) => [id ?? method, sessionId].join(' ').trim()),
  ).toEqual([
    'Target.targetInfoChanged',
    'Target.targetCreated',
    '1',
    '2',
    'Target.attachedToTarget',
    '3',
    'Target.attachedToTarget',
    `Page.loadEventFired ${one.sessionId}`,
    `Page.loadEventFired ${two.sessionId}`,
    '4',
  ])

  await one.send('Target.detachFromTarget', { sessionId: one.sessionId })
  expect(inspector.attached).toBe(true)
  inspector.detach().emit('detach', {}, '')
  await expect(two.send('Page.enable')).rejects.toThrow('SESSION_NOT_FOUND')
  expect(agent.heard.at(-2)).toMatchObject({
    method: 'Inspector.detached',
    params: { reason: 'target_closed' },
  })

  await agent.attach(targetId)
  agent.socket.close()
  await vi.waitUntil(() => !inspector.attached)
  expect(inspector.eventNames()).toEqual([])
})

test('the sessions of a page that closes end with its tab, although its debugger goes first', async () => {
  const { agent, views } = await connect()
  const { targetId } = await agent.call('Target.createTarget')
  const { sessionId } = await agent.attach(targetId)
  agent.heard.length = 0
  const page = views[0]!.webContents
  page.debugger.detach().emit('detach', {}, 'target closed')
  page.emit('destroyed')
  expect(await agent.call('Target.getTargets')).toEqual({ targetInfos: [] })
  expect(agent.heard.slice(0, -1)).toEqual([
    { method: 'Target.targetDestroyed', params: { targetId } },
    { method: 'Target.detachedFromTarget', params: { sessionId, targetId } },
  ])
})

test('an agent that reads nothing is cut off before its events fill the memory', async () => {
  const { agent, views } = await connect()
  await agent.attach((await agent.call('Target.createTarget')).targetId)
  const inspector = views[0]!.webContents.debugger
  agent.socket.pause()
  const noise = 'x'.repeat(MAX_UNREAD_BYTES / 4)
  for (let count = 0; count < 8; count++)
    inspector.emit('message', {}, 'Runtime.consoleAPICalled', { noise })
  await vi.waitUntil(() => !inspector.attached)
  agent.socket.resume()
  expect(await agent.closed).toMatch('1006')
})

test('no tab is made for a connection that was revoked during the wait for the login', async () => {
  const { agent, manager, owner, syncAuthCookies, views } = await connect()
  syncAuthCookies.mockImplementationOnce(async () => {
    manager.clearSessions()
    manager.registerSession('task', owner)
  })
  void agent.call('Target.createTarget')
  await agent.closed
  expect([views, agent.heard]).toEqual([[], []])
})

test('a taken port is tried until it is free, and a deaf agent does not keep it from being freed', async () => {
  const squatter = createLoopbackServer({ onRequest() {}, onError() {} })
  const port = await squatter.listen()
  const { endpoint, log } = createEndpoint(port)
  await expect(endpoint.start()).rejects.toThrow('EADDRINUSE')
  await vi.waitFor(() => expect(log).toHaveBeenCalledWith('CDP endpoint unavailable: EADDRINUSE'))
  await squatter.close()
  const { socket } = await vi.waitFor(() => connectAgent(agentAddress(port, 'task')))
  socket.pause()
  await endpoint.close()
  socket.resume()
  await once(socket, 'close')

  const cutShort = expect(endpoint.start()).rejects.toThrow('ORVO_EMBEDDED_CDP_STOPPED')
  await endpoint.close()
  await cutShort
  await squatter.listen(port)
  await squatter.close()
})
