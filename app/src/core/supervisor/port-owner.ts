/**
 * Judges a core that answers on the port. The answer proves nothing about the pid that it names: the system knows who
 * listens there, and a client notes which core is its own.
 */
import type { CoreHealthResponse } from './probes'
import { mayControl } from './process-stop'
import type { Supervision } from './supervision'

export interface PortOwner {
  /** The core is this user's, and no other client uses it any more: this one may take it over or end it. */
  isLeftOver: boolean
  /** The pid of another client that runs and uses the core. */
  client?: number
}

export async function identifyOwner(
  { options, state, startTimeOf }: Supervision,
  { pid, parentPid }: CoreHealthResponse,
): Promise<PortOwner> {
  if (state.child?.pid === pid) return { isLeftOver: true }
  const occupier = await options.portOccupierProbe(options.addr.port)
  if (occupier && occupier.occupierPid !== pid) return { isLeftOver: false }
  const startTime = await startTimeOf(pid)
  const record = options.coreRecord.read()
  if (startTime && record?.core.pid === pid && record.core.startTime === startTime) {
    const { client } = record
    return judge(client.pid, (await startTimeOf(client.pid)) === client.startTime)
  }

  // Earlier versions of the client have left no record.
  if (!occupier || !mayControl(pid)) return { isLeftOver: false }
  const parent = Number(parentPid)
  if (!(parent > 0) || !options.isAlive(parent)) return { isLeftOver: true }
  // A process that is younger than the core can't have started it: the system has given the client's pid to another.
  const parentStartTime = await startTimeOf(parent)
  return judge(parent, !startTime || !parentStartTime || parentStartTime <= startTime)
}

function judge(client: number, isAlive: boolean): PortOwner {
  return isAlive && client !== process.pid ? { isLeftOver: false, client } : { isLeftOver: true }
}
