/** Gives a profile that has never chosen the default pet of the install channel. Any choice of the user's wins. */
import { isOfferFor } from '../../floating-ball/settings/context'
import { codedError } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { MAX_ARCHIVE } from '../package/limits'
import { desktopPet, writeError } from '../replies'
import { installPreset } from './choices'
import { type Mutation, petMutation } from './mutation'
import type { Pets } from './pets'

/**
 * Returned without an asset or fields when a choice of the user's came first; the page then gets
 * applied: false with this reason.
 */
const GIVES_WAY: Mutation = { skipped: 'USER_PREFERENCE' }

export async function applyChannelDefaultDesktopPet(
  pets: Pets,
  bytes: Uint8Array,
  request: Fields,
) {
  const { ball, held, installChannel } = pets
  // Taken before the mutation starts, so that a choice made while it waits or installs is noticed.
  // Any change of the revision counts, whatever was chosen.
  const intent = held.petSelectionIntentRevision
  const hasUserChosen = () => held.petSelectionIntentRevision !== intent
  // Giving way is still a success: the page gets succ: true with applied: false and the reason.
  // The state is read when the reply is built, so it includes the change just made.
  const reply = (reason: string | undefined) => ({
    succ: true,
    applied: !reason,
    ...(reason && { reason }),
    state: pets.getDesktopPetState(),
  })
  if (!ball.rules.supported) return writeError('NOT_SUPPORTED')
  if (!isOfferFor(installChannel, request.channelId)) return reply('CHANNEL_MISMATCH')

  // The user didn't ask for this pet, and reveal is off for it.
  const result = await petMutation(pets, install, { reveal: false })
  const outcome = !result.ok ? 'failed' : result.skipped ? 'skipped' : 'success'
  const code = result.ok ? (result.skipped ?? 'OK') : result.code
  ball.log(`channel_pet_default outcome=${outcome} code=${code}`)
  return result.ok ? reply(result.skipped) : writeError(result.code)

  async function install(profileKey: string): Promise<Mutation> {
    const { catalogId, configVersion, assetChecksum: checksum, eligible } = requestedOffer()
    // Checked before the install, so that an offer that gives way costs no work.
    if (!eligible || hasUserChosen()) return GIVES_WAY
    if (bytes.length === 0 || bytes.length > MAX_ARCHIVE) throw codedError('ASSET_LOAD_FAILED')

    const asset = await installPreset(pets, profileKey, bytes, { catalogId, checksum })
    // Installing takes time, in which the ball can be disposed or the user can choose. Both are
    // asked again before the pet is selected.
    if (ball.state.disposed) throw codedError('STALE')
    if (hasUserChosen()) return GIVES_WAY
    const { record, manifest } = asset
    // The installed pet must itself be a preset with the offered catalogue id. Otherwise the
    // selection would point at some other pet under the same id.
    if (record.source !== 'preset' || record.catalogId !== catalogId)
      throw codedError('PET_ID_CONFLICT')

    const channelPetDefault = {
      channelId: installChannel,
      catalogId,
      petId: manifest.id,
      configVersion,
      assetPackageChecksum: checksum,
      appliedAt: new Date().toISOString(),
    }
    // Selection, source and the record of the default are handed over in one result, so none of
    // them is set without the others. The source "channel" marks the pet as not chosen by the
    // user.
    return {
      asset,
      registeredPet: desktopPet(record),
      fields: { selectedPetId: manifest.id, petSelectionSource: 'channel', channelPetDefault },
    }
  }

  // The request must match the offer that stands now: a request made for policy revision 7 is
  // stale once the offer has 8. Without an offer it is stale as well. The caller goes on with the
  // returned offer's fields, not with the request's.
  function requestedOffer() {
    const { channelDefaultPet: offer, contextEpoch } = pets.getDesktopPetState()
    const compared = ['policyRevision', 'catalogId', 'assetChecksum'] as const
    const isCurrent =
      offer &&
      request.contextEpoch === contextEpoch &&
      compared.every(name => request[name] === offer[name])
    if (!isCurrent) throw codedError('STALE')
    return offer
  }
}
