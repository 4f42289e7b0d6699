/** Builds the two records that pages get: one for the settings pages, a larger one for the pet's own windows. */
import type { Ball } from '../../floating-ball/controller/ball'
import { resolveChannelPolicy } from '../../foundation/channel-policy'
import { petLayout } from '../package/geometry'
import { SIZE } from '../pet-size'
import type { DesktopPetState, PetAsset, PetLayout, PetPresentation, PetState } from '../records'
import { desktopPet } from '../replies'
import type { HeldPetState } from './pets'

/**
 * The returned functions share the revision, its time and the layout cache; the signature they
 * compare with lives in held.
 */
export function publishPetState(
  { state, rules }: Ball,
  held: HeldPetState,
  installChannel: string,
  presentation: () => PetPresentation,
) {
  // Worked out once, when the publisher is built. On a channel without a default pet the field
  // channelDefaultPet is left out altogether, not sent as null.
  const hasChannelDefault = resolveChannelPolicy(installChannel).default_pet_enabled
  // Above every revision of an earlier run, which a page may still hold.
  let settingsRevision = Date.now() * 1000
  let settingsUpdatedAt = ''
  // The last layout drawn, matched by the identity of the asset object and by size, so that
  // repeated reads don't compute it again.
  let layoutCache: { asset: PetAsset; size: number; layout: PetLayout } | undefined

  return { getDesktopPetState, getPetState }

  function getDesktopPetState(): DesktopPetState {
    const { petAsset, petError, petContextEpoch, inventoryRevision } = held
    const { petCollapsed, petSizePx, enabled } = rules.profile()
    const shown = {
      available: rules.ballAvailable(),
      selectedPetId: petAsset?.record.petId ?? null,
      selectedPet: petAsset && desktopPet(petAsset.record),
      visible: !!petAsset && !petCollapsed && isBallOnScreen(),
      ...SIZE,
      sizePx: petSizePx,
      contextEpoch: petContextEpoch,
      errorCode: petError,
      ...(hasChannelDefault && { channelDefaultPet: channelDefaultPetState() }),
    }
    // The pet counts by its hash alone, which keeps its pictures out of the string. The entries
    // after the first are not part of this record, but a change in one of them raises the revision
    // too.
    const signature = JSON.stringify([
      { ...shown, selectedPet: petAsset?.record.hash },
      inventoryRevision,
      petCollapsed,
      shown.available && enabled !== false,
      state.hiddenUntilRestart,
    ])
    // Two reads with no change between them carry the same revision and time; if the pet is
    // collapsed in between, the second revision is higher by 1.
    if (signature !== held.settingsSignature) {
      held.settingsSignature = signature
      settingsRevision++
      settingsUpdatedAt = new Date().toISOString()
    }
    return { ...shown, revision: settingsRevision, updatedAt: settingsUpdatedAt }
  }

  // The presentation is spread last, so its fields win over earlier ones of the same name.
  function getPetState(): PetState {
    const settings = getDesktopPetState()
    return {
      supported: rules.supported,
      ...settings,
      collapsed: rules.profile().petCollapsed,
      pet: drawnPet(settings.sizePx),
      ...presentation(),
    }
  }

  function isBallOnScreen() {
    return (
      rules.runtimeEnabled() &&
      state.runtimeStatus === 'ready' &&
      !rules.isFullscreenSuppressed() &&
      state.powerPauses.size === 0
    )
  }

  function channelDefaultPetState() {
    // Once there is a context, only its own descriptor counts: if it has none, the anonymous
    // policy does not step in.
    const descriptor = state.context ? state.context.channelDefaultPet : held.anonymousPetPolicy
    if (!descriptor) return null
    const { petSelectionSource, channelPetDefault, selectedPetId } = rules.profile()
    const hasNeverChosen = !petSelectionSource && !channelPetDefault && !selectedPetId
    return {
      ...descriptor,
      policyRevision: held.channelDefaultPetRevision,
      eligible: !state.disposed && rules.ballAvailable() && hasNeverChosen,
    }
  }

  function drawnPet(size: number): PetState['pet'] {
    const asset = held.petAsset
    if (!asset) {
      // Without this the cache would keep the removed pet in memory.
      layoutCache = undefined
      return null
    }
    if (layoutCache?.asset !== asset || layoutCache.size !== size)
      layoutCache = { asset, size, layout: petLayout(asset.geometry, size) }
    const { layout } = layoutCache
    return { ...asset.record, manifest: asset.manifest, layout, hitShape: layout.hitShape }
  }
}
