/**
 * One download at a time across both chains, with at most one waiting for each. The user may have asked for an update
 * to be installed once it is ready: that wish passes to whatever takes the update's place, outlives a failed install,
 * and ends when the user cancels one.
 */
import { publicErrorCode } from '../../lib/coded-error'
import {
  type AppUpdateCandidate,
  codeOrMessage,
  isNewer,
  type OnlineCandidate,
  preferCurrentReady,
  type ReadyCandidate,
  selectPreferredAppUpdate,
} from './candidates'

interface DownloadsOptions {
  install: (candidate: ReadyCandidate) => Promise<unknown>
  isInstalling: () => boolean
  onDownloaded: (candidate: ReadyCandidate) => void
  onChange: () => void
  log: (line: string) => void
}

export function createDownloads(options: DownloadsOptions) {
  const { isInstalling, onChange, log } = options
  /** By app name, in the order queued. */
  const queue = new Map<string, OnlineCandidate>()
  const failures = new Map<string, { appName: string; code: string; reported: boolean }>()
  let active: OnlineCandidate | null = null
  let installWhenReadyKey: string | null = null

  return {
    startDownload,
    startNextQueuedDownload,
    active: () => active,
    firstFailure: () => failures.values().next().value,

    installWhenReady(candidate: OnlineCandidate) {
      installWhenReadyKey = candidate.key
      startDownload(candidate)
    },
    forgetInstallWish() {
      installWhenReadyKey = null
    },

    stateOf({ source, key }: AppUpdateCandidate) {
      if (source === 'ready') return 'ready'
      if (active?.key === key) return 'downloading'
      return failures.has(key) ? 'download-failed' : 'available'
    },

    /** Each failure is handed out once, by its candidate's key. */
    takeUnreportedFailures() {
      const unreported = new Map([...failures].filter(([, { reported }]) => !reported))
      for (const failure of unreported.values()) failure.reported = true
      return unreported
    },
  }

  function startDownload(candidate: OnlineCandidate) {
    const current = preferCurrentReady(candidate)
    const waiting = queue.get(candidate.appName)
    const covers = (other?: OnlineCandidate | null): other is OnlineCandidate =>
      other?.appName === candidate.appName && !isNewer(candidate, other)

    if (current.source === 'ready') {
      retargetInstall(candidate, current)
      installIfWanted(current, 'install queued ready failed')
    } else if (covers(active)) {
      retargetInstall(candidate, active)
    } else if (!active && !isInstalling()) {
      // Not during an install: the download would replace the record and the installer that the helper was given.
      void download(candidate)
    } else if (covers(waiting)) {
      retargetInstall(candidate, waiting)
    } else {
      dequeue(waiting, candidate)
      queue.set(candidate.appName, candidate)
    }
  }

  /** Never rejects. */
  async function download(candidate: OnlineCandidate) {
    const { remote, ...update } = candidate
    const { appName, controller, key, packageType } = update
    failures.delete(key)
    active = candidate
    onChange()
    try {
      const { pending } = await controller.downloadUpdate(remote)
      const ready: ReadyCandidate = { ...update, source: 'ready', pending }
      const waiting = queue.get(appName)
      if (waiting && !isNewer(waiting, ready)) dequeue(waiting, ready)
      options.onDownloaded(ready)
      installIfWanted(ready, 'install after download failed')
    } catch (error) {
      const code = publicErrorCode(error, 'APP_UPDATE_DOWNLOAD_FAILED')
      failures.set(key, { appName, code, reported: false })
      log(`${packageType} download failed: ${codeOrMessage(error)}`)
    }
    active = null
    startNextQueuedDownload()
    onChange()
  }

  function startNextQueuedDownload() {
    while (queue.size && !active && !isInstalling()) {
      const waiting = [...queue.values()]
      const wanted = waiting.find(({ key }) => key === installWhenReadyKey)
      const next = wanted ?? selectPreferredAppUpdate(waiting)!
      queue.delete(next.appName)
      startDownload(next)
    }
  }

  function dequeue(waiting: OnlineCandidate | undefined, successor: AppUpdateCandidate) {
    if (!waiting) return
    queue.delete(waiting.appName)
    retargetInstall(waiting, successor)
  }

  function retargetInstall(from: AppUpdateCandidate, to: AppUpdateCandidate) {
    if (installWhenReadyKey === from.key) installWhenReadyKey = to.key
  }

  /** Nobody waits for such an install, so its failure can only be logged. */
  function installIfWanted(ready: ReadyCandidate, failure: string) {
    if (ready.key !== installWhenReadyKey) return
    options.install(ready).catch(error => log(`${failure}: ${codeOrMessage(error)}`))
  }
}
