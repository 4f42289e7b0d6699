/** The content of the ball's settings file: one profile for each account on this device, under a digest of both ids. */
import { createHash } from 'node:crypto'
import { isPetId } from '../../desktop-pets/pet-id'
import { SIZE, validSize } from '../../desktop-pets/pet-size'
import { isRecord } from '../../lib/values'
import type { BallPosition, Overrides } from '../records'
import { namesCatalogPet } from './context'

export const VERSION = 4
/**
 * Typed as unknown so that includes() accepts a version straight from parsed JSON.
 */
export const LEGACY_VERSIONS: unknown[] = [2, 3]
export const MAX_PROFILES = 128
/**
 * Lower-case hex, as deriveProfileKey produces it. The check also keeps names such as '__proto__'
 * from being used as a property of profiles.
 */
const PROFILE_KEY = /^[0-9a-f]{64}$/

export interface AppliedChannelPet {
  channelId?: string
  catalogId: string
  petId: string
  configVersion: string
  assetPackageChecksum: string
  appliedAt: string
}

export interface FloatingBallProfile extends Overrides {
  position: BallPosition | null
  selectedPetId: string | null
  petCollapsed: boolean
  petSizePx: number
  /** Null while nobody has chosen; only then is a channel's default pet offered. */
  petSelectionSource: null | 'channel' | 'user'
  channelPetDefault: AppliedChannelPet | null
}

export interface FloatingBallSettings {
  version: typeof VERSION
  profiles: Record<string, FloatingBallProfile>
}

/**
 * The freeze is shallow, but each value is a primitive or null, so a spread gives a full,
 * changeable copy.
 */
export const DEFAULT_PROFILE: Readonly<FloatingBallProfile> = Object.freeze({
  enabled: null,
  autoHideFullscreen: null,
  screenshotPrompt: null,
  position: null,
  selectedPetId: null,
  petCollapsed: false,
  petSizePx: SIZE.sizePx,
  petSelectionSource: null,
  channelPetDefault: null,
})

/**
 * Must be cloned before use as working settings: both levels are frozen, and structuredClone
 * returns unfrozen objects.
 */
export const DEFAULT_SETTINGS: Readonly<FloatingBallSettings> = Object.freeze({
  version: VERSION,
  profiles: Object.freeze({}),
})

/**
 * The NUL between the ids keeps 'ab' with 'c' apart from 'a' with 'bc'. A blank id gives null,
 * which readProfile answers with the defaults.
 */
export function deriveProfileKey(userId: string, deviceId: string): string | null {
  const [user, device] = [userId.trim(), deviceId.trim()]
  return user && device ? createHash('sha256').update(`${user}\0${device}`).digest('hex') : null
}

/** A copy of the profile, or of the default one. */
export function readProfile(
  settings: FloatingBallSettings | null,
  key: string | null,
): FloatingBallProfile {
  // A null or malformed key, missing settings and an unknown account all lead to the defaults, and
  // no entry is created.
  const stored = key && PROFILE_KEY.test(key) ? settings?.profiles[key] : undefined
  return stored ? structuredClone(stored) : { ...DEFAULT_PROFILE }
}

/** The profile itself, inside settings that are being changed. */
export function ensureProfile(settings: FloatingBallSettings, key: string): FloatingBallProfile {
  // Inside a store update this throw is caught and becomes an INVALID_ARGUMENT refusal.
  if (!PROFILE_KEY.test(key)) throw new TypeError('invalid profile key')
  // No count is checked here. A 129th profile is refused when the store passes the changed
  // settings through acceptSettings.
  settings.profiles[key] ??= { ...DEFAULT_PROFILE }
  return settings.profiles[key]
}

/**
 * For loading, where unacceptable content gives way to the defaults. The store checks changes with
 * acceptSettings instead, so that a bad change is refused and does not reset everybody.
 */
export function normalizeFloatingBallSettings(value: unknown): FloatingBallSettings {
  return acceptSettings(value) ?? structuredClone(DEFAULT_SETTINGS)
}

/** The settings in their normal form. Undefined when any piece is unacceptable: there is no partial repair. */
export function acceptSettings(value: unknown): FloatingBallSettings | undefined {
  if (!isRecord(value) || !isRecord(value.profiles)) return
  const isLegacy = LEGACY_VERSIONS.includes(value.version)
  const entries = Object.entries(value.profiles)
  if ((!isLegacy && value.version !== VERSION) || entries.length > MAX_PROFILES) return

  const profiles: FloatingBallSettings['profiles'] = {}
  for (const [key, stored] of entries) {
    // One bad key or profile rejects the whole file.
    const profile = PROFILE_KEY.test(key) && acceptProfile(stored, isLegacy)
    if (!profile) return
    profiles[key] = profile
  }
  // Legacy content leaves here with the current version, so the next write upgrades the file.
  return { version: VERSION, profiles }
}

function acceptProfile(value: unknown, isLegacy: boolean): FloatingBallProfile | undefined {
  if (!isRecord(value)) return
  // Defaults replace undefined only. enabled, screenshotPrompt and position have none, so a
  // profile that lacks one of them is refused, while null is accepted.
  const { enabled, screenshotPrompt, autoHideFullscreen = null, selectedPetId = null } = value
  const { petCollapsed = false, petSelectionSource = 'user', channelPetDefault = null } = value
  // An older file cannot tell an untouched ball from the user's choice to have the ball back.
  const source = isLegacy ? 'user' : petSelectionSource
  // Null means that no position is stored; undefined means that the stored one is unacceptable.
  const position = value.position === null ? null : acceptPosition(value.position)
  if (!isOverride(enabled) || !isOverride(autoHideFullscreen) || !isOverride(screenshotPrompt))
    return
  if (position === undefined || typeof petCollapsed !== 'boolean') return
  if (selectedPetId !== null && !isPetId(selectedPetId)) return
  if (source !== null && source !== 'channel' && source !== 'user') return
  if (channelPetDefault !== null && !isAppliedChannelPet(channelPetDefault)) return
  // Built field by field, which drops unknown keys. An unacceptable size falls back to the default
  // size instead of refusing the profile.
  return {
    enabled,
    autoHideFullscreen,
    screenshotPrompt,
    position,
    selectedPetId,
    petCollapsed,
    petSizePx: validSize(value.petSizePx) ? value.petSizePx : SIZE.sizePx,
    petSelectionSource: source,
    channelPetDefault: structuredClone(channelPetDefault),
  }
}

function acceptPosition(value: unknown): BallPosition | undefined {
  if (!isRecord(value)) return
  const { displayId, edge, xRatio, yRatio } = value
  if (typeof displayId !== 'string' || !displayId || !isRatio(yRatio)) return
  if (edge !== 'left' && edge !== 'right') return
  // An absent xRatio stays absent, and is not stored as undefined.
  if (xRatio === undefined) return { displayId, edge, yRatio }
  return isRatio(xRatio) ? { displayId, edge, xRatio, yRatio } : undefined
}

function isAppliedChannelPet(value: unknown): value is AppliedChannelPet {
  return (
    isRecord(value) &&
    namesCatalogPet(value, value.assetPackageChecksum) &&
    isPetId(value.petId) &&
    typeof value.appliedAt === 'string' &&
    !Number.isNaN(Date.parse(value.appliedAt))
  )
}

const isOverride = (value: unknown) => value === null || typeof value === 'boolean'
/**
 * Both ends count as valid; NaN fails the comparisons.
 */
const isRatio = (value: unknown): value is number =>
  typeof value === 'number' && value >= 0 && value <= 1
