/** What a trusted workspace page is offered of the desktop pet. */
import { contextBridge } from 'electron'
import type { Result } from '../../floating-ball/records'
import { isFloatingBallSupportedPlatform } from '../../floating-ball/settings/platform'
import { ask, subscribe } from '../../lib/messages.preload'
import { CHANGED, CHANNEL, SETTINGS_CHANGED } from '../channels'
import { withPicturesOf } from '../pictures'
import type { DesktopPetState, PetState } from '../records'

/** The last state that has come with the pet's pictures. */
let pictured: PetState | undefined
/** States reach the page in order: while the first state of a new pet fetches its pictures, later states wait. */
let pushes = Promise.resolve()

export function offerDesktopPets() {
  if (!isFloatingBallSupportedPlatform(process.platform)) return
  contextBridge.exposeInMainWorld('orvoDesktopPets', {
    apiVersion: 1,
    settingsApiVersion: 2,
    taskLifecycleApiVersion: 1,
    invoke: (method: string, value: unknown) => ask(CHANNEL, { method, value }),
    subscribe: subscribeToPet,
    subscribeSettings: (listener: (state: DesktopPetState) => void) =>
      subscribe(SETTINGS_CHANGED, listener),
  })
}

function subscribeToPet(listener: (state: PetState) => void) {
  if (typeof listener !== 'function') return () => {}
  let isSubscribed = true
  const stop = subscribe(CHANGED, state => {
    const deliver = async () => {
      const complete = await withPictures(state)
      if (isSubscribed) listener(complete)
    }
    pushes = pushes.then(deliver).catch(() => {}) // the later pushes must still come
  })
  return () => {
    isSubscribed = false
    stop()
  }
}

async function withPictures(state: PetState): Promise<PetState> {
  if (!state.pet) return state
  if (state.pet.hash === pictured?.pet?.hash) return withPicturesOf(pictured, state)
  const answer = (await ask(CHANNEL, { method: 'getState', value: null })) as Result<PetState>
  if (!answer.ok) return state
  pictured = answer.value
  return pictured
}
