/** What the modules of the pet's controller share: the ball that they extend, the pet's state and its packages. */
import type { Ball } from '../../floating-ball/controller/ball'
import type { PetAssetStore } from '../library/asset-store'
import type { ChannelDefaultPet, DesktopPetState, PetAsset, PetState } from '../records'

export interface HeldPetState {
  /** The selected pet, once it is decoded. The selection itself is in the ball's profile. */
  petAsset: PetAsset | null
  /** Why the selected pet could not be restored. */
  petError: string | null
  /** Advances with the account. Work that began in an earlier epoch is dropped. */
  petContextEpoch: number
  channelDefaultPetRevision: number
  /** The channel's default pet as the catalogue last described it, for use without an account. */
  anonymousPetPolicy: ChannelDefaultPet | null
  /** Advances when the user asks for a pet or for the ball, so that a channel's default gives way. */
  petSelectionIntentRevision: number
  inventoryRevision: number
  /** What the last settings state was made of. Emptying it advances the revision. */
  settingsSignature: string
}

export interface Pets {
  ball: Ball
  held: HeldPetState
  installChannel: string
  /** Made on first use: most runs never open a package. */
  store(): PetAssetStore
  getDesktopPetState(): DesktopPetState
  getPetState(): PetState
}

export const initialPetState = (): HeldPetState => ({
  petAsset: null,
  petError: null,
  petContextEpoch: 0,
  channelDefaultPetRevision: 0,
  anonymousPetPolicy: null,
  petSelectionIntentRevision: 0,
  inventoryRevision: 0,
  settingsSignature: '',
})

/** Notes the present profile. `isCurrent` turns false with the account, and at the quit. */
export function captureContext({ ball: { state }, held }: Pets) {
  const { profileKey } = state
  const epoch = held.petContextEpoch
  const isCurrent = () =>
    !state.disposed && state.profileKey === profileKey && held.petContextEpoch === epoch
  return { profileKey, epoch, isCurrent }
}
