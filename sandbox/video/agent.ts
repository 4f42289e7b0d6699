/**
 * An agent that works on the sample film by the client's tools alone, as a model would: it takes what the chat brings,
 * changes copies, looks at the result and publishes it. Of what users write it understands one sentence.
 */
import fs from 'node:fs'
import path from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { startSandboxService } from '../service.ts'
import chat, { type ChatMessage } from '../services/chat.ts'
import { ENTRY_NAME, SAMPLE_PROJECT } from './project.ts'

interface SampleAgentOptions {
  service: Pick<Awaited<ReturnType<typeof startSandboxService>>, 'stateOf'>
  /** Of the client's editor service. */
  port: number
  /** The task's work folder. */
  folder: string
}

const REPLACEMENT = /把[“「"](.+?)[”」"](?:改成|换成)[“「"](.+?)[”」"]/g
const FILM = `[${ENTRY_NAME}](${ENTRY_NAME})`

export function startSampleAgent({ service, port, folder }: SampleAgentOptions) {
  const { onMessage, readFile, say } = service.stateOf(chat)

  onMessage(async (sessionId, message) => {
    try {
      say(sessionId, await answer(sessionId, message))
    } catch (error) {
      say(sessionId, `没有完成：${(error as Error).message}`)
    }
  })

  async function answer(sessionId: string, message: ChatMessage): Promise<string> {
    const task = readAttachment(message, /^视频生成任务-/)
    if (task) return generate({ sessionId, requestId: task.requestId! }, message.text)
    const broken = readAttachment(message, /^视频修复诊断-/)
    if (broken) return repair({ sessionId, projectRef: broken.projectRef! })
    return `这里是示例 Agent。打开 ${FILM}，选中画面里的内容，写下“把“旧文字”改成“新文字””，再生成新版。`
  }

  async function generate(request: { sessionId: string; requestId: string }, text: string) {
    const call = await connect(port)
    const { editingId, projectPath } = await call('generation_prepare', request)
    const changes = [...text.matchAll(REPLACEMENT)].map(([, from, to]) => [from!, to!] as const)
    const count = replaceInSources(path.join(folder, projectPath), changes)
    const { sha256 } = await call('generation_render', { ...request, editingId })
    const summary = count ? `改了 ${count} 处文字` : '示例 Agent 只会替换文字，其余要求没有处理'
    const review = { sha256, summary, frames: [0] }
    await call('generation_complete', { ...request, editingId, review })
    return `${summary}，新版已经合成：${FILM}`
  }

  /** Puts the sample film's own project files back over those that can't be read any more. */
  async function repair(project: { sessionId: string; projectRef: string }) {
    const call = await connect(port)
    const { baseFingerprint } = await call('repair_diagnose', project)
    const { editingId, projectPath } = await call('repair_prepare', { ...project, baseFingerprint })
    for (const name of ['project.json', 'orvo-video.json'])
      fs.copyFileSync(path.join(SAMPLE_PROJECT, name), path.join(folder, projectPath, name))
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

async function connect(port: number) {
  const mcp = new Client({ name: 'sample-agent', version: '1.0.0' })
  await mcp.connect(new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${port}/mcp`)))
  return async (tool: string, input: object) => {
    const options = { timeout: 600_000 } // a film may take its time
    const request = { name: `video_workspace_${tool}`, arguments: { ...input } }
    const { structuredContent } = await mcp.callTool(request, undefined, options)
    // biome-ignore lint/suspicious/noExplicitAny: every tool has a payload of its own
    const { error, ...payload } = structuredContent as any
    if (error) throw new Error(error.message)
    return payload
  }
}

function replaceInSources(project: string, changes: (readonly [string, string])[]): number {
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
