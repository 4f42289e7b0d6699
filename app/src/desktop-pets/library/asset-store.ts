/** Keeps each profile's installed pets on disk, checks them again at every load, and remembers the decoded ones. */
import fs from 'node:fs'
import path from 'node:path'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { createSerialQueue } from '../../lib/serial-queue'
import { readPackage } from '../package/archive'
import { MANIFEST_FILE, PREVIEW_FILE, sheetMimeType } from '../package/manifest'
import { isPetId } from '../pet-id'
import type { PetAsset, PetPreview, PetRecord, PetSource } from '../records'
import { checkArtwork, type DecodeImage, firstCell, picturesOf } from './artwork'
import {
  digest,
  INSTALL_RECORD_FILE,
  type InspectedPet,
  inspect,
  isPetSource,
  writePetFolder,
} from './pet-folder'

/**
 * The pattern admits neither separators nor dots, so a key that passes names one folder directly
 * under the root.
 */
const PROFILE_KEY = /^[0-9a-f]{64}$/
const MAX_LISTED_NAMES = 128
const MAX_CACHED_PETS = 256

export interface PetAssetStoreOptions {
  root: string
  decodeImage: DecodeImage
}

interface InstallOptions {
  /** False accepts a package that lacks states other than idle. */
  complete?: boolean
  catalogId?: string
}

export type PetAssetStore = ReturnType<typeof createPetAssetStore>

export function createPetAssetStore({ root, decodeImage }: PetAssetStoreOptions) {
  /** The keys of both are the pets' folders. The pet that was used last is the last one here. */
  const decoded = new Map<string, { signature: string; asset: PetAsset }>()
  // Decodes still under way. Callers that ask for the same pet in the meantime wait for the one
  // promise instead of decoding the sheet again.
  const decoding = new Map<string, { signature: string; asset: Promise<PetAsset> }>()
  // Installs run one after another, because each first looks for an existing pet and then writes,
  // and `writePetFolder` allows no overlapping calls.
  const installs = createSerialQueue()

  return {
    load,

    /** Newest first. A progressive listing decodes nothing. */
    async list(profileKey: string, { progressive = false } = {}): Promise<PetRecord[]> {
      const folder = profileRoot(profileKey)
      const names = (await unlessMissing(fs.promises.readdir(folder))) ?? []
      const records: PetRecord[] = []
      // The cut comes before the filter, so other names in the folder count towards the limit too.
      for (const petId of names.slice(0, MAX_LISTED_NAMES).filter(isPetId)) {
        try {
          const pet = await inspect(path.join(folder, petId))
          const asset = progressive ? cachedAsset(pet) : await assetOf(pet)
          records.push(asset?.record ?? pendingRecord(pet))
        } catch {
          // One broken pet must not hide the others; selecting it reports its error.
        }
      }
      // ISO times in UTC sort as plain text. If `one` is older, the result is 1 - 0 = 1 and it
      // moves behind `other`; equal times give 0 and keep their order.
      return records.sort(
        (one, other) =>
          Number(one.installedAt < other.installedAt) - Number(one.installedAt > other.installedAt),
      )
    },

    /** Checks a package without writing anything. */
    async preview(archive: Uint8Array): Promise<PetPreview> {
      const { manifest, bytes, hash, artwork } = await unpack(archive, true)
      const pictures = await picturesOf(artwork, manifest)
      return { manifest, bytes, hash, ...pictures, mimeType: sheetMimeType(manifest) }
    },

    install: (...request: Parameters<typeof install>) => installs.run(() => install(...request)),
  }

  /** Fails with `ENOENT` for a pet that is not installed. */
  async function load(profileKey: string, petId: unknown): Promise<PetAsset> {
    // The folder is read and hashed on each call, even for a remembered pet. The cache saves the
    // decoding, not the check.
    return assetOf(await inspect(petRoot(profileKey, petId)))
  }

  async function install(
    profileKey: string,
    archive: Uint8Array,
    source: PetSource = 'generated',
    { complete = true, catalogId }: InstallOptions = {},
  ): Promise<PetAsset> {
    // The type holds only at compile time. A different value written to disk would make `inspect`
    // refuse the pet at each later load.
    if (!isPetSource(source)) throw codedError('INVALID_PACKAGE')
    if (catalogId !== undefined && !isPetId(catalogId)) throw codedError('INVALID_PET_ID')
    const { manifest, bytes, hash, artwork } = await unpack(archive, complete)

    // Only `ENOENT` counts as not installed. An existing pet that fails its checks makes the
    // install fail with that error instead of being replaced.
    const existing = await unlessMissing(load(profileKey, manifest.id))
    // Installing the same content again changes nothing on disk, so the first source and time
    // stay. Other content under the same id is a conflict, not an update.
    if (existing?.record.hash === hash) return existing
    if (existing) throw codedError('PET_ID_CONFLICT')

    const installedAt = new Date().toISOString()
    // `JSON.stringify` drops an undefined `catalogId`, so the record simply lacks the key, which
    // `inspect` accepts.
    await writePetFolder(petRoot(profileKey, manifest.id), {
      [MANIFEST_FILE]: JSON.stringify(manifest),
      [manifest.spritesheetPath]: bytes,
      // Cut from the checked sheet: no second image of a package is ever decoded.
      ...(manifest.thumbnailPath && { [PREVIEW_FILE]: firstCell(artwork.image).toPNG() }),
      [INSTALL_RECORD_FILE]: JSON.stringify({ hash, source, installedAt, catalogId }),
    })
    // Reading the pet back puts the new folder through the same checks as any later load, and
    // fills the cache.
    return load(profileKey, manifest.id)
  }

  async function unpack(archive: Uint8Array, complete: boolean) {
    const { manifest, bytes } = await readPackage(archive, { complete })
    // The order matters: `readPackage` has checked the header's dimensions before the decoder gets
    // the bytes.
    const artwork = await checkArtwork(await decodeImage(bytes), manifest)
    return { manifest, bytes, artwork, hash: await digest(manifest, bytes) }
  }

  // There is no `await` between looking into the two maps and registering the new decode, so two
  // callers cannot both start one for the same signature.
  async function assetOf(pet: InspectedPet): Promise<PetAsset> {
    const cached = cachedAsset(pet)
    if (cached) return cached
    const signature = signatureOf(pet)
    const running = decoding.get(pet.folder)
    // A running decode with another signature belongs to earlier content of the folder. It is left
    // to finish for its own callers, and a new one takes its place in the map.
    if (running?.signature === signature) return running.asset

    const started = { signature, asset: decodeAsset(pet) }
    decoding.set(pet.folder, started)
    return started.asset.finally(() => {
      // The entry may meanwhile belong to a newer decode, which must stay findable, so each call
      // removes only its own.
      if (decoding.get(pet.folder) === started) decoding.delete(pet.folder)
    })
  }

  function cachedAsset(pet: InspectedPet): PetAsset | undefined {
    const entry = decoded.get(pet.folder)
    if (entry?.signature !== signatureOf(pet)) return
    // A `Map` iterates in insertion order, so deleting and inserting again moves the pet to the
    // end, away from eviction.
    decoded.delete(pet.folder)
    decoded.set(pet.folder, entry)
    return entry.asset
  }

  async function decodeAsset(pet: InspectedPet): Promise<PetAsset> {
    const { folder, manifest, bytes } = pet
    const artwork = await checkArtwork(await decodeImage(bytes), manifest)
    const record = {
      ...pet.description,
      ...(await picturesOf(artwork, manifest)),
      manifestPath: path.join(folder, MANIFEST_FILE),
    }
    const asset = { manifest, bytes, geometry: artwork.geometry, record }
    decoded.set(folder, { signature: signatureOf(pet), asset })
    // The first key is the one unused for longest. The 257th pet pushes it out, and one removal is
    // enough because each call adds at most one entry.
    if (decoded.size > MAX_CACHED_PETS) decoded.delete(decoded.keys().next().value!)
    return asset
  }

  function profileRoot(profileKey: string): string {
    if (!PROFILE_KEY.test(profileKey)) throw codedError('INVALID_PROFILE')
    return path.join(root, profileKey, 'installed')
  }

  function petRoot(profileKey: string, petId: unknown): string {
    const folder = profileRoot(profileKey)
    if (!isPetId(petId)) throw codedError('INVALID_PET_ID')
    return path.join(folder, petId)
  }
}

/**
 * The hash stands for manifest and sheet, and `inspect` has just recomputed it, so changed content
 * cannot match an old entry. The time tells a reinstallation of equal content apart.
 */
function signatureOf({ description: { hash, source, installedAt } }: InspectedPet): string {
  return JSON.stringify([hash, source, installedAt])
}

function pendingRecord({ description }: InspectedPet): PetRecord {
  return {
    ...description,
    previewStatus: 'pending',
    idlePreview: { frames: [], fallbackImage: '' },
  }
}

async function unlessMissing<Value>(reading: Promise<Value>): Promise<Value | undefined> {
  try {
    return await reading
  } catch (error) {
    if (publicErrorCode(error, '') !== 'ENOENT') throw error
  }
}
