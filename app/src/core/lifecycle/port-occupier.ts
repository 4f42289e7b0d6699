/** Which process listens on the core's port, for a diagnostic record. Only its pid: its path may hold the user's name. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { windowsTool } from '../../lib/system-tools'

export async function describePortOccupier(
  port: number,
  { platform = process.platform, execText = runHidden, timeoutMs = 5000 } = {},
): Promise<{ occupierPid: number } | null> {
  if (platform !== 'win32') return null
  const listing = execText(windowsTool('netstat.exe'), ['-ano', '-p', 'tcp'], timeoutMs)
  const occupierPid = parseNetstatListeningPid(await listing.catch(() => ''), port)
  return occupierPid ? { occupierPid } : null
}

export function parseNetstatListeningPid(output: string, port: number): number | null {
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
