/** The Model Context Protocol as far as a host of tools needs it: four JSON-RPC methods, without sessions or batches. */
import { setImmediate } from 'node:timers/promises'
import { errorMessage } from '../lib/coded-error'
import { lazy } from '../lib/lazy'
import type { JsonText } from '../lib/loopback-server'
import { type Fields, fieldsOf } from '../lib/values'
import { type EditorTool, EditorToolError, type Payload, type ToolCallContext } from './tool'

const EDITOR_SERVICE_NAME = 'orvodesk-editor-service'
/** The first is the default. */
const MCP_PROTOCOL_VERSIONS: unknown[] = ['2025-06-18', '2025-03-26']
const INTERNAL_MESSAGE = '编辑器服务内部错误'
const SLICE_BYTES = 256 * 1024

export interface McpOptions {
  /** Called for the first request that needs the tools. */
  loadTools(): EditorTool[]
  version: string
  log(line: string): void
}

/** The last member of an answer. */
type Outcome = JsonText

const succeed = (result: object): Outcome => ['"result":', JSON.stringify(result)]
const refuse = (code: number, message: string): Outcome => [
  '"error":',
  JSON.stringify({ code, message }),
]

/** The responder takes the parsed body, undefined when it was no JSON. It returns nothing for a notification. */
export function createMcpResponder({ loadTools, version, log }: McpOptions) {
  const tools = lazy(() => new Map(loadTools().map(tool => [tool.name, tool])))

  async function respond(body: unknown, context: ToolCallContext) {
    const { jsonrpc, id, method, params } = fieldsOf(body)
    const answer = (outcome: Outcome): JsonText => [
      `{"jsonrpc":"2.0","id":${JSON.stringify(id ?? null)},`,
      ...outcome,
      '}',
    ]
    if (body === undefined) return answer(refuse(-32700, 'JSON 解析失败'))
    if (jsonrpc !== '2.0' || typeof method !== 'string') {
      return answer(refuse(-32600, '不是合法的 JSON-RPC 2.0 请求'))
    }
    if (id === undefined) return
    try {
      return answer(await dispatch(method, fieldsOf(params), context))
    } catch (error) {
      log(`request ${method} failed: ${errorMessage(error)}`)
      return answer(refuse(-32603, INTERNAL_MESSAGE))
    }
  }

  function dispatch(method: string, params: Fields, context: ToolCallContext) {
    switch (method) {
      case 'initialize':
        return succeed(introduce(params.protocolVersion))
      case 'ping':
        return succeed({})
      case 'tools/list':
        return succeed({ tools: Array.from(tools().values(), describe) })
      case 'tools/call':
        return callTool(params, context)
      default:
        return refuse(-32601, `不支持的方法：${method}`)
    }
  }

  function introduce(wanted: unknown) {
    return {
      protocolVersion: MCP_PROTOCOL_VERSIONS.includes(wanted) ? wanted : MCP_PROTOCOL_VERSIONS[0],
      capabilities: { tools: { listChanged: false } },
      serverInfo: { name: EDITOR_SERVICE_NAME, version },
    }
  }

  async function callTool({ name, arguments: args }: Fields, context: ToolCallContext) {
    if (typeof name !== 'string') return refuse(-32602, 'tools/call 需要 name')
    const tool = tools().get(name)
    if (!tool) return refuse(-32602, `未知工具：${name}`)
    try {
      return await toolResult(await tool.handler(fieldsOf(args), context))
    } catch (error) {
      const isKnown = error instanceof EditorToolError
      if (!isKnown) log(`tool ${name} failed: ${errorMessage(error)}`)
      const { code, message } = isKnown
        ? error
        : { code: 'INTERNAL_ERROR', message: INTERNAL_MESSAGE }
      return toolResult({ error: { code, message } }, true)
    }
  }

  return respond
}

function describe({ name, description, inputSchema }: EditorTool) {
  return { name, description, inputSchema }
}

/** The protocol wants the payload twice, as text and as an object. That of a document can have megabytes. */
async function toolResult(payload: Payload, isError = false): Promise<Outcome> {
  const json = Buffer.from(typeof payload === 'string' ? payload : JSON.stringify(payload))
  return [
    '"result":{"content":[{"type":"text","text":"',
    ...(await escaped(json)),
    '"}],"structuredContent":',
    json,
    isError ? ',"isError":true}' : '}',
  ]
}

/**
 * For a place between quotes. The bytes pass as Latin-1, which V8 escapes much faster, since JSON escapes only ASCII.
 * Between the slices the main thread is free for others.
 */
async function escaped(json: Buffer): Promise<Buffer[]> {
  const slices = []
  for (let start = 0; start < json.length; start += SLICE_BYTES) {
    if (start > 0) await setImmediate()
    const slice = json.toString('latin1', start, Math.min(start + SLICE_BYTES, json.length))
    slices.push(Buffer.from(JSON.stringify(slice).slice(1, -1), 'latin1'))
  }
  return slices
}
