/** Finds an install channel's default pet in the cloud catalogue, and downloads it for a user without an account. */
import { resolveChannelPolicy } from '../../foundation/channel-policy'
import { codedError, errorMessage } from '../../lib/coded-error'
import type { Fetch } from '../../lib/timed-request'
import { type Fields, fieldsOf, isRecord, textOf } from '../../lib/values'
import { MAX_ARCHIVE } from '../package/limits'
import { isPetId } from '../pet-id'
import type { LoadedDefaultPet } from '../records'

/**
 * Serves twice: as the key to ask for, and as the property of the answer that holds the catalogue.
 */
const CATALOG_KEY = 'assistant_orvodesk_pet_config'
const DEFAULT_CHANNEL = 'harbor'
const MAX_VERSION_LENGTH = 128
/**
 * Only small hex digits match, so the catalogue's checksum is lower-cased before the test.
 */
const CHECKSUM = /^sha256:[0-9a-f]{64}$/
/**
 * The values that count as switched on. The comparison is strict, so 'TRUE' or 2 means off.
 */
const ON: unknown[] = [true, 1, 'true', '1']

export interface AnonymousPetRequest {
  fetchConfig(key: string): Promise<unknown>
  fetch: Fetch
  signal: AbortSignal
  installChannel?: string
}

/** Null when there is nothing to download. The controller compares the checksum before it installs. */
export async function loadAnonymousChannelPet({
  fetchConfig,
  fetch,
  signal,
  installChannel,
}: AnonymousPetRequest): Promise<LoadedDefaultPet | null> {
  // A failure to fetch the catalogue keeps its own error, since only the download below is turned
  // into PET_DOWNLOAD_FAILED.
  const target = parseAnonymousChannelPet(await fetchConfig(CATALOG_KEY), installChannel)
  if (!target || signal.aborted) return null
  const { url, ...descriptor } = target
  try {
    return { descriptor, bytes: await download(fetch, url, signal) }
  } catch (error) {
    throw codedError('PET_DOWNLOAD_FAILED', undefined, errorMessage(error))
  }
}

export function parseAnonymousChannelPet(data: unknown, channelId = DEFAULT_CHANNEL) {
  if (!resolveChannelPolicy(channelId).default_pet_enabled) return null
  const bucket = fieldsOf(fieldsOf(data)[CATALOG_KEY])
  const defaults = fieldsOf(section(bucket, 'default_pet_config'))
  const { enabled, catalog_id: catalogId } = fieldsOf(defaults[channelId])
  if (!ON.includes(enabled) || !isPetId(catalogId)) return null

  // Taking two matches reveals a duplicate. Two enabled presets of the same id are ambiguous and
  // give null, while a disabled one beside an enabled one doesn't count.
  const [preset, another] = presetsOf(bucket).filter(
    pet => pet.id === catalogId && ON.includes(pet.enabled),
  )
  if (!preset || another) return null
  const configVersion = textOf(preset.asset_version).trim()
  const assetChecksum = textOf(preset.asset_checksum).trim().toLowerCase()
  const url = URL.parse(textOf(preset.asset_package_url))
  if (!configVersion || configVersion.length > MAX_VERSION_LENGTH) return null
  if (!CHECKSUM.test(assetChecksum)) return null
  // URL.parse gives null for text that is no URL, and the optional chaining then makes this test
  // fail too. Below it, url is certain to exist.
  if (url?.protocol !== 'https:' || url.username || url.password) return null
  return { channelId, catalogId, configVersion, assetChecksum, url: url.href }
}

function section(bucket: Fields, name: string): Fields | undefined {
  // A section may lie in the bucket itself or in its map; the bucket's own comes first if it is a
  // record.
  return [bucket[name], fieldsOf(bucket.map)[name]].find(isRecord)
}

function presetsOf(bucket: Fields): Fields[] {
  // The list is found in the bucket, in its pet_config, or in a pet_config nested within that one.
  const outer = section(bucket, 'pet_config') ?? bucket
  const { preset_pets: presets } = isRecord(outer.pet_config) ? outer.pet_config : outer
  return Array.isArray(presets) ? presets.map(fieldsOf) : []
}

async function download(fetch: Fetch, url: string, signal: AbortSignal): Promise<Buffer> {
  // The https check covered this URL alone, so a redirect is an error instead of a way to an
  // unchecked address.
  const response = await fetch(url, {
    signal,
    credentials: 'omit',
    redirect: 'error',
    // The session's protocol handler would make a request of its own, without these options.
    bypassCustomProtocolHandlers: true,
  })
  const reader = response.body?.getReader()
  const cancel = () => void reader?.cancel().catch(() => {}) // the outcome is known by then
  signal.addEventListener('abort', cancel)
  try {
    if (!response.ok || !reader) throw new Error(`status ${response.status}`)
    // Without the header this is Number(null), which is 0 and passes; the loop below counts the
    // real bytes.
    if (Number(response.headers.get('content-length')) > MAX_ARCHIVE) throw new Error('too large')
    const chunks: Uint8Array[] = []
    for (let size = 0; size <= MAX_ARCHIVE; ) {
      const { done, value } = await reader.read()
      // Cancelling the reader on abort ends a pending read with done set. Were done looked at
      // first, half a file would be returned as a whole one.
      signal.throwIfAborted()
      if (done) return Buffer.concat(chunks)
      size += value.length
      chunks.push(value)
    }
    throw new Error('too large')
  } finally {
    signal.removeEventListener('abort', cancel)
    // Every outcome ends here, so a body that was refused or left half read doesn't go on loading.
    // After a complete body it has no effect.
    cancel()
  }
}
