/** Brings one runtime's folder to the best content there is: keeps it, or extracts an archive into it. */
import path from 'node:path'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'
import { type ResourceProgressRange, type ResourceSpec, resourceDirName } from '../registry'
import type { ArchiveDeployer } from './archive-deployer'
import {
  type ActiveCandidate,
  type ArchiveCandidate,
  type PendingRecord,
  readActiveCandidate,
  type Selection,
} from './candidates'
import type { Extract } from './deploy-spec'
import { MANIFEST_FILE, pathExists, readJson, requiredFilesSummary } from './deployed-tree'
import { describeIdentity, sameIdentity } from './identity'
import { type ChoiceRequest, type ChoiceServices, chooseCandidate } from './resource-choice'
import {
  activeDeployment,
  type IdentityTrace,
  type ResourceDeployment,
} from './resource-deployment'
import { BundledResourceError } from './resource-error'
import type { RuntimeProbe } from './runtime-probe'

/** Any other failure is the computer's: a full disk, a held file, a cancelled or slow extraction. */
const FAULTS_OF_THE_ARCHIVE: readonly unknown[] = [
  'ARCHIVE_HASH_MISMATCH',
  'ARCHIVE_ENTRY_INVALID',
  'ARCHIVE_SYMLINK_UNSUPPORTED',
  'ARCHIVE_ENTRY_CRC_MISMATCH',
  'ARCHIVE_CONTENT_INVALID', // also when security software takes its files: it would do so at every start
]

/**
 * Of these, 'checking' opens a run, while 'extracting' and 'ready' are sent only around an
 * extraction.
 */
type Phase = keyof ResourceProgressRange

export interface ResourceDeployerOptions extends ChoiceServices {
  archiveDeployer: ArchiveDeployer
  runtimeProbe: RuntimeProbe
  extract: Extract
  /**
   * Not called while deploying: activationOf wraps it in a callback that goes out with the result.
   */
  finalizePending(record: PendingRecord, canonicalArchivePath: string): unknown
  discardPending(artifact: string, version: string): Promise<unknown>
  progressRanges: Record<string, ResourceProgressRange>
  emitProgress(record: { phase: Phase; artifact: string; progress: number }): void
}

/** The work on one runtime. */
interface Task extends Omit<ChoiceRequest, 'active'> {
  destinationDir: string
  startedAt: number
  /** Why the last archive could not be extracted: it stays the error when there is no other one. */
  diskFull?: unknown
}

/**
 * A Task for which a choice has been made. fallBack hands a whole Job back as a Task, and
 * deployBest then replaces its active and trace with fresh ones.
 */
interface Job extends Task {
  active: ActiveCandidate | null
  trace: IdentityTrace
}

/**
 * Keeps no state of its own between calls: what a run knows travels in its Task and Job.
 * deployResource starts the run, deployBest chooses and acts, and fallBack may enter deployBest
 * again after a failed extraction.
 */
export function createResourceDeployer(options: ResourceDeployerOptions) {
  const { log, emitSls } = options

  // Rejects when nothing usable can be put in place, and then skips the closing log line. A result
  // may still carry deployError; it is logged as a success, with mode=reused when the old content
  // was kept.
  async function deployResource(
    platformDir: string,
    runtimeDir: string,
    spec: ResourceSpec,
    signal?: AbortSignal,
    indexedRecord: unknown = null,
  ): Promise<ResourceDeployment> {
    const startedAt = steadyNow()
    emitPhase(spec, 'checking')
    const destinationDir = path.join(runtimeDir, resourceDirName(spec))
    const request = { spec, platformDir, indexedRecord, allowDownload: true, signal }
    const deployment = await deployBest({ ...request, destinationDir, startedAt })
    log(
      `[startup] stage=resource-${spec.artifact} duration_ms=${steadyNow() - startedAt} ` +
        `outcome=success mode=${deployment.changed ? 'deployed' : 'reused'}`,
    )
    return deployment
  }

  async function deployBest(task: Task): Promise<ResourceDeployment> {
    // Read anew on each call, because fallBack comes here again after an extraction that may have
    // altered the folder.
    const active = readActiveCandidate(task.destinationDir, task.spec)
    const { selection, trace } = await chooseCandidate({ ...task, active }, options)
    return actOn(selection, { ...task, active, trace })
  }

  function actOn(selection: Selection, job: Job) {
    const hasContent = selection.outcome === 'keep' || selection.outcome === 'extract'
    // Matters only on a retry after a full disk. If the pending archive did not fit and the second
    // choice is 'missing', the caller gets the ARCHIVE_DISK_FULL error; RESOURCE_ARCHIVE_MISSING
    // would hide the real cause.
    if (job.diskFull && !hasContent) throw job.diskFull
    switch (selection.outcome) {
      case 'local-invalid':
        return failAsInvalid(selection.active, job)
      case 'missing':
        return failAsMissing(job)
      case 'keep': {
        // Content can be kept while a download still waits to be finalized. Without a pending
        // record this is null, and spreading null adds no fields.
        const waiting = selection.pending && activationOf(selection.pending, job)
        return activeDeployment(selection.active, { ...job.trace, ...waiting })
      }
      // A conflict is only reported and does not stop the extraction. The catch covers the whole
      // of extractSelected, so an error in any of its steps goes to fallBack first.
      case 'extract':
        if (selection.conflict) reportConflict(selection.conflict, selection.selected)
        return extractSelected(selection.selected, job).catch(error =>
          fallBack(error, selection.selected, job),
        )
    }
  }

  async function extractSelected(selected: ArchiveCandidate, job: Job) {
    const { spec, destinationDir, active, signal } = job
    const { artifact, version, source, identity, archivePath } = selected
    emitPhase(spec, 'extracting')
    log(
      `[startup] stage=resource-${artifact} deploy start ` +
        `archive=${path.basename(archivePath)} version=${version} source=${source}`,
    )
    const { changed } = await options.archiveDeployer.deploy({
      id: artifact,
      archivePath,
      destinationDir,
      archiveRoot: spec.archiveRoot,
      expectedIdentity: identity,
      expectedMd5: selected.md5,
      source,
      // No file of an online package may stay behind, even one of the same identity.
      forceReplace: spec.bundledOnly && pathExists(destinationDir) && !active?.installSourceAllowed,
      replacesComplete: active?.complete,
      signal,
      requiredFiles: spec.requiredFiles,
      // Ties the unpacked folder to the choice: its own manifest must have schemaVersion 1 and the
      // identity that was selected, so an archive holding other content does not pass.
      validate: folder => {
        const manifest = fieldsOf(readJson(path.join(folder, MANIFEST_FILE)))
        return manifest.schemaVersion === 1 && sameIdentity(manifest, identity)
      },
      extract: options.extract,
    })
    // Runs after deploy, on the files in their final place. A bad result is logged and the runtime
    // still becomes 'ready'.
    if (spec.versionProbe && spec.probeOnDeploy) await probe(selected, job)
    emitPhase(spec, 'ready')
    const manifest = selected.manifest! // an archive is never selected on a claim alone
    const deployed = { artifact, version, manifest, changed, source, destinationDir, identity }
    return { ...deployed, ...job.trace, ...activationOf(selected.pending, job) }
  }

  // Builds finalize without running it; it stays null when there is no pending record. The target
  // path comes from spec.archive, whatever name the extracted archive had.
  function activationOf(pending: PendingRecord | null, { platformDir, spec }: Job) {
    const canonicalArchivePath = path.join(platformDir, spec.archive)
    const finalize = pending && (() => options.finalizePending(pending, canonicalArchivePath))
    return { pending, canonicalArchivePath, finalize }
  }

  async function probe({ artifact, version }: ArchiveCandidate, job: Job) {
    const { destinationDir, spec, signal } = job
    const result = await options.runtimeProbe.probe(destinationDir, spec.versionProbe, { signal })
    // An ok result includes a program that ran but printed no readable version, with reason
    // 'unparsed'.
    if (result.ok) return
    log(
      `[startup] runtime probe failed artifact=${artifact} reason=${result.reason} ` +
        '(not blocking deployment)',
    )
    emitSls('resource_probe', {
      ext: artifact,
      ext1: version,
      ext2: 'fail',
      ext3: result.reason,
      ext4: result.version ?? '',
    })
  }

  /** A failed update must leave the runtime no worse than it would be without that update. */
  async function fallBack(error: unknown, selected: ArchiveCandidate, job: Job) {
    const { artifact, version, source, archivePath, pending } = selected
    const message = errorMessage(error)
    const { code } = fieldsOf(error)
    // Sent before any recovery, so a run that ends well with other content still leaves a trace of
    // this failure. The substitute code is for telemetry only; the error itself is not changed.
    emitFailure('resource_failed', job, {
      ext1: path.basename(archivePath),
      ext2: code || 'RESOURCE_DEPLOY_FAILED',
      ext3: message,
    })
    // Such a download would fail again, so it is discarded before the new choice. For example,
    // after ARCHIVE_HASH_MISMATCH the second choice may extract the bundled archive, and the
    // result carries the hash error as deployError, in place of one set by the inner run. If the
    // inner run throws, its own error reaches the caller.
    if (pending && FAULTS_OF_THE_ARCHIVE.includes(code)) {
      log(`pending archive unusable ${artifact}: ${message}`)
      await options.discardPending(artifact, version)
      return { ...(await deployBest({ ...job, allowDownload: false })), deployError: error }
    }
    // Taken from the disk and not from job.active, which describes the folder before the
    // extraction. Complete content ends the matter here, without trying another archive.
    const active = readActiveCandidate(job.destinationDir, job.spec)
    if (active?.complete) {
      log(`${source} activation failed, preserving active ${artifact}: ${message}`)
      return activeDeployment(active, { ...job.trace, deployError: error })
    }
    // Only a pending archive that met a full disk gets a second choice here. It is not discarded,
    // since the fault is not its own. Any other error goes to the caller unchanged.
    if (!pending || code !== 'ARCHIVE_DISK_FULL') throw error
    log(`no room for the pending archive, trying another ${artifact}`)
    const another = await deployBest({ ...job, allowDownload: false, diskFull: error })
    return { ...another, deployError: error }
  }

  // Works out the missing files again for telemetry; the thrown message names only the version.
  function failAsInvalid({ artifact, version }: ActiveCandidate, job: Job): never {
    const { missing } = requiredFilesSummary(job.destinationDir, job.spec.requiredFiles)
    emitFailure('resource_local_invalid', job, { ext1: version, ext2: JSON.stringify(missing) })
    const message = `${artifact} local version ${version} is incomplete`
    throw new BundledResourceError('RESOURCE_LOCAL_INVALID', message)
  }

  function failAsMissing(job: Job): never {
    const { artifact, archive } = job.spec
    emitFailure('resource_missing', job, { ext1: archive, ext2: path.basename(job.platformDir) })
    const message = `${artifact} has no usable active directory, pending archive, or bundled archive`
    throw new BundledResourceError('RESOURCE_ARCHIVE_MISSING', message)
  }

  function reportConflict(active: ActiveCandidate, selected: ArchiveCandidate) {
    // The version logged is the incoming archive's; the deployed content is shown by its identity
    // alone.
    const { artifact, version, source } = selected
    const deployed = describeIdentity(active.identity)
    const incoming = describeIdentity(selected.identity)
    log(
      `resource content conflict artifact=${artifact} version=${version} ` +
        `active=${deployed} incoming=${incoming}`,
    )
    emitSls('resource_content_conflict', {
      ext: artifact,
      ext1: version,
      ext2: deployed,
      ext3: incoming,
      ext4: source,
    })
  }

  // The duration counts from the start of the whole run, since startedAt is carried through
  // retries.
  function emitFailure(attr: string, { spec, startedAt }: Job, fields: Record<string, unknown>) {
    emitSls(attr, { ext: spec.artifact, ...fields, durationMs: String(steadyNow() - startedAt) })
  }

  // Every artifact needs an entry in progressRanges: without one this throws, already at
  // 'checking' and thus outside the reach of fallBack.
  function emitPhase({ artifact }: ResourceSpec, phase: Phase) {
    options.emitProgress({ phase, artifact, progress: options.progressRanges[artifact]![phase] })
  }

  return { deployResource }
}
