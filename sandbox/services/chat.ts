/** The chats of the sample tasks, as the workspace's service keeps them: a message counts once, however often it comes. */

import fs from 'node:fs'
import { buffer, json as jsonOf } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import deployment from '../../app/deployment.json' with { type: 'json' }
import { deviceShell } from '../pages.ts'
import { html, json, type Question, type Sandbox } from '../routes.ts'

export interface ChatMessage {
  /** Names the sending, not the message: the same message sent again has another one. */
  key: string
  role: 'user' | 'assistant'
  text: string
  files: { name: string; type: string; url: string }[]
}

const LONGEST_ANSWER_MS = 20_000

type Listener = (taskId: string, message: ChatMessage) => void

export default function chat({ route, behaviour }: Sandbox) {
  const device = `*.${deployment.workHost}`
  const { chatFile } = behaviour
  const isStored = chatFile && fs.existsSync(chatFile)
  const stored = isStored ? JSON.parse(fs.readFileSync(chatFile, 'utf8')) : {}
  const chats = new Map<string, ChatMessage[]>(Object.entries(stored))
  const files = new Map<string, { type: string; body: Buffer }>()
  const listeners: Listener[] = []
  const messagesOf = (taskId: string) => {
    const messages = chats.get(taskId) ?? []
    chats.set(taskId, messages)
    return messages
  }

  let change = Promise.withResolvers<void>()

  function add(taskId: string, message: ChatMessage) {
    messagesOf(taskId).push(message)
    if (chatFile) fs.writeFileSync(chatFile, JSON.stringify(Object.fromEntries(chats)))
    change.resolve()
    change = Promise.withResolvers()
  }

  const nextChange = () =>
    Promise.race([change.promise, delay(LONGEST_ANSWER_MS, undefined, { ref: false })])

  route(`GET ${device}/chat`, () => html(deviceShell(behaviour)))
  /** With `known`, answers once there is more than that, or after a while. */
  route(`GET ${device}/sample/chats/*`, async question => {
    const messages = messagesOf(nameOf(question))
    const known = question.url.searchParams.get('known')
    if (known === String(messages.length)) await nextChange()
    return json(messages)
  })
  route(`POST ${device}/sample/chats/*`, async question => {
    const taskId = nameOf(question)
    const message = (await jsonOf(question.request)) as ChatMessage
    const messages = messagesOf(taskId)
    if (!messages.some(({ key }) => key === message.key)) {
      add(taskId, message)
      for (const tell of listeners) tell(taskId, message)
    }
    return json(messages)
  })
  route(`POST ${device}/sample/files/*`, async ({ headers, request, url }) => {
    const type = headers['content-type'] ?? 'application/octet-stream'
    files.set(url.pathname, { type, body: await buffer(request) })
    return json({ url: url.href })
  })
  route(`GET ${device}/sample/files/*`, ({ url }) => {
    const { type, body } = files.get(url.pathname) ?? {}
    return body ? { headers: { 'content-type': type! }, body } : { status: 404 }
  })

  return {
    messagesOf,
    onMessage: (listener: Listener) => void listeners.push(listener),
    say(taskId: string, text: string) {
      add(taskId, { key: crypto.randomUUID(), role: 'assistant', text, files: [] })
    },
    readFile: (url: string) => files.get(new URL(url).pathname)?.body.toString() ?? '',
  }
}

const nameOf = ({ url }: Question) => decodeURIComponent(url.pathname.split('/').at(-1)!)
