/** Turns the answer of an upgrade check into offers that can be trusted. One bad entry refuses them all. */
import { type Fields, textOf } from '../../lib/values'
import { RESOURCE_VERSION_PATTERN } from '../registry'
import {
  APP_ALLOWED_ARTIFACTS,
  APP_ARTIFACTS,
  COMPONENT_ARTIFACTS,
  type ComponentSpec,
  componentSpec,
  DEFAULT_MAX_ARCHIVE_BYTES,
  type Target,
} from './components'
import { ResourceUpdateError } from './protocol/update-error'
import { readEntry, readEnvelope } from './protocol/upgrade-check'

/**
 * The colon belongs to the value, because URL.protocol includes it.
 */
export const DEFAULT_DOWNLOAD_PROTOCOLS: readonly string[] = ['https:']

interface OfferContext extends Target {
  appName: string
  allowedDownloadProtocols?: readonly string[]
}

export interface RemoteResource extends Target {
  artifact: string
  appName: string
  version: string
  url: string
  md5: string
  size: number
  spec: ComponentSpec
}

export function parseUpgradeResponse(payload: unknown, context: OfferContext): RemoteResource[] {
  const { failure, exists, isCatalog, schemaVersion, entries } = readEnvelope(payload)
  if (failure) throw new ResourceUpdateError('UPDATE_SERVER_ERROR', failure)
  if (!exists) return []
  // Only a catalog has to state its schema version; a single entry is accepted without one.
  if (isCatalog && schemaVersion !== 1) {
    const message = 'update catalog schemaVersion is invalid'
    throw new ResourceUpdateError('UPDATE_CATALOG_INVALID', message)
  }
  // A lone entry without an address means that there is no update, and its other fields are not
  // looked at. Among several entries a missing address is an error, raised when the entry is
  // validated.
  if (entries.length === 1 && !readEntry(entries[0]!).url) return []

  const offers = entries.map(entry => validateRemoteResource(entry, context))
  const artifacts = offers.map(offer => offer.artifact)
  // An artifact is repeated when it was first seen at a lower index. In a, b, a the third has
  // index 2 but is found at 0, so a is reported.
  const repeated = artifacts.find((artifact, index) => artifacts.indexOf(artifact) < index)
  if (repeated) {
    const message = `duplicate applicable update for ${repeated}`
    throw new ResourceUpdateError('UPDATE_CATALOG_DUPLICATE', message)
  }
  return offers
}

export function validateRemoteResource(entry: Fields, context: OfferContext): RemoteResource {
  const { appName, allowedDownloadProtocols = DEFAULT_DOWNLOAD_PROTOCOLS } = context
  // The artifact is resolved first, because every later refusal names it and the size limit and
  // the platform rule depend on it.
  const spec = resolveArtifact(entry, context)
  const { artifact } = spec
  const refusal = (code: string, problem: string, cause?: unknown) =>
    new ResourceUpdateError(code, `${artifact} ${problem}`, { cause })
  const { version, md5, size, url: address } = readEntry(entry)

  if (APP_ALLOWED_ARTIFACTS.get(appName)?.has(artifact) === false)
    throw refusal('UPDATE_ARTIFACT_INVALID', `is not allowed for app_name=${appName}`)
  // The version is tested before it is passed on, since a text such as '1.2.3/../../elsewhere'
  // must never become part of a path.
  if (!RESOURCE_VERSION_PATTERN.test(version))
    throw refusal('UPDATE_VERSION_INVALID', 'update version is invalid')
  let url: URL
  try {
    url = new URL(address)
  } catch (cause) {
    throw refusal('UPDATE_URL_INVALID', 'download URL is invalid', cause)
  }
  // Parsing has already put the scheme in lower case, so 'HTTPS:' needs no entry of its own.
  if (!allowedDownloadProtocols.includes(url.protocol))
    throw refusal('UPDATE_URL_INVALID', 'download URL protocol is not allowed')
  // The downloaded file's MD5 is later compared as plain text, so only one spelling is let
  // through.
  if (!/^[0-9a-f]{32}$/.test(md5)) throw refusal('UPDATE_HASH_INVALID', 'MD5 is invalid')
  // The first test covers both zero and a size that is not a number. The limit itself is still
  // allowed, and every registered artifact needs one in the table for the comparison to work.
  if (!size || size > DEFAULT_MAX_ARCHIVE_BYTES.get(artifact)!)
    throw refusal('UPDATE_SIZE_INVALID', 'update size is invalid')

  // An entry that leaves out its platform or arch is taken to be meant for the one that asked.
  const platform = textOf(entry.platform || context.platform)
  const arch = textOf(entry.arch || context.arch)
  // Only builtin packages may be offered for 'all'; a runtime or the core has to name the exact
  // platform and arch.
  const fits = (offered: string, own: string) =>
    offered === own || (offered === 'all' && spec.kind === 'builtin')
  if (!fits(platform, context.platform) || !fits(arch, context.arch)) {
    const problem = `update does not match ${context.platform}-${context.arch}`
    throw refusal('UPDATE_PLATFORM_MISMATCH', problem)
  }
  return { artifact, appName, platform, arch, version, url: url.href, md5, size, spec }
}

/** An entry that names something unknown never falls back on the app's own artifact. */
function resolveArtifact(entry: Fields, context: OfferContext): ComponentSpec {
  // What counts is that the field is present, not that it has a value. With artifact null and
  // component 'skills' the null is looked up, finds nothing, and the entry is refused.
  const field = ['artifact', 'component'].find(name => Object.hasOwn(entry, name))
  const artifact = field
    ? COMPONENT_ARTIFACTS.get(entry[field])
    : APP_ARTIFACTS.get(context.appName)
  // A registered artifact can still have no spec for this platform and arch, and is then refused
  // in the same way.
  const spec = artifact && componentSpec(artifact, context)
  if (spec) return spec
  const name = textOf(entry.artifact) || textOf(entry.component) || context.appName || 'unknown'
  const message = `update artifact is invalid or not registered for updates: ${name}`
  throw new ResourceUpdateError('UPDATE_ARTIFACT_INVALID', message)
}
