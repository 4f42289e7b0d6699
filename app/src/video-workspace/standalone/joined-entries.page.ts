/** Joins what two browsers have made of the same entry, so that neither loses what the other has changed. */
import { isSameText } from '../ui/video/local-edits'
import type { VideoTask } from '../ui/video/state'

type Values = Record<string, unknown>

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Takes what was changed here since `before`, and everything else as it is there. */
export function joinFields(before: Values, own: Values, theirs: Values): Values {
  const chosen = Object.keys({ ...theirs, ...own }).map(name => [
    name,
    isSame(own[name], before[name]) ? theirs[name] : own[name],
  ])
  return Object.fromEntries(chosen.filter(([, value]) => value !== undefined))
}

/**
 * The same for the list. A task that one browser has removed and the other has changed stays. Changes that both have begun
 * of one text become one task. Tasks that stay as they are here are the same objects.
 */
export function joinTasks(before: VideoTask[], own: VideoTask[], theirs: VideoTask[]): VideoTask[] {
  const find = (tasks: VideoTask[], { draftId }: VideoTask) =>
    tasks.find(task => task.draftId === draftId)
  const joined = theirs.filter(task => find(own, task) || !isSame(find(before, task), task))
  for (const task of own) {
    const earlier = find(before, task)
    if (isSame(earlier, task)) continue
    const index = joined.findIndex(
      other => other.draftId === task.draftId || isSameChange(other, task),
    )
    if (index < 0) joined.push(task)
    else joined[index] = withBothPatches(earlier, task, joined[index]!)
  }
  return joined.map(task => own.find(known => isSame(known, task)) ?? task)
}

const isSameChange = ({ revision, localEdit }: VideoTask, task: VideoTask) =>
  localEdit !== undefined && isSameText(task, revision, localEdit.writeTarget)

function withBothPatches(before: VideoTask | undefined, own: VideoTask, theirs: VideoTask) {
  if (!own.localEdit || !theirs.localEdit) return own
  const patches = [before, own, theirs].map(task => ({ ...task?.localEdit?.patch }))
  const patch = joinFields(...(patches as [Values, Values, Values]))
  return { ...own, localEdit: { ...own.localEdit, patch } }
}
