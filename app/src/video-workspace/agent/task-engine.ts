/** The engine for a task's agent. It belongs to the task, so that closing the editor ends none of the agent's work. */
import type { CreateRuntime } from '../client-runtime'
import type { VideoAgentOptions } from '../engine/agent/candidates'

/**
 * These types are erased on compilation, so naming the modules here loads none of them. The
 * requires in the makers below load them when an engine is first created.
 */
type AgentEditModule = typeof import('../engine/agent/VideoAgentEdit')
type GenerationModule = typeof import('../engine/agent/VideoGeneration')
type RepairModule = typeof import('../engine/agent/VideoRepair')
type ServiceModule = typeof import('../engine/VideoService')

export type CreateEngine = ReturnType<typeof createEngineMaker>
export type TaskEngine = ReturnType<CreateEngine>
export type CreateRepairEngine = ReturnType<typeof createRepairEngineMaker>
export type RepairEngine = ReturnType<CreateRepairEngine>

type IsTaskBusy = (taskId: string, project: { workspace: string }) => Promise<boolean | undefined>

/**
 * Binds the shared dependencies once. Each call of the returned function then builds a separate
 * service, runtime, agent and generation for one task.
 */
export function createEngineMaker(createRuntime: CreateRuntime, isTaskBusy: IsTaskBusy) {
  return function createEngine(task: VideoAgentOptions) {
    const { VideoService }: ServiceModule = require('../engine/VideoService')
    const { VideoAgentEdit }: AgentEditModule = require('../engine/agent/VideoAgentEdit')
    const { VideoGeneration }: GenerationModule = require('../engine/agent/VideoGeneration')
    // An id other than the task's own session is refused without asking the task. For the right
    // id, task.allowed() is asked anew on each check, so a changed answer counts from the next
    // check on.
    const isAllowed = async (id: string) => id === task.sessionId && (await task.allowed())
    const service = VideoService({
      resolveWorkspace: async id => ((await isAllowed(id)) ? task.workspace : null),
      canWrite: isAllowed,
    })
    const runtime = createRuntime(service)
    const agent = VideoAgentEdit(service, runtime, task)
    const isAgentBusy = () => isTaskBusy(task.sessionId, task)
    const generation = VideoGeneration(service, runtime, agent, { ...task, isAgentBusy })
    return {
      service,
      runtime,
      agent,
      generation,
      async dispose() {
        // The service goes last because the runtime, agent and generation were all built on it.
        agent.dispose()
        // A file that can't be removed must not keep the runtime's processes alive.
        await generation.dispose().catch(() => {})
        await runtime.dispose()
        service.dispose()
      },
    }
  }
}

export function createRepairEngineMaker(createEngine: CreateEngine) {
  return function createRepairEngine(task: VideoAgentOptions) {
    const { VideoRepair }: RepairModule = require('../engine/agent/VideoRepair')
    const engine = createEngine(task)
    // The repair works on the engine's own service and runtime, so both see the same task.
    const repair = VideoRepair(engine.service, engine.runtime, task)
    return {
      repair,
      async dispose() {
        // Goes before the engine, whose service and runtime the repair uses. A rejection is
        // swallowed so that the engine is still disposed.
        await repair.dispose().catch(() => {})
        await engine.dispose()
      },
    }
  }
}
