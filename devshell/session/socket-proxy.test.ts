import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocketServer } from 'ws'
import { startScript } from '../fixture.ts'

test('the hooks see a handshake with its frame, and may change or cancel it', async () => {
  const server = createServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(url === '/' ? '<iframe src="http://b.example/child"></iframe>' : '')
  })
  new WebSocketServer({ server }).on('connection', (socket, { headers }) => {
    socket.on('message', text => socket.close(4000, `${text} from ${headers['x-frame']}`))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const client = startScript('', { args: [`--host-resolver-rules=MAP * 127.0.0.1:${port}`] })

  const outcomes = await client.evaluate(async ({ BrowserWindow, session }) => {
    const { webRequest } = session.defaultSession
    webRequest.onBeforeRequest({ urls: ['ws://*/refused'] }, (_, done) => done({ cancel: true }))
    webRequest.onBeforeSendHeaders({ urls: ['ws://*/*'] }, ({ requestHeaders, frame }, done) =>
      done({ requestHeaders: { ...requestHeaders, 'X-Frame': frame!.url } }),
    )
    const window = new BrowserWindow()
    await window.loadURL('http://a.example/')
    const top = window.webContents.mainFrame
    const talk = (path: string) => `new Promise(resolve => {
      const socket = new WebSocket('ws://c.example${path}')
      socket.onopen = () => socket.send('hello')
      socket.onclose = ({ code, reason }) => resolve(reason || code)
    })`
    return Promise.all([
      top.executeJavaScript(talk('/')),
      top.frames[0]!.executeJavaScript(talk('/')),
      top.executeJavaScript(talk('/refused')),
    ])
  })
  expect(outcomes).toEqual([
    'hello from http://a.example/',
    'hello from http://b.example/child',
    1006,
  ])
})
