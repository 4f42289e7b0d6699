/**
 * Finds out through which distribution channel this installation came, from what the installer left
 * in the Windows registry or from the disk image it was dragged out of. Every failure ends in a valid
 * channel; apart from the channel, nothing that was read leaves this module.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { writeJsonAtomic } from '../../lib/atomic-file'
import { macTool, windowsTool } from '../../lib/system-tools'
import {
  CHANNEL_PATTERN,
  decodeWindowsToolOutput,
  parseInstallerChannel,
  parseMacDmgCandidate,
  parseMountedDmgPaths,
  parseRegistryValue,
} from './install-channel-names'

export const DEFAULT_INSTALL_CHANNEL = 'official'
export const CHANNEL_HEADER = 'X-Orvodesk-Channel'
export const INSTALL_CHANNEL_TIMEOUT_MS = 2000
/** Written by the installer. */
export const WINDOWS_PRODUCT_KEY = String.raw`HKCU\Software\Orvodesk`

export interface InstallChannelDetails {
  channel: string
  source:
    | 'install_channel'
    | 'install_source'
    | 'installpid2'
    | 'installpid'
    | 'mounted_dmg'
    | 'install_state'
    | 'platform_default'
    | 'default'
  result: 'ok' | 'degraded' | 'fallback'
  reason:
    | 'current_channel_valid'
    | 'installer_name_matched'
    | 'install_source_invalid'
    | 'install_source_missing'
    | 'registry_value_invalid'
    | 'registry_value_missing'
    | 'registry_query_timeout'
    | 'registry_query_failed'
    | 'dmg_name_matched_persisted'
    | 'dmg_name_matched_persist_failed'
    | 'mounted_dmg_ambiguous'
    | 'mounted_dmg_missing'
    | 'install_state_missing'
    | 'non_windows'
}

interface InstallChannelOptions {
  /** Carries the channel of a macOS installation to the starts after its disk image is gone. */
  stateFile: string
  platform?: NodeJS.Platform
  readRegistryValue?: (name: string) => string
  readDmgPaths?: () => string[]
}

/** What the worker thread is given. */
export interface RegistryQuery {
  registryTool: string
  timeoutMs: number
  /** Shared memory: not 0 once nobody waits for the answer any more. */
  cancelFlag: Int32Array
}

interface AsyncInstallChannelOptions {
  stateFile: string
  platform?: NodeJS.Platform
  timeoutMs?: number
  createWorker?: (query: RegistryQuery) => Worker
}

export function normalizeInstallChannel(value: unknown): string {
  return validChannel(value) || DEFAULT_INSTALL_CHANNEL
}

export function installChannelHeaders(channel: unknown): Record<string, string> {
  return { [CHANNEL_HEADER]: normalizeInstallChannel(channel) }
}

/** For the client's start: it never rejects, and on Windows it asks the registry in a worker thread. */
export async function resolveInstallChannelDetailsAsync({
  stateFile,
  platform = process.platform,
  timeoutMs = INSTALL_CHANNEL_TIMEOUT_MS,
  createWorker = startRegistryWorker,
}: AsyncInstallChannelOptions): Promise<InstallChannelDetails> {
  if (platform !== 'win32') return resolveInstallChannelDetails({ stateFile, platform })
  return queryRegistryInWorker(timeoutMs, createWorker)
}

export function resolveInstallChannelDetails({
  stateFile,
  platform = process.platform,
  readRegistryValue = readWindowsRegistryValue,
  readDmgPaths = readMountedDmgPaths,
}: InstallChannelOptions): InstallChannelDetails {
  if (platform === 'win32') return resolveWindowsInstallChannel(readRegistryValue)
  if (platform === 'darwin') return resolveMacInstallChannel(stateFile, readDmgPaths())
  return {
    channel: DEFAULT_INSTALL_CHANNEL,
    source: 'platform_default',
    result: 'ok',
    reason: 'non_windows',
  }
}

export function resolveInstallChannel(options: InstallChannelOptions): string {
  return resolveInstallChannelDetails(options).channel
}

export function resolveWindowsInstallChannel(
  readValue: (name: string) => string,
): InstallChannelDetails {
  const current = readValue('InstallChannel').trim()
  if (validChannel(current)) {
    return found(current, 'install_channel', 'current_channel_valid')
  }
  const installer = readValue('InstallSource').trim()
  const named = parseInstallerChannel(installer)
  if (named) return found(named, 'install_source', 'installer_name_matched')

  const reason = installer ? 'install_source_invalid' : 'install_source_missing'
  const newer = readValue('Installpid2').trim()
  if (validChannel(newer)) return found(newer, 'installpid2', reason)
  const older = readValue('Installpid').trim()
  if (validChannel(older)) return found(older, 'installpid', reason)

  const anything = current || installer || newer || older
  return fallback(anything ? 'registry_value_invalid' : 'registry_value_missing')
}

export function resolveMacInstallChannel(
  stateFile: string,
  imagePaths: string[],
): InstallChannelDetails {
  const [channel, ...others] = newestChannels(imagePaths)
  const ambiguous = others.length > 0
  if (channel && !ambiguous) {
    return persistChannel(stateFile, channel)
      ? found(channel, 'mounted_dmg', 'dmg_name_matched_persisted')
      : {
          ...found(channel, 'mounted_dmg', 'dmg_name_matched_persist_failed'),
          result: 'degraded',
        }
  }
  const persisted = readPersistedChannel(stateFile)
  if (persisted) {
    const reason = ambiguous ? 'mounted_dmg_ambiguous' : 'mounted_dmg_missing'
    return found(persisted, 'install_state', reason)
  }
  return fallback(ambiguous ? 'mounted_dmg_ambiguous' : 'install_state_missing')
}

export function readPersistedChannel(stateFile: string): string {
  try {
    return validChannel(JSON.parse(fs.readFileSync(stateFile, 'utf8'))?.channel)
  } catch {
    return '' // missing or damaged: the next start from a disk image writes it anew
  }
}

export function persistChannel(stateFile: string, channel: string): boolean {
  try {
    return writeJsonAtomic(stateFile, { channel })
  } catch {
    return false // the caller reports the result as degraded
  }
}

export function readWindowsRegistryValue(name: string): string {
  try {
    const output = execFileSync(
      windowsTool('reg.exe'),
      ['query', WINDOWS_PRODUCT_KEY, '/v', name],
      {
        windowsHide: true,
        timeout: INSTALL_CHANNEL_TIMEOUT_MS,
        stdio: ['ignore', 'pipe', 'ignore'],
      },
    )
    return parseRegistryValue(decodeWindowsToolOutput(output), name)
  } catch {
    return '' // the tool fails for every value that does not exist
  }
}

export function readMountedDmgPaths(): string[] {
  try {
    // The start is blocked meanwhile, before any window: a hanging tool is given up.
    const listing = execFileSync(macTool('hdiutil'), ['info'], {
      encoding: 'utf8',
      timeout: INSTALL_CHANNEL_TIMEOUT_MS,
      killSignal: 'SIGKILL',
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return parseMountedDmgPaths(listing)
  } catch {
    return [] // the state file of an earlier start still knows the channel
  }
}

/** Starting a process can itself block on Windows, so even that happens in another thread. */
function queryRegistryInWorker(
  timeoutMs: number,
  createWorker: (query: RegistryQuery) => Worker,
): Promise<InstallChannelDetails> {
  return new Promise(resolve => {
    const cancelFlag = new Int32Array(new SharedArrayBuffer(4))
    let worker: Worker
    try {
      worker = createWorker({ registryTool: windowsTool('reg.exe'), timeoutMs, cancelFlag })
    } catch {
      return resolve(fallback('registry_query_failed'))
    }

    const timer = setTimeout(() => {
      // The flag reaches a worker that is still blocked in starting the process, the message one
      // that waits for its end. It then kills the process and ends by itself.
      Atomics.store(cancelFlag, 0, 1)
      worker.postMessage({ type: 'cancel' })
      worker.unref()
      resolve(fallback('registry_query_timeout'))
    }, timeoutMs)

    const settle = (details: InstallChannelDetails) => {
      if (Atomics.load(cancelFlag, 0)) return
      clearTimeout(timer)
      worker.terminate()
      resolve(details)
    }
    worker.on('message', settle)
    worker.on('error', () => settle(fallback('registry_query_failed')))
    worker.on('exit', () => settle(fallback('registry_query_failed')))
  })
}

function startRegistryWorker(query: RegistryQuery): Worker {
  return new Worker(path.join(__dirname, 'install-channel.worker.js'), {
    name: 'install-channel-worker',
    workerData: query,
  })
}

/** The different channels among the images of the newest version. */
function newestChannels(imagePaths: string[]): string[] {
  const images = imagePaths.map(parseMacDmgCandidate).filter(image => image !== null)
  images.sort((a, b) => compareVersions(b.version, a.version))
  const newest = images.filter(image => !compareVersions(image.version, images[0]!.version))
  return [...new Set(newest.map(image => image.channel))]
}

function compareVersions(a: bigint[], b: bigint[]): number {
  for (let index = 0; index < Math.max(a.length, b.length); index++) {
    const difference = (a[index] ?? 0n) - (b[index] ?? 0n)
    if (difference) return difference > 0n ? 1 : -1
  }
  return 0
}

/** The trimmed value when it is a channel, else the empty string. */
function validChannel(value: unknown): string {
  const text = typeof value === 'string' ? value.trim() : ''
  return CHANNEL_PATTERN.test(text) ? text : ''
}

function found(
  channel: string,
  source: InstallChannelDetails['source'],
  reason: InstallChannelDetails['reason'],
): InstallChannelDetails {
  return { channel, source, result: 'ok', reason }
}

export function fallback(reason: InstallChannelDetails['reason']): InstallChannelDetails {
  return { channel: DEFAULT_INSTALL_CHANNEL, source: 'default', result: 'fallback', reason }
}
