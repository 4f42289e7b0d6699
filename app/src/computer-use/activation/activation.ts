/**
 * A click on the live preview brings exactly the operated window forward. What identifies it is recorded beforehand,
 * and in any doubt (a reused id, a restarted program, an unconfirmed result) the activation fails instead of guessing.
 */
import { codedError } from '../../lib/coded-error'
import { computerUseCode, isValidWindow } from '../driver/driver-tools'
import type { ComputerUseMcp } from '../driver/mcp-connection'
import { getMacRunningApplication } from '../probes/mac-probes'
import {
  getWindowsProcessExecutablePath,
  getWindowsWindowState,
  showWindowsWindow,
} from '../probes/windows-probes'
import {
  type ActivationContext,
  type ActivationOptions,
  createContext,
  FAILED,
  type SystemProbes,
  type Target,
  UNAVAILABLE,
} from './context'
import { activateOnMac, identifyOnMac } from './mac-activation'
import { createRestoreReferences } from './restore-references'
import { activateOnWindows, identifyOnWindows } from './windows-activation'

const SYSTEM: SystemProbes = {
  getProcessExecutablePath: getWindowsProcessExecutablePath,
  getWindowState: getWindowsWindowState,
  showWindow: showWindowsWindow,
  getRunningApplication: getMacRunningApplication,
}

interface Selection {
  windowId: string
  connection: ComputerUseMcp
  remembering?: Promise<void>
  target?: Target
}

export function createComputerUsePreviewActivation(options: ActivationOptions) {
  const { probes = SYSTEM, platform } = options
  const references = createRestoreReferences(options)
  /** The broker clears it with every new lease or driver, which also makes all earlier contexts stale. */
  let selection: Selection | undefined
  let revision = 0
  let queue: Promise<unknown> = Promise.resolve()

  return {
    clear,

    /** Notes the window that a click is to bring forward. Without an id it only forgets the last one. */
    rememberTarget,

    /** Resolves when the window is confirmed to be in front. */
    async activateTarget(windowId: string, isCurrent = () => true): Promise<void> {
      const known = selection
      if (known?.windowId === windowId && known.connection.closed) {
        // Some program didn't answer in time. The window must still be that of the program which was noted first.
        await rememberTarget(windowId, isCurrent).catch(() => {}) // the activation finds out by itself
        if (known.target && selection?.windowId === windowId)
          selection.target = sameProgram(known.target, selection.target)
      }
      const context = takeContext(windowId, isCurrent)
      return enqueue(() => activate(context))
    },
  }

  async function rememberTarget(
    windowId: string | undefined,
    isCurrent = () => true,
  ): Promise<void> {
    const { connection, remembering } = selection ?? {}
    if (windowId && windowId === selection?.windowId && remembering && !connection?.closed)
      return remembering
    const cleared = clear()
    if (!windowId) return cleared
    const context = takeContext(windowId, isCurrent)
    const selected: Selection = { windowId, connection: context.connection }
    selection = selected
    selected.remembering = enqueue(() => remember(context, selected))
    return selected.remembering
  }

  /** Resolves when all restore references are revoked. Never rejects. */
  async function clear() {
    revision++
    selection = undefined
    await references.revokeAll()
  }

  function takeContext(windowId: string, isCurrent: () => boolean) {
    const taken = revision
    return createContext(options, probes, windowId, () => revision === taken && isCurrent())
  }

  function enqueue(action: () => Promise<void>): Promise<void> {
    const turn = queue.then(action)
    queue = turn.catch(() => {}) // the failure is its caller's
    return turn
  }

  async function remember(context: ActivationContext, selected: Selection) {
    const entry = await findWindow(context)
    if (!isValidWindow(entry)) return
    const target =
      platform === 'win32'
        ? await identifyOnWindows(context, entry.pid, references)
        : identifyOnMac(context, entry.pid)
    context.check()
    selected.target = target
  }

  async function activate(context: ActivationContext) {
    let target: Target | undefined
    try {
      context.check()
      if (selection?.windowId !== context.windowId) throw codedError(UNAVAILABLE)
      target = selection.target
      const entry = await findWindow(context)
      target ??= entry && { pid: entry.pid }
      if (!target || (entry && (!isValidWindow(entry) || entry.pid !== target.pid)))
        throw codedError(UNAVAILABLE)
      if (platform === 'win32') await activateOnWindows(context, target, !!entry, references)
      else await activateOnMac(context, target, !!entry)
    } catch (error) {
      context.report('complete', computerUseCode(error, FAILED), target)
      throw error
    }
  }
}

/** What identifies the program as it was first, with what only the later look has brought. */
function sameProgram({ pid, identity, identitySource, launchPath }: Target, later?: Target) {
  return { ...later, pid, identity, identitySource, launchPath }
}

export type Activation = ReturnType<typeof createComputerUsePreviewActivation>

async function findWindow({ listWindows, windowId }: ActivationContext) {
  return (await listWindows()).find(entry => String(entry.window_id) === windowId)
}
