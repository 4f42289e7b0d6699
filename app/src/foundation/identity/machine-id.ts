/** The machine mid: a stable pseudonym of the operating system's own machine identifier. */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { codedError } from '../../lib/coded-error'
import { macTool, windowsTool } from '../../lib/system-tools'

type RunTool = (file: string, args: string[]) => string

interface MachineMidOptions {
  platform?: NodeJS.Platform
  runTool?: RunTool
}

const IDENTIFIER = /^(?:[0-9a-f]{32}|[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})$/
const PLACEHOLDER = /^(?:0{32}|f{32})$/
const REGISTRY_KEY = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography'

/** 32 hex digits, the same for every process on this machine; throws when there is no identifier. */
export function computeMachineMid({
  platform = process.platform,
  runTool = runSystemTool,
}: MachineMidOptions = {}): string {
  // The processor architecture takes no part: emulated and native processes must agree.
  return hashedId(`orvodesk:machine-mid:v2|${platform}|${machineIdentifier(platform, runTool)}`)
}

/** The first 32 hex digits of the text's SHA-256 digest. */
export function hashedId(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32)
}

function machineIdentifier(platform: NodeJS.Platform, runTool: RunTool): string {
  try {
    const value = readIdentifier(platform, runTool)?.trim().toLowerCase() ?? ''
    const digits = value.replaceAll('-', '')
    if (IDENTIFIER.test(value) && !PLACEHOLDER.test(digits)) return digits
  } catch {
    // The cause may quote the tool's output, and with it the raw identifier.
  }
  throw codedError('MACHINE_ID_UNAVAILABLE', 'device_machine_id_unavailable')
}

function readIdentifier(platform: NodeJS.Platform, runTool: RunTool): string | undefined {
  switch (platform) {
    case 'darwin': {
      const output = runTool(macTool('ioreg'), ['-rd1', '-c', 'IOPlatformExpertDevice'])
      return /"IOPlatformUUID"\s*=\s*"([^"]*)"/.exec(output)?.[1]
    }
    case 'win32': {
      // The 64-bit view, or a 32-bit process would read another key.
      const query = ['query', REGISTRY_KEY, '/v', 'MachineGuid', '/reg:64']
      const output = runTool(windowsTool('reg.exe'), query)
      return /^[ \t]*MachineGuid[ \t]+REG_SZ[ \t]+(\S+)[ \t]*$/im.exec(output)?.[1]
    }
    case 'linux':
      return fs.readFileSync('/etc/machine-id', 'utf8')
  }
}

function runSystemTool(file: string, args: string[]): string {
  return execFileSync(file, args, {
    encoding: 'utf8',
    timeout: 5000,
    maxBuffer: 1024 * 1024,
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
  })
}
