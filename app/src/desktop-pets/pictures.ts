/** The pet's pictures are most of its state, by megabytes. Pushes go without them; the workspace's bridge script adds them. */
import type { IdlePreview, PetState } from './records'

const NO_PICTURES: IdlePreview = { frames: [], fallbackImage: '' }

export function withoutPictures(state: PetState): PetState {
  const { pet, selectedPet } = state
  return {
    ...state,
    pet: pet && { ...pet, thumbnail: undefined, idlePreview: NO_PICTURES },
    selectedPet: selectedPet && { ...selectedPet, idlePreview: NO_PICTURES },
  }
}

/** `pictured` is an earlier or later state of the same pet. */
export function withPicturesOf(pictured: PetState, state: PetState): PetState {
  const { pet, selectedPet } = state
  if (!pet || !selectedPet || !pictured.pet || !pictured.selectedPet) return state
  const { thumbnail, idlePreview } = pictured.pet
  return {
    ...state,
    pet: { ...pet, thumbnail, idlePreview },
    selectedPet: { ...selectedPet, idlePreview: pictured.selectedPet.idlePreview },
  }
}
