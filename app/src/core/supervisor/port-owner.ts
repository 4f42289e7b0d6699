/**
 * Judges whoever holds the core's port. An answer there proves nothing about the pid that it names: the system knows who
 * listens there, and a client notes which core is its own.
 */
import type { CoreRecord, NotedProcess } from './core-record'
import type { CoreHealthResponse } from './probes'
import { mayControl } from './process-stop'
import type { Supervision } from './supervision'

export interface PortOwner {
  /** The core is this user's, and no other client uses it any more: this one may take it over or end it. */
  isLeftOver: boolean
  /** The pid of another client that runs and uses the core. */
  client?: number
}

/** Judges a core that answers. */
export async function identifyOwner(
  { options, state, startTimeOf }: Supervision,
  { pid, parentPid }: CoreHealthResponse,
): Promise<PortOwner> {
  if (state.child?.pid === pid) return { isLeftOver: true }
  const occupier = await options.portOccupierProbe(options.addr)
  if (occupier && occupier.occupierPid !== pid) return { isLeftOver: false }
  const startTime = await startTimeOf(pid)
  const record = options.coreRecord.read()
  if (startTime && record?.core.pid === pid && record.core.startTime === startTime)
    return judgeByRecord({ options, startTimeOf }, record)

  // Earlier versions of the client have left no record.
  if (!occupier || !mayControl(pid)) return { isLeftOver: false }
  const parent = Number(parentPid)
  if (!(parent > 0) || !options.isAlive(parent)) return { isLeftOver: true }
  // A process that is younger than the core can't have started it: the system has given the client's pid to another.
  const parentStartTime = await startTimeOf(parent)
  return judge(parent, !startTime || !parentStartTime || parentStartTime <= startTime)
}

/**
 * Judges who holds the port without an answer. A core that hangs can't say who it is, but the record names the one that a
 * client has used last.
 */
export async function identifySilentOwner({
  options,
  state,
  startTimeOf,
}: Supervision): Promise<PortOwner & { core?: NotedProcess }> {
  const record = options.coreRecord.read()
  if (state.child || !record) return { isLeftOver: false } // the health check ends a child that hangs
  const { core } = record
  const occupier = await options.portOccupierProbe(options.addr)
  const isCore =
    (!occupier || occupier.occupierPid === core.pid) &&
    (await startTimeOf(core.pid)) === core.startTime
  if (!isCore) return { isLeftOver: false }
  return { ...(await judgeByRecord({ options, startTimeOf }, record)), core }
}

async function judgeByRecord(
  { options, startTimeOf }: Pick<Supervision, 'options' | 'startTimeOf'>,
  { client: { pid, startTime } }: CoreRecord,
) {
  const found = await startTimeOf(pid)
  return judge(pid, found ? found === startTime : options.isAlive(pid))
}

function judge(client: number, isAlive: boolean): PortOwner {
  return isAlive && client !== process.pid ? { isLeftOver: false, client } : { isLeftOver: true }
}
