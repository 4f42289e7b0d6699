/**
 * Judges a core that answers on the port. The answer proves nothing about the pid that it names: the system knows who
 * listens there, and a client notes which core is its own.
 */
import type { CoreHealthResponse } from './probes'
import { mayControl } from './process-stop'
import type { Supervision } from './supervision'

export interface PortOwner {
  /** A client of this user has started it, and has gone. */
  isLeftOver: boolean
  /** The pid of the living client that uses it. */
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
  // A process that started after the core has only inherited the pid of its client.
  const parentStartTime = await startTimeOf(parent)
  return judge(parent, !startTime || !parentStartTime || parentStartTime <= startTime)
}

function judge(client: number, isAlive: boolean): PortOwner {
  return isAlive && client !== process.pid ? { isLeftOver: false, client } : { isLeftOver: true }
}
