/** Holds generated packages that have been checked, until a page or an agent has them installed. */
import { randomUUID } from 'node:crypto'
import { refusal } from '../../floating-ball/records'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import type { DesktopPet, SettingsReply } from '../records'
import { desktopPet, writeError } from '../replies'
import { type Mutator, settingsWrite } from './mutation'
import type { Pets } from './pets'

/**
 * A fifth package pushes out the oldest.
 */
const MAX_STAGED = 4
/**
 * Half an hour, measured with performance.now(), so a change of the system clock neither shortens
 * nor extends it. Expiry is checked at installation; no timer removes the entry.
 */
const STAGED_LIFETIME_MS = 30 * 60_000
/**
 * A request must repeat these fields exactly as they were staged; the reference alone is not
 * enough.
 */
const IDENTIFYING_FIELDS = ['id', 'source', 'assetVersion', 'assetChecksum'] as const

interface StagedPet {
  bytes: Buffer
  pet: DesktopPet
  epoch: number
  expires: number
}

export function stagePets(pets: Pets) {
  const { ball, held, store } = pets
  /** By their references, the oldest first. */
  const pendingPets = new Map<unknown, StagedPet>()

  return {
    previewPet,
    registerUserDesktopPet,
    registerGeneratedPet,
    dropStagedPets: () => pendingPets.clear(),
  }

  /** Rejects with the code of a package's fault. */
  async function previewPet(given: Uint8Array) {
    // Taken before the first await, so that a change of context during the check can be noticed
    // afterwards.
    const epoch = held.petContextEpoch
    if (!ball.rules.contextAvailable()) return refusal('DISABLED')
    // A copy: if the caller reuses its array later, the bytes to be installed are still the ones
    // that were checked.
    const bytes = Buffer.from(given)
    const preview = await store().preview(bytes)
    if (held.petContextEpoch !== epoch) return refusal('STALE')

    const { manifest, idlePreview, visualBounds, hash } = preview
    const { id: petId, displayName: name, description } = manifest
    const pet = {
      ...desktopPet({
        petId,
        name,
        description,
        source: 'generated',
        idlePreview,
        visualBounds,
        hash,
      }),
      assetManifest: `orvo-pet:staged:${randomUUID()}`,
    }
    // A Map keeps the order of insertion, so its first key is the oldest reference.
    if (pendingPets.size >= MAX_STAGED) pendingPets.delete(pendingPets.keys().next().value)
    const expires = performance.now() + STAGED_LIFETIME_MS
    pendingPets.set(pet.assetManifest, { bytes, pet, epoch, expires })
    return { ok: true as const, value: { ...preview, pet } }
  }

  /** Installs the pet without selecting it. Its package stays here, so that a repeated request succeeds too. */
  function registerUserDesktopPet(given: Fields | DesktopPet) {
    // The entry is looked up when the mutator runs, not when the request arrives, so a package
    // that was dropped or has expired by then is refused.
    const install: Mutator = async profileKey => {
      const staged = pendingPets.get(given.assetManifest)
      // An unknown reference fails at the first comparison, because undefined equals no epoch; the
      // later lines can therefore rely on an entry.
      const isValid =
        staged?.epoch === held.petContextEpoch &&
        performance.now() < staged.expires &&
        IDENTIFYING_FIELDS.every(name => given[name] === staged.pet[name])
      if (!isValid) throw codedError('NOT_AVAILABLE')
      const asset = await store().install(profileKey, staged.bytes, 'generated', { complete: true })
      return { registeredPet: desktopPet(asset.record) }
    }
    return settingsWrite(pets, install, { reveal: false })
  }

  // Goes through the same staging and the same checks as a page's request. A package that fails
  // its check becomes an error reply instead of a rejection.
  async function registerGeneratedPet(bytes: Uint8Array): Promise<SettingsReply> {
    const epoch = held.petContextEpoch
    const staged = await previewPet(bytes).catch(error =>
      refusal(publicErrorCode(error, 'UNKNOWN')),
    )
    const pet = staged.ok ? staged.value.pet : undefined
    const reply = staged.ok
      ? await registerUserDesktopPet(staged.value.pet)
      : writeError(staged.code)
    // The context changed while this ran: the caller still gets its reply, but the result is not
    // reported under the new context.
    if (held.petContextEpoch !== epoch) return reply
    ball.report({
      page: 'pet_setting_page',
      action: 'act',
      arrt: 'create_pet_result',
      result: reply.succ ? 'success' : 'fail',
      pet_id: pet?.id ?? '',
      pet_name: pet?.name ?? '',
      pet_source: 'user',
      fail_reason: reply.succ ? '' : reply.error.code,
    })
    return reply
  }
}
