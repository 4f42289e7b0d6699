/** The updates that could be installed, and which of them is best. */
import { compareVersions } from '../../lib/versions'
import type { AppUpdateController } from '../install/controller'
import type { AppUpdateRemote } from '../package/offer'
import type { AppUpdatePending } from '../pending'

interface Update {
  controller: AppUpdateController
  appName: string
  packageType: string
  version: string
  force: boolean
  /** Names the installer's bytes, so it stays the same when the download completes. */
  key: string
}

export type ReadyCandidate = Update & { source: 'ready'; pending: AppUpdatePending }
export type OnlineCandidate = Update & { source: 'online'; remote: AppUpdateRemote }
export type AppUpdateCandidate = ReadyCandidate | OnlineCandidate

export function readyCandidate(controller: AppUpdateController): ReadyCandidate | null {
  const pending = controller.getReadyUpdate()
  return pending && candidateOf(controller, pending)
}

export function candidateOf(
  controller: AppUpdateController,
  pending: AppUpdatePending,
): ReadyCandidate {
  return { ...describe(controller, pending.targetVersion, pending), source: 'ready', pending }
}

export function availableCandidate(
  controller: AppUpdateController,
  remote: AppUpdateRemote,
): OnlineCandidate {
  return { ...describe(controller, remote.version, remote), source: 'online', remote }
}

function describe(
  controller: AppUpdateController,
  version: string,
  { force, md5, size }: AppUpdatePending | AppUpdateRemote,
): Update {
  const { appName, packageType } = controller
  const key = `${appName}:${version}:${md5}:${size}`
  return { controller, appName, packageType, version, force: force === true, key }
}

/**
 * Picks the highest version. Among equals the smaller shell package wins, then a fresh offer over an installer on disk.
 */
export function selectPreferredAppUpdate<Candidate extends AppUpdateCandidate>(
  candidates: (Candidate | null)[],
): Candidate | null {
  const rank = (a: Candidate, b: Candidate) =>
    compareVersions(b.version, a.version) ||
    Number(b.packageType === 'shell') - Number(a.packageType === 'shell') ||
    Number(b.source === 'online') - Number(a.source === 'online')
  return candidates.filter(candidate => candidate !== null).sort(rank)[0] ?? null
}

/** The candidate, unless its chain has a newer installer on disk by now. */
export function preferCurrentReady(candidate: AppUpdateCandidate): AppUpdateCandidate {
  const ready = readyCandidate(candidate.controller)
  return ready && isNewer(ready, candidate) ? ready : candidate
}

export function isNewer(one: Update, other: Update): boolean {
  return compareVersions(one.version, other.version) > 0
}

export function nameOf({ appName, packageType, version }: Update) {
  return { appName, packageType, version }
}

/** An error as the log names it. */
export function codeOrMessage(error: unknown): string {
  const { code, message } = Object(error)
  return String(code || message || error)
}
