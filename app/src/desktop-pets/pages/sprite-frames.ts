/** Which cell of the sprite sheet an action shows at a given time. */
import type { PetAction, PetManifest } from '../records'

export const FRAME_MS = 1000 / 6

/** A wave plays once and gives way to `idle`, a jump holds its last frame, and everything else loops. */
export function cellAt(
  { states }: Pick<PetManifest, 'states'>,
  action: PetAction,
  elapsedMs: number,
) {
  const { idle } = states
  const { row, frames } = states[action] ?? idle
  const step = Math.floor(elapsedMs / FRAME_MS)
  if (action === 'waving' && step >= frames)
    return { row: idle.row, column: (step - frames) % idle.frames }
  return { row, column: action === 'jumping' ? Math.min(step, frames - 1) : step % frames }
}
