/**
 * The chats of the sample tasks, as the workspace's service keeps them, each user's apart: a message counts once, however
 * often it comes.
 */

import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { buffer, json as jsonOf } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import deployment from '../../app/deployment.json' with { type: 'json' }
import { keepJson, readJson } from '../core/behaviour.ts'
import { deviceShell } from '../pages.ts'
import { html, json, type Question, type Sandbox } from '../routes.ts'
import { SAMPLE_USER } from '../samples.ts'
import { userOf } from './account.ts'

export interface ChatMessage {
  /** Names the sending, not the message: the same message sent again has another one. */
  key: string
  role: 'user' | 'assistant'
  text: string
  files: { name: string; type: string; url: string }[]
}

const LONGEST_ANSWER_MS = 20_000

/** Resolves with the answer to the message. */
type Agent = (taskId: string, message: ChatMessage) => Promise<string>

export default function chat({ route, behaviour }: Sandbox) {
  const device = `*.${deployment.workHost}`
  const { chatFile } = behaviour
  const stored = chatFile && readJson<Record<string, ChatMessage[]>>(chatFile)
  const chats = new Map(Object.entries(stored || {}))
  const files = createFileStore(chatFile && `${chatFile}.files`)
  const agents: Agent[] = []
  const messagesOf = (taskId: string, { uid } = SAMPLE_USER) => {
    const name = `${uid}/${taskId}`
    const messages = chats.get(name) ?? []
    chats.set(name, messages)
    return messages
  }

  let change = Promise.withResolvers<void>()

  function add(messages: ChatMessage[], message: ChatMessage) {
    messages.push(message)
    if (chatFile) keepJson(chatFile, Object.fromEntries(chats))
    change.resolve()
    change = Promise.withResolvers()
  }

  const nextChange = () =>
    Promise.race([change.promise, delay(LONGEST_ANSWER_MS, undefined, { ref: false })])

  route(`GET ${device}/chat`, () => html(deviceShell(behaviour)))
  /** With `known`, answers once there is more than that, or after a while. */
  route(`GET ${device}/sample/chats/*`, async question => {
    const messages = messagesOf(nameOf(question), userOf(question))
    const known = question.url.searchParams.get('known')
    if (known === String(messages.length)) await nextChange()
    return json(messages)
  })
  route(`POST ${device}/sample/chats/*`, async question => {
    const taskId = nameOf(question)
    const message = (await jsonOf(question.request)) as ChatMessage
    const messages = messagesOf(taskId, userOf(question))
    if (!messages.some(({ key }) => key === message.key)) {
      add(messages, message)
      for (const ask of agents)
        void ask(taskId, message).then(text =>
          add(messages, { key: crypto.randomUUID(), role: 'assistant', text, files: [] }),
        )
    }
    return json(messages)
  })
  route(`POST ${device}/sample/files/*`, async ({ headers, request, url }) => {
    const type = headers['content-type'] ?? 'application/octet-stream'
    files.write(url, { type, body: await buffer(request) })
    return json({ url: url.href })
  })
  route(`GET ${device}/sample/files/*`, ({ url }) => {
    const { type, body } = files.read(url) ?? {}
    return body ? { headers: { 'content-type': type! }, body } : { status: 404 }
  })

  return {
    messagesOf,
    addAgent: (agent: Agent) => void agents.push(agent),
    readFile: (url: string) => files.read(new URL(url))?.body.toString() ?? '',
  }
}

interface SentFile {
  type: string
  body: Buffer
}

/** With a folder the files outlast the service. */
function createFileStore(folder?: string) {
  const files = new Map<string, SentFile>()
  const placeOf = ({ pathname }: URL) =>
    path.join(folder!, createHash('sha256').update(pathname).digest('hex'))

  return {
    write(url: URL, file: SentFile) {
      files.set(url.pathname, file)
      if (!folder) return
      fs.mkdirSync(folder, { recursive: true })
      fs.writeFileSync(placeOf(url), `${file.type}\n`)
      fs.appendFileSync(placeOf(url), file.body)
    },
    read(url: URL): SentFile | undefined {
      const known = files.get(url.pathname)
      if (known || !folder || !fs.existsSync(placeOf(url))) return known
      const stored = fs.readFileSync(placeOf(url))
      const end = stored.indexOf('\n')
      return { type: stored.toString('utf8', 0, end), body: stored.subarray(end + 1) }
    },
  }
}

const nameOf = ({ url }: Question) => decodeURIComponent(url.pathname.split('/').at(-1)!)
