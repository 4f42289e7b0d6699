/** An agent that uses the official MCP client, as skill scripts do, to call a running client's editor service. */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { until } from './harness/until.ts'

/** A tool's payload, or `{ error: { code, message } }`. */
// biome-ignore lint/suspicious/noExplicitAny: every tool has a payload of its own, and the tests assert its shape
export type Payload = any

export type EditorAgent = Awaited<ReturnType<typeof connectAgent>>

/** The service keeps no session, so there is nothing to close afterwards. */
export async function connectAgent(workspace: { ports: { editor: number } }) {
  const url = new URL(`http://127.0.0.1:${workspace.ports.editor}/mcp`)
  await until('the editor service listens', () => fetch(url).catch(() => false))
  const mcp = new Client({ name: 'test-agent', version: '1.0.0' })
  await mcp.connect(new StreamableHTTPClientTransport(url))

  async function call(name: string, args: Record<string, unknown> = {}): Promise<Payload> {
    return (await mcp.callTool({ name, arguments: args })).structuredContent
  }

  return {
    mcp,
    call,

    /** Runs a native command on the document as it is now. `more` may hold `anchor` and `save`. */
    async execute(fileId: string, command: string, args: unknown, more?: object): Promise<Payload> {
      const { documentHash } = await call('editor_capabilities', { fileId })
      return call('editor_execute', { fileId, command, arguments: args, documentHash, ...more })
    },
  }
}
