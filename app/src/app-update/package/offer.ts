/** Reads the update service's answer for one chain, and trusts only what describes that chain's own package. */
import { type Fields, fieldsOf } from '../../lib/values'
import { RESOURCE_VERSION_PATTERN } from '../../runtimes/registry'
import {
  describeEntry,
  readEntry,
  readEnvelope,
} from '../../runtimes/updates/protocol/upgrade-check'
import type { Chain } from '../chains'
import { MD5_PATTERN } from '../pending'
import { AppUpdateError } from '../update-error'

export const DEFAULT_MAX_INSTALLER_BYTES = 4 * 1024 ** 3

export interface AppUpdateRemote {
  appName: string
  version: string
  md5: string
  size: number
  platform: string
  arch: string
  url: string
  force: boolean
}

interface OfferContext extends Pick<Chain, 'appName' | 'platform' | 'arch'> {
  allowedDownloadProtocols: readonly string[]
}

/** Null when nothing is offered. */
export function parseAppUpdateResponse(
  payload: unknown,
  { appName, platform, arch, allowedDownloadProtocols }: OfferContext,
): AppUpdateRemote | null {
  const { failure, exists } = readEnvelope(payload)
  if (failure) {
    const { msg, code } = fieldsOf(payload)
    refuse('APP_UPDATE_SERVER_ERROR', String(msg || `app update server returned code ${code}`))
  }
  const entry = exists && findCandidate(payload)
  if (!entry) return null

  const artifact = entry.artifact ?? entry.component ?? appName
  const { version, md5, size, url } = readEntry(entry)
  if (artifact !== appName)
    refuse('APP_UPDATE_ARTIFACT_INVALID', `app update artifact ${artifact} is not ${appName}`)
  if (!RESOURCE_VERSION_PATTERN.test(version))
    refuse('APP_UPDATE_VERSION_INVALID', 'app update version is invalid')
  if (!MD5_PATTERN.test(md5)) refuse('APP_UPDATE_HASH_INVALID', 'app update MD5 is invalid')
  if (!size || size > DEFAULT_MAX_INSTALLER_BYTES)
    refuse('APP_UPDATE_SIZE_INVALID', 'app update size is invalid')
  if ((entry.platform || platform) !== platform || (entry.arch || arch) !== arch)
    refuse('APP_UPDATE_PLATFORM_MISMATCH', `app update does not match ${platform}-${arch}`)
  const { href, protocol } = parseUrl(url)
  if (!allowedDownloadProtocols.includes(protocol))
    refuse('APP_UPDATE_URL_INVALID', 'app update URL protocol is not allowed')
  return { appName, version, md5, size, platform, arch, url: href, force: entry.force === true }
}

/** The first entry with a download address; later ones are never looked at. */
export function findCandidate(payload: unknown): Fields | undefined {
  return readEnvelope(payload).entries.find(entry => readEntry(entry).url)
}

export function describeAppUpdateResource(entry: Fields): Fields {
  const { url } = readEntry(entry)
  return { ...describeEntry(entry), url: url && sanitizeUrlForLog(url) }
}

/** A query can hold the device id or a download's signature. */
export function sanitizeUrlForLog(address: string): string {
  const url = URL.parse(address)
  return url ? `${url.protocol}//${url.host}${url.pathname}` : '(invalid-url)'
}

function parseUrl(url: string): URL {
  try {
    return new URL(url)
  } catch (cause) {
    throw new AppUpdateError('APP_UPDATE_URL_INVALID', 'app update URL is invalid', { cause })
  }
}

function refuse(code: string, message: string): never {
  throw new AppUpdateError(code, message)
}
