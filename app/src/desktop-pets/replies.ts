/** Turns the store's records and error codes into what the settings pages see. */
import { CELL, FORMAT } from './package/manifest'
import type { DesktopPet, PetRecord, SettingsFailure } from './records'

export const ERROR_CODES = Object.freeze([
  'NOT_SUPPORTED',
  'NOT_AVAILABLE',
  'OUT_OF_RANGE',
  'REVISION_CONFLICT',
  'ASSET_LOAD_FAILED',
  'UNKNOWN',
])

/**
 * Exact codes that mean the pet itself can't be had. INVALID_PET_ID belongs here because the
 * pattern below matches PET_ID only when CONFLICT follows it.
 */
const UNAVAILABLE_CODES = ['DISABLED', 'UNAVAILABLE', 'ENOENT', 'STALE', 'INVALID_PET_ID']
const ASSET_CODE = /PACKAGE|IMAGE|FRAME|MANIFEST|VISUAL|ACTION|PET_ID_CONFLICT|BACKGROUND/

/** A pet that is only staged has no install time. */
type DescribedPet = Pick<PetRecord, 'petId' | 'name' | 'description' | 'source' | 'hash'> &
  Partial<PetRecord>

/**
 * Optional fields are left out instead of being set to undefined: a staged pet gets no
 * `createdAt`. Without an idle preview, the thumbnail serves as both the single frame and the
 * fallback.
 */
export function desktopPet(record: DescribedPet): DesktopPet {
  const { petId, catalogId, previewStatus, installedAt, thumbnail = '' } = record
  return {
    id: petId,
    source: record.source === 'preset' ? 'preset' : 'user',
    ...(catalogId && { catalogId }),
    name: record.name,
    description: record.description,
    ...(previewStatus && { previewStatus }),
    idlePreview: record.idlePreview ?? { frames: [thumbnail], fallbackImage: thumbnail },
    visualBounds: record.visualBounds ?? { ...CELL },
    assetManifest: `orvo-pet:installed:${petId}`,
    assetVersion: FORMAT,
    assetChecksum: record.hash,
    available: true,
    ...(installedAt && { createdAt: installedAt }),
  }
}

export function writeError(code: unknown): SettingsFailure {
  return { succ: false, error: { code: replyCode(typeof code === 'string' ? code : '') } }
}

/**
 * The first match wins, and a code the pages already know passes unchanged. So ENOENT becomes
 * NOT_AVAILABLE, PET_ID_CONFLICT becomes ASSET_LOAD_FAILED, and a thrown value that is not a
 * string arrives as '' and ends as UNKNOWN.
 */
function replyCode(code: string): string {
  if (ERROR_CODES.includes(code)) return code
  if (UNAVAILABLE_CODES.includes(code)) return 'NOT_AVAILABLE'
  return ASSET_CODE.test(code) ? 'ASSET_LOAD_FAILED' : 'UNKNOWN'
}
