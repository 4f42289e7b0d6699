/** The sample driver's SDK, both of its entries. It runs inside the client. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { openMachine } from '../../devshell/platform/machine.ts'
import { readPermissions } from '../../devshell/platform/other-windows.ts'

export const PermissionMode = { standard: 'standard' }
export const permissionStatus = readPermissions
export const requestPermissions = () =>
  openMachine().noteCall('permission-prompt', ['screen recording'])

export function createHost({ binaryPath, socketPath }: { binaryPath: string; socketPath: string }) {
  // Both stay undefined until `start`, so an earlier `stop` does nothing and an earlier
  // `connection` has no pid.
  let daemon: ChildProcess | undefined
  let exited: Promise<unknown> | undefined
  const connection = () => ({
    pid: daemon?.pid,
    generation: 1,
    socketPath,
    mcp: { command: binaryPath, args: ['proxy', socketPath], environment: [] },
  })

  return {
    connection,
    waitForExit: () => exited,

    async start() {
      // The piped input ties the daemon to this process: when the pipe closes, the daemon sees the
      // end of its input and exits.
      daemon = spawn(binaryPath, ['serve', socketPath], { stdio: ['pipe', 'pipe', 'inherit'] })
      // Listened for before anything is awaited, so that an early exit is not missed. If the
      // program cannot be spawned, this promise rejects, and `start` with it.
      exited = once(daemon, 'exit')
      const isReady = await Promise.race([
        once(daemon.stdout!, 'data').then(() => true),
        exited.then(() => false),
      ])
      if (!isReady) throw new Error('The driver did not start')
      return connection()
    },

    async stop() {
      // The signal only asks for the end; the wait below makes sure that it has come.
      daemon?.kill()
      await exited
    },
  }
}
