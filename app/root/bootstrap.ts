/** Builds everything that must exist before the application is ready, in this order. */
import fs from 'node:fs'
import path from 'node:path'
import { app, dialog, Menu, net, screen, webContents } from 'electron'
import { createDeviceIdentityObserver } from '../src/foundation/identity/identity-observer'
import { resolveInstallChannelDetailsAsync } from '../src/foundation/install-channel/install-channel'
import type { Sls } from '../src/foundation/telemetry/sls'
import { createStatisticClient } from '../src/foundation/telemetry/statistics'
import { createUserConfigManager } from '../src/foundation/user-config'
import { registerOrvodeskProtocolClient } from '../src/launch/protocol-client'
import { steadyNow } from '../src/lib/clock'
import { describeIdentityFailure, IDENTITY_FAILURE_TITLE } from '../src/startup/identity-failure'
import { createStartupEventLoopMonitor, reportLoopLag } from '../src/startup/loop-monitor'
import { createGpuCrashPolicy, writeGpuDisabled } from '../src/startup/recovery/gpu-policy'
import { createStartOnBootManager } from '../src/startup/start-on-boot'
import { createStartupTimers } from '../src/startup/startup-timers'
import { createStartupTimeline, reportTimeline } from '../src/startup/timeline'
import { isFilmPage } from '../src/video-workspace/engine/entry'
import type { LoadTimeServices } from './load-time'
import { isBeingInstalled } from './updates/install-check'

/** Waits only for the install channel. Nothing when the client quits; rejects without a usable device identity. */
export async function bootstrap(loaded: LoadTimeServices) {
  const { gpuStateFile, quit, releases, settingsFolder, sls } = loaded
  const startedAt = steadyNow()
  registerOrvodeskProtocolClient(app)
  const { timeline, loopMonitor, timers } = startDiagnostics(sls, startedAt)
  releases.add('timers', () => {
    loopMonitor.stop()
    timers.clear()
  })

  const endIdentitySpan = timeline.markSpan('身份与升级链初始化')
  const { startOnBoot, userConfig } = createSettings(settingsFolder)
  const identity = establishIdentity(loaded)
  const installChannel = await resolveInstallChannelDetailsAsync({
    stateFile: path.join(app.getPath('userData'), 'install-channel.json'),
  })
  if (quit.isQuitting()) return
  process.env.ORVODESK_INSTALL_CHANNEL = installChannel.channel // for the core

  watchGpu(gpuStateFile)
  const statistic = createStatisticClient({ fetch: net.fetch, screen })
  const mid = identity.getDeviceId()
  sls.setBaseData({ mid, channel: installChannel.channel })
  statistic.setBaseData({ m2: mid, channel: installChannel.channel })
  if (isBeingInstalled(statistic)) return void quit.leave({ isForUpdate: true })
  releases.add('statistics', () => void statistic.report('app_close'))
  const { result, channel, source, reason } = installChannel
  console.log(
    `[install-channel] result=${result} channel=${channel} source=${source} reason=${reason}`,
  )
  if (process.platform !== 'darwin') Menu.setApplicationMenu(null)
  endIdentitySpan()

  const endReadyWait = timeline.markSpan('等待就绪')
  return {
    ...loaded,
    bootstrapStartedAt: startedAt,
    endReadyWait,
    identity,
    installChannel,
    loopMonitor,
    startOnBoot,
    statistic,
    timeline,
    timers,
    userConfig,
  }
}

export type Client = NonNullable<Awaited<ReturnType<typeof bootstrap>>>

/**
 * What a wiring function needs of the services made here. Each is called in one form, `wireThing(client, { neighbour })`:
 * this is the type of its first argument, and the second names what other wiring functions have made.
 */
export type Needs<Names extends keyof Client> = Pick<Client, Names>

function startDiagnostics(sls: Sls, startedAt: number) {
  const timeOrigin = Math.round(performance.timeOrigin)
  const timeline = createStartupTimeline({
    timeOrigin,
    emit: record => reportTimeline(sls, record),
    log: line => console.log(`[startup-timeline] ${line}`),
  })
  timeline.mark('模块加载', timeOrigin, startedAt - timeOrigin)
  timeline.setContext({ 打包态: app.isPackaged })
  const loopMonitor = createStartupEventLoopMonitor({ onLag: lag => reportLoopLag(sls, lag) })
  loopMonitor.start()
  loopMonitor.setStage('app-ready')
  return { timeline, loopMonitor, timers: createStartupTimers() }
}

function createSettings(folder: string) {
  return {
    startOnBoot: createStartOnBootManager({
      app,
      settingsPath: path.join(folder, 'app-preferences.json'),
      ...installedClientOnWindows(),
      log: line => console.log(`[start-on-boot] ${line}`),
    }),
    userConfig: createUserConfigManager({
      settingsPath: path.join(folder, 'user-config.json'),
      log: line => console.log(`[user-config] ${line}`),
    }),
  }
}

/** A development run on a computer with an installed client switches the installed client's login item, not one for Electron itself. */
function installedClientOnWindows() {
  const installed = path.join(app.getPath('appData'), 'orvodesk', 'Orvodesk.exe')
  const isInstalled = process.platform === 'win32' && !app.isPackaged && fs.existsSync(installed)
  const bridge = isInstalled ? 'release-parity' : 'default'
  const target = isInstalled ? installed : process.execPath
  console.log(`[start-on-boot] bridge=${bridge} target=${target}`)
  return isInstalled ? { allowUnpackaged: true, execPath: installed } : {}
}

function establishIdentity({ identity, isAttended, sls }: LoadTimeServices) {
  const identityObserver = createDeviceIdentityObserver({ sls })
  const hadExistingIdentity = fs.existsSync(identity.deviceFile)
  try {
    identity.ensureDeviceId({ onObservation: identityObserver.observe })
  } catch (error) {
    console.error(`[device-identity] unusable and left unchanged: ${identity.deviceFile}`)
    identityObserver.flush(undefined, sls.logPending) // this process may not live to send it
    if (isAttended) {
      // The user may repair the file and start the client again while the box is still open.
      app.releaseSingleInstanceLock()
      dialog.showErrorBox(
        IDENTITY_FAILURE_TITLE,
        describeIdentityFailure(error, identity.deviceFile),
      )
    }
    throw error
  }
  return { ...identity, identityObserver, hadExistingIdentity }
}

/**
 * After repeated failures the next start draws without the graphics processor. Those while a film is open don't count: a
 * film can keep the processor busy until Chromium ends its GPU process.
 */
function watchGpu(stateFile: string) {
  const policy = createGpuCrashPolicy()
  const isFilmOpen = () => webContents.getAllWebContents().some(page => isFilmPage(page.getURL()))
  app.on('child-process-gone', (_event, { type, exitCode }) => {
    if (type !== 'GPU' || isFilmOpen()) return
    if (policy.record(exitCode) !== 'disable-next-launch') return
    writeGpuDisabled(stateFile, true)
    console.log('[main] repeated GPU crashes; hardware acceleration disabled on next launch')
  })
}
