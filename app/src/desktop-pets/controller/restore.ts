/** Brings back the pet that the profile selects. */
import { reconcile } from '../../floating-ball/controller/runtime'
import { steadyNow } from '../../lib/clock'
import { publicErrorCode } from '../../lib/coded-error'
import type { PetAsset } from '../records'
import { captureContext, type Pets } from './pets'

/** Returns before the pet is decoded: that can take a minute, and the ball's queue must not wait for it. */
export function restorePet(pets: Pets) {
  const { ball, held } = pets
  held.petAsset = held.petError = null
  const { profileKey, isCurrent } = captureContext(pets)
  const petId = ball.rules.profile().selectedPetId
  if (!petId || !profileKey || !ball.rules.quickChatAvailable()) return
  const startedAt = steadyNow()
  const logOutcome = (outcome: string) =>
    ball.log(
      `pet_restore pet_id=${JSON.stringify(petId)} outcome=${outcome} duration_ms=${steadyNow() - startedAt}`,
    )

  load(profileKey)
    .then(
      asset => ifStillWanted(() => adopt(asset)),
      error => ifStillWanted(() => fail(publicErrorCode(error, 'INVALID_PACKAGE'))),
    )
    .catch(() => ball.log('pet restore unavailable'))

  async function load(key: string) {
    return pets.store().load(key, petId)
  }

  function ifStillWanted(step: () => unknown) {
    const isWanted = () =>
      isCurrent() && ball.rules.profile().selectedPetId === petId && !held.petAsset
    return ball.transitions.run(() => isWanted() && step())
  }

  function adopt(asset: PetAsset) {
    held.petAsset = asset
    held.petError = null
    logOutcome('success')
    return reconcile(ball)
  }

  /** The selection stays: the next start may have more luck. */
  function fail(code: string) {
    held.petError = code
    logOutcome(`failed code=${code}`)
    ball.broadcast()
  }
}
