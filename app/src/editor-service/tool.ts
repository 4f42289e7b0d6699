/** What every tool of the editor service is, and how it tells an agent that it could not do its work. */
import type { Fields } from '../lib/values'

export interface EditorTool {
  name: string
  description: string
  /** Only advertised: the handler checks its arguments itself. */
  inputSchema: object
  handler(args: Fields, context: ToolCallContext): Promise<Payload>
}

/** An object, or its JSON text when it is too large to be handled as one without holding up the main thread. */
export type Payload = Fields | string

export interface ToolCallContext {
  /** Fires when the caller goes away before it has its answer. */
  signal: AbortSignal
}

/** Skill scripts act on the code; the message is for the agent. No other kind of error leaves the process. */
export class EditorToolError extends Error {
  readonly code: string

  constructor(code: string, message: string, detail?: string) {
    super(detail ? `${message}：${detail}` : message)
    this.code = code
  }
}

export function objectSchema(properties: object, ...required: string[]) {
  return {
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    additionalProperties: false,
  }
}
