/** The numbers on the notes' markers. One function counts for the canvas, the cards and the hand-over. */
import { annotationTasks, type VideoAnnotationPreview, type VideoTask } from './state'

/**
 * By draft id. A note keeps the number that it was saved with; where two have one number, as after a removal, the later
 * note takes its place in the list, or else the next free number.
 */
export function taskNumbers(
  queue: VideoTask[],
  previews: Record<string, VideoAnnotationPreview>,
): Map<string, number> {
  const tasks = annotationTasks(queue)
  const numbers = new Map<string, number>()
  const taken = new Set<number>()
  const give = (task: VideoTask, number: number) => {
    numbers.set(task.draftId, number)
    taken.add(number)
  }
  for (const task of tasks) {
    const stored = previews[task.draftId]?.number
    if (stored !== undefined && !taken.has(stored)) give(task, stored)
  }
  tasks.forEach((task, index) => {
    if (numbers.has(task.draftId)) return
    give(task, taken.has(index + 1) ? Math.max(...taken) + 1 : index + 1)
  })
  return numbers
}

/** The number of the note that is being written. */
export function nextTaskNumber(
  queue: VideoTask[],
  previews: Record<string, VideoAnnotationPreview>,
  editingTask?: VideoTask,
): number {
  const numbers = taskNumbers(queue, previews)
  const edited = editingTask && numbers.get(editingTask.draftId)
  return edited ?? Math.max(0, ...numbers.values()) + 1
}
