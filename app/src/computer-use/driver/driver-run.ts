/**
 * One start of the driver with its connections. There are up to three, because a time-out closes a whole connection:
 * the core's calls, the preview's polling, and on Windows the revocations that must pass a waiting restore.
 */
import { codedError } from '../../lib/coded-error'
import type { ComputerUseMcp, McpLaunchConfig } from './mcp-connection'
import type { DriverConnectionInfo, DriverHost } from './sdk'

interface DriverRunOptions {
  host: DriverHost
  mcpFactory: (config: McpLaunchConfig) => ComputerUseMcp
  platform: NodeJS.Platform
  /** Throws once the run is no longer wanted. */
  checkWanted: () => void
  onExit: () => void
}

export function createDriverRun({
  host,
  mcpFactory,
  platform,
  checkWanted,
  onExit,
}: DriverRunOptions) {
  let info: DriverConnectionInfo | undefined
  let main: ComputerUseMcp | undefined
  let cancellation: ComputerUseMcp | undefined
  let observation: { connection: ComputerUseMcp; ready: Promise<void> } | undefined
  let hostStart: Promise<unknown> | undefined

  return {
    pid: () => info?.pid,
    main: () => main,
    cancellation: () => cancellation,
    socketPath: () => host.connection()?.socketPath,
    closeObservation,

    async start() {
      const starting = host.start()
      hostStart = starting.catch(() => {})
      info = await starting
      checkWanted()
      main = mcpFactory(info.mcp)
      await main.initialize()
      checkWanted()
      if (platform === 'win32') await openCancellation(info.mcp)
      checkWanted()
      host.waitForExit(info.generation).then(onExit, onExit)
    },

    async observation(): Promise<ComputerUseMcp> {
      if (!info) throw codedError('CUA_CANCELLED')
      if (!observation || observation.connection.closed) {
        const connection = mcpFactory(info.mcp)
        observation = { connection, ready: connection.initialize() }
        observation.ready.catch(() => connection.close())
      }
      const { connection, ready } = observation
      await ready
      return connection
    },

    closeConnections() {
      main?.close()
      cancellation?.close()
    },

    /** A host that was still starting is stopped again once its start has settled, or its driver would stay. */
    async stop() {
      const wasStarting = hostStart && !info
      try {
        await host.stop()
      } finally {
        if (wasStarting) await hostStart?.then(() => host.stop()).catch(() => {})
        host.release?.()
      }
    },
  }

  function closeObservation() {
    observation?.connection.close()
    observation = undefined
  }

  /** Activation works without it; only hidden windows can't be restored then. */
  async function openCancellation(config: McpLaunchConfig) {
    try {
      cancellation = mcpFactory(config)
      await cancellation.initialize()
    } catch {
      cancellation?.close()
      cancellation = undefined
    }
  }
}

export type DriverRun = ReturnType<typeof createDriverRun>
