/** Checks what the workspace page says about the account and about the ball's switches. */
import { isPetId } from '../../desktop-pets/pet-id'
import type { ChannelDefaultPet } from '../../desktop-pets/records'
import { CHANNEL_ID, resolveChannelPolicy } from '../../foundation/channel-policy'
import { type Fields, isRecord } from '../../lib/values'
import type { FloatingBallContext, Overrides } from '../records'
import { validImportActions } from './import-actions'

const SWITCHES = ['enabled', 'autoHideFullscreen', 'screenshotPrompt']
/** A default pet that is offered without naming an install channel is for this one. */
const UNNAMED_OFFER_CHANNEL = 'harbor'

export type SettingsPatch = { [Switch in keyof Overrides]?: boolean }

export function validContext(value: unknown): value is FloatingBallContext {
  if (!isRecord(value)) return false
  const { userId, importActions, channelDefaultPet } = value
  const flags = [value.cloudAvailable, value.defaultEnabled, value.defaultScreenshotPrompt]
  return (
    typeof userId === 'string' &&
    userId.length <= 512 &&
    userId.trim() !== '' &&
    flags.every(flag => typeof flag === 'boolean') &&
    (importActions === undefined || validImportActions(importActions)) &&
    (channelDefaultPet === undefined ||
      channelDefaultPet === null ||
      validChannelDefaultPet(channelDefaultPet))
  )
}

/** The controller's own copy of a valid context, without unknown keys. */
export function storedContext(
  given: FloatingBallContext,
  installChannel: string,
): FloatingBallContext {
  const { cloudAvailable, defaultEnabled, defaultScreenshotPrompt, importActions } = given
  return {
    userId: given.userId.trim(),
    cloudAvailable,
    defaultEnabled,
    defaultScreenshotPrompt,
    channelDefaultPet: offerFor(installChannel, given.channelDefaultPet),
    ...(importActions && { importActions: structuredClone(importActions) }),
  }
}

function offerFor(channelId: string, offer?: ChannelDefaultPet | null): ChannelDefaultPet | null {
  if (!offer || !isOfferFor(channelId, offer.channelId)) return null
  const { catalogId, configVersion, assetChecksum } = offer
  return { channelId, catalogId, configVersion, assetChecksum }
}

/** Whether this install channel takes a default pet that is offered for the named channel. */
export function isOfferFor(installChannel: string, namedChannel: unknown) {
  const hasDefaultPet = resolveChannelPolicy(installChannel).default_pet_enabled
  return hasDefaultPet && (namedChannel ?? UNNAMED_OFFER_CHANNEL) === installChannel
}

export function validChannelDefaultPet(value: unknown): value is ChannelDefaultPet {
  return isRecord(value) && namesCatalogPet(value, value.assetChecksum)
}

/** The fields that a channel's offer and the record of an applied offer share. */
export function namesCatalogPet(
  { channelId, catalogId, configVersion }: Fields,
  checksum: unknown,
) {
  return (
    (channelId === undefined || (typeof channelId === 'string' && CHANNEL_ID.test(channelId))) &&
    isPetId(catalogId) &&
    typeof configVersion === 'string' &&
    configVersion.length >= 1 &&
    configVersion.length <= 128 &&
    typeof checksum === 'string' &&
    /^sha256:[0-9a-f]{64}$/.test(checksum)
  )
}

export function validSettingsPatch(patch: unknown): patch is SettingsPatch {
  const entries = isRecord(patch) ? Object.entries(patch) : []
  return (
    entries.length > 0 &&
    entries.every(([key, value]) => SWITCHES.includes(key) && typeof value === 'boolean')
  )
}
