/**
 * An agent that works on the sample's film and documents by the client's tools alone, as a model would: it takes what
 * the chat brings, changes copies, looks at the result and publishes it. Of what users write it understands one sentence.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { DEFAULT_REQUEST_TIMEOUT_MSEC } from '@modelcontextprotocol/sdk/shared/protocol.js'
import { ErrorCode, type McpError } from '@modelcontextprotocol/sdk/types.js'
import { type Change, replaceInDocuments } from '../documents/replace-texts.ts'
import type { startSandboxService } from '../service.ts'
import chat, { type ChatMessage } from '../services/chat.ts'
import { ENTRY_NAME, SAMPLE_PROJECT } from './project.ts'

interface SampleAgentOptions {
  service: Pick<Awaited<ReturnType<typeof startSandboxService>>, 'stateOf'>
  /** Of the client's editor service. */
  port: number
  /** The task's work folder. */
  folder: string
  /** A whole project, whose files the agent puts in the place of broken ones. */
  original?: string
  /** For an answer, before it is asked for again. */
  patienceMs?: number
  /** Tells the core when the agent begins to work on a task, and when it has stopped. */
  onBusy?(taskId: string, isBusy: boolean): void
}

const REPLACEMENT = /把[“「"](.+?)[”」"](?:改成|换成)[“「"](.+?)[”」"]/g
const FILM = `[${ENTRY_NAME}](${ENTRY_NAME})`
const HELP = '这里是示例 Agent，只会替换文字。打开影片或文档，写“把“旧文字”改成“新文字””试试。'
/** How long the film may take to open, which a suggestion does together with its message. */
const OPENING_LIMIT_MS = 60_000
/** The client asks the core every 2.5 s, and unlocks a film only after an agent that it has seen at work. */
const LEAST_BUSY_MS = 4000
const NOT_OPEN = 'VIDEO_EDIT_SESSION_UNAVAILABLE'

export function startSampleAgent(options: SampleAgentOptions) {
  const { service, port, folder, original = SAMPLE_PROJECT, patienceMs, onBusy } = options
  const { addAgent, readFile } = service.stateOf(chat)
  /** The tasks of the messages that the agent is at. */
  const atWork: string[] = []

  addAgent((sessionId, message) => {
    const answered = answer(sessionId, message).catch(error => `没有完成：${error.message}`)
    void showBusy(sessionId, answered)
    return answered
  })

  async function showBusy(taskId: string, answered: Promise<string>) {
    atWork.push(taskId)
    onBusy?.(taskId, true)
    await Promise.all([answered, delay(LEAST_BUSY_MS, undefined, { ref: false })])
    atWork.splice(atWork.indexOf(taskId), 1)
    if (!atWork.includes(taskId)) onBusy?.(taskId, false)
  }

  async function answer(sessionId: string, message: ChatMessage): Promise<string> {
    const task = readAttachment(message, /^视频生成任务-/)
    if (task) return generate({ sessionId, requestId: task.requestId! }, message.text)
    const broken = readAttachment(message, /^视频修复诊断-/)
    if (broken) return repair({ sessionId, projectRef: broken.projectRef! })
    const changes = readChanges(message.text)
    if (!changes.length) return HELP
    const count =
      (await replaceInDocuments(await connect(port), changes)) ??
      (await changeFilm(sessionId, changes))
    return count ? `改了 ${count} 处文字。` : '没有找到这些文字。'
  }

  async function changeFilm(sessionId: string, changes: Change[]): Promise<number> {
    const call = await connectFilm(port, patienceMs)
    const { revision } = await whenOpen(() =>
      call('edit_status', { sessionId, revision: '0'.repeat(64) }),
    )
    const copy = await call('prepare_edit', { sessionId, revision, frames: [0] })
    const count = replaceInFilm(path.join(folder, copy.projectPath), changes)
    if (count) await call('commit_edit', { sessionId, editingId: copy.editingId })
    return count
  }

  async function generate(request: { sessionId: string; requestId: string }, text: string) {
    const call = await connectFilm(port, patienceMs)
    const { editingId, projectPath } = await call('generation_prepare', request)
    const count = replaceInFilm(path.join(folder, projectPath), readChanges(text))
    const { sha256 } = await call('generation_render', { ...request, editingId })
    const summary = count ? `改了 ${count} 处文字` : '示例 Agent 只会替换文字，其余要求没有处理'
    const review = { sha256, summary, frames: [0] }
    await call('generation_complete', { ...request, editingId, review })
    return `${summary}，新版已经合成：${FILM}`
  }

  /** Puts the film's own project files back over those that can't be read any more. */
  async function repair(project: { sessionId: string; projectRef: string }) {
    const call = await connectFilm(port, patienceMs)
    const { baseFingerprint } = await call('repair_diagnose', project)
    const { editingId, projectPath } = await call('repair_prepare', { ...project, baseFingerprint })
    for (const name of ['project.json', 'orvo-video.json'])
      fs.copyFileSync(path.join(original, name), path.join(folder, projectPath, name))
    const { sha256, frames } = await call('repair_validate', { ...project, editingId })
    const review = { sha256, summary: '已恢复工程文件', frames }
    await call('repair_commit', { ...project, editingId, review })
    return `工程已修复：${FILM}`
  }

  function readAttachment({ files }: ChatMessage, name: RegExp) {
    const file = files.find(one => name.test(one.name))
    return file && (JSON.parse(readFile(file.url)) as Record<string, string>)
  }
}

async function connect(port: number, timeout = DEFAULT_REQUEST_TIMEOUT_MSEC) {
  const mcp = new Client({ name: 'sample-agent', version: '1.0.0' })
  await mcp.connect(new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${port}/mcp`)))
  return async (name: string, input: object) => {
    const request = { name, arguments: { ...input } }
    const { structuredContent } = await mcp.callTool(request, undefined, { timeout })
    // biome-ignore lint/suspicious/noExplicitAny: every tool has a payload of its own
    const { error, ...payload } = structuredContent as any
    if (error) throw Object.assign(new Error(error.message), { code: error.code })
    return payload
  }
}

async function connectFilm(port: number, patienceMs?: number) {
  const call = await connect(port, patienceMs)
  return (tool: string, input: object) =>
    untilAnswered(() => call(`video_workspace_${tool}`, input))
}

/** A film takes longer than a client waits. Whoever asks again joins the work that is under way. */
async function untilAnswered<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  try {
    return await ask()
  } catch (error) {
    if ((error as McpError).code !== ErrorCode.RequestTimeout) throw error
    return untilAnswered(ask)
  }
}

async function whenOpen<Result>(ask: () => Promise<Result>): Promise<Result> {
  for (const start = Date.now(); ; await delay(500)) {
    try {
      return await ask()
    } catch (error) {
      const isOpening = (error as { code?: string }).code === NOT_OPEN
      if (!isOpening || Date.now() - start > OPENING_LIMIT_MS) throw error
    }
  }
}

const readChanges = (text: string): Change[] =>
  [...text.matchAll(REPLACEMENT)].map(([, from, to]) => [from!, to!])

/** Where the user has put words over those of a source, only his are changed: a change of both would drop his. */
const replaceInFilm = (project: string, changes: Change[]): number =>
  changes.reduce(
    (count, change) =>
      count + (replaceInUserTexts(project, change) || replaceInSources(project, [change])),
    0,
  )

/** The editor keeps new words for a line of a list in `project.json`, as a change of what the source says. */
function replaceInUserTexts(project: string, [from, to]: Change): number {
  const file = path.join(project, 'project.json')
  let count = 0
  const film = JSON.parse(fs.readFileSync(file, 'utf8'), (key, value) => {
    if (key !== 'patch' || !value.text?.includes(from)) return value
    count++
    return { ...value, text: value.text.replaceAll(from, () => to) }
  })
  if (count) fs.writeFileSync(file, JSON.stringify(film, null, 2))
  return count
}

function replaceInSources(project: string, changes: Change[]): number {
  const sources = path.join(project, 'src')
  let count = 0
  for (const name of fs.readdirSync(sources)) {
    const file = path.join(sources, name)
    const before = fs.readFileSync(file, 'utf8')
    const after = changes.reduce((text, [from, to]) => {
      const parts = text.split(from)
      count += parts.length - 1
      return parts.join(to)
    }, before)
    if (after !== before) fs.writeFileSync(file, after)
  }
  return count
}
