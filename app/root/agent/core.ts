/** The local core: its lifecycle, its start beside the main window, and its page commands. */
import path from 'node:path'
import { coreCommands } from '../../src/core/lifecycle/commands'
import {
  type CoreStartOptions,
  createCoreStart,
  type RepairAfterStartup,
} from '../../src/core/lifecycle/core-start'
import type { LifecycleOptions } from '../../src/core/lifecycle/lifecycle-context'
import { lazy } from '../../src/lib/lazy'
import { hasCompletePackage } from '../../src/runtimes/registry-rows'
import type { Needs } from '../bootstrap'
import type { Windows } from '../shell/windows'

type ManagerModule = typeof import('../../src/core/lifecycle/lifecycle-manager')
type SettingsModule = typeof import('../../src/core/lifecycle/settings')
type StagerModule = typeof import('../../src/core/service/runtime-stager')
type ProbesModule = typeof import('../../src/core/supervisor/probes')

type ClientNeeds = Needs<
  | 'loopMonitor'
  | 'quit'
  | 'releases'
  | 'settingsFolder'
  | 'sls'
  | 'statistic'
  | 'timeline'
  | 'timers'
>

interface Neighbours {
  computerUse?: { endLease(): unknown }
  loginCookies: Pick<CoreStartOptions, 'ensureCookieBridge'>
  resourceUpdates: Pick<LifecycleOptions, 'updateCoordinator'>
  runtimes: { preparer: LifecycleOptions['runtimePreparer'] }
  windows: Pick<Windows, 'coreReadyReloader' | 'current' | 'open'>
}

export type Core = ReturnType<typeof wireCore>

export function wireCore(client: ClientNeeds, neighbours: Neighbours) {
  const { loopMonitor, quit, releases, timeline, timers } = client
  const { loginCookies, windows } = neighbours
  const lifecycle = lazy(() =>
    loadLifecycle(client, neighbours, {
      onReady: handleCoreReady,
      onOutsideCore: handleOutsideCore,
    }),
  )
  releases.add('core lifecycle', () => lifecycle.ifMade()?.stop())

  const { handleCoreReady, handleOutsideCore, start, ...readiness } = createCoreStart({
    startLifecycle: () => lifecycle().start(),
    ensureCookieBridge: loginCookies.ensureCookieBridge,
    notifyPage: windows.coreReadyReloader.onCoreReady,
    isSupportedTarget: hasCompletePackage,
    isQuitting: quit.isQuitting,
    scheduleStartupTask: timers.scheduleStartupTask,
    timeline,
  })
  readiness.onSettled(({ repairAwaitingUser }) => {
    // After a failed repair the user chooses in the loading window, but a background start has none.
    if (!repairAwaitingUser || !windows.current()) windows.open()
  })

  return {
    ...readiness,
    lifecycle,
    isVerified: () => lifecycle.ifMade()?.isCoreVerified() ?? false,

    start(repairAfterStartup?: RepairAfterStartup) {
      loopMonitor.setStage('core-lifecycle')
      void start(repairAfterStartup)
    },

    commands: (retry: () => Promise<object>) =>
      coreCommands({
        getStatus: () => lifecycle().getStatus(),
        setPersistentService: enabled => lifecycle().setPersistentService(enabled),
        retry,
      }),
  }
}

function loadLifecycle(
  { settingsFolder, sls, statistic, timeline }: ClientNeeds,
  { computerUse, resourceUpdates, runtimes }: Neighbours,
  listeners: Pick<LifecycleOptions, 'onReady' | 'onOutsideCore'>,
) {
  const {
    createCoreLifecycleManager,
  }: ManagerModule = require('../../src/core/lifecycle/lifecycle-manager')
  const {
    createCoreLifecycleSettings,
  }: SettingsModule = require('../../src/core/lifecycle/settings')
  const { createCoreRuntimeStager }: StagerModule = require('../../src/core/service/runtime-stager')
  const { probeCoreHealth }: ProbesModule = require('../../src/core/supervisor/probes')
  return createCoreLifecycleManager({
    settings: createCoreLifecycleSettings(path.join(settingsFolder, 'core-lifecycle.json')),
    stager: createCoreRuntimeStager({ runtimeRoot: path.join(settingsFolder, 'core-runtime') }),
    runtimePreparer: runtimes.preparer,
    updateCoordinator: resourceUpdates.updateCoordinator,
    sls,
    healthProbe: (host, port, probe) => probeCoreHealth(host, port, { ...probe, statistic }),
    onStageTiming: timeline.mark,
    onGone: () => void computerUse?.endLease(), // its agents have ended with the core
    ...listeners,
  })
}
