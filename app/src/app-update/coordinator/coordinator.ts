/** Decides across both chains which update is offered, downloaded and installed, and keeps the status that pages see. */
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { compareVersions } from '../../lib/versions'
import type { AppUpdateStatusSnapshot } from '../channels'
import type { AppUpdateController, Reconciliation } from '../install/controller'
import {
  type AppUpdateCandidate,
  availableCandidate,
  candidateOf,
  codeOrMessage,
  nameOf,
  preferCurrentReady,
  type ReadyCandidate,
  readyCandidate,
  selectPreferredAppUpdate,
} from './candidates'
import { createDownloads } from './downloads'

export interface CoordinatorOptions {
  full: AppUpdateController
  shell: AppUpdateController
  getCurrentVersion: () => string
  onStatusChange: (snapshot: AppUpdateStatusSnapshot) => void
  log: (line: string) => void
}

/**
 * Only a manual check changes what `installAppUpdateNow` will pick; an automatic one merely looks
 * and downloads.
 */
type CheckMode = 'automatic' | 'manual'
/** How things stand, and with which update if there is one. */
type Answer = { state: string } & Partial<ReturnType<typeof nameOf>>
/**
 * Stands for a check that a chain could not complete as well as for a download that failed
 * earlier.
 */
type ChainError = { appName: string; code: string }
export type AppUpdateCheckSummary = Answer & { force?: boolean; errors: ChainError[] }

export type AppUpdateCoordinator = ReturnType<typeof createAppUpdateCoordinator>

export function createAppUpdateCoordinator(options: CoordinatorOptions) {
  const { full, shell, log } = options
  const controllers = [full, shell]
  // Holds the checks still running, at most one per mode. Its size also decides between the
  // statuses "checking" and "idle".
  const checks = new Map<CheckMode, Promise<AppUpdateCheckSummary>>()
  // What the latest manual check picked, and null if it found nothing. It takes precedence over
  // installers on disk when the user asks to install.
  let manualSelection: AppUpdateCandidate | null = null
  /** Until the client quits for it, or the user has cancelled that. */
  let install: { candidate: ReadyCandidate; answer: Promise<Answer> } | null = null
  // The last pushed status as text, without its time stamp, which would make each one look new.
  let lastPushed: string | null = null

  const downloads = createDownloads({
    install: startInstall,
    isInstalling: () => !!install,
    onDownloaded(ready) {
      // The key is the same before and after the download, so the remembered offer can be
      // exchanged for the installer it became. Otherwise the next request to install would still
      // treat it as something to download.
      if (manualSelection?.key === ready.key) manualSelection = ready
    },
    onChange: emitStatus,
    log,
  })

  return {
    reconcileStartup,
    getStatus: () => stamped(computeStatus()),

    checkForUpdates({ mode = 'automatic' }: { mode?: CheckMode } = {}) {
      return checks.get(mode) ?? startCheck(mode)
    },

    installAppUpdateNow(): Promise<Answer> {
      if (install) return install.answer
      // Without a manual pick only installers on disk are considered, never a mere offer.
      const chosen = manualSelection ?? selectPreferredAppUpdate(readyCandidates())
      if (!chosen) return Promise.resolve({ state: 'none' })
      // The disk may have moved on since the check: with 1.2.0 remembered and 1.4.0 ready in the
      // same chain, 1.4.0 is installed. The next line keeps the remembered pick in step, but
      // creates none where there was none.
      const candidate = preferCurrentReady(chosen)
      if (manualSelection) manualSelection = candidate
      if (candidate.source === 'ready') return startInstall(candidate)
      downloads.installWhenReady(candidate)
      return Promise.resolve({ state: 'install-when-ready', ...nameOf(candidate) })
    },
  }

  function startCheck(mode: CheckMode) {
    const run = runChecks(mode).finally(() => {
      checks.delete(mode)
      emitStatus()
    })
    // `finally` calls back only after the current code has ended, so the entry is in place before
    // it can be deleted. The status is sent after both steps, because each may change it.
    checks.set(mode, run)
    emitStatus()
    return run
  }

  async function runChecks(mode: CheckMode): Promise<AppUpdateCheckSummary> {
    const { offers, errors } = await askBothChains()
    // Fetched once the chains have answered. The failures serve twice: as errors in this summary,
    // and by their keys to hold back a new download below.
    const failures = downloads.takeUnreportedFailures()
    for (const { appName, code } of failures.values()) errors.push({ appName, code })

    const selected = selectPreferredAppUpdate([...readyCandidates(), ...offers])
    if (mode === 'manual') manualSelection = selected
    // The check that reports a failed download does not start it again; the next one does.
    if (selected?.source === 'online' && !failures.has(selected.key)) {
      // The download starts a moment later, so that the page first gets a forced update as "available".
      if (mode === 'manual' && selected.force)
        setImmediate(
          () => manualSelection?.key === selected.key && downloads.startDownload(selected),
        )
      else downloads.startDownload(selected)
    }
    if (!selected) return { state: 'none', errors }
    // Read after the download was started, so the answer already reflects it.
    const state = downloads.stateOf(selected)
    return { state, ...nameOf(selected), force: selected.force, errors }
  }

  async function askBothChains() {
    // Waits for both chains even if one fails. The answers keep the order of `controllers`, which
    // is why the index leads back to the chain. An empty answer means that the chain has no offer.
    const answers = await Promise.allSettled(controllers.map(chain => chain.checkForUpdate()))
    const offers: AppUpdateCandidate[] = []
    const errors: ChainError[] = []
    for (const [index, answer] of answers.entries()) {
      const controller = controllers[index]!
      if (answer.status === 'rejected') {
        const code = publicErrorCode(answer.reason, 'APP_UPDATE_CHECK_FAILED')
        errors.push({ appName: controller.appName, code })
        log(`${controller.packageType} check failed: ${codeOrMessage(answer.reason)}`)
      } else if (answer.value) offers.push(availableCandidate(controller, answer.value))
    }
    return { offers, errors }
  }

  function startInstall(candidate: ReadyCandidate): Promise<Answer> {
    // Only one install can be open across both chains, so a second request gets the answer to the
    // first, whichever update it was meant for.
    if (install) return install.answer
    // The install is cleared first: while it is set, downloads are told that an install is running
    // and the status stays "installing".
    const giveUp = () => {
      install = null
      downloads.startNextQueuedDownload()
      emitStatus()
    }
    // Used when the user says no, at once or during the quit. The wish is dropped before the queue
    // moves on, so the next download does not end in an unasked install. A failed install takes
    // `giveUp` alone and leaves the wish as it is.
    const cancel = () => {
      downloads.forgetInstallWish()
      giveUp()
    }
    const { controller } = candidate
    const answer = controller.installNow(candidate.pending, cancel).then(
      ({ state, pending }) => {
        const taken = candidateOf(controller, pending)
        // The cancel callback may have run before this answer arrives. `install` is then null and
        // must stay so, hence the check on the next line.
        if (state === 'deferred') cancel()
        else if (install) install.candidate = taken
        emitStatus()
        return { state, ...nameOf(taken) }
      },
      error => {
        giveUp()
        throw error
      },
    )
    // Set in the same turn as the call above, so the handlers, which run later, find it. It stays
    // set after a successful answer, until the client quits or `cancel` is called.
    install = { candidate, answer }
    emitStatus()
    return answer
  }

  async function reconcileStartup(): Promise<Reconciliation> {
    // The full package goes first, and if it is installing, the shell is not even asked. Otherwise
    // the shell's outcome is returned only if it is installing or the full package has nothing to
    // tell: "failed" and "installing" give "installing", "completed" and "none" give "completed".
    const ofFull = await reconcile(full, shell)
    if (ofFull.state === 'installing') return ofFull
    const ofShell = await reconcile(shell, full)
    const hasNews = ofFull.state !== 'none' && ofFull.state !== 'disabled'
    return hasNews && ofShell.state !== 'installing' ? ofFull : ofShell
  }

  /** Both chains carry the same version numbers, so one's install makes the other's installer stale. */
  async function reconcile(controller: AppUpdateController, other: AppUpdateController) {
    const outcome = await controller.reconcileStartup()
    if (outcome.state !== 'completed') return outcome
    const pending = other.getPendingUpdate()
    // An equal version counts as stale too, since installing it would bring nothing new. A newer
    // one is kept.
    if (pending && compareVersions(pending.targetVersion, outcome.version) <= 0)
      other.discardReadyUpdate(pending.operationId)
    return outcome
  }

  function readyCandidates() {
    return controllers.map(readyCandidate)
  }

  /** Computed anew each time, since the chains' files may have changed. The first case that applies wins. */
  function computeStatus(): Omit<AppUpdateStatusSnapshot, 'updatedAt'> {
    const currentVersion = options.getCurrentVersion()
    // Answered from memory, so the status holds even if the chain no longer reports the installer
    // while the client quits.
    if (install) {
      const { appName, packageType, version: targetVersion, force } = install.candidate
      return { status: 'installing', currentVersion, appName, packageType, targetVersion, force }
    }
    // An installer on disk hides a running download, even of a newer version: with 1.1.0 ready and
    // 1.2.0 on its way, pages see 1.1.0 as "ready".
    const update = selectPreferredAppUpdate(readyCandidates()) ?? downloads.active()
    if (update) {
      const { appName, packageType, version: targetVersion, force } = update
      const status = update.source === 'ready' ? 'ready' : 'downloading'
      return { status, currentVersion, targetVersion, appName, packageType, force }
    }
    // A failure shows only if nothing is ready or downloading, and it hides a check in progress.
    const failure = downloads.firstFailure()
    if (!failure) return { status: checks.size ? 'checking' : 'idle', currentVersion }
    return { status: 'failed', currentVersion, appName: failure.appName, errorCode: failure.code }
  }

  function emitStatus() {
    const status = computeStatus()
    const text = JSON.stringify(status)
    if (text === lastPushed) return
    // Noted before the listener is called, so a listener that throws does not get the same status
    // again at the next call.
    lastPushed = text
    try {
      // An error in the listener is only logged, because this runs in the midst of checks,
      // downloads and installs, which must go on.
      options.onStatusChange(stamped(status))
    } catch (error) {
      log(`status change listener failed: ${errorMessage(error)}`)
    }
  }
}

function stamped(status: Omit<AppUpdateStatusSnapshot, 'updatedAt'>): AppUpdateStatusSnapshot {
  return { ...status, updatedAt: new Date().toISOString() }
}
