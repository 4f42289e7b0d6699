/** Checks what a document's page reports of a selection, and describes it for the agent. */
import { sha256 } from '../../../lib/sha256'
import { fieldsOf, textOf } from '../../../lib/values'
import {
  MAX_INSTRUCTION,
  MAX_SELECTION,
  type SelectionAction,
  type SelectionSnapshot,
} from './records'
import { INSTRUCTION_MARK, isText } from './selection-config'
import { sheetWriteTargets } from './sheet-targets'

export const MAX_SELECTION_ID = 64

const SELECTION_TYPES = ['text', 'cells', 'image'] as const

export type Choice = NonNullable<ReturnType<typeof readChoice>>

/** The label must match too: the menu may have changed since the toolbar was drawn. */
export function readChoice(input: unknown, actions: SelectionAction[]) {
  const { selectionId, index, label, instruction } = fieldsOf(input)
  if (!isText(selectionId, MAX_SELECTION_ID) || !isText(instruction, MAX_INSTRUCTION)) return
  const action = typeof index === 'number' ? actions[index] : undefined
  if (!action || action.label !== label || (index === 0 && !instruction.trim())) return
  // A function, because a replacement text would give "$&" a meaning.
  const prompt = action.prompt.replace(INSTRUCTION_MARK, () => instruction.trim())
  return { selectionId, index, label: action.label, instruction, prompt }
}

export function readSnapshot(value: unknown, selectionId: string): SelectionSnapshot | undefined {
  const given = fieldsOf(value)
  const { text, anchor } = given
  const type = SELECTION_TYPES.find(known => known === given.type)
  if (given.selectionId !== selectionId || !type) return
  if (!isText(text, MAX_SELECTION) || !text.trim()) return
  return { selectionId, text, type, anchor, rangeLabel: textOf(given.rangeLabel) }
}

/** The editor tools compare `originalHash` before they write. Throws for a malformed sheet selection. */
export function describeSelection(snapshot: SelectionSnapshot, picture?: Buffer) {
  const writeTargets = sheetWriteTargets(snapshot)
  const only = writeTargets?.length === 1 ? writeTargets[0] : undefined
  return {
    ...snapshot,
    anchor: only?.anchor ?? snapshot.anchor,
    originalHash: only?.originalHash ?? sha256(picture ?? snapshot.text),
    ...(writeTargets && { writeTargets }),
  }
}
