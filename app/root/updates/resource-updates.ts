/** Online updates of the core's components, and the repair of its runtimes. A start loads only the store of pendings. */
import { app } from 'electron'
import type { UpdateCoordinator } from '../../src/core/lifecycle/lifecycle-context'
import type { CoreLifecycleSnapshot } from '../../src/core/lifecycle/lifecycle-manager'
import { resolveCoreBinaries } from '../../src/foundation/core/core-paths'
import { installChannelHeaders } from '../../src/foundation/install-channel/install-channel'
import { lazy } from '../../src/lib/lazy'
import type { PendingUpdates } from '../../src/runtimes/preparation/preparation-context'
import { hasCompletePackage } from '../../src/runtimes/registry-rows'
import type { RepairOptions, RepairRequest } from '../../src/runtimes/repair/repair-coordinator'
import type { Core } from '../agent/core'
import type { Needs } from '../bootstrap'

type StoreModule = typeof import('../../src/runtimes/updates/pending-store')
type ServiceModule = typeof import('../../src/runtimes/updates/update-service')
type CheckModule = typeof import('../../src/runtimes/updates/component-check')
type RepairModule = typeof import('../../src/runtimes/repair/repair-coordinator')
type ReportModule = typeof import('../../src/runtimes/repair/repair-report')

/**
 * Node keeps a module after its first require, so calling these repeatedly costs little. The first
 * call is what loads the file, which is why nothing here may call them during the wiring.
 */
const storeModule = (): StoreModule => require('../../src/runtimes/updates/pending-store')
const checkModule = (): CheckModule => require('../../src/runtimes/updates/component-check')

export type ResourceUpdates = ReturnType<typeof wireResourceUpdates>

/**
 * Two lazy layers: the store knows the pending updates and is cheap enough for a start, while the
 * service downloads and activates them and is loaded only when one of these is due. Wiring alone
 * loads neither.
 */
export function wireResourceUpdates({
  identity,
  installChannel,
  sls,
  statistic,
}: Needs<'identity' | 'installChannel' | 'sls' | 'statistic'>) {
  const store = lazy(() => storeModule().createPendingStore({ sls, statistic }))
  const service = lazy(() => {
    const {
      createResourceUpdateService,
    }: ServiceModule = require('../../src/runtimes/updates/update-service')
    // The version, device id and channel are read when the service is first needed, not when it is
    // wired.
    return createResourceUpdateService({
      clientVersion: app.getVersion(),
      mid: identity.getDeviceId(),
      requestHeaders: installChannelHeaders(installChannel.channel),
      sls,
      statistic,
      onProgress: ({ artifact, version, transferred, total }) =>
        storeModule().logUpdate(
          `resource download artifact=${artifact} version=${version} transferred=${transferred} total=${total}`,
        ),
    })
  })

  // Being async, it turns a failure to load or build the service into a rejected promise. Callers
  // then have one way of failing to handle, not a throw as well.
  const checkAndDownload: RepairOptions['updateService']['checkAndDownload'] = async (...run) =>
    service().checkAndDownload(...run)

  return {
    checkAndDownload,
    sourceBinaries: lazy(resolveCoreBinaries),

    pendingUpdates: {
      // These wrappers fetch the store only when called. They are spread into the resource
      // manager's options, away from this object, so they must stay free of this.
      getPending: artifact => store().getPending(artifact),
      finalizePending: (pending, archivePath) => store().finalizePending(pending, archivePath),
      backfillPendingIdentity: (artifact, found) =>
        store().backfillPendingIdentity(artifact, found),
      discardPending: (artifact, version) => store().discardPending(artifact, version),
    } satisfies PendingUpdates,

    updateCoordinator: {
      hasPendingUpdates: () => store().hasPendingUpdates(),
      // Asks the store first. With nothing pending the answer is an empty list, and the update
      // service isn't even loaded. Only with a pending update does the start pay for that module.
      activatePendingBinaries: async binaries =>
        store().hasPendingUpdates() ? service().activatePendingBinaries(binaries) : [],
    } satisfies UpdateCoordinator,
  }
}

interface Neighbours {
  core: Pick<Core, 'lifecycle' | 'onSettled'>
  resourceUpdates: ResourceUpdates
}

/**
 * The first check is started by the core's settling and a delay, later ones by the page through
 * checkResourceUpdates. Both use the same check object.
 */
export function wireComponentCheck(
  { timers }: Needs<'timers'>,
  { core, resourceUpdates }: Neighbours,
) {
  const check = lazy(() =>
    checkModule().createComponentCheck({
      checkAndDownload: resourceUpdates.checkAndDownload,
      sourceBinaries: resourceUpdates.sourceBinaries,
      // The lifecycle is fetched at the time of use, so wiring the check doesn't require it to
      // exist yet.
      prepareBuiltinAssets: () => core.lifecycle().prepareBuiltinAssets(),
    }),
  )
  // A promise serves as the signal because it settles once and keeps its state: a listener added
  // after the check has ended is still called, and a second resolve changes nothing.
  const firstCheck = Promise.withResolvers<void>()
  core.onSettled(() => {
    // Without a complete package there is nothing to check. The promise then stays open, and
    // whatever waits in onFirstCheckSettled isn't called.
    if (!hasCompletePackage()) return
    const runFirstCheck = () => check().checkAndLog().then(firstCheck.resolve)
    // Waits for the core to settle and then for the delay on top, so that the check's traffic
    // stays out of the start. The check itself is built only when the task runs.
    timers.scheduleStartupTask(runFirstCheck, checkModule().RESOURCE_CHECK_DELAY_MS)
  })

  return {
    checkResourceUpdates: () => check().checkResourceUpdates(),
    /** Once, after the check that follows the start, however it went. */
    onFirstCheckSettled: (listener: () => void) => void firstCheck.promise.then(listener),
  }
}

interface RepairNeighbours extends Neighbours {
  /**
   * The repair reports through the same loading card as the first preparation, so wireRuntimes has
   * to run before wireRuntimeRepair.
   */
  runtimes: { showProgress: RepairOptions['onProgress'] }
}

export function wireRuntimeRepair(
  { sls }: Needs<'sls'>,
  { core, resourceUpdates, runtimes }: RepairNeighbours,
) {
  // Built by whichever of the three methods below is called first. The lifecycle and the source
  // binaries are looked up at that moment and then kept for later repairs, so no method may be
  // called before the core can give its lifecycle.
  const coordinator = lazy(() => {
    const {
      createRuntimeRepairCoordinator,
    }: RepairModule = require('../../src/runtimes/repair/repair-coordinator')
    const { reportRepair }: ReportModule = require('../../src/runtimes/repair/repair-report')
    return createRuntimeRepairCoordinator({
      updateService: resourceUpdates,
      lifecycleManager: core.lifecycle(),
      sourceBinaries: resourceUpdates.sourceBinaries(),
      onProgress: runtimes.showProgress,
      log: line => console.log(`[runtime-repair] ${line}`),
      observe: (state, fields) => reportRepair(sls, state, fields),
    })
  })

  return {
    repair: (request: RepairRequest) => coordinator().repair(request),
    // Takes the snapshot with which the core's start ended, so it belongs after that start, while
    // the other two can follow a request at any later time.
    repairAfterStartup: (result: CoreLifecycleSnapshot) => coordinator().repairAfterStartup(result),
    retryRuntimeOrLifecycle: () => coordinator().retryRuntimeOrLifecycle(),
  }
}
