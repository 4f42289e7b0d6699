/** Brings the operated window forward on macOS. When the window is gone, its application is reopened, never started. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { codedError } from '../../lib/coded-error'
import { macTool } from '../../lib/system-tools'
import { isValidWindow, type WindowEntry } from '../driver/driver-tools'
import {
  type ActivationContext,
  FAILED,
  type Target,
  UNAVAILABLE,
  usableIdentity,
  verdict,
} from './context'

/**
 * When this runs out, execFile kills `open` and rejects, and that error leaves activateOnMac as it
 * is, without a look at the front.
 */
const OPEN_LIMIT_MS = 2000

/**
 * Only the pid is given to findApplication here, so nothing is compared yet. The bundle id and
 * path found now are what later lookups must match.
 */
export function identifyOnMac(context: ActivationContext, pid: number): Target {
  const application = findApplication(context, { pid })
  if (!application) throw codedError(UNAVAILABLE)
  const bundle = usableIdentity(application.launch_path)
  // '/Applications/Example.app' is kept, while 'Example.app' or '/usr/bin/example' is dropped, and
  // a reopening then goes by the bundle id alone.
  const launchPath = bundle?.startsWith('/') && bundle.endsWith('.app') ? bundle : undefined
  return { pid, identity: usableIdentity(application.bundle_id), launchPath }
}

export async function activateOnMac(context: ActivationContext, target: Target, isListed: boolean) {
  requireRunning(context, target)
  if (isListed) {
    const { isVerified } = await context.bringToFront(target.pid)
    context.report('exact', verdict(isVerified), target)
    // The driver may be unable to confirm it although the application is in front.
    if (isVerified || (await comesToFront(context, target, 'exact-observation', 2))) return
  }
  // Without a bundle id the application can't be told from another that took over its pid, so
  // nothing is reopened.
  if (!target.identity) throw codedError(isListed ? FAILED : UNAVAILABLE)
  // The application may have quit during the waits above, and `open` would then start it afresh.
  requireRunning(context, target)
  context.report('reopen', 'requested', target)
  // The path singles out one copy of the application, where a bundle id may fit several.
  const args = target.launchPath ? ['-a', target.launchPath] : ['-b', target.identity]
  await promisify(execFile)(macTool('open'), args, { timeout: OPEN_LIMIT_MS })
  context.check()
  if (!(await comesToFront(context, target, 'reopen-observation', 3))) throw codedError(FAILED)
}

function requireRunning(context: ActivationContext, target: Target) {
  if (!findApplication(context, target)) throw codedError(UNAVAILABLE)
}

/**
 * An identity or path missing from the target is not compared, but one that is there must match
 * exactly. A reused pid therefore fails once either is known.
 */
function findApplication(
  { probes, check }: ActivationContext,
  { pid, identity, launchPath }: Target,
) {
  check()
  const entry = probes.getRunningApplication(pid)
  const isSame =
    (!identity || entry?.bundle_id === identity) &&
    (!launchPath || entry?.launch_path === launchPath)
  return entry?.pid === pid && entry.running && isSame ? entry : undefined
}

async function comesToFront(
  context: ActivationContext,
  target: Target,
  phase: string,
  attempts: number,
) {
  // The first look comes at once, and a pause only precedes the later ones: 3 attempts wait 2 ×
  // 150 ms. An error from a look ends the loop.
  for (let attempt = 1; attempt <= attempts; attempt++) {
    if (attempt > 1) await context.pause()
    const front = await lookAtFront(context, target)
    context.report(phase, verdict(front.isVerified), target, front)
    if (front.isVerified) return true
  }
  return false
}

/** The two lists are stacked differently, so the on-screen one is asked for and not filtered from the full one. */
async function lookAtFront(context: ActivationContext, target: Target) {
  const active = findApplication(context, target)?.active === true
  const all = await context.listWindows()
  const onScreen = await context.listWindows({ on_screen_only: true })
  // The driver's own windows may lie above the target without counting as the front.
  const visible = onScreen.filter(entry => isOrdinary(entry) && entry.pid !== context.driverPid)
  const stacked = visible.filter(({ z_index }) => Number.isFinite(z_index))
  const top = stacked.toSorted((a, b) => b.z_index! - a.z_index!)[0]
  // The order counts as known only if each visible window has a finite z_index and no other
  // program shares the highest. Two windows of pid 5 at 9 are fine, but pid 5 and pid 6 both at 9
  // leave the front undecided.
  const isStackKnown =
    stacked.length === visible.length &&
    !visible.some(({ pid, z_index }) => z_index === top?.z_index && pid !== top?.pid)

  const isSelected = (entry: WindowEntry) => String(entry.window_id) === context.windowId
  const selected = all.find(isSelected)
  // A window missing from the full list doesn't stand in the way, since a reopened application may
  // show another one. If it is listed, it must belong to the target and be visible.
  const isSelectedFine =
    !selected ||
    (selected.pid === target.pid &&
      visible.some(entry => isSelected(entry) && entry.pid === target.pid))
  return {
    top,
    active,
    isVerified: active && isSelectedFine && isStackKnown && top?.pid === target.pid,
  }
}

/**
 * The layer and is_on_screen must be reported as expected, whereas a missing minimized or
 * on_current_space doesn't exclude a window.
 */
function isOrdinary(entry: WindowEntry): boolean {
  const { layer, is_on_screen, minimized, on_current_space } = entry
  return (
    isValidWindow(entry) &&
    layer === 0 &&
    is_on_screen === true &&
    minimized !== true &&
    on_current_space !== false
  )
}
