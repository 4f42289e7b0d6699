/** Brings the operated window forward on Windows, also a minimised one and one that its application has hidden. */
import { codedError } from '../../lib/coded-error'
import type { AppEntry } from '../probes/states'
import { normalizeWindowsExecutable, windowsExecutablePath } from '../probes/windows-paths'
import { SW_RESTORE } from '../probes/windows-probes'
import {
  type ActivationContext,
  FAILED,
  HIDDEN,
  type Target,
  UNAVAILABLE,
  usableIdentity,
  verdict,
} from './context'
import { holds, type RestoreReference, type RestoreReferences } from './restore-references'

const RESTORE_ATTEMPTS = 3
const TRAY_WATCH_MS = 25

interface WindowsTarget extends Target {
  /**
   * Replaced on this same object after a restore, so the next click finds the new reference in the
   * remembered target.
   */
  restoreReference?: RestoreReference
}

export async function identifyOnWindows(
  context: ActivationContext,
  pid: number,
  references: RestoreReferences,
): Promise<WindowsTarget> {
  // A list that can't be read is treated like an empty one, and the executable of the process may
  // then serve as the identity.
  const entries = (await listApplications(context, pid)) ?? []
  const target: WindowsTarget = {
    pid,
    identity: usableIdentity(entries.find(entry => entry.running)?.launch_path),
  }
  // The source is kept because isRunning compares the two differently: a catalog text literally, a
  // process path in its normalised form.
  if (target.identity) target.identitySource = 'catalog'
  else if (entries.every(entry => entry.running && lacksIdentity(entry))) {
    // Reached only if no entry contradicts it: each one is running and has no launch path. With no
    // entries at all this holds too.
    const executable = context.probes.getProcessExecutablePath(pid)
    if (normalizeWindowsExecutable(executable))
      Object.assign(target, { identity: executable, identitySource: 'process' })
  }
  return { ...target, restoreReference: await references.capture(context, pid) }
}

export async function activateOnWindows(
  context: ActivationContext,
  target: WindowsTarget,
  isListed: boolean,
  references: RestoreReferences,
) {
  const { visible } = readWindow(context, target)
  // A target without an identity skips this and may still be brought forward by its window alone,
  // but it is neither restored nor reopened.
  if (target.identity && !(await isRunning(context, target))) throw codedError(UNAVAILABLE)
  if (!visible) return restoreFromTray(context, target, references)
  if (isListed) {
    const { isVerified } = await bringToFront(context, target)
    context.report('exact', verdict(isVerified), target)
    if (isVerified) return
  }
  if (!target.identity) throw codedError(isListed ? FAILED : UNAVAILABLE)
  // A listed window that isn't minimised has nothing to restore, so the failed attempt above is
  // final. A minimised one, or one the driver doesn't list, goes on.
  if (!readShownWindow(context, target).iconic && isListed) throw codedError(FAILED)
  await restoreMinimised(context, target)
}

async function restoreMinimised(context: ActivationContext, target: Target) {
  await verifyProcess(context, target)
  if (readShownWindow(context, target).iconic) {
    const isAccepted = context.probes.showWindow(Number(context.windowId), SW_RESTORE)
    // Looks again before the result is judged, so a window that vanished, hid or changed hands
    // reports that and not a mere failure.
    readShownWindow(context, target)
    if (!isAccepted) throw codedError(FAILED)
  }
  for (let attempt = 1; attempt <= RESTORE_ATTEMPTS; attempt++) {
    if (attempt > 1) await context.pause()
    // Restoring may take a moment. Three looks with two pauses of 150 ms are allowed, and a window
    // still minimised after them fails.
    if (readShownWindow(context, target).iconic) continue
    await verifyProcess(context, target)
    // The process check was a wait, so the window is read once more. From here a vanished window
    // counts as a failed activation. Landing on the window itself is required, and a miss isn't
    // tried again.
    if (
      readShownWindow(context, target, FAILED).iconic ||
      !(await bringToFront(context, target)).hasLanded
    )
      break
    return context.report('restore', 'verified', target)
  }
  throw codedError(FAILED)
}

async function restoreFromTray(
  context: ActivationContext,
  target: WindowsTarget,
  references: RestoreReferences,
) {
  const reference = target.restoreReference
  // A restore is started only while it can still be called off, over the very connection on which
  // the reference would be revoked.
  const canRevoke = () =>
    reference?.cancellationConnection.closed === false &&
    reference.cancellationConnection === context.getCancellationConnection()
  if (!target.identity || !reference || reference.revoking || reference.attempted || !canRevoke())
    throw codedError(HIDDEN)
  reference.attempted = true // the window may be shown even when no answer comes
  // The context is otherwise checked only before and after the call. A lease that ends in between
  // is noticed here within about 25 ms, and the repeated revoke calls share one request.
  const watch = setInterval(
    () => (holds(context) && canRevoke()) || references.revoke(reference),
    TRAY_WATCH_MS,
  )
  // The error is swallowed so that the timer is cleared in every case. The missing result then
  // ends as hidden below, unless the context no longer holds.
  const result = await context
    .call('restore_tray_window', { target_ref: reference.ref })
    .catch(() => undefined)
  clearInterval(watch)
  context.check()
  const { status, pid, window_id, completion_known } = result?.content ?? {}
  const isThisWindow = pid === target.pid && String(window_id) === context.windowId
  // The driver must name this pid and window and state that the restore is complete. Its word is
  // then compared with the system's own view.
  if (result?.isError || status !== 'restored' || !isThisWindow || completion_known !== true)
    throw codedError(HIDDEN)
  if (readShownWindow(context, target, HIDDEN).iconic) throw codedError(HIDDEN)
  context.report('tray-restore', 'verified', target)

  // The application may hide the window again.
  await references.revoke(reference)
  // A reference serves once, so the next hiding needs a new one. If none is captured, this
  // activation still succeeds, and a later one reports the window as hidden.
  target.restoreReference = await references.capture(context, target.pid).catch(() => undefined)
  if (!target.restoreReference) context.report('tray-rearm', 'unavailable', target)
}

/**
 * The window is read on both sides of the call, as it may be hidden or its id reused while the
 * driver works.
 */
async function bringToFront(context: ActivationContext, target: Target) {
  readShownWindow(context, target)
  const outcome = await context.bringToFront(target.pid)
  readShownWindow(context, target)
  return outcome
}

/** Throws unless the window is there and still the target's. */
function readWindow(
  { check, probes, windowId }: ActivationContext,
  { pid }: Target,
  whenGone = UNAVAILABLE,
) {
  check()
  // Only a plain positive decimal reaches the probe. '42' does, while '042', '0' or 'x' leave the
  // state undefined and end as unavailable.
  const state = /^[1-9]\d*$/.test(windowId) ? probes.getWindowState(Number(windowId)) : undefined
  if (state?.exists === false) throw codedError(whenGone)
  // Also catches a state that couldn't be read. whenGone applies only where the system says that
  // the window doesn't exist.
  if (state?.pid !== pid) throw codedError(UNAVAILABLE)
  return state
}

function readShownWindow(context: ActivationContext, target: Target, whenGone?: string) {
  const state = readWindow(context, target, whenGone)
  if (!state.visible) throw codedError(HIDDEN)
  return state
}

/**
 * Stricter than isRunning alone, which is content with a matching catalog entry. Here the
 * executable of the process must match as well.
 */
async function verifyProcess(context: ActivationContext, target: Target) {
  if (!(await isRunning(context, target)) || !runsExpectedExecutable(context, target))
    throw codedError(UNAVAILABLE)
}

/** The driver knows processes by their windows, so one that is missing from its list may run all the same. */
async function isRunning(context: ActivationContext, target: Target): Promise<boolean> {
  const entries = await listApplications(context, target.pid)
  const expected = windowsExecutablePath(target.identity)
  const isFromProcess = target.identitySource === 'process'
  const agrees = ({ launch_path }: AppEntry) =>
    isFromProcess
      ? !!expected && windowsExecutablePath(launch_path) === expected
      : launch_path === target.identity
  // An unreadable list gives undefined and is refused, whereas an empty one passes on to the
  // executable. One entry with a different launch path is enough to refuse.
  if (!entries?.every(entry => entry.running && (lacksIdentity(entry) || agrees(entry))))
    return false
  // An identity taken from the process is confirmed by the process again, even if the list agrees.
  return (!isFromProcess && entries.some(agrees)) || runsExpectedExecutable(context, target)
}

function runsExpectedExecutable({ probes }: ActivationContext, { pid, identity }: Target): boolean {
  const expected = windowsExecutablePath(identity)
  return !!expected && normalizeWindowsExecutable(probes.getProcessExecutablePath(pid)) === expected
}

async function listApplications(
  context: ActivationContext,
  pid: number,
): Promise<AppEntry[] | undefined> {
  const { isError, content } = await context.call('list_apps')
  // Undefined means that the driver gave no usable list, and an empty array that it knows no such
  // pid. isRunning treats the two differently.
  return isError || !Array.isArray(content.apps)
    ? undefined
    : content.apps.filter(entry => entry?.pid === pid)
}

function lacksIdentity({ launch_path }: AppEntry): boolean {
  return !String(launch_path ?? '').trim()
}
