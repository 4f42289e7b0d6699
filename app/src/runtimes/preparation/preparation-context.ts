/** The services that one resource manager's runs work with, made once from its options. */
import { AsyncLocalStorage } from 'node:async_hooks'
import os from 'node:os'
import { resolveOrvodeskStateDir } from '../../foundation/core/core-paths'
import { errorMessage } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import type { readArchiveJson, runArchiveExtract } from '../archives/extractor'
import { createFastStartup } from '../deployment/fast-startup'
import type { ResourceDeployerOptions } from '../deployment/resource-deployer'
import { attachSharedRuntime, type ResourceDeployment } from '../deployment/resource-deployment'
import { type CoreFolders, resolveBundleRoot } from '../deployment/resource-paths'
import type { SharedRuntimeDescriptor } from '../environment/descriptor'
import {
  createSharedRuntimeManager,
  type SharedRuntimeManager,
} from '../environment/shared-runtime'
import { createRuntimeResources } from '../registry'
import { type AppContext, type ArchiveCounts, createPreparationTelemetry } from './telemetry'

export interface PreparationProgress {
  phase: 'starting' | 'checking' | 'extracting' | 'ready' | 'complete' | 'error'
  /**
   * Null when a report concerns no single archive; log lines then show "-".
   */
  artifact: string | null
  /** 0 to 100; it never goes down within a run. */
  progress: number
  errorCode?: string
}

/** What a preparation needs of the downloaded updates. */
export type PendingUpdates = Pick<
  ResourceDeployerOptions,
  'getPending' | 'finalizePending' | 'backfillPendingIdentity' | 'discardPending'
>

export interface ResourceManagerOptions extends Partial<PendingUpdates> {
  slsLog: (record: Fields) => void
  onProgress?: (progress: PreparationProgress) => void
  appContext?: AppContext
  /** Nobody works at the computer yet, so Windows may deploy two runtimes at once. */
  installPrewarm?: boolean
  /**
   * Only reaches the manager that is created here; with a `sharedRuntimeManager` given, it has no
   * effect.
   */
  skipLangfuseInstall?: boolean
  platform?: string
  arch?: string
  cpuCount?: number
  stateDir?: string
  log?: (message: string) => void
  /**
   * This and the next two replace the real extraction, manifest reading and shared environment,
   * which lets a test run without them.
   */
  extract?: typeof runArchiveExtract
  readArchiveManifest?: typeof readArchiveJson
  sharedRuntimeManager?: Pick<SharedRuntimeManager, 'ensureReady' | 'disposeLangfuse'>
}

export type SharedRuntime = SharedRuntimeDescriptor & { runtimeDir: string }
export type PreparedBinaries = ReturnType<typeof buildPreparedRecord>
export type PreparationServices = ReturnType<typeof createPreparationServices>

/**
 * Builds everything from one `target`, so that the registry, the start-up index and the shared
 * environment agree on platform and architecture. The order matters: the shared runtime manager
 * reports through the telemetry, and the start-up index takes functions from the updates and the
 * shared runtime.
 */
export function createPreparationServices(options: ResourceManagerOptions) {
  const {
    platform = process.platform,
    arch = process.arch,
    stateDir = defaultStateDir(),
    log = message => console.log(`[bundled-resource] ${message}`),
    appContext = {},
    onProgress,
    slsLog,
  } = options
  const { cpuCount, extract, installPrewarm, readArchiveManifest } = options
  const runtimeResources = createRuntimeResources(platform, arch)
  const target = { platform, arch, stateDir, runtimeResources }
  const telemetry = createPreparationTelemetry({ platform, arch, appContext, log, slsLog })
  const updates = pendingUpdatesOf(options)

  const manager =
    options.sharedRuntimeManager ??
    createSharedRuntimeManager({
      platform,
      arch,
      log,
      observeLangfuseInstall: telemetry.emitLangfuseInstall,
      skipLangfuseInstall: options.skipLangfuseInstall,
    })
  const sharedRuntime = {
    // The start-up index gets this same function, so a quick start attaches the environment with
    // the same target and manager as a full run.
    attach: (binaries: CoreFolders, deployments: ResourceDeployment[]) =>
      attachSharedRuntime(binaries, deployments, target, manager),
    disposeLangfuse: manager.disposeLangfuse,
  }

  return {
    target,
    log,
    emitProgress: createProgressEmitter(onProgress, log),
    telemetry,
    catalogIdentityFor,
    updates,
    sharedRuntime,
    startupIndex: createFastStartup({
      ...target,
      log,
      getPending: updates.getPending,
      catalogIdentityFor,
      attachSharedRuntime: sharedRuntime.attach,
      buildPreparedRecord,
    }),
    archiveCounter: createArchiveCounter(),
    /** The real ones are loaded with the first runtime that has to be deployed. */
    archiveTools: { extract, readArchiveManifest },
    capacity: { cpuCount, installPrewarm },
  }

  /** Most starts never ask the catalog, and don't load its code. */
  async function catalogIdentityFor(artifact: string, archivePath: string) {
    // Repeated calls cost little, since the module system keeps what it has loaded.
    const { catalogIdentityOf } = await import('../archives/catalog.js')
    return catalogIdentityOf(artifact, archivePath, target)
  }
}

/**
 * Fills each missing function by itself, so that callers need no checks: nothing is pending,
 * finalizing does nothing, and the other two answer false.
 */
function pendingUpdatesOf(options: Partial<PendingUpdates>): PendingUpdates {
  const {
    getPending = () => null,
    finalizePending = () => {},
    backfillPendingIdentity = () => false,
    discardPending = async () => false,
  } = options
  return { getPending, finalizePending, backfillPendingIdentity, discardPending }
}

export function buildPreparedRecord(
  binaries: CoreFolders,
  deployments: ResourceDeployment[],
  shared: SharedRuntime,
) {
  const runtimeId = deployments.map(({ artifact, version }) => `${artifact}@${version}`).join()
  return {
    ...binaries,
    bundleRoot: resolveBundleRoot(binaries),
    ...shared,
    runtimeId,
    portableDir: shared.runtimeDir,
    portableRuntimeId: runtimeId,
    resourceVersions: Object.fromEntries(
      deployments.map(({ artifact, version }) => [artifact, { version }]),
    ),
  }
}

function defaultStateDir(): string {
  const { ORVODESK_STATE_DIR, DIZEVOZO_STATE_DIR, USERPROFILE } = process.env
  // A variable that is empty counts as not set, hence `||` and not `??`. A first variable of
  // nothing but spaces is trimmed to empty and gives way to the second.
  return resolveOrvodeskStateDir({
    homeDir: USERPROFILE || os.homedir(),
    env: { ORVODESK_STATE_DIR: ORVODESK_STATE_DIR?.trim() || DIZEVOZO_STATE_DIR },
  })
}

/** Counts archive operations for whoever measures the work that they belong to, also with two slots at once. */
function createArchiveCounter() {
  // Holds the counts of all measurements around the current code, outermost first. Each
  // asynchronous call chain sees its own list, which keeps two slots apart although they share
  // this counter.
  const measuring = new AsyncLocalStorage<ArchiveCounts[]>()
  return {
    count(operation: keyof ArchiveCounts) {
      // Outside any measurement the list is missing, and the operation is not counted.
      for (const counts of measuring.getStore() ?? []) counts[operation]++
    },

    measure<Result>(work: (counts: ArchiveCounts) => Result): Result {
      const counts = { manifestReads: 0, extracts: 0 }
      // A new list is made instead of adding to the outer one, which a parallel slot may be using
      // too. An extraction inside a measurement within another adds 1 to both, and nothing to a
      // sibling. With asynchronous work the counts go on rising until its promise settles, so they
      // should be read after that.
      return measuring.run([...(measuring.getStore() ?? []), counts], work, counts)
    },
  }
}

function createProgressEmitter(
  onProgress: ResourceManagerOptions['onProgress'],
  log: (message: string) => void,
) {
  // Kept between reports and between runs; only a "starting" report lets it fall.
  let reached = 0
  return (report: PreparationProgress) => {
    // After 36, a report of 31 from a slower slot is passed on as 36. A "starting" report forgets
    // the old maximum, or a second run would begin at the 100 of the first.
    reached = Math.max(report.phase === 'starting' ? 0 : reached, report.progress)
    // A listener that throws must not fail the deployment that is reporting.
    try {
      onProgress?.({ ...report, progress: reached })
    } catch (error) {
      log(`progress listener failed: ${errorMessage(error)}`)
    }
  }
}
