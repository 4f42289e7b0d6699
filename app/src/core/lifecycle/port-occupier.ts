/** Which process listens on the core's port, as the system says. Only its pid: its path may hold the user's name. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { macTool, windowsTool } from '../../lib/system-tools'
import { fieldsOf, textOf } from '../../lib/values'

export interface PortOccupier {
  /** Undefined when no program of this user listens: macOS names nobody else's. */
  occupierPid: number | undefined
}

/** Null when the system won't tell. */
export async function describePortOccupier(
  port: number,
  { platform = process.platform, execText = runHidden, timeoutMs = 5000 } = {},
): Promise<PortOccupier | null> {
  if (platform === 'win32') {
    const listing = execText(windowsTool('netstat.exe'), ['-ano', '-p', 'tcp'], timeoutMs)
    const occupierPid = parseNetstatListeningPid(await listing.catch(() => ''), port)
    return occupierPid ? { occupierPid } : null
  }
  const args = ['-nP', '-t', `-iTCP:${port}`, '-sTCP:LISTEN']
  const output = await execText(macTool('lsof'), args, timeoutMs).catch(readFailedLsof)
  return output === null ? null : { occupierPid: Number.parseInt(output, 10) || undefined }
}

/** Finding nothing counts as a failure with lsof, and so does a warning beside what it has found. */
function readFailedLsof(error: unknown): string | null {
  const { code, stdout, stderr } = fieldsOf(error)
  return code === 1 && (stdout || !stderr) ? textOf(stdout) : null
}

function parseNetstatListeningPid(output: string, port: number): number | null {
  let fallback: number | null = null
  for (const line of output.toUpperCase().split(/\r?\n/)) {
    const columns = line.trim().split(/\s+/)
    const [protocol, local, foreign] = columns
    if (columns.length < 4 || protocol !== 'TCP' || !local?.endsWith(`:${port}`)) continue
    const pid = Number.parseInt(columns.at(-1)!, 10)
    if (!(pid > 0)) continue
    if (line.includes('LISTEN')) return pid
    if (foreign?.endsWith(':0')) fallback ??= pid // a listener whose state Windows has translated
  }
  return fallback
}

async function runHidden(file: string, args: string[], timeout: number): Promise<string> {
  return (await promisify(execFile)(file, args, { windowsHide: true, timeout })).stdout
}
