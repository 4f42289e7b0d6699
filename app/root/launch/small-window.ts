/** Leads the launches for quick chat, their "small window", to the floating ball. */
import { session } from 'electron'
import { createLoginPrompt } from '../../src/auth/login-prompt'
import { lazy } from '../../src/lib/lazy'
import type { Needs } from '../bootstrap'
import type { FloatingBall } from '../floating/floating-ball'
import type { Windows } from '../shell/windows'

type LaunchModule = typeof import('../../src/auth/quick-chat-launch/launch-controller')
type AuthStateModule = typeof import('../../src/intake/image-handoff/auth-state')

type ClientNeeds = Needs<'launches' | 'releases'>

interface Neighbours {
  floatingBall: FloatingBall
  windows: Windows
}

/** To be called once the floating ball has started. */
export function wireSmallWindow(client: ClientNeeds, neighbours: Neighbours) {
  // Every change of the ball's state triggers `refresh`, because whether quick chat can open
  // depends on that state.
  const { floatingBall } = neighbours
  const { initializeSmallWindowLaunch, refresh } = client.launches.smallWindow
  floatingBall.onStateChanged(refresh)
  // The coordinator is passed as a lazy function and not called, so the controller and the login
  // prompt are loaded when a small window launch first needs them. Cancelling goes straight to the
  // ball and does not need the coordinator.
  initializeSmallWindowLaunch({
    coordinator: lazy(() => makeCoordinator(client, neighbours)),
    cancelPendingEntry: floatingBall.controller.cancelPendingEntry,
  })
}

/**
 * Joins three sources that the launch has to watch: the session's cookies for the login, the
 * import that may be running, and the ball for its readiness.
 */
function makeCoordinator(
  { launches, releases }: ClientNeeds,
  { floatingBall, windows }: Neighbours,
) {
  const {
    createSmallWindowLaunchController,
  }: LaunchModule = require('../../src/auth/quick-chat-launch/launch-controller')
  const {
    probeImageHandoffAuthState,
  }: AuthStateModule = require('../../src/intake/image-handoff/auth-state')
  const { controller: ball } = floatingBall
  const { controller: loginImport } = launches.externalLogin
  const prompt = createLoginPrompt({
    // Prepares the main window for the login without dropping the quick chat launch that asked for
    // it.
    prepareWindow: () => windows.prepareMainWindow({ preserveSmallWindowLaunch: true }),
    getWindow: windows.main,
  })
  const coordinator = createSmallWindowLaunchController({
    probeAuthState: () => probeImageHandoffAuthState(session.defaultSession.cookies),
    openLogin: prompt.open,
    // Both stages count: an import that waits (`pending`) and one that runs (`processing`). With
    // `pending` false and `processing` true the answer is still true.
    isImportPending() {
      const { pending, processing } = loginImport.getState()
      return pending || processing
    },
    waitForImport: loginImport.waitForIdle,
    // Read from the ball at each call, so the answer follows its current view state.
    isContextReady: () => ball.getViewState().imageHandoffAvailable,
    // Constant: entry without a login is not refused at this point.
    isAnonymousEntryAvailable: () => true,
    openEntry: ball.requestOpenEntry,
    cancelEntry: ball.cancelPendingEntry,
    log: message => console.log(`[client-launch] ${message}`),
  })
  // Registered when the coordinator is made, so both have a release exactly when they exist.
  releases.add('launch prompts', prompt.dispose)
  releases.add('launch prompts', coordinator.dispose)
  return coordinator
}
