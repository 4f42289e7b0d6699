/** Images that an outside viewer hands to the floating work window, on Windows. Its first launch loads what it needs. */
import { app, session } from 'electron'
import { createLoginPrompt } from '../../src/auth/login-prompt'
import type { FloatingBallController } from '../../src/floating-ball/controller/controller'
import type { FloatingBallViewState } from '../../src/floating-ball/records'
import type { Sls } from '../../src/foundation/telemetry/sls'
import type { ImageHandoffController } from '../../src/intake/image-handoff/controller/controller'
import type { EarlyTakeover } from '../../src/intake/image-handoff/early-takeover'
import type { ImageHandoffHost } from '../../src/intake/image-handoff/host'
import type { HandoffTelemetry } from '../../src/intake/image-handoff/telemetry'
import type { ImageHandoffOrder } from '../../src/launch/window-intent'
import { lazy } from '../../src/lib/lazy'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowKeeper } from '../../src/window/main-window-keeper'

type AuthStateModule = typeof import('../../src/intake/image-handoff/auth-state')
type ControllerModule = typeof import('../../src/intake/image-handoff/controller/controller')
type LaunchesModule = typeof import('../../src/intake/image-handoff/launches')
type StoreModule = typeof import('../../src/intake/image-handoff/store/store')
type TakeoverModule = typeof import('../../src/intake/image-handoff/early-takeover')
type TelemetryModule = typeof import('../../src/intake/image-handoff/telemetry')

/** The folders of earlier runs can wait until the start is over. */
const RESIDUE_SWEEP_DELAY_MS = 10_000

interface Desktop {
  floatingBall: {
    controller: Pick<FloatingBallController, 'getImageHandoffHost' | 'getViewState'>
    imageHandoffHost: Pick<ImageHandoffHost, 'getHostContext'>
    onStateChanged(listener: (state: FloatingBallViewState) => void): void
  }
  windows: Pick<MainWindowKeeper, 'main' | 'prepareMainWindow' | 'requestVisibility'>
}

export interface ImageHandoff {
  /** Never rejects; resolves no earlier than the request has its first receipt. */
  request(id: string, order?: ImageHandoffOrder): Promise<void>
  cancel(id: string): Promise<void>
  /** Undefined until a viewer has been heard of. */
  controller(): ImageHandoffController | undefined
  /** After a change of login. */
  refreshAuthState(): void
  /** Once the floating ball has started. */
  connect(desktop: Desktop): void
}

export function wireImageHandoff({
  releases,
  sls,
}: {
  releases: Releases
  sls: Sls
}): ImageHandoff {
  const isSupported = process.platform === 'win32'
  const connected = Promise.withResolvers<Desktop>()
  let takeover: EarlyTakeover | undefined
  let controller: ImageHandoffController | undefined
  let refreshAuthState = () => {}

  const store = lazy(() => {
    const module: StoreModule = require('../../src/intake/image-handoff/store/store')
    const made = module.createImageHandoffStore()
    // Both still write receipts.
    const endRequests = () => Promise.allSettled([takeover?.dispose(), controller?.dispose()])
    releases.add('image handoff', () => endRequests().then(made.dispose))
    return made
  })

  const sweep = lazy(async () => {
    try {
      await store().cleanupCrashResidue()
      return true
    } catch {
      logUnavailable()
      return false
    }
  })

  const launches = lazy(() => {
    const early: TakeoverModule = require('../../src/intake/image-handoff/early-takeover')
    const module: LaunchesModule = require('../../src/intake/image-handoff/launches')
    const telemetry = makeTelemetry(sls)
    takeover = early.createEarlyImageHandoffTakeover({ store: store(), telemetry })
    const gate = early.createImageHandoffLaunchGate(takeover)
    const made = module.createImageHandoffLaunches({ takeover, gate, log: console.log })
    const attach = async (desktop: Desktop) => {
      const windowHost = desktop.floatingBall.controller.getImageHandoffHost()
      windowHost.setCancelHandler(made.cancelUnfinishedImageHandoffs)
      if (await sweep()) made.attachController(makeController(desktop, telemetry))
    }
    connected.promise.then(attach).catch(logUnavailable)
    return made
  })

  return {
    request: async (id, order) =>
      isSupported ? launches().requestImageHandoff(id, order) : undefined,
    cancel: async id => (isSupported ? launches().cancelImageHandoff(id) : undefined),
    controller: () => controller,
    refreshAuthState: () => refreshAuthState(),

    connect(desktop) {
      if (!isSupported) return
      connected.resolve(desktop)
      const timer = setTimeout(sweep, RESIDUE_SWEEP_DELAY_MS).unref()
      releases.add('image handoff', () => clearTimeout(timer))
    },
  }

  function makeController(desktop: Desktop, telemetry: HandoffTelemetry) {
    const module: ControllerModule = require('../../src/intake/image-handoff/controller/controller')
    const auth: AuthStateModule = require('../../src/intake/image-handoff/auth-state')
    const { floatingBall, windows } = desktop
    const prompt = createLoginPrompt({
      prepareWindow: () => windows.prepareMainWindow(),
      getWindow: windows.main,
    })
    const made = module.createImageHandoffController({
      platform: process.platform,
      store: store(),
      windowHost: floatingBall.controller.getImageHandoffHost(),
      probeAuthState: () => auth.probeImageHandoffAuthState(session.defaultSession.cookies),
      onContextPending: () =>
        windows.main() ? windows.prepareMainWindow() : windows.requestVisibility(),
      onLoginRequired: ({ signal }) => prompt.open({ signal }),
      telemetry,
      log: console.log,
    })
    controller = made
    made.start()
    // The page may have set its context long before this first launch.
    const context = floatingBall.imageHandoffHost.getHostContext()
    void made.updateHostState(floatingBall.controller.getViewState(), context)
    floatingBall.onStateChanged(state => void made.updateHostState(state))

    const authRefresh = auth.createStableAuthRefresh(made.refreshAuthState)
    refreshAuthState = authRefresh.schedule
    releases.add('launch prompts', prompt.dispose)
    releases.add('launch prompts', authRefresh.dispose)
    return made
  }
}

function logUnavailable() {
  console.log('[image-handoff] startup unavailable code=INTERNAL')
}

function makeTelemetry(sls: Sls): HandoffTelemetry {
  const module: TelemetryModule = require('../../src/intake/image-handoff/telemetry')
  return module.createHandoffTelemetry({
    send: record => app.whenReady().then(() => sls.log(record)),
  })
}
