/** Turns reports of the agents' tasks into what the pet shows: one action, and the task cards. */
import { OK, type Result, refusal } from '../../floating-ball/records'
import { steadyNow } from '../../lib/clock'
import { fieldsOf } from '../../lib/values'
import type {
  ActivityMode,
  PetCard,
  PetPresentation,
  PetStatus,
  PetTask,
  PresentedTask,
  TaskIdentity,
} from '../records'
import {
  ACTIONS,
  byStatusPriority,
  copyTask,
  hasValidTarget,
  isIdText,
  isListOf,
  isNewer,
  isTerminal,
  MAX_TASKS,
  statusError,
  validTask,
} from './status-rules'

/** How long the pet keeps a finished task's action, from the first report of its end. */
export const TERMINAL_MS = 4000
const ACTIVITY_MODES: unknown[] = ['hidden', 'collapsed', 'expanded']

export interface PetStateStoreOptions {
  /** A transient change is not worth saving. */
  onChanged(state: PetPresentation, change: { transient: boolean }): void
}

export type PetStateStore = ReturnType<typeof createPetStateStore>

/** Everything that a reset forgets. */
const emptyMemory = () => ({
  lastReport: { viewGeneration: -1, eventSeq: -1 },
  current: null as PresentedTask | null,
  lastCompleted: null as PresentedTask | null,
  /** Null while reports name a single task and no list. */
  taskCards: null as PetTask[] | null,
  activityMode: 'collapsed' as ActivityMode,
  deletedTaskIds: new Set<string>(),
  /** The task id of each dismissed card, by the card's key. */
  dismissed: new Map<string, string>(),
  /** How each turn ended, by its key. */
  endings: new Map<string, Required<Pick<PresentedTask, 'taskId' | 'state' | 'terminalUntil'>>>(),
})

export function createPetStateStore({ onChanged }: PetStateStoreOptions) {
  let memory = emptyMemory()
  let activityRevision = 0
  let timer: NodeJS.Timeout | undefined

  return {
    apply,
    getState,
    dismiss: (identity: unknown) => dismissMany([identity]),
    dismissMany,
    deleteTasks,
    setActivityMode,
    snapshot: () => ({ current: memory.current, lastCompleted: memory.lastCompleted }),
    restore,
    reset,
    dispose: reset,
  }

  function apply(report: unknown): Result {
    const code = statusError(report)
    if (code) return refusal(code)
    const status = report as PetStatus
    if (!isNewer(status, memory.lastReport)) return refusal('STALE')
    memory.lastReport = { viewGeneration: status.viewGeneration, eventSeq: status.eventSeq }

    const primary = copyTask(status)
    const listed = status.tasks?.map(task => copyTask({ ...task, steps: task.steps ?? [] }))
    memory.taskCards = listed?.filter(isKept) ?? null
    for (const task of memory.taskCards ?? [primary]) {
      if (isTerminal(task.state) && isKept(task)) recordEnding(task)
    }
    memory.current = isKept(primary) ? present(primary) : null
    return changed()
  }

  function recordEnding(task: PetTask) {
    const key = keyOf(task)
    const earlier = memory.endings.get(key)
    const terminalUntil = earlier?.terminalUntil ?? steadyNow() + TERMINAL_MS
    memory.endings.set(key, { taskId: task.taskId, state: task.state, terminalUntil })
    if (task.state === 'success' && (!earlier || isSameTurn(task, memory.lastCompleted))) {
      memory.lastCompleted = { ...task, terminalUntil }
    }
  }

  function getState(): PetPresentation {
    const [shown] = liveTasks().sort(byStatusPriority)
    return {
      action: shown ? ACTIONS[shown.state].action : 'idle',
      actionKey: shown ? keyOf(shown) : '',
      activityMode: memory.activityMode,
      activityRevision,
      deletedTaskIds: [...memory.deletedTaskIds],
      cards: allCards().filter(card => !memory.dismissed.has(keyOf(card))),
    }
  }

  /** The tasks that may set the pet's action. */
  function liveTasks(): PresentedTask[] {
    const tasks = memory.taskCards ?? (memory.current ? [memory.current] : [])
    const now = steadyNow()
    return tasks.map(present).filter(({ terminalUntil = Infinity }) => terminalUntil > now)
  }

  /** A turn that has ended and is then reported idle or ready keeps its ending, and never plays it again. */
  function present(task: PetTask): PresentedTask {
    const isAtRest = isTerminal(task.state) || task.state === 'idle' || task.state === 'ready'
    return isAtRest ? { ...task, ...memory.endings.get(keyOf(task)) } : task
  }

  function allCards(): PetCard[] {
    const { taskCards, current, lastCompleted } = memory
    if (taskCards) {
      return taskCards.map(task => ({
        ...task,
        slot: isTerminal(task.state) ? 'completed' : 'current',
      }))
    }
    const cards: PetCard[] = current?.taskId ? [{ ...current, slot: 'current' }] : []
    if (lastCompleted && !isSameTurn(lastCompleted, current)) {
      cards.push({ ...lastCompleted, slot: 'completed' })
    }
    return cards
  }

  /** Hides cards only: the pet's action stays. */
  function dismissMany(given: unknown): Result {
    if (!isBatchOf(given, isIdentity)) return refusal('INVALID_STATUS')
    const known = new Set(allCards().map(keyOf))
    if (!given.every(identity => known.has(keyOf(identity)))) return refusal('NOT_FOUND')
    const before = memory.dismissed.size
    for (const identity of given) memory.dismissed.set(keyOf(identity), identity.taskId)
    return memory.dismissed.size > before ? changed() : OK
  }

  /** Later reports of these tasks are ignored until the next reset. */
  function deleteTasks(taskIds: unknown): Result {
    if (!isBatchOf(taskIds, isTaskId)) return refusal('INVALID_ARGUMENT')
    for (const taskId of taskIds) memory.deletedTaskIds.add(taskId)
    const { current, lastCompleted, taskCards, endings, dismissed } = memory
    if (current && !isKept(current)) memory.current = null
    if (lastCompleted && !isKept(lastCompleted)) memory.lastCompleted = null
    memory.taskCards = taskCards?.filter(isKept) ?? null
    for (const [key, ending] of endings) if (!isKept(ending)) endings.delete(key)
    for (const [key, taskId] of dismissed) if (!isKept({ taskId })) dismissed.delete(key)
    return changed()
  }

  function setActivityMode(mode: unknown): Result {
    if (!ACTIVITY_MODES.includes(mode)) return refusal('INVALID_ARGUMENT')
    if (mode === memory.activityMode) return OK
    memory.activityMode = mode as ActivityMode
    activityRevision++
    onChanged(getState(), { transient: true })
    return OK
  }

  /** Only the last success comes back: a task that was running before a restart is not live. */
  function restore(snapshot: unknown) {
    reset()
    const { lastCompleted: task } = fieldsOf(snapshot)
    if (!validTask(task) || task.state !== 'success') return
    const target = hasValidTarget(task) ? task.target : undefined
    memory.lastCompleted = { ...copyTask({ ...task, target }), terminalUntil: 0 }
    memory.endings.set(keyOf(task), { taskId: task.taskId, state: 'success', terminalUntil: 0 })
  }

  function reset() {
    clearTimeout(timer)
    memory = emptyMemory()
    activityRevision++
  }

  /** Also arranges the next call, for when the pet must leave a finished task's action. */
  function changed() {
    clearTimeout(timer)
    const deadlines = liveTasks().flatMap(task => task.terminalUntil ?? [])
    if (deadlines.length > 0) timer = setTimeout(changed, Math.min(...deadlines) - steadyNow())
    onChanged(getState(), { transient: false })
    return OK
  }

  function isKept({ taskId }: { taskId: string }): boolean {
    return !memory.deletedTaskIds.has(taskId)
  }
}

function keyOf({ taskId, turnId }: TaskIdentity): string {
  return JSON.stringify([taskId, turnId])
}

function isSameTurn(one: TaskIdentity, other: TaskIdentity | null): boolean {
  return one.taskId === other?.taskId && one.turnId === other.turnId
}

function isBatchOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): value is Item[] {
  return isListOf(value, MAX_TASKS, isItem) && (value as Item[]).length > 0
}

function isIdentity(value: unknown): value is TaskIdentity {
  const { taskId, turnId } = fieldsOf(value)
  return isIdText(taskId) && isIdText(turnId)
}

function isTaskId(value: unknown): value is string {
  return isIdText(value) && value !== '' && value === value.trim()
}
