/** What a report of the agents' work may hold, and what each task state means for the pet. Usable on both sides. */
import { type Fields, fieldsOf, isRecord } from '../../lib/values'
import type { PetAction, PetTask, TaskState } from '../records'

export const MAX_TASKS = 50
const MAX_ID = 512
const MAX_MESSAGE = 160
const MAX_STEPS = 32
const STEP_STATES: unknown[] = ['running', 'completed', 'failed']

/** The lower priority comes first. */
export const ACTIONS: Record<TaskState, { action: PetAction; priority: number }> = {
  needs_input: { action: 'waiting', priority: 0 },
  success: { action: 'jumping', priority: 1 },
  failed: { action: 'failed', priority: 1 },
  blocked: { action: 'failed', priority: 1 },
  reviewing: { action: 'review', priority: 1 },
  ready: { action: 'waving', priority: 2 },
  running: { action: 'running', priority: 3 },
  idle: { action: 'idle', priority: 4 },
}

export const statusPriority = (state: TaskState) => ACTIONS[state].priority

/**
 * Tasks of equal priority keep their order, since sorting is stable.
 */
export const byStatusPriority = (one: PetTask, other: PetTask) =>
  statusPriority(one.state) - statusPriority(other.state)

/**
 * A blocked task shows the same action as a failed one but is not terminal: it gets no deadline
 * and keeps its action for as long as it is reported.
 */
export const isTerminal = (state: unknown) => state === 'success' || state === 'failed'

/**
 * Gives the code of the first rule broken, or undefined for a valid report. Targets come first, so
 * a report with both a bad target and a bad state answers INVALID_TARGET.
 */
export function statusError(value: unknown): 'INVALID_TARGET' | 'INVALID_STATUS' | undefined {
  const { tasks } = fieldsOf(value)
  const hasBadTarget = (entry: unknown) => !hasValidTarget(fieldsOf(entry))
  if (hasBadTarget(value) || (Array.isArray(tasks) && Object.values(tasks).some(hasBadTarget))) {
    return 'INVALID_TARGET'
  }
  if (!validStatus(value) || (tasks !== undefined && !validTasks(tasks))) return 'INVALID_STATUS'
}

/** Leaves out the rules for `tasks` and `target`. */
export function validStatus(value: unknown): boolean {
  const { eventSeq, viewGeneration } = fieldsOf(value)
  return validTask(value) && isCounter(eventSeq) && isCounter(viewGeneration)
}

export function validTask(value: unknown): value is PetTask {
  const { state, taskId, turnId, title, message, steps } = fieldsOf(value)
  // The check for a string comes before the lookup because `Object.hasOwn` turns its key into
  // text, so the array ['idle'] would pass. An empty task id means "no task" and is allowed only
  // with idle.
  return (
    typeof state === 'string' &&
    Object.hasOwn(ACTIONS, state) &&
    [taskId, turnId, title].every(isIdText) &&
    (taskId !== '' || state === 'idle') &&
    isText(message, MAX_MESSAGE) &&
    (steps === undefined || isListOf(steps, MAX_STEPS, validStep))
  )
}

/**
 * A target may be absent, but null is refused. It must have exactly two keys, and its session id
 * must equal the task's id, so a card can't open another task's conversation.
 */
export function hasValidTarget({ target, taskId }: { target?: unknown; taskId?: unknown }) {
  if (target === undefined) return true
  if (!isRecord(target) || Object.keys(target).length !== 2) return false
  const texts = [target.sessionId, target.sessionKey]
  return texts.every(text => isIdText(text) && text.trim() !== '') && target.sessionId === taskId
}

/** Keeps none of the sender's objects, and none of its further keys. */
export function copyTask(task: PetTask): PetTask {
  // Expects a task that has passed the checks above. The target can be spread whole because
  // `hasValidTarget` admits no third key.
  const { state, taskId, turnId, title, message, steps, target } = task
  return {
    state,
    taskId,
    turnId,
    title,
    message,
    ...(steps && { steps: steps.map(({ id, text, state }) => ({ id, text, state })) }),
    ...(target && { target: { ...target } }),
  }
}

export interface ReportOrder {
  viewGeneration: number
  eventSeq: number
}

/**
 * The generation decides first, and event numbers count only within one generation: after 0 and 9,
 * a report with 1 and 0 is newer. Equal numbers are not newer, so a repeat is refused.
 */
export function isNewer(report: ReportOrder, last: ReportOrder): boolean {
  return report.viewGeneration === last.viewGeneration
    ? report.eventSeq > last.eventSeq
    : report.viewGeneration > last.viewGeneration
}

export const isIdText = (value: unknown): value is string => isText(value, MAX_ID)

/** A page can send a list with holes, which `every` alone would pass over. */
export function isListOf(value: unknown, limit: number, isValid: (item: unknown) => boolean) {
  // The length is tested before the copy, so an overlong list is never copied. `Array.from` turns
  // holes into undefined, which the item check then sees.
  return Array.isArray(value) && value.length <= limit && Array.from(value).every(isValid)
}

/**
 * An empty list is valid. Each listed task needs an id, even an idle one, and no id may occur
 * twice, because ids tell the tasks of a list apart.
 */
function validTasks(tasks: unknown): boolean {
  if (!isListOf(tasks, MAX_TASKS, task => validTask(task) && task.taskId !== '')) return false
  const ids = (tasks as Fields[]).map(task => task.taskId)
  return new Set(ids).size === ids.length
}

function validStep(step: unknown): boolean {
  const { id, text, state } = fieldsOf(step)
  return isIdText(id) && isText(text, MAX_MESSAGE) && STEP_STATES.includes(state)
}

function isText(value: unknown, limit: number): boolean {
  return typeof value === 'string' && value.length <= limit
}

/**
 * Beyond the safe integers, neighbouring numbers can compare as equal, and `isNewer` could no
 * longer order reports.
 */
function isCounter(value: unknown): boolean {
  return Number.isSafeInteger(value) && (value as number) >= 0
}
