/** The controller's state, and the rules that say from it what is available. The rules keep nothing themselves. */
import type { NativeHooks, PetSide } from '../contracts'
import type { FloatingBallContext, FloatingBallViewState, LaunchContext } from '../records'
import { isFloatingBallSupportedPlatform } from '../settings/platform'
import { type FloatingBallSettings, readProfile } from '../settings/profiles'

export type BallState = NativeHooks['state'] & {
  readonly platform: string
  /** Null on a device without an id. */
  readonly anonymousProfileKey: string | null
  started: boolean
  disposed: boolean
  /** The signed-in account. Null while there is none, and until the workspace page has named it. */
  context: FloatingBallContext | null
  profileKey: string | null
  settings: FloatingBallSettings | null
  runtimeStatus: FloatingBallViewState['runtimeStatus']
  errorCode: string | null
  hiddenUntilRestart: boolean
  /** Joins while the ball starts. */
  pets?: PetSide
  launchContext: LaunchContext
  /** The id of the main window's page, while the launch context is meant for it. */
  mainActionOwner: number | null
  /** The spoken message that the work chat is to send. */
  latestVoiceRequestId: string | null
  /** Launches that wait until the workspace page has named the account. Repeated ones count once. */
  pendingQuickChat: boolean
  pendingQuickChatForFiles: boolean
  pendingMainWindow: boolean
}

export function initialState(platform: string, anonymousProfileKey: string | null): BallState {
  return {
    platform,
    anonymousProfileKey,
    started: false,
    disposed: false,
    context: null,
    profileKey: null,
    settings: null,
    runtimeStatus: 'idle',
    errorCode: null,
    clipboardStatus: 'DISABLED',
    hiddenUntilRestart: false,
    fullscreen: false,
    powerPauses: new Set(),
    launchContext: { type: 'open' },
    mainActionOwner: null,
    latestVoiceRequestId: null,
    pendingQuickChat: false,
    pendingQuickChatForFiles: false,
    pendingMainWindow: false,
  }
}

export type BallRules = ReturnType<typeof rulesOf>

export function rulesOf(state: BallState) {
  const supported = isFloatingBallSupportedPlatform(state.platform)
  const profile = () => readProfile(state.settings, state.profileKey)
  const isRunning = () => state.started && !state.disposed
  const anonymousAvailable = () =>
    supported && isRunning() && !state.context && state.anonymousProfileKey !== null
  const contextAvailable = () =>
    supported && state.profileKey !== null && state.context?.cloudAvailable === true
  const ballAvailable = () =>
    anonymousAvailable() || (contextAvailable() && state.context?.defaultEnabled === true)
  const preferenceEnabled = () => ballAvailable() && profile().enabled !== false
  const runtimeEnabled = () => preferenceEnabled() && !state.hiddenUntilRestart
  const wantsScreenshotPrompt = () =>
    profile().screenshotPrompt ?? state.context?.defaultScreenshotPrompt ?? false
  const effectiveScreenshotPrompt = () =>
    contextAvailable() && runtimeEnabled() && wantsScreenshotPrompt()
  const effectiveAutoHideFullscreen = () => profile().autoHideFullscreen ?? true

  return {
    supported,
    profile,
    isRunning,
    anonymousAvailable,
    contextAvailable,
    /** Quick chat depends neither on the ball's cloud switch nor on the user's. */
    quickChatAvailable: () => contextAvailable() || anonymousAvailable(),
    ballAvailable,
    runtimeEnabled,
    effectiveScreenshotPrompt,
    isFullscreenSuppressed: () => state.fullscreen && effectiveAutoHideFullscreen(),
    getViewState,
  }

  function getViewState(): FloatingBallViewState {
    const { enabled, autoHideFullscreen, screenshotPrompt } = profile()
    return {
      supported,
      available: ballAvailable(),
      imageHandoffAvailable: state.platform === 'win32' && contextAvailable(),
      ballEnabled: preferenceEnabled(),
      autoHideFullscreen: effectiveAutoHideFullscreen(),
      hiddenUntilRestart: state.hiddenUntilRestart,
      fullscreen: state.fullscreen,
      screenshotPromptSupported: supported,
      screenshotPrompt: effectiveScreenshotPrompt(),
      screenshotPromptEnabled: supported && wantsScreenshotPrompt(),
      overrides: { enabled, autoHideFullscreen, screenshotPrompt },
      clipboardStatus: state.clipboardStatus,
      errorCode: state.errorCode,
      runtimeStatus: state.runtimeStatus,
      ...(state.pets && { pets: state.pets.getPetState() }),
    }
  }
}
