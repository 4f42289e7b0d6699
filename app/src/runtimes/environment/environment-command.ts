/** Runs Python or pip for a shared environment. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf, textOf } from '../../lib/values'
import { type CommandOutput, SharedRuntimeError } from './shared-runtime-error'

const PREPARE_TIMEOUT_MS = 300_000
const MAX_OUTPUT_BYTES = 1024 * 1024
/** Set for the whole account by other programs, they make the managed Python load a foreign library folder. */
const FOREIGN_PYTHON_SETTINGS = /^PYTHON(HOME|PATH)$/i

export type RunCommand = typeof runEnvironmentCommand

export async function runEnvironmentCommand(
  program: string,
  args: string[],
  { cwd, timeoutMs = PREPARE_TIMEOUT_MS }: { cwd: string; timeoutMs?: number },
): Promise<CommandOutput> {
  const env = Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !FOREIGN_PYTHON_SETTINGS.test(name)),
  )
  const limits = { timeout: timeoutMs, maxBuffer: MAX_OUTPUT_BYTES }
  try {
    return await promisify(execFile)(program, args, { cwd, env, windowsHide: true, ...limits })
  } catch (cause) {
    const { stdout, stderr } = fieldsOf(cause)
    const detail = { stdout: textOf(stdout), stderr: textOf(stderr) }
    const message = `shared Python environment command failed: ${errorMessage(cause)}`
    throw new SharedRuntimeError('SHARED_PYTHON_PREPARE_FAILED', message, { detail, cause })
  }
}
