/** The one way in which pet settings are written: in the ball's queue, and undone when the ball cannot show the result. */
import { writeProfile } from '../../floating-ball/controller/preferences'
import { reconcile } from '../../floating-ball/controller/runtime'
import { type Refusal, refusal } from '../../floating-ball/records'
import type { FloatingBallProfile } from '../../floating-ball/settings/profiles'
import { publicErrorCode } from '../../lib/coded-error'
import type { DesktopPet, PetAsset, PetState, SettingsReply } from '../records'
import { writeError } from '../replies'
import { captureContext, type Pets } from './pets'

/**
 * Takes one of three courses in `petMutation`: `skipped` ends it unchanged, `fields` are written
 * by `commit`, and without either only the inventory revision advances.
 */
export interface Mutation {
  fields?: Partial<FloatingBallProfile>
  /** Becomes the pet that is drawn. */
  asset?: PetAsset
  registeredPet?: DesktopPet
  /** The reason for changing nothing. */
  skipped?: string
}

/**
 * Called inside the ball's queue with the profile key noted at the request. It may throw a coded
 * error to refuse, as nothing has been written by then.
 */
export type Mutator = (profileKey: string) => Mutation | Promise<Mutation>

export interface MutationOptions {
  /** The revision that the page saw last. */
  expectedRevision?: unknown
  /** Ends "hidden until restart". */
  reveal?: boolean
  /** What the pet must be afterwards. */
  visible?: unknown
}

export type MutationResult =
  { ok: true; value: PetState; pet?: DesktopPet; skipped?: string } | Refusal

export function petMutation(
  pets: Pets,
  mutator: Mutator,
  options: MutationOptions = {},
): Promise<MutationResult> {
  const { ball, held } = pets
  // Noted at the call, while the checks run when the queue gets there. A write whose account has
  // left in the meantime is refused and does not reach the next account's profile.
  const { profileKey, isCurrent } = captureContext(pets)

  return ball.transitions.run(async () => {
    if (!profileKey || !isCurrent() || !ball.rules.ballAvailable()) return refusal('DISABLED')
    const { expectedRevision } = options
    // Compared within the queue, so two writes that both name revision 7 cannot both pass: the
    // first moves the revision on and the second gets REVISION_CONFLICT. Without an expected
    // revision the check is left out.
    if (expectedRevision !== undefined && expectedRevision !== pets.getDesktopPetState().revision)
      return refusal('REVISION_CONFLICT')
    try {
      const mutation = await mutator(profileKey)
      const { skipped, registeredPet } = mutation
      if (skipped) return { ok: true, value: pets.getPetState(), skipped }
      if (mutation.fields) {
        const failure = await commit(pets, profileKey, mutation, options)
        if (failure) return failure
      } else {
        held.inventoryRevision++
        ball.broadcast()
      }
      return { ok: true, value: pets.getPetState(), ...(registeredPet && { pet: registeredPet }) }
    } catch (error) {
      return refusal(publicErrorCode(error, 'INVALID_PACKAGE'))
    }
  })
}

/** A mutation that answers in the form of the settings pages. */
export async function settingsWrite(
  pets: Pets,
  mutator: Mutator,
  options: MutationOptions,
): Promise<SettingsReply> {
  if (!pets.ball.rules.supported) return writeError('NOT_SUPPORTED')
  const result = await petMutation(pets, mutator, options)
  if (!result.ok) return writeError(result.code)
  return { succ: true, state: pets.getDesktopPetState(), ...(result.pet && { pet: result.pet }) }
}

async function commit(
  pets: Pets,
  profileKey: string,
  { fields = {}, asset, registeredPet }: Mutation,
  { reveal = true, visible }: MutationOptions,
): Promise<Refusal | undefined> {
  const { ball, held } = pets
  // Must come before the write, because it copies the old values of just those fields that are
  // about to change.
  const rollBack = prepareRollback(pets, profileKey, Object.keys(fields))
  const written = await writeProfile(ball, profileKey, fields)
  if (!written.ok) return written

  // Advances the revision even if the new values equal the old ones, so an `expectedRevision` from
  // before this write no longer matches.
  held.settingsSignature = ''
  if (reveal) ball.state.hiddenUntilRestart = false
  if (registeredPet) held.inventoryRevision++
  // A change of size or visibility brings neither an asset nor a null selection, and so leaves the
  // drawn pet and its error as they are.
  if (asset || fields.selectedPetId === null) {
    held.petAsset = asset ?? null
    held.petError = null
  }

  const shown = await reconcile(ball)
  if (!shown.ok) return rollBack(shown)
  // Asked with `visible: true`, a write that leaves the pet hidden is undone and answered with
  // NOT_AVAILABLE. Undefined means that either outcome will do.
  const isAsAsked = visible === undefined || visible === pets.getDesktopPetState().visible
  return isAsAsked ? undefined : rollBack(refusal('NOT_AVAILABLE'))
}

function prepareRollback({ ball, held }: Pets, profileKey: string, names: string[]) {
  const { petAsset, petError } = held
  const { hiddenUntilRestart } = ball.state
  const fields = Object.entries(ball.rules.profile()).filter(([name]) => names.includes(name))

  return async (failure: Refusal) => {
    // The file goes first: if it cannot be restored, memory keeps the new values that the file
    // still has, and the caller learns ROLLBACK_FAILED. The inventory revision and the emptied
    // signature are not put back, so the revision does not return to its old value.
    const written = await writeProfile(ball, profileKey, Object.fromEntries(fields))
    if (!written.ok) return refusal('ROLLBACK_FAILED')
    Object.assign(held, { petAsset, petError })
    ball.state.hiddenUntilRestart = hiddenUntilRestart
    await reconcile(ball)
    ball.broadcast()
    return failure
  }
}
