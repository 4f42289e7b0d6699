/**
 * What one activation, or the remembering of its target, began with: the connection, the lease and the window. Every
 * step checks around a wait that these still hold.
 */
import { codedError } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import { callTool, type WindowEntry, windowsOf } from '../driver/driver-tools'
import type { ComputerUseMcp } from '../driver/mcp-connection'
import type { AppEntry, WindowState } from '../probes/states'

export const UNAVAILABLE = 'CUA_TARGET_UNAVAILABLE'
export const HIDDEN = 'CUA_TARGET_HIDDEN'
export const FAILED = 'CUA_ACTIVATION_FAILED'
const RETRY_PAUSE_MS = 150

/** The calls into the system, none of which throws. */
export interface SystemProbes {
  getProcessExecutablePath: (pid: number) => string | undefined
  getWindowState: (windowId: number) => WindowState | undefined
  showWindow: (windowId: number, command: number) => boolean
  getRunningApplication: (pid: number) => AppEntry | undefined
}

export interface ActivationOptions {
  platform: NodeJS.Platform
  getConnection: () => ComputerUseMcp | undefined
  getCancellationConnection: () => ComputerUseMcp | undefined
  getDriverPid: () => number | undefined
  getLease: () => string | undefined
  isAvailable: () => boolean
  /** Called when a revocation wasn't confirmed: the driver may still restore the window, so it has to be stopped. */
  onCancellationFailure: () => void
  /** Records hold ids and codes only: no title, path or tool text. */
  onDiagnostic: (record: object) => void
  probes?: SystemProbes
}

export interface Target {
  pid: number
  /** The bundle id on macOS; the command line or the executable on Windows. Without it nothing is restored or reopened. */
  identity?: string
  identitySource?: 'catalog' | 'process'
  /** The bundle on macOS. */
  launchPath?: string
}

export function createContext(
  options: ActivationOptions,
  probes: SystemProbes,
  windowId: string,
  isCurrent: () => boolean,
) {
  const connection = options.getConnection()!
  const lease = options.getLease()
  check('CUA_DRIVER_UNAVAILABLE')

  return {
    probes,
    windowId,
    connection,
    check,
    call,
    driverPid: options.getDriverPid(),
    cancellationConnection: options.getCancellationConnection(),
    getCancellationConnection: options.getCancellationConnection,

    listWindows: async (args?: { on_screen_only: true }) =>
      windowsOf(await call('list_windows', args)),

    /** Verified only when the driver says so in one field and denies it in none. */
    async bringToFront(pid: number) {
      const { isError, content } = await call('bring_to_front', {
        pid,
        window_id: Number(windowId),
      })
      const flags = [content.activated, content.landed_on_target]
      const isVerified = !isError && flags.includes(true) && !flags.includes(false)
      return { isVerified, hasLanded: isVerified && content.landed_on_target === true }
    },

    async pause() {
      await new Promise(resolve => setTimeout(resolve, RETRY_PAUSE_MS))
      check()
    },

    report(
      phase: string,
      code: string,
      target?: Target,
      front: { top?: WindowEntry; active?: boolean } = {},
    ) {
      const { top, active = false } = front
      const record = {
        phase,
        code,
        windowId,
        pid: target?.pid ?? null,
        foregroundPid: top?.pid ?? null,
        foregroundWindowId: top?.window_id ?? null,
        active,
      }
      quietly(() => options.onDiagnostic(record))
    },
  }

  function check(code = UNAVAILABLE) {
    const isConnected = connection && !connection.closed && connection === options.getConnection()
    if (!options.isAvailable() || !isConnected || options.getLease() !== lease || !isCurrent())
      throw codedError(code)
  }

  async function call(name: string, args?: object) {
    check()
    const result = await callTool(connection, name, args)
    check()
    return result
  }
}

export type ActivationContext = ReturnType<typeof createContext>

export function verdict(isVerified: boolean): string {
  return isVerified ? 'verified' : 'unverified'
}

/** Undefined for a text that could name nothing. */
export function usableIdentity(text: unknown): string | undefined {
  return typeof text === 'string' && text.trim() && !text.includes('\0') ? text : undefined
}
