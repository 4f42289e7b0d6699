/** The client's own update. A start that finds no trace of an install loads little more than where to look for one. */

import { app, type BrowserWindow, dialog } from 'electron'
import type { Chain, Chains } from '../../src/app-update/chains'
import { APP_UPDATE_STATUS } from '../../src/app-update/channels'
import { appUpdateCommands } from '../../src/app-update/commands'
import type { CoordinatorOptions } from '../../src/app-update/coordinator/coordinator'
import { scheduleAutomaticChecks, settlePreviousInstall } from '../../src/app-update/startup'
import { installChannelHeaders } from '../../src/foundation/install-channel/install-channel'
import { sendToAllFrames } from '../../src/lib/frames'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import { cloudConfig } from '../cloud-config'
import type { Windows } from '../shell/windows'
import { chains, loadReports } from './install-check'
import type { wireComponentCheck } from './resource-updates'

/**
 * These are types only and vanish at compile time. The modules themselves load when
 * loadCoordinator requires them, which keeps an ordinary start light. A plain import would undo
 * that.
 */
type ServiceModule = typeof import('../../src/app-update/package/service')
type ControllerModule = typeof import('../../src/app-update/install/controller')
type CoordinatorModule = typeof import('../../src/app-update/coordinator/coordinator')
type StoreModule = typeof import('../../src/runtimes/updates/pending-store')

type ClientNeeds = Needs<
  'identity' | 'installChannel' | 'quit' | 'sls' | 'statistic' | 'timeline' | 'timers'
>

interface Neighbours {
  componentCheck: ReturnType<typeof wireComponentCheck>
  windows: Pick<Windows, 'main'>
}

/**
 * Used in two phases: reconcile early in the start, before there are windows, and serve once the
 * windows and the component check are wired. Both share the one lazy coordinator.
 */
export function wireAppUpdate(client: ClientNeeds) {
  const { quit, timeline, timers } = client
  // Set by serve. Until then a status change finds no window, and sendToAllFrames gets undefined
  // for the contents.
  let mainWindow: (() => BrowserWindow | null | undefined) | undefined
  // Passed on as a function, so that reconcile can decide whether it needs the coordinator at all.
  // The first call loads the modules and builds both controllers.
  const coordinator = lazy(() =>
    loadCoordinator(client, chains(), snapshot =>
      sendToAllFrames(mainWindow?.()?.webContents, APP_UPDATE_STATUS, snapshot),
    ),
  )

  return {
    /** False when the start ends here. */
    async reconcile() {
      const requestQuit = () => quit.request()
      const needs = { chains: chains(), coordinator, dialog, requestQuit, timeline }
      // The quit is checked after the await, because one may have begun while the previous install
      // was being settled. The start then ends here even if the settling itself would have let it
      // go on.
      return (await settlePreviousInstall(needs)) && !quit.isQuitting()
    },

    /** Starts the automatic checks, and returns the page commands. */
    serve({ componentCheck, windows }: Neighbours) {
      // Comes first, so that the status of any check started from here on reaches the page.
      mainWindow = windows.main
      // The automatic checks wait for the first check of the components, so the two don't compete
      // during the start. With an incomplete package that first check never runs, and no automatic
      // checks are scheduled. The page commands below are returned in either case.
      componentCheck.onFirstCheckSettled(() =>
        scheduleAutomaticChecks({
          coordinator,
          resolveIntervalMs,
          isQuitting: quit.isQuitting,
          scheduleStartupTask: timers.scheduleStartupTask,
        }),
      )
      const { checkResourceUpdates } = componentCheck
      return appUpdateCommands({ coordinator, checkResourceUpdates })
    },
  }
}

function loadCoordinator(
  { identity, installChannel, quit, sls, statistic }: ClientNeeds,
  { full, shell }: Chains,
  onStatusChange: CoordinatorOptions['onStatusChange'],
) {
  const { createAppUpdateService }: ServiceModule = require('../../src/app-update/package/service')
  const {
    createAppUpdateController,
  }: ControllerModule = require('../../src/app-update/install/controller')
  const {
    createAppUpdateCoordinator,
  }: CoordinatorModule = require('../../src/app-update/coordinator/coordinator')
  const { resourceUpdateRoot }: StoreModule = require('../../src/runtimes/updates/pending-store')
  const reports = loadReports().createUpdateReports({ sls, statistic })
  // The device id and the channel's headers are read once here and then shared by both chains'
  // services.
  const mid = identity.getDeviceId()
  const requestHeaders = installChannelHeaders(installChannel.channel)

  // Each chain gets its own controller and service, while the reports are shared. The request of
  // quit is replaced after the spread, and isForUpdate comes after the wishes, so every quit from
  // here is marked as one for an update, even when no wishes are given.
  const controllerOf = (chain: Chain) =>
    createAppUpdateController({
      app,
      chain,
      dialog,
      reports,
      service: createAppUpdateService({ chain, mid, reports, requestHeaders }),
      resourceUpdateRoot: resourceUpdateRoot(),
      quit: { ...quit, request: wishes => quit.request({ ...wishes, isForUpdate: true }) },
    })

  return createAppUpdateCoordinator({
    full: controllerOf(full),
    shell: controllerOf(shell),
    getCurrentVersion: () => app.getVersion(),
    onStatusChange,
    log: line => console.log(`[main] ${line}`),
  })
}

/**
 * A function and not a number, so that the interval is taken from the cloud's configuration when
 * the schedule asks for it.
 */
function resolveIntervalMs() {
  return cloudConfig().resolveOrvodeskUpgradeIntervalMs()
}
