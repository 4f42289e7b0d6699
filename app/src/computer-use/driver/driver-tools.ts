/** What the client itself reads of the driver's tools. Every other tool belongs to the core. */
import { codedError } from '../../lib/coded-error'
import { type Fields, fieldsOf } from '../../lib/values'
import type { ComputerUseMcp } from './mcp-connection'

export interface WindowEntry {
  window_id: number
  pid: number
  /** 0 for ordinary windows. */
  layer?: number
  /** Higher is nearer the front. */
  z_index?: number
  is_on_screen?: boolean
  minimized?: boolean
  on_current_space?: boolean
}

export interface ToolResult {
  isError: boolean
  content: Fields
}

export async function callTool(
  connection: Pick<ComputerUseMcp, 'request'>,
  name: string,
  args: object = {},
): Promise<ToolResult> {
  const { isError, structuredContent } = fieldsOf(
    await connection.request('tools/call', { name, arguments: args }),
  )
  return { isError: !!isError, content: fieldsOf(structuredContent) }
}

/** The entries of a `list_windows` result. */
export function windowsOf({ isError, content }: ToolResult): WindowEntry[] {
  if (isError || !Array.isArray(content.windows)) throw codedError('CUA_TARGET_UNAVAILABLE')
  return content.windows.filter(Boolean)
}

export function isValidWindow(entry: WindowEntry | undefined): entry is WindowEntry {
  return !!entry && [entry.pid, entry.window_id].every(id => Number.isSafeInteger(id) && id > 0)
}

/** The code that may leave the process; any other failure's text could name paths. */
export function computerUseCode(error: unknown, fallback: string): string {
  return error instanceof Error && /^CUA_[A-Z_]+$/.test(error.message) ? error.message : fallback
}
