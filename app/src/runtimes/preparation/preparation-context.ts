/** The services that one resource manager's runs work with, made once from its options. */
import { AsyncLocalStorage } from 'node:async_hooks'
import os from 'node:os'
import { resolveOrvodeskStateDir } from '../../foundation/core/core-paths'
import { errorMessage } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { readArchiveJson, runArchiveExtract } from '../archives/extractor'
import { createArchiveDeployer } from '../deployment/archive-deployer'
import { createFastStartup } from '../deployment/fast-startup'
import {
  createResourceDeployer,
  type ResourceDeployerOptions,
} from '../deployment/resource-deployer'
import { attachSharedRuntime, type ResourceDeployment } from '../deployment/resource-deployment'
import { type CoreFolders, resolveBundleRoot } from '../deployment/resource-paths'
import { createRuntimeProbe } from '../deployment/runtime-probe'
import { createRuntimeResources, resourceProgressRanges } from '../registry'
import type { SharedRuntimeDescriptor } from '../shared/descriptor'
import { createSharedRuntimeManager, type SharedRuntimeManager } from '../shared/shared-runtime'
import { type AppContext, type ArchiveCounts, createPreparationTelemetry } from './telemetry'

const MIN_CPUS_FOR_TWO_SLOTS = 4

export interface PreparationProgress {
  phase: 'starting' | 'checking' | 'extracting' | 'ready' | 'complete' | 'error'
  artifact: string | null
  /** 0 to 100; it never goes down within a run. */
  progress: number
  errorCode?: string
}

/** What a preparation needs of the downloaded updates. */
export type PendingUpdates = Pick<
  ResourceDeployerOptions,
  'getPending' | 'finalizePending' | 'backfillPendingIdentity'
>

export interface ResourceManagerOptions extends Partial<PendingUpdates> {
  slsLog: (record: Fields) => void
  onProgress?: (progress: PreparationProgress) => void
  appContext?: AppContext
  /** Nobody works at the computer yet, so Windows may deploy two runtimes at once. */
  installPrewarm?: boolean
  skipLangfuseInstall?: boolean
  platform?: string
  arch?: string
  cpuCount?: number
  stateDir?: string
  log?: (message: string) => void
  extract?: typeof runArchiveExtract
  readArchiveManifest?: typeof readArchiveJson
  sharedRuntimeManager?: Pick<SharedRuntimeManager, 'ensureReady' | 'disposeLangfuse'>
}

export type SharedRuntime = SharedRuntimeDescriptor & { runtimeDir: string }
export type PreparedBinaries = ReturnType<typeof buildPreparedRecord>
export type PreparationContext = ReturnType<typeof createPreparationContext>

export function createPreparationContext(options: ResourceManagerOptions) {
  const {
    platform = process.platform,
    arch = process.arch,
    stateDir = defaultStateDir(),
    log = message => console.log(`[bundled-resource] ${message}`),
    getPending = () => null,
    appContext = {},
    extract = runArchiveExtract,
    readArchiveManifest = readArchiveJson,
  } = options
  const runtimeResources = createRuntimeResources(platform, arch)
  const target = { platform, arch, stateDir, runtimeResources }
  const telemetry = createPreparationTelemetry({
    ...target,
    appContext,
    log,
    slsLog: options.slsLog,
  })
  const schedule = planSlots(platform, options)
  const counter = createArchiveCounter()
  const emitProgress = createProgressEmitter(options.onProgress, log)
  const shared =
    options.sharedRuntimeManager ??
    createSharedRuntimeManager({
      platform,
      arch,
      log,
      observeLangfuseInstall: telemetry.emitLangfuseInstall,
      skipLangfuseInstall: options.skipLangfuseInstall,
    })
  const attachShared = (binaries: CoreFolders, deployments: ResourceDeployment[]) =>
    attachSharedRuntime(binaries, deployments, target, shared)

  const deployer = createResourceDeployer({
    ...target,
    ...telemetry,
    log,
    emitProgress,
    getPending,
    finalizePending: options.finalizePending ?? (() => {}),
    backfillPendingIdentity: options.backfillPendingIdentity ?? (() => false),
    progressRanges: resourceProgressRanges(runtimeResources),
    archiveDeployer: createArchiveDeployer({ platform, log, report: telemetry.emitSls }),
    runtimeProbe: createRuntimeProbe(),
    readArchiveManifest(member) {
      counter.count('manifestReads')
      return readArchiveManifest({ ...member, platform })
    },
    extract(job) {
      counter.count('extracts')
      return extract({ ...job, platform, cpuCount: schedule.extractCpuCount })
    },
  })
  const fastStartup = createFastStartup({
    ...target,
    log,
    getPending,
    catalogIdentityFor: deployer.catalogIdentityFor,
    attachSharedRuntime: attachShared,
    buildPreparedRecord,
  })

  return {
    ...target,
    ...telemetry,
    ...schedule,
    ...deployer,
    ...fastStartup,
    log,
    counter,
    emitProgress,
    getPending,
    attachShared,
    disposeLangfuse: shared.disposeLangfuse,
  }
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
  return resolveOrvodeskStateDir({
    homeDir: USERPROFILE || os.homedir(),
    env: { ORVODESK_STATE_DIR: ORVODESK_STATE_DIR?.trim() || DIZEVOZO_STATE_DIR },
  })
}

/** 7-Zip uses one thread less than the count it is given; two slots share all processors but one. */
function planSlots(platform: string, options: ResourceManagerOptions) {
  const { installPrewarm, cpuCount = os.availableParallelism() } = options
  if (!installPrewarm || platform !== 'win32' || cpuCount < MIN_CPUS_FOR_TWO_SLOTS) {
    return { slots: 1, extractCpuCount: cpuCount }
  }
  return { slots: 2, extractCpuCount: Math.floor((cpuCount - 1) / 2) + 1 }
}

/** Counts archive operations for whoever measures the work that they belong to, also with two slots at once. */
function createArchiveCounter() {
  const measuring = new AsyncLocalStorage<ArchiveCounts[]>()
  return {
    count(operation: keyof ArchiveCounts) {
      for (const counts of measuring.getStore() ?? []) counts[operation]++
    },

    measure<Result>(work: (counts: ArchiveCounts) => Result): Result {
      const counts = { manifestReads: 0, extracts: 0 }
      return measuring.run([...(measuring.getStore() ?? []), counts], work, counts)
    },
  }
}

function createProgressEmitter(
  onProgress: ResourceManagerOptions['onProgress'],
  log: (message: string) => void,
) {
  let reached = 0
  return (report: PreparationProgress) => {
    reached = Math.max(report.phase === 'starting' ? 0 : reached, report.progress)
    try {
      onProgress?.({ ...report, progress: reached })
    } catch (error) {
      log(`progress listener failed: ${errorMessage(error)}`)
    }
  }
}
