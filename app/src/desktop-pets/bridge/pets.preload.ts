/** What a trusted workspace page is offered of the desktop pet. */
import { contextBridge } from 'electron'
import { isFloatingBallSupportedPlatform } from '../../floating-ball/settings/platform'
import { ask, subscribe } from '../../lib/messages.preload'
import { CHANGED, CHANNEL, SETTINGS_CHANGED } from '../channels'
import type { DesktopPetState, PetState } from '../records'

export function offerDesktopPets() {
  if (!isFloatingBallSupportedPlatform(process.platform)) return
  contextBridge.exposeInMainWorld('orvoDesktopPets', {
    apiVersion: 1,
    settingsApiVersion: 2,
    taskLifecycleApiVersion: 1,
    invoke: (method: string, value: unknown) => ask(CHANNEL, { method, value }),
    subscribe: (listener: (state: PetState) => void) => subscribe(CHANGED, listener),
    subscribeSettings: (listener: (state: DesktopPetState) => void) =>
      subscribe(SETTINGS_CHANGED, listener),
  })
}
