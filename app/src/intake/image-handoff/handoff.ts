/** Images that an outside viewer hands to the floating work window, on Windows. Its first launch loads what it needs. */
import type { Cookies } from 'electron'
import type { LoginPrompt } from '../../auth/login-prompt'
import type { FloatingBallController } from '../../floating-ball/controller/controller'
import type { FloatingBallViewState } from '../../floating-ball/records'
import type { ImageHandoffOrder } from '../../launch/window-intent'
import { lazy } from '../../lib/lazy'
import type { Releases } from '../../quit/releases'
import type { MainWindowKeeper } from '../../window/main-window-keeper'
import type { ImageHandoffController } from './controller/controller'
import type { EarlyTakeover } from './early-takeover'
import type { ImageHandoffHost } from './host'
import type { HandoffTelemetry, HandoffTelemetryOptions } from './telemetry'

/**
 * Type queries leave nothing at run time, so these modules load only at the require calls inside
 * the lazy functions and makeController. A plain value import here would load them at every start.
 */
type AuthStateModule = typeof import('./auth-state')
type ControllerModule = typeof import('./controller/controller')
type LaunchesModule = typeof import('./launches')
type StoreModule = typeof import('./store/store')
type TakeoverModule = typeof import('./early-takeover')
type TelemetryModule = typeof import('./telemetry')

/** The folders of earlier runs can wait until the start is over. */
const RESIDUE_SWEEP_DELAY_MS = 10_000

export interface ImageHandoffDesktop {
  cookies: Pick<Cookies, 'get'>
  floatingBall: {
    controller: Pick<FloatingBallController, 'getImageHandoffHost' | 'getViewState'>
    /**
     * A different object from the one getImageHandoffHost returns: this one is asked for the
     * page's context and entry binding, while the other takes the cancel handler and goes to the
     * controller as its windowHost.
     */
    imageHandoffHost: Pick<ImageHandoffHost, 'getHostContext'>
    onStateChanged(listener: (state: FloatingBallViewState) => void): void
  }
  openLogin: LoginPrompt['open']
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
  /** Requests are accepted from the first moment, and served once the floating ball has started. */
  serveWith(desktop: ImageHandoffDesktop): void
}

export interface ImageHandoffOptions {
  releases: Releases
  sendRecord: HandoffTelemetryOptions['send']
}

export function createImageHandoff({ releases, sendRecord }: ImageHandoffOptions): ImageHandoff {
  const isSupported = process.platform === 'win32'
  // Joins the two starts in either order: a launch before serveWith waits here for the desktop,
  // and one after it finds the promise already resolved.
  const ready = Promise.withResolvers<ImageHandoffDesktop>()
  // Both stay undefined until the first launch builds them. The store's release step reads them at
  // quit, not when it is registered, so it sees whatever exists by then.
  let takeover: EarlyTakeover | undefined
  let controller: ImageHandoffController | undefined
  let refreshAuthState = () => {}

  const store = lazy(() => {
    const module: StoreModule = require('./store/store')
    const made = module.createImageHandoffStore()
    // The store closes last, since both of these still write receipts into it.
    const endRequests = () => Promise.allSettled([takeover?.dispose(), controller?.dispose()])
    // Since allSettled doesn't reject, a failed disposal of the takeover or the controller can't
    // keep the store from being closed.
    releases.add('image handoff', () => endRequests().then(made.dispose))
    return made
  })

  // Shared by the timer and the first launch. A failure, including one from opening the store,
  // becomes false instead of a rejection: the timer has nobody to catch one, and attach needs the
  // answer to decide whether to make a controller.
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
    const early: TakeoverModule = require('./early-takeover')
    const module: LaunchesModule = require('./launches')
    const telemetry = makeTelemetry()
    // Set before the gate and the launches, which are both built on this same takeover.
    takeover = early.createEarlyImageHandoffTakeover({ store: store(), telemetry })
    const gate = early.createImageHandoffLaunchGate(takeover)
    const made = module.createImageHandoffLaunches({ takeover, gate, log: console.log })
    const attach = async (desktop: ImageHandoffDesktop) => {
      const windowHost = desktop.floatingBall.controller.getImageHandoffHost()
      // Installed before the sweep is awaited, so that a user who leaves the work window meanwhile
      // still cancels the launches that are waiting. After a failed sweep no controller is
      // attached.
      windowHost.setCancelHandler(made.cancelUnfinishedImageHandoffs)
      if (await sweep()) made.attachController(makeController(desktop, telemetry))
    }
    ready.promise.then(attach).catch(logUnavailable)
    return made
  })

  return {
    request: async (id, order) =>
      isSupported ? launches().requestImageHandoff(id, order) : undefined,
    cancel: async id => (isSupported ? launches().cancelImageHandoff(id) : undefined),
    // Getters rather than values: both variables are reassigned on the first launch, long after
    // this object has been handed out.
    controller: () => controller,
    refreshAuthState: () => refreshAuthState(),

    serveWith(desktop) {
      if (!isSupported) return
      ready.resolve(desktop)
      // Runs even if no viewer ever calls, and so may be what opens the store. A launch before the
      // 10 seconds are over sweeps at once. The unref keeps the timer from holding the process
      // open.
      const timer = setTimeout(sweep, RESIDUE_SWEEP_DELAY_MS).unref()
      releases.add('image handoff', () => clearTimeout(timer))
    },
  }

  function makeController(desktop: ImageHandoffDesktop, telemetry: HandoffTelemetry) {
    const module: ControllerModule = require('./controller/controller')
    const auth: AuthStateModule = require('./auth-state')
    const { cookies, floatingBall, openLogin, windows } = desktop
    const made = module.createImageHandoffController({
      platform: process.platform,
      store: store(),
      windowHost: floatingBall.controller.getImageHandoffHost(),
      probeAuthState: () => auth.probeImageHandoffAuthState(cookies),
      onContextPending: () =>
        windows.main() ? windows.prepareMainWindow() : windows.requestVisibility(),
      onLoginRequired: ({ signal }) => openLogin({ signal }),
      telemetry,
      log: console.log,
    })
    // Published before start, so that code asking for the controller during the start finds it,
    // and the quit step disposes of it even if start throws.
    controller = made
    made.start()
    // The page may have set its context long before this first launch.
    const context = floatingBall.imageHandoffHost.getHostContext()
    void made.updateHostState(floatingBall.controller.getViewState(), context)
    // Nothing is awaited between the first report and this subscription, so no later change can
    // slip in between. These reports carry the ball's state alone, without a context.
    floatingBall.onStateChanged(state => void made.updateHostState(state))

    const authRefresh = auth.createStableAuthRefresh(made.refreshAuthState)
    // Replaces the empty function, so login changes before this point do nothing. The wrapper
    // turns a burst of them into one refresh.
    refreshAuthState = authRefresh.schedule
    releases.add('launch prompts', authRefresh.dispose)
    return made
  }

  function makeTelemetry(): HandoffTelemetry {
    const module: TelemetryModule = require('./telemetry')
    return module.createHandoffTelemetry({ send: sendRecord })
  }
}

/**
 * Takes no error on purpose of its callers' shape: as a catch handler it is passed one, but only
 * this fixed line is printed.
 */
function logUnavailable() {
  console.log('[image-handoff] startup unavailable code=INTERNAL')
}
