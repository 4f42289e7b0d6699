/**
 * One start of the driver with its connections. There are up to four, because a program that doesn't answer closes the
 * whole connection on which it was asked: the core's calls, the preview's polling, the clicks on the preview, and on
 * Windows the revocations that must pass a waiting restore.
 */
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
  /** Those of the preview. Losing one of them ends nothing. */
  let forPreview: Partial<Record<'observation' | 'activation', ComputerUseMcp>> = {}
  let hostStart: Promise<unknown> | undefined

  return {
    pid: () => info?.pid,
    main: () => main,
    cancellation: () => cancellation,
    socketPath: () => host.connection()?.socketPath,
    observation: () => openForPreview('observation'),
    activation: () => openForPreview('activation'),

    closePreviewConnections() {
      for (const connection of Object.values(forPreview)) connection.close()
      forPreview = {}
    },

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

  /** Opens it again if a time-out has closed it. It can be used at once: its requests wait until it is ready. */
  function openForPreview(purpose: keyof typeof forPreview): ComputerUseMcp | undefined {
    const open = forPreview[purpose]
    if (!info || open?.closed === false) return open
    const connection = mcpFactory(info.mcp)
    const ready = connection.initialize()
    ready.catch(connection.close)
    const waiting: ComputerUseMcp = {
      get closed() {
        return connection.closed
      },
      initialize: () => ready,
      request: (...call) => ready.then(() => connection.request(...call)),
      close: connection.close,
    }
    forPreview[purpose] = waiting
    return waiting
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
