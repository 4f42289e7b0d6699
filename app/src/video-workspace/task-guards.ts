/**
 * Asks the local core whether a task's project may be touched. Only the core knows which task runs where, so it is
 * asked afresh each time, and every doubt counts as a refusal.
 */
import { exchangeWithCore } from '../core/socket/exchange'
import { connectRequest } from '../core/socket/gateway-frames'
import type { CoreSocket, OpenCoreSocket } from '../core/socket/local-core-socket'
import { type CoreAddress, parseCoreAddr } from '../foundation/core/core-paths'
import { isLoopbackHost } from '../lib/addresses'
import { type Fields, fieldsOf } from '../lib/values'

/** For the connection, the handshake and the question together. */
const TASK_STATE_TIMEOUT_MS = 2500
const PROTOCOL_VERSION = 1

export interface VideoTaskGuardOptions {
  openCoreSocket: OpenCoreSocket
  getCoreAddress?: () => CoreAddress
  timeoutMs?: number
}

export type VideoTaskGuards = ReturnType<typeof createVideoTaskGuards>

/** None of the operations rejects. */
export function createVideoTaskGuards({
  openCoreSocket,
  getCoreAddress = parseCoreAddr,
  timeoutMs = TASK_STATE_TIMEOUT_MS,
}: VideoTaskGuardOptions) {
  return {
    isVideoTaskBusy,

    /** Whether the task's folder may be written now. */
    isVideoTaskIdle: async (taskId: unknown, project: { workspace: unknown }) =>
      (await isVideoTaskBusy(taskId, project)) === false,

    async isVideoTaskWorkspace(taskId: unknown, workspace: unknown) {
      const task = describeTask(taskId, workspace)
      return !!task && (await readTaskState('workDirectory.matchesTask', task)).matches === true
    },

    /** Older cores don't know `workDirectory.canEdit` or `workDirectory.matchesTask`. */
    hasVideoWorkspaceGuard: async () =>
      typeof (await readTaskState('workDirectory.canEdit')).idle === 'boolean',
    hasVideoRepairGuard: async () =>
      typeof (await readTaskState('workDirectory.matchesTask')).matches === 'boolean',
  }

  /** Undefined when the core doesn't say. */
  async function isVideoTaskBusy(taskId: unknown, { workspace }: { workspace: unknown }) {
    const task = describeTask(taskId, workspace)
    const { idle } = task ? await readTaskState('workDirectory.canEdit', task) : {}
    return typeof idle === 'boolean' ? !idle : undefined
  }

  /** An empty record when the core gives no answer that can be relied on. */
  async function readTaskState(method: string, params: Fields = {}): Promise<Fields> {
    const socket = connect()
    if (!socket) return {}
    const question = { type: 'req', id: 'video-editability', method, params }
    const requests = [connectRequest('video-connect'), question]
    const outcome = await exchangeWithCore(socket, requests, { timeoutMs })
    const payload = outcome.kind === 'answered' && outcome.ok && outcome.response.payload
    const state = fieldsOf(payload)
    return state.protocolVersion === PROTOCOL_VERSION ? state : {}
  }

  function connect(): CoreSocket | undefined {
    const address = getCoreAddress()
    if (!isLoopbackHost(address.host)) return
    try {
      return openCoreSocket(address)
    } catch {
      return // no core, no permission
    }
  }
}

function describeTask(taskId: unknown, workspace: unknown): Fields | undefined {
  const isNamed = [taskId, workspace].every(value => typeof value === 'string' && value !== '')
  return isNamed ? { sessionId: taskId, workspaceRoot: workspace } : undefined
}
