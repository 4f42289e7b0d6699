/** Which process listens on the core's port, as the system says. Only its pid: its path may hold the user's name. */
import { execFile } from 'node:child_process'
import { isIP, isIPv6 } from 'node:net'
import { promisify } from 'node:util'
import type { CoreAddress } from '../../foundation/core/core-address'
import { macTool, windowsTool } from '../../lib/system-tools'
import { fieldsOf, textOf } from '../../lib/values'

export interface PortOccupier {
  /** Undefined when no program of this user listens: macOS names nobody else's. */
  occupierPid: number | undefined
}

interface Listener {
  pid: number
  /** With the port. */
  address: string
}

/** Null when the system won't tell. */
export async function describePortOccupier(
  core: CoreAddress,
  { platform = process.platform, execText = runHidden, timeoutMs = 5000 } = {},
): Promise<PortOccupier | null> {
  // The system lists addresses, and a name such as "my-mac.local" can stand for any of them.
  if (core.host !== 'localhost' && !isIP(core.host)) return null
  if (platform === 'win32') {
    const protocol = isIPv6(core.host) ? 'tcpv6' : 'tcp'
    const listing = execText(windowsTool('netstat.exe'), ['-ano', '-p', protocol], timeoutMs)
    const occupierPid = findOccupier(readNetstat(await listing.catch(() => '')), core)
    return occupierPid ? { occupierPid } : null
  }
  const args = ['-nP', '-Fpn', `-iTCP:${core.port}`, '-sTCP:LISTEN']
  const output = await execText(macTool('lsof'), args, timeoutMs).catch(readFailedLsof)
  return output === null ? null : { occupierPid: findOccupier(readLsof(output), core) }
}

/** Several programs can listen on one port, each at another address. One at all addresses gets what is left. */
function findOccupier(listeners: Listener[], { host, port, addr }: CoreAddress) {
  const own = host === 'localhost' ? [`127.0.0.1:${port}`, `[::1]:${port}`] : [addr]
  const all = ['0.0.0.0', '[::]', '*'].map(address => `${address}:${port}`)
  const listenerAt = (addresses: string[]) =>
    listeners.find(({ address }) => addresses.includes(address))
  return (listenerAt(own) ?? listenerAt(all))?.pid
}

/** Windows translates the state of a listener, but its foreign port is always 0. */
function readNetstat(output: string): Listener[] {
  return output.split(/\r?\n/).flatMap(line => {
    const columns = line.trim().split(/\s+/)
    const [protocol, address = '', foreign] = columns
    const pid = Number.parseInt(columns.at(-1)!, 10)
    const isListener = protocol?.toUpperCase() === 'TCP' && foreign?.endsWith(':0') && pid > 0
    return isListener ? [{ pid, address }] : []
  })
}

/** A line for each process, `p` and its pid, and under it one for each of its addresses, `n` and the address. */
function readLsof(output: string): Listener[] {
  let pid = 0
  return output.split('\n').flatMap(line => {
    if (line.startsWith('p')) pid = Number.parseInt(line.slice(1), 10)
    return line.startsWith('n') ? [{ pid, address: line.slice(1) }] : []
  })
}

/** Finding nothing counts as a failure with lsof, and so does a warning beside what it has found. */
function readFailedLsof(error: unknown): string | null {
  const { code, stdout, stderr } = fieldsOf(error)
  return code === 1 && (stdout || !stderr) ? textOf(stdout) : null
}

async function runHidden(file: string, args: string[], timeout: number): Promise<string> {
  return (await promisify(execFile)(file, args, { windowsHide: true, timeout })).stdout
}
