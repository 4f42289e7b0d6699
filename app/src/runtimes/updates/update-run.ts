/** One round over all components, one after another. Every failure becomes a result, and the round goes on. */
import { errorMessage } from '../../lib/coded-error'
import { isFile } from '../../lib/file-kind'
import type { Fields } from '../../lib/values'
import { compareVersions } from '../../lib/versions'
import { md5File } from '../archives/file-hasher'
import type { CoreFolders } from '../deployment/resource-paths'
import type { ResourceSpec } from '../registry'
import {
  APP_ALLOWED_ARTIFACTS,
  componentSpec,
  RESOURCE_REQUESTS,
  type ResourceRequest,
} from './components'
import { readLocalResource } from './local-resource'
import type { RemoteResource } from './offers'
import { payloadOf, type ResourceUpdatePending, removePending } from './pending-store'
import { errorCode, httpStatusOf, ResourceUpdateError } from './protocol/update-error'
import { logPairs } from './protocol/update-reports'
import type { UpdateContext } from './update-context'
import type { ResourceUpdateResult } from './update-result'

export interface RunOptions {
  /** Makes the round a repair of these: a damaged runtime then counts as absent. */
  artifacts?: readonly string[]
  reason?: string
}

/**
 * The service supplies both steps, so a round uses the same downloader as direct callers do.
 */
interface Steps extends UpdateContext {
  check(appName: string, currentVersion: string): Promise<RemoteResource[]>
  downloadResource(offer: RemoteResource, currentVersion: string): Promise<ResourceUpdatePending>
}

type Run = Steps & RunOptions & { binaries: CoreFolders }

/** What the installation has of a component. */
interface Local {
  /**
   * `0.0.0` stands for a component that is absent, or is to be treated so.
   */
  version: string
  /** Null when it cannot be told. */
  readMd5(): Promise<string | null>
  /** Where a builtin package is put in place. */
  archivePath?: string
}

/** Rejects only when `artifacts` names something that isn't updated online. */
export async function runUpdate(
  steps: Steps,
  binaries: CoreFolders,
  { artifacts, reason = 'scheduled' }: RunOptions = {},
): Promise<ResourceUpdateResult[]> {
  // Checked for the whole list before the first request, so one wrong name stops the round with
  // nothing done.
  if (artifacts?.some(artifact => !RESOURCE_REQUESTS.some(row => delivers(row, artifact)))) {
    const message = 'resource update filter contains an unsupported artifact'
    throw new ResourceUpdateError('UPDATE_ARTIFACT_INVALID', message)
  }
  const run = { ...steps, binaries, artifacts, reason }
  const results = []
  for (const request of RESOURCE_REQUESTS) {
    // A request is sent if it can deliver at least one wanted artifact; its other offers are
    // dropped in `runRequest`.
    if (artifacts && !artifacts.some(artifact => delivers(request, artifact))) continue
    results.push(...(await runRequest(run, request)))
  }
  return results
}

function delivers({ appName }: ResourceRequest, artifact: string): boolean {
  // The assertion holds as long as each row of `RESOURCE_REQUESTS` has its app name in
  // `APP_ALLOWED_ARTIFACTS`. A new request needs an entry in both.
  return APP_ALLOWED_ARTIFACTS.get(appName)!.has(artifact)
}

async function runRequest(run: Run, request: ResourceRequest): Promise<ResourceUpdateResult[]> {
  const { appName, primaryArtifact, binary } = request
  // Names the step in progress for the failure log, so it has to change before the next step
  // starts.
  let stage = binary ? 'readInstalledState' : 'readLocalResource'
  let current: Local
  let offers: RemoteResource[]
  try {
    // One request carries one version, that of its primary artifact. Other artifacts in the answer
    // are compared with their own versions further down.
    current = await (binary ? readExecutable : readArchive)(run, primaryArtifact)
    stage = 'check'
    offers = await run.check(appName, current.version)
  } catch (error) {
    run.log(`check-failed app_name=${appName} ${describeFailure(stage, error)}`)
    return [{ appName, state: 'check-failed', error }]
  }

  const results: ResourceUpdateResult[] = []
  for (const offer of offers) {
    const { artifact } = offer
    if (run.artifacts && !run.artifacts.includes(artifact)) continue
    // Each archive offer is read against its own local state, which may have changed since the
    // request, while an executable keeps the state read above. Failures in obtaining an offer are
    // already results when `weighOffer` returns.
    try {
      results.push(
        await weighOffer(run, offer, binary ? current : await readArchive(run, artifact)),
      )
    } catch (error) {
      run.log(`check-failed artifact=${artifact} ${describeFailure('readLocalResource', error)}`)
      results.push({ artifact, state: 'check-failed', error })
    }
  }
  return results
}

async function readExecutable(run: Run, artifact: string): Promise<Local> {
  const { version, md5 } = await run.binaryManager.readInstalledState(run.binaries, artifact)
  return { version, readMd5: async () => md5 }
}

async function readArchive({ artifacts, binaries, host }: Run, artifact: string): Promise<Local> {
  const spec = componentSpec(artifact, host) as ResourceSpec
  const { manifest, complete, archivePath } = await readLocalResource(binaries, spec, host)
  // A damaged runtime still names its version, and the repair would be told that it is up to date.
  const counts = manifest && (complete || !artifacts)
  // With a damaged 1.0.0, a repair reports 0.0.0, so an offer of 1.0.0 is newer and gets
  // downloaded. A scheduled round reports 1.0.0 and finds it up to date.
  return {
    version: counts ? manifest.version : '0.0.0',
    // Deferred because hashing reads the whole archive, and the sum matters only when both
    // versions are equal.
    readMd5: () => md5OrNull(archivePath),
    archivePath,
  }
}

async function weighOffer(
  run: Run,
  offer: RemoteResource,
  local: Local,
): Promise<ResourceUpdateResult> {
  const { artifact, version, md5 } = offer
  // Positive when the offer is newer, zero when equal, negative when the installation is ahead.
  const cmp = compareVersions(version, local.version)
  const compared = { artifact, remote: version, local: local.version, cmp, reason: run.reason }
  run.logVerbose(`compare ${logPairs(compared)}`)

  if (cmp <= 0) {
    // Yields `false` for a newer local version and null for an unknown sum. Neither counts as a
    // conflict, so an equal version without a readable archive is up to date.
    const localMd5 = cmp === 0 && (await local.readMd5())
    if (localMd5 && localMd5 !== md5) return conflict(run, offer, local, 'local', localMd5)
    run.count('res_update_check', 'none', versionFields(offer, local))
    return { artifact, state: cmp === 0 ? 'up-to-date' : 'newer-local' }
  }

  const names = { ext1: artifact, ext2: version }
  run.slsUpdate('res_update_check', 'found', { ...names, ext3: local.version, extObj: { md5 } })
  run.count('res_update_check', 'found', versionFields(offer, local))
  try {
    // The `await` is needed: without it a rejection would pass this catch block and end up as a
    // failed check instead of a failed download.
    return await obtain(run, offer, local)
  } catch (error) {
    const extObj = { message: errorMessage(error) }
    run.slsUpdate('res_update_download', 'fail', { ...names, ext3: errorCode(error), extObj })
    return { artifact, state: 'download-failed', error }
  }
}

async function obtain(
  run: Run,
  offer: RemoteResource,
  local: Local,
): Promise<ResourceUpdateResult> {
  const { artifact } = offer
  const waiting = await findIntactPending(run, offer)
  // Same version but other bytes: the waiting payload is dropped and nothing is downloaded in this
  // round. A waiting version newer than the offer has no sum to compare with and is reused.
  if (waiting?.state.version === offer.version && waiting.state.md5 !== offer.md5) {
    await removePending(waiting)
    return conflict(run, offer, local, 'pending', waiting.state.md5)
  }
  if (waiting) run.count('res_update_download', 'reused', versionFields(waiting.state, local))
  const pending = waiting?.state ?? (await run.downloadResource(offer, local.version))
  // Runtimes and executables stop here and stay pending; a builtin package goes on to be put in
  // place.
  if (offer.spec.kind !== 'builtin')
    return { artifact, state: waiting ? 'pending' : 'downloaded', pending }

  try {
    // `readArchive` sets the path for every archive, and the executables, which have none, have
    // returned above.
    await run.store.finalizePending(pending, local.archivePath!)
  } catch (error) {
    const fields = { artifact, target_version: pending.version, error_code: errorCode(error) }
    run.count('res_update_activate', 'fail', fields)
    // Caught in `weighOffer`, so a package that could not be put in place is reported as
    // `download-failed`.
    throw error
  }
  return { artifact, state: 'downloaded', pending, activated: true }
}

/** The best pending of at least the offered version; those that were damaged on disk are removed on the way. */
async function findIntactPending({ log, store }: Run, { artifact, version }: RemoteResource) {
  // Each pass returns or removes one damaged record, so the next pass looks at the best of the
  // rest.
  for (;;) {
    const record = store.getPendingRecord(artifact)
    if (!record || compareVersions(record.state.version, version) < 0) return null
    // A missing or unreadable payload gives null, which matches no recorded sum, and is thus
    // discarded like a changed one.
    if ((await md5OrNull(payloadOf(record.state))) === record.state.md5) return record
    log(`discarding invalid pending artifact=${artifact} version=${record.state.version}`)
    await removePending(record)
  }
}

function conflict(
  { count, slsUpdate }: Run,
  offer: RemoteResource,
  local: Local,
  source: 'local' | 'pending',
  ownMd5: string,
): ResourceUpdateResult {
  const { artifact, version, md5 } = offer
  const error = new ResourceUpdateError(
    'UPDATE_VERSION_CONFLICT',
    `${artifact} version ${version} has conflicting MD5 values`,
    { detail: { [source]: ownMd5, remote: md5 } },
  )
  const details = { ext1: artifact, ext2: version, ext3: source, extObj: { md5 } }
  slsUpdate('res_update_check', 'conflict', details)
  const fields = { ...versionFields(offer, local), conflict_source: source, error_code: error.code }
  count('res_update_check', 'conflict', fields)
  return { artifact, state: 'version-conflict', error }
}

/**
 * `next` is the offer or a reused pending. With 3.0.0 waiting and 2.0.0 offered, the reuse is
 * counted with target 3.0.0.
 */
function versionFields(next: { artifact: string; version: string }, local: Local): Fields {
  return { artifact: next.artifact, current_version: local.version, target_version: next.version }
}

function describeFailure(stage: string, error: unknown): string {
  // Reading local archives involves no HTTP, so the field is left out there; spreading `false`
  // adds nothing.
  const status = stage !== 'readLocalResource' && { httpStatus: httpStatusOf(error) }
  return logPairs({ stage, code: errorCode(error), ...status, message: errorMessage(error) })
}

async function md5OrNull(file: string): Promise<string | null> {
  return isFile(file) ? md5File(file).catch(() => null) : null
}
