/** What the user chooses about the pet: which one, how large, shown or not, or the plain ball again. */
import { createHash } from 'node:crypto'
import { refusal } from '../../floating-ball/records'
import { codedError } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import { validSize } from '../pet-size'
import type { PetAsset } from '../records'
import { desktopPet, writeError } from '../replies'
import { type Mutation, type Mutator, petMutation, settingsWrite } from './mutation'
import type { Pets } from './pets'

/**
 * Un-collapses the pet and switches the ball on. `selectDesktopPet` leaves these fields out, so
 * choosing on the settings page changes neither.
 */
const SHOWN = { petCollapsed: false, enabled: true }
const CHECKSUM = /^sha256:[0-9a-f]{64}$/
const HASH_SLICE_BYTES = 2 * 1024 * 1024

export function offerChoices(pets: Pets) {
  const { ball, held, store } = pets

  return {
    async setDesktopPetVisible({ visible, expectedRevision }: Fields) {
      if (typeof visible !== 'boolean') return writeError('UNKNOWN')
      const mutator = visible ? show : () => ({ fields: { petCollapsed: true } })
      // Hiding passes `reveal: false`, so it does not end "hidden until restart". `visible` goes
      // along as the result to be checked: `commit` undoes the write if the pet's state afterwards
      // differs from it.
      return settingsWrite(pets, mutator, { expectedRevision, visible, reveal: visible })
    },

    async setDesktopPetSize({ sizePx, expectedRevision, visible }: Fields) {
      if (!validSize(sizePx)) return writeError('OUT_OF_RANGE')
      const options = { expectedRevision, visible, reveal: false }
      return settingsWrite(pets, () => ({ fields: { petSizePx: sizePx } }), options)
    },

    async selectDesktopPet({ petId, expectedRevision, visible }: Fields) {
      if (typeof petId !== 'string') return writeError('NOT_AVAILABLE')
      // Advances at once and not when the queued write gets its turn, so a channel default that is
      // still being installed can notice the choice and give way.
      held.petSelectionIntentRevision++
      // The load runs inside the ball's queue. If it rejects, `petMutation` answers with the
      // error's code and nothing is written.
      const select: Mutator = async key => chosen(await store().load(key, petId))
      return settingsWrite(pets, select, { expectedRevision, visible, reveal: false })
    },

    async installPresetDesktopPet(bytes: Buffer, request: Fields) {
      held.petSelectionIntentRevision++
      const { petId: catalogId, expectedRevision } = request
      // `CHECKSUM` accepts lower-case hex only and `digest('hex')` yields lower case, so the
      // letters are folded before both comparisons.
      const checksum = textOf(request.assetChecksum).toLowerCase()
      if (typeof catalogId !== 'string' || !CHECKSUM.test(checksum))
        return writeError('ASSET_LOAD_FAILED')
      const install: Mutator = async key =>
        chosen(await installPreset(pets, key, bytes, { catalogId, checksum }), SHOWN)
      // `reveal` is left out, and `commit` takes that as true: installing a preset also ends
      // "hidden until restart".
      return settingsWrite(pets, install, { expectedRevision })
    },

    selectPet(petId: unknown) {
      held.petSelectionIntentRevision++
      return petMutation(pets, async key => chosen(await store().load(key, petId), SHOWN))
    },

    /** A `legacy` package needs no action but `idle`. */
    installPet(bytes: Buffer, options: { legacy?: boolean; expectedRevision?: unknown } = {}) {
      held.petSelectionIntentRevision++
      const install: Mutator = async key => {
        const asset = await store().install(key, bytes, 'generated', { complete: !options.legacy })
        // `registeredPet` makes `commit` advance the inventory revision and is handed back to the
        // caller as `pet`.
        return { ...chosen(asset, SHOWN), registeredPet: desktopPet(asset.record) }
      }
      return petMutation(pets, install, { expectedRevision: options.expectedRevision })
    },

    async setPetCollapsed(petCollapsed: unknown) {
      if (typeof petCollapsed !== 'boolean') return refusal('INVALID_ARGUMENT')
      return petMutation(pets, () => ({ fields: { petCollapsed } }))
    },

    restoreBall({ expectedRevision }: Fields = {}) {
      held.petSelectionIntentRevision++
      // A `selectedPetId` of null, with no asset beside it, tells `commit` to drop the pet that is
      // held for drawing.
      const restore: Mutator = () => ({
        fields: { selectedPetId: null, petCollapsed: false, petSelectionSource: 'user' },
      })
      return petMutation(pets, restore, { expectedRevision })
    },
  }

  // Runs when the write's turn comes, so a full screen or power pause that began after the click
  // still counts. What it throws becomes a refusal in `petMutation`, before anything is written.
  function show(): Mutation {
    if (!held.petAsset || ball.state.powerPauses.size > 0 || ball.rules.isFullscreenSuppressed())
      throw codedError('NOT_AVAILABLE')
    return { fields: SHOWN }
  }
}

function chosen(asset: PetAsset, further: Mutation['fields'] = {}): Mutation {
  return {
    asset,
    fields: { selectedPetId: asset.manifest.id, petSelectionSource: 'user', ...further },
  }
}

/** Nothing of a package is opened before it has the catalogue's checksum. */
export async function installPreset(
  { store }: Pets,
  profileKey: string,
  bytes: Uint8Array,
  { catalogId, checksum }: { catalogId: string; checksum: string },
) {
  const hash = createHash('sha256')
  // Hashing is synchronous, so large packages are cut up: 5 MiB go in as slices of 2, 2 and 1 MiB,
  // and other events get a turn after each. `subarray` stops at the end of the bytes, so the last
  // slice may be short.
  for (let start = 0; start < bytes.length; start += HASH_SLICE_BYTES) {
    hash.update(bytes.subarray(start, start + HASH_SLICE_BYTES))
    await new Promise(setImmediate)
  }
  if (`sha256:${hash.digest('hex')}` !== checksum) throw codedError('ASSET_LOAD_FAILED')
  return store().install(profileKey, bytes, 'preset', { catalogId })
}
