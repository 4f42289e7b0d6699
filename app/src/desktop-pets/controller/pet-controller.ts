/** The pet's half of the floating ball's controller. It follows the ball's account and shares the ball's queue. */
import type { PetSide } from '../../floating-ball/contracts'
import type { Ball } from '../../floating-ball/controller/ball'
import { refusal } from '../../floating-ball/records'
import { CHANNEL_POLICY_VERSION, resolveChannelPolicy } from '../../foundation/channel-policy'
import type { Lazy } from '../../lib/lazy'
import type { Sender } from '../../lib/message-handlers'
import type { Fields } from '../../lib/values'
import { createAnonymousPetPolling } from '../channel-default/polling'
import type { PetImageDecoder } from '../decoder/image-decoder'
import type { PetAssetStore } from '../library/asset-store'
import { sheetMimeType } from '../package/manifest'
import type { LoadedDefaultPet, PetState } from '../records'
import { applyChannelDefaultDesktopPet } from './channel-default'
import { offerChoices } from './choices'
import { offerInventory } from './inventory'
import { initialPetState, type Pets } from './pets'
import { publishPetState } from './published-state'
import { restorePet } from './restore'
import { stagePets } from './staging'
import { presentTasks } from './tasks'

export interface PetControllerOptions {
  petRoot: string
  installChannel: string
  petStore(): PetAssetStore
  /**
   * `ifMade` gives the decoder only if one exists already, so resetting or quitting does not
   * create one.
   */
  petDecoder: Pick<Lazy<Pick<PetImageDecoder, 'reset' | 'dispose'>>, 'ifMade'>
  loadAnonymousPet(signal: AbortSignal): Promise<LoadedDefaultPet | null>
  onPetChanged(state: PetState): void
  onPetContextChanged(): void
  onPetPublisherGone(senderId: number): void
}

export type PetController = ReturnType<typeof createPetController>

export function createPetController(ball: Ball, options: PetControllerOptions) {
  const { state, rules } = ball
  const { installChannel, petDecoder } = options
  // One object shared by all the modules below. Its fields are changed in place; replacing the
  // object would leave the modules with different states.
  const held = initialPetState()
  const tasks = presentTasks(ball, held, options.petRoot)
  const published = publishPetState(ball, held, installChannel, tasks.presentation)
  const pets: Pets = { ball, held, installChannel, store: options.petStore, ...published }
  const choices = offerChoices(pets)
  // `dropStagedPets` is kept out of the returned controller, since only `dropWork` calls it.
  const { dropStagedPets, ...staging } = stagePets(pets)
  const applyDefault = (bytes: Uint8Array, request: Fields) =>
    applyChannelDefaultDesktopPet(pets, bytes, request)
  const { refreshAnonymousPet, cancelAnonymousPet } = createAnonymousPetPolling({
    installChannel,
    loadAnonymousPet: options.loadAnonymousPet,
    isAnonymous: rules.anonymousAvailable,
    profile: rules.profile,
    contextEpoch: () => held.petContextEpoch,
    adopt(descriptor) {
      held.anonymousPetPolicy = descriptor
      // Returns the revision after the advance: from 3, both the held value and the result are 4.
      return ++held.channelDefaultPetRevision
    },
    apply: applyDefault,
    log: ball.log,
  })

  const side: PetSide = {
    ...tasks.cardCallbacks,
    getPetState: published.getPetState,
    onPetChanged: options.onPetChanged,
    onPetPublisherGone: options.onPetPublisherGone,
    onPetCollapse: () => choices.setPetCollapsed(true),
    onPetRestoreBall: () => choices.restoreBall(),

    // The image comes from the held asset, so it is refused while no pet is decoded, even if the
    // profile names one.
    onPetImage() {
      if (!held.petAsset) return refusal('NOT_FOUND')
      const { bytes, manifest } = held.petAsset
      return { ok: true, value: { bytes, manifest, mimeType: sheetMimeType(manifest) } }
    },

    endContext() {
      // Advances first, so that work still under way finds its epoch outdated from here on and
      // does not put its result into the next account.
      held.petContextEpoch++
      held.petAsset = held.petError = null
      dropWork()
      petDecoder.ifMade()?.reset()
      options.onPetContextChanged()
      return tasks.whenWritten() // the same account may come back and read its file
    },

    enterAccount(previous, next) {
      cancelAnonymousPet()
      // Without a previous context this is true, so the first sign-in restores tasks and pet like
      // a change of user.
      const isAnotherUser = previous?.userId !== next.userId
      // Compared as text, because two contexts can carry equal offers in different objects. A
      // missing offer counts as null.
      const [offered, offer] = [previous, next].map(context =>
        JSON.stringify(context?.channelDefaultPet ?? null),
      )
      if (isAnotherUser || offered !== offer) held.channelDefaultPetRevision++
      if (isAnotherUser && state.profileKey) tasks.restore(state.profileKey)
      // True only when the cloud turns from unavailable to available. A context that had it
      // before, for the same user, does not load the pet again.
      const isCloudBack = next.cloudAvailable && !previous?.cloudAvailable
      if (isAnotherUser || isCloudBack) restorePet(pets)
    },

    enterAnonymous() {
      tasks.reset()
      restorePet(pets)
      // Not awaited: entering does not wait for the catalogue's answer.
      void refreshAnonymousPet()
    },

    dispose() {
      // Work is dropped before the decoder goes. The result lets the caller wait until the task
      // file is written.
      dropWork()
      tasks.dispose()
      petDecoder.ifMade()?.dispose()
      return tasks.whenWritten()
    },
  }

  return {
    side,
    ...published,
    ...choices,
    ...offerInventory(pets),
    ...staging,
    applyChannelDefaultDesktopPet: applyDefault,
    updatePetStatus: tasks.updatePetStatus,
    deletePetTasks: tasks.deletePetTasks,
    // Without windows there is no pet page that could have sent anything, so the answer is false.
    isPetSender: (sender: Sender) => ball.windows()?.isPetSender(sender) ?? false,

    getDesktopPetSettingsCapability: () => ({
      supported: rules.supported,
      capabilityVersion: '2',
      installChannel,
      channelPolicyVersion: CHANNEL_POLICY_VERSION,
      channelDefaultPetSupported:
        rules.supported && resolveChannelPolicy(installChannel).default_pet_enabled,
      ...(!rules.supported && { reason: 'NOT_SUPPORTED' }),
    }),
  }

  // Shared by the account's end and the quit. It leaves `held` alone, which is why `endContext`
  // clears the asset and the error itself.
  function dropWork() {
    cancelAnonymousPet()
    dropStagedPets()
  }
}
