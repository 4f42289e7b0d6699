/** An agent of the embedded browser: a plain WebSocket client of the DevTools protocol. */
import { once } from 'node:events'
import { WebSocket } from 'ws'

// biome-ignore lint/suspicious/noExplicitAny: each method has a result of its own
type Message = Record<string, any>

export type Agent = Awaited<ReturnType<typeof connectAgent>>

export const agentAddress = (port: number, sessionId: string) =>
  `ws://127.0.0.1:${port}/devtools/browser/orvo-embedded?sessionId=${encodeURIComponent(sessionId)}`

export async function connectAgent(address: string, headers?: Record<string, string>) {
  const socket = new WebSocket(address, { headers })
  /** All replies and events, in the order of their arrival. */
  const heard: Message[] = []
  const waiting = new Map<number, (reply: Message) => void>()
  let lastId = 0
  socket.on('message', data => {
    const message = JSON.parse(String(data))
    heard.push(message)
    waiting.get(message.id)?.(message)
    waiting.delete(message.id)
  })
  const closed = new Promise(resolve =>
    socket.on('close', (code, reason) => resolve(`${code} ${reason}`)),
  )
  await once(socket, 'open')

  async function call(method: string, params?: object, sessionId?: string): Promise<Message> {
    const id = ++lastId
    socket.send(JSON.stringify({ id, method, params, sessionId }))
    const { result, error } = await new Promise<Message>(resolve => waiting.set(id, resolve))
    if (error) throw new Error(error.message)
    return result
  }

  async function attach(targetId: string) {
    const { sessionId } = await call('Target.attachToTarget', { targetId })
    const send = (method: string, params?: object) => call(method, params, sessionId)
    const evaluate = async (expression: string) =>
      (await send('Runtime.evaluate', { expression, returnByValue: true, userGesture: true }))
        .result.value
    return { sessionId: sessionId as string, send, evaluate }
  }

  return { socket, heard, closed, call, attach }
}
