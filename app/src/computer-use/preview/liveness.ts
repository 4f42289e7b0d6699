/**
 * Decides, for exactly the window that the driver has published, that it is present or that it has died. It never
 * chooses a window itself, and lack of information never counts as death.
 */
import { codedError } from '../../lib/coded-error'
import { callTool, windowsOf } from '../driver/driver-tools'
import type { ComputerUseMcp } from '../driver/mcp-connection'
import { getMacProcessState } from '../probes/mac-probes'
import {
  createMacWindowProbe,
  type MacWindowProbe,
  type WindowProbeState,
} from '../probes/mac-window-probe'
import type { ProcessState } from '../probes/states'
import { getWindowsProcessState, getWindowsWindowState } from '../probes/windows-probes'

const OBSERVE_INTERVAL_MS = 1000

type RunningProcess = Extract<ProcessState, { status: 'running' }>

interface LivenessOptions {
  getConnection: () => Promise<Pick<ComputerUseMcp, 'closed' | 'request'>>
  getLease: () => string | undefined
  isAvailable: () => boolean
  /** Each at most once for a selection. */
  onChange: (windowId: string, change: 'present' | 'closed') => void
  onDiagnostic: (code: string) => void
  platform?: NodeJS.Platform
  getProcessState?: (pid: number) => ProcessState
  getWindowState?: typeof getWindowsWindowState
  createWindowProbe?: (window: { pid: number; windowId: number }) => MacWindowProbe
}

/**
 * A replacement is a new object, so code that waited can compare identities to learn whether its
 * selection still holds.
 */
interface Selection {
  windowId: string
  /** The publication's stamp. */
  revision: string | undefined
  /** A window that had died counts again only after one proof of presence, which is tried once. */
  proof: 'none needed' | 'owed' | 'attempted'
  /**
   * Set once, from the first catalog that names a single owner; later answers are judged against
   * it.
   */
  target?: RunningProcess
  probe?: MacWindowProbe
  /**
   * Kept from the last selection of the same window id. Its accessibility element tells whether that window still
   * exists, or a new one has got the id.
   */
  previous?: { probe: MacWindowProbe; target: RunningProcess }
  isAnnounced?: true
  isClosed?: true
}

export function createComputerUsePreviewLifecycle(options: LivenessOptions) {
  const { getLease, isAvailable, onChange, onDiagnostic, platform = process.platform } = options
  const { getWindowState = getWindowsWindowState, createWindowProbe = createMacWindowProbe } =
    options
  const { getProcessState = platform === 'win32' ? getWindowsProcessState : getMacProcessState } =
    options
  let selection: Selection | undefined
  let timer: NodeJS.Timeout | undefined
  // Shared by all selections: a listing that hangs for an old window also holds back the
  // inspection of a new one, but not its process check.
  let isInspecting = false

  return {
    observe,

    /** The driver publishes its window again after every tool, which changes nothing here. */
    select(windowId: string, revision: string | undefined, { requirePresent = false } = {}) {
      // Only a new stamp for the same window can reopen it, and only when it has closed or its
      // proof is still pending. Otherwise the selection, its probe and its announcement stay.
      const last = selection?.windowId === windowId ? selection : undefined
      if (
        last &&
        (last.revision === revision || (!last.isClosed && last.proof === 'none needed'))
      ) {
        last.revision = revision
        return
      }
      // A probe made while the proof was pending moves on to the new selection; if none was made,
      // the one inherited earlier does.
      const previous =
        last?.probe && last.target ? { probe: last.probe, target: last.target } : last?.previous
      for (const probe of probesOf(selection)) if (probe !== previous?.probe) probe.dispose()
      selection = { windowId, revision, previous, proof: requirePresent ? 'owed' : 'none needed' }
      timer ??= setInterval(observe, OBSERVE_INTERVAL_MS).unref()
    },

    // Clearing the selection makes a running inspection stale, and clearing the timer lets a later
    // select start a new one.
    stop() {
      clearInterval(timer)
      for (const probe of probesOf(selection)) probe.dispose()
      timer = selection = undefined
    },
  }

  /** The process is checked at every tick, also while a slow inspection is still running. Never rejects. */
  async function observe() {
    const current = selection
    const lease = getLease()
    // To be asked again after every wait: meanwhile the selection, the lease or the availability
    // may have changed, and a late answer must not be announced.
    const isValid = () =>
      selection === current && !current?.isClosed && getLease() === lease && isAvailable()
    if (!current || !isValid()) return
    if (current.target && isGone(current.target, getProcessState(current.target.pid)))
      return retire(current)
    // A proof stays owed while another inspection runs. It is marked as attempted before the first
    // wait, so a failure uses it up as well.
    if (isInspecting || current.proof === 'attempted') return
    if (current.proof === 'owed') current.proof = 'attempted'
    isInspecting = true
    try {
      await inspect(current, isValid)
    } catch {
      if (isValid()) onDiagnostic('window_observation_failed')
    } finally {
      isInspecting = false
    }
  }

  async function inspect(current: Selection, isValid: () => boolean) {
    const connection = await options.getConnection()
    // Ends as a diagnostic in observe, not as a death.
    if (connection.closed) throw codedError('CUA_DRIVER_UNAVAILABLE')
    const catalog = windowsOf(await callTool(connection, 'list_windows'))
    if (!isValid()) return
    const pids = catalog
      .filter(entry => String(entry.window_id) === current.windowId)
      .map(entry => entry.pid)
    current.target ??= identifyOwner(pids)
    const { target } = current
    if (!target) return
    // An empty list passes, since a missing entry proves nothing. With owner 70, an entry under
    // process 71 means that the id has passed to another window.
    if (pids.some(pid => pid !== target.pid)) return retire(current)

    const status =
      platform === 'win32' ? askWindows(current, target) : await askMac(current, target, isValid)
    if (!isValid()) return
    if (status === 'closed') return retire(current)
    onDiagnostic(status === 'present' ? 'native_window_present' : 'native_window_unknown')
    if (status !== 'present' || current.isAnnounced) return
    // From here on the window is inspected at every tick again, and a new publication no longer
    // replaces the selection.
    current.proof = 'none needed'
    current.isAnnounced = true
    onChange(current.windowId, 'present')
  }

  // The default of 0 makes an empty list fail the check below. Two entries are refused too,
  // because the owner would be a guess. The identity must be known, as isGone compares it later.
  function identifyOwner([pid = 0, ...others]: number[]): RunningProcess | undefined {
    if (others.length || !Number.isInteger(pid) || pid <= 0)
      return void onDiagnostic('target_not_in_catalog')
    const state = getProcessState(pid)
    if (state.status === 'running' && state.pid === pid && state.identity) return state
    onDiagnostic('process_identity_unavailable')
  }

  function askWindows(
    { windowId }: Selection,
    { pid }: RunningProcess,
  ): WindowProbeState['status'] {
    const state = getWindowState(Number(windowId))
    if (!state) return 'unknown'
    return state.exists && state.pid === pid ? 'present' : 'closed'
  }

  // Asks the inherited probe first, but only if its process is still the same one. A usable answer
  // keeps that probe; otherwise it is disposed of and a fresh one is asked.
  async function askMac(
    current: Selection,
    target: RunningProcess,
    isValid: () => boolean,
  ): Promise<WindowProbeState['status']> {
    const { previous } = current
    const earlier =
      previous && !isGone(previous.target, target) ? await previous.probe.observe() : undefined
    // A newer selection may own the inherited probe by now, so it is neither moved nor disposed of
    // here.
    if (!isValid()) return 'unknown'
    current.previous = undefined
    if (earlier && earlier.status !== 'closed' && !('invalidated' in earlier)) {
      current.probe = previous?.probe
      return earlier.status
    }
    previous?.probe.dispose()
    current.probe ??= createWindowProbe({ pid: target.pid, windowId: Number(current.windowId) })
    const { status } = await current.probe.observe()
    // Once the old element has closed, only a clear 'present' from the new probe revives the
    // window: closed then unknown gives 'closed', while invalidated then unknown stays 'unknown'.
    return earlier?.status === 'closed' && status !== 'present' ? 'closed' : status
  }

  // The selection stays in place, marked as closed, so that select recognises the same window when
  // it is published again. The mark is set before the announcement, which also makes pending
  // inspections stale.
  function retire(current: Selection) {
    for (const probe of probesOf(current)) probe.dispose()
    Object.assign(current, { isClosed: true, probe: undefined, previous: undefined })
    onChange(current.windowId, 'closed')
  }
}

function probesOf(selection: Selection | undefined): MacWindowProbe[] {
  return [selection?.probe, selection?.previous?.probe].filter(probe => probe !== undefined)
}

/** Exited, or another process has its id by now. */
function isGone(known: RunningProcess, now: ProcessState): boolean {
  // An 'unknown' state is no evidence, so the process counts as still there.
  if (now.status !== 'running') return now.status === 'exited'
  // Start tokens count only when both are known: '1' against '2' differs, '1' against a missing
  // one does not.
  const hasOtherStart =
    !!known.startToken && !!now.startToken && known.startToken !== now.startToken
  return now.pid !== known.pid || now.identity !== known.identity || hasOtherStart
}
