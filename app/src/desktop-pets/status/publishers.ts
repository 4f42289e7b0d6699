/**
 * Merges the task status that several frames report at once into one. Programs outside the client
 * are heard only while no frame reports.
 */
import { type Result, refusal } from '../../floating-ball/records'
import type { FrameIdentity } from '../../lib/frames'
import { isRecord } from '../../lib/values'
import type { PetState, PetStatus, PetTask, TaskState } from '../records'
import {
  byStatusPriority,
  copyTask,
  isNewer,
  isTerminal,
  MAX_TASKS,
  type ReportOrder,
  statusError,
} from './status-rules'

const EXTERNAL_KEYS = ['state', 'message', 'taskId', 'title', 'turnId']
const NO_TASK: PetTask = {
  state: 'idle',
  taskId: '',
  turnId: '',
  title: '',
  message: '',
  steps: [],
}

/** Decides which tasks stay when there are too many; the lower comes first. */
const TRANSPORT_PRIORITY: Record<TaskState, number> = {
  needs_input: 0,
  running: 1,
  reviewing: 2,
  success: 2,
  failed: 2,
  blocked: 2,
  ready: 3,
  idle: 3,
}

export interface StatusTarget {
  getPetState(): Pick<PetState, 'deletedTaskIds'>
  updatePetStatus(status: PetStatus): Result
}

export interface PublishingFrame extends FrameIdentity {
  contentsId: number
}

/**
 * The generation and sequence kept here are the frame's own and serve only to compare its reports
 * with each other. The pet gets the numbers that `send` assigns.
 */
interface Publisher extends ReportOrder {
  contentsId: number
  tasks: PetTask[]
  /** The higher, the later it was accepted. */
  order: number
}

export function createStatusPublishers(controller: StatusTarget) {
  // Keyed by `publisherId`. A frame with an entry here shuts out external programs, even if its
  // list of tasks is empty.
  const publishers = new Map<string, Publisher>()
  let generation = 0
  let sequence = 0
  let externalTask: unknown = ''
  let externalState: unknown = ''
  let externalTurn = 0

  return {
    publishFromFrame,
    publishExternal,

    republish() {
      if (publishers.size > 0) publishSnapshots()
    },

    // Removes all frames of one page, then publishes once. If no publisher is left, the pet is
    // sent an idle status with an empty list.
    releaseSender(contentsId: number) {
      const before = publishers.size
      for (const [id, publisher] of publishers) {
        if (publisher.contentsId === contentsId) publishers.delete(id)
      }
      if (publishers.size < before) publishSnapshots()
    },

    releaseFrame(contentsId: number, processId: number, routingId: number) {
      if (publishers.delete(publisherId({ contentsId, processId, routingId }))) publishSnapshots()
    },

    /** For a change of account. Every later status is newer than any that the pet has seen. */
    reset() {
      // Sends nothing itself. The raised generation makes the next status newer, and the raised
      // turn keeps an external task from sharing a `bridge-` turn id with one from before the
      // reset.
      publishers.clear()
      generation++
      externalTask = ''
      externalState = ''
      externalTurn++
    },
  }

  // Accepts a frame's report, merges it with the others and passes the result on. The answer is
  // that of the pet's store, or a refusal given here.
  function publishFromFrame(
    frame: PublishingFrame,
    value: unknown,
    isFocused: () => boolean,
  ): Result {
    const code = statusError(value)
    if (code) return refusal(code)
    const status = value as PetStatus
    const id = publisherId(frame)
    const previous = publishers.get(id)
    // A known frame needs only a newer report. A new frame on a page that already has a publisher
    // must have the focus, so a background frame can't push in beside it.
    const hasSibling = [...publishers.values()].some(other => other.contentsId === frame.contentsId)
    const isAdmitted = previous ? isNewer(status, previous) : !hasSibling || isFocused()
    if (!isAdmitted) return refusal('STALE')

    // A list takes precedence over the report's own task fields. Without a list, the report counts
    // as one task, or as none if its task id is empty.
    publishers.set(id, {
      contentsId: frame.contentsId,
      viewGeneration: status.viewGeneration,
      eventSeq: status.eventSeq,
      tasks: (status.tasks ?? (status.taskId ? [status] : [])).map(copyTask),
      order: sequence + 1,
    })
    const result = publishSnapshots()
    if (result.ok) return result
    // The entry had to be in the map for the merge, so a refused merge puts back what was there.
    // Otherwise the frame's next report would be compared with one that was never taken.
    if (previous) publishers.set(id, previous)
    else publishers.delete(id)
    return result
  }

  /** Of two frames that show the same task, the one that reported last wins. */
  function publishSnapshots(): Result {
    const { deletedTaskIds } = controller.getPetState()
    const newestFirst = [...publishers.values()].sort((one, other) => other.order - one.order)
    const taken = new Map<string, PetTask>()
    for (const task of newestFirst.flatMap(publisher => publisher.tasks)) {
      if (!taken.has(task.taskId)) taken.set(task.taskId, task)
    }
    // Done before the cut to MAX_TASKS, so deleted tasks take no places, and after the merge, so
    // an older frame's copy can't bring one back.
    for (const taskId of deletedTaskIds) taken.delete(taskId)
    // The first sort decides what is cut, the second what is shown first. With 50 running tasks
    // and one success, the success is dropped, although it would have come before them on display.
    // The first task left also fills the status's own fields.
    const tasks = [...taken.values()]
      .sort((one, other) => TRANSPORT_PRIORITY[one.state] - TRANSPORT_PRIORITY[other.state])
      .slice(0, MAX_TASKS)
      .sort(byStatusPriority)
    return send({ ...(tasks[0] ?? NO_TASK), tasks })
  }

  function publishExternal(value: unknown): Result {
    if (publishers.size > 0) return refusal('ACTIVE_PUBLISHER')
    if (!isRecord(value) || Object.keys(value).some(key => !EXTERNAL_KEYS.includes(key))) {
      return refusal('INVALID_STATUS')
    }
    // A task that runs again after its end needs a new turn id, or the store would take it for the
    // finished turn. Reports of t1 as running, success and running get bridge-1, bridge-1 and
    // bridge-2, unless the sender names its turns.
    const runsAgain = value.state === 'running' && isTerminal(externalState)
    if (value.taskId !== externalTask || runsAgain) externalTurn++

    // `state-store.ts` checks the fields.
    const result = send({
      state: value.state,
      message: value.message ?? '',
      taskId: value.taskId ?? '',
      title: value.title ?? '',
      turnId: value.turnId ?? `bridge-${externalTurn}`,
    } as PetTask)
    if (result.ok) [externalTask, externalState] = [value.taskId, value.state]
    return result
  }

  // The only way to the pet. Frames and external programs share one sequence, which also advances
  // when a status is refused, so the store can compare statuses from either source.
  function send(status: Omit<PetStatus, keyof ReportOrder>): Result {
    return controller.updatePetStatus({
      ...status,
      eventSeq: ++sequence,
      viewGeneration: generation,
    })
  }
}

function publisherId({ contentsId, processId, routingId }: PublishingFrame): string {
  return `${contentsId}:${processId}:${routingId}`
}
