/** Joins what two pages have made of the same entry, so that neither loses what the other has changed. */
import { BEFORE, isSameText } from '../ui/video/local-edits'
import type { VideoTask } from '../ui/video/state'

type Values = Record<string, unknown>

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)

/** Takes what `own` has changed since `before`, and everything else as `theirs` has it. */
function joinFields(before: Values, own: Values, theirs: Values): Values {
  const chosen = Object.keys({ ...theirs, ...own }).map(name => [
    name,
    isSame(own[name], before[name]) ? theirs[name] : own[name],
  ])
  return Object.fromEntries(chosen.filter(([, value]) => value !== undefined))
}

/**
 * The same for the list. A task that `own` has removed and `theirs` has changed stays. Changes that both have begun of one
 * text become one task.
 */
export function joinTasks(before: VideoTask[], own: VideoTask[], theirs: VideoTask[]): VideoTask[] {
  const find = (tasks: VideoTask[], { draftId }: VideoTask) =>
    tasks.find(task => task.draftId === draftId)
  const joined = theirs.flatMap(task => {
    const earlier = find(before, task)
    if (find(own, task) || !earlier) return task
    return isSame(changeOf(earlier), changeOf(task)) ? [] : waiting(task)
  })
  for (const task of own) {
    const earlier = find(before, task)
    if (isSame(earlier, task)) continue
    const index = joined.findIndex(
      other => other.draftId === task.draftId || isSameChange(other, task),
    )
    if (index < 0) joined.push(task)
    else joined[index] = joinTask(earlier, task, joined[index]!)
  }
  return joined
}

/** A page that shows a newer version of the film changes the rest of it by itself. */
const changeOf = (task: VideoTask) => task.localEdit?.patch ?? task

/** A newer version of the film may have newer words. There the change of a text waits until the user has clicked on that. */
const waiting = (task: VideoTask): VideoTask =>
  task.localEdit ? { ...task, revision: BEFORE } : task

const isSameChange = ({ revision, localEdit }: VideoTask, task: VideoTask) =>
  localEdit !== undefined && isSameText(task, revision, localEdit.writeTarget)

function joinTask(before: VideoTask | undefined, own: VideoTask, theirs: VideoTask): VideoTask {
  if (!own.localEdit || !theirs.localEdit)
    return joinFields({ ...before }, { ...own }, { ...theirs }) as never
  const patches = [before, own, theirs].map(task => ({ ...task?.localEdit?.patch }))
  const patch = joinFields(...(patches as [Values, Values, Values]))
  return { ...own, localEdit: { ...own.localEdit, patch } }
}
