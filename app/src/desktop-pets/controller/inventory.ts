/** Lists the profile's installed pets. What may have to decode for long stays out of the ball's queue. */
import { refusal } from '../../floating-ball/records'
import { steadyNow } from '../../lib/clock'
import { publicErrorCode } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { isPetId } from '../pet-id'
import type { DesktopPet, PetAsset } from '../records'
import { desktopPet, writeError } from '../replies'
import { captureContext, type Pets } from './pets'

/** The time for which a page waits for a preview. */
const LATE_PREVIEW_MS = 30_000

export function offerInventory(pets: Pets) {
  const { ball, held, store } = pets
  // Keyed by the asset object and not by the pet's id, so a pet that is loaded as a new object can
  // be announced again. The weak set does not keep dropped assets in memory.
  const announcedPreviews = new WeakSet<PetAsset>()
  const revision = () => pets.getDesktopPetState().revision

  return {
    listPets,
    getDesktopPetPreview,
    listDesktopPets: (source: DesktopPet['source'] = 'user') => listDesktopPetInventory({}, source),
    listAllDesktopPets: (request: Fields = {}) => listDesktopPetInventory(request),
  }

  async function listPets({ progressive = false } = {}) {
    const { profileKey } = ball.state
    if (!profileKey || !ball.rules.supported) return refusal('DISABLED')
    try {
      const records = await store().list(profileKey, { progressive })
      // The account can change while the store is read. Without this check, one profile's pets
      // would be marked with another profile's selection.
      if (ball.state.profileKey !== profileKey) return refusal('STALE')
      const { selectedPetId } = ball.rules.profile()
      const value = records.map(pet => ({ ...pet, isSelected: pet.petId === selectedPetId }))
      return { ok: true as const, value }
    } catch {
      return refusal('UNAVAILABLE')
    }
  }

  async function listDesktopPetInventory(request: Fields, source?: DesktopPet['source']) {
    // Taken at the call, before any waiting in the queue. If the account changes before `read`
    // gets its turn, the epochs differ and the listing is refused.
    const contextEpoch = held.petContextEpoch
    const progressive = request.progressive === true
    if (progressive && request.contextEpoch !== contextEpoch) return writeError('NOT_AVAILABLE')
    // A progressive listing runs beside the queue and must therefore name the current epoch
    // itself; any other waits for the writes ahead of it.
    return progressive ? read() : ball.transitions.run(read)

    async function read() {
      if (held.petContextEpoch !== contextEpoch) return writeError('NOT_AVAILABLE')
      const noted = revision()
      const listed = await listPets({ progressive })
      // `listPets` answers DISABLED both without a profile and on an unsupported system; the
      // second case gets its own code here.
      if (!listed.ok) return writeError(ball.rules.supported ? listed.code : 'NOT_SUPPORTED')
      // The reply carries the revision noted before the listing, which a page can send back as
      // `expectedRevision`. It is given out only if nothing moved meanwhile, so the pets and the
      // revision belong together.
      if (revision() !== noted) return writeError('REVISION_CONFLICT')
      if (ball.state.disposed || held.petContextEpoch !== contextEpoch)
        return writeError('NOT_AVAILABLE')
      return {
        pets: listed.value.map(desktopPet).filter(pet => !source || pet.source === source),
        revision: noted,
        ...(progressive && { contextEpoch }),
      }
    }
  }

  async function getDesktopPetPreview({ petId, contextEpoch }: Fields) {
    const { profileKey, epoch, isCurrent } = captureContext(pets)
    // Checked before the load and again after it, since an account change or the quit can fall in
    // between.
    const isAvailable = () => isCurrent() && ball.rules.ballAvailable()
    if (!profileKey || !isAvailable() || contextEpoch !== epoch || !isPetId(petId))
      return writeError('NOT_AVAILABLE')
    const startedAt = steadyNow()
    try {
      const asset = await store().load(profileKey, petId)
      if (!isAvailable()) return writeError('NOT_AVAILABLE')
      // A load of 29,999 ms is answered in time and needs nothing more. After 31,000 ms the page
      // has stopped waiting, so the reply alone would not reach it.
      if (steadyNow() - startedAt >= LATE_PREVIEW_MS) announceLatePreview(asset)
      return { pet: desktopPet(asset.record), contextEpoch: epoch }
    } catch (error) {
      const code = publicErrorCode(error, 'UNKNOWN')
      ball.log(
        `pet_preview_failed pet_id=${JSON.stringify(petId)} code=${code} duration_ms=${steadyNow() - startedAt}`,
      )
      return writeError(code)
    }
  }

  /** A new revision makes the page ask again; by now the pet is decoded, and its preview comes at once. */
  function announceLatePreview(asset: PetAsset) {
    // The announcement makes the page ask again. Without this check, a second slow load of the
    // same asset would advance the revision once more.
    if (announcedPreviews.has(asset)) return
    announcedPreviews.add(asset)
    held.inventoryRevision++
    ball.broadcast()
  }
}
