/** Follows the account: the context that the workspace page sets, and its end. */
import type { VoiceSide } from '../contracts'
import { type FloatingBallContext, refusal } from '../records'
import { storedContext, validContext } from '../settings/context'
import { deriveProfileKey } from '../settings/profiles'
import type { Ball } from './ball'
import type { HeldLaunches } from './held-launches'
import { publish, reconcile, type StateResult, stopRuntime } from './runtime'

const INVALID_ARGUMENT = refusal('INVALID_ARGUMENT')

export interface AccountOptions {
  deviceId: string
  installChannel: string
  launches: HeldLaunches
  /** Drops the files that were waiting for the main window. */
  clearMainFiles: () => void
  voice?: Pick<VoiceSide, 'contextChanged'>
}

export function followAccount(
  ball: Ball,
  { deviceId, installChannel, launches, clearMainFiles, voice }: AccountOptions,
) {
  const { state, rules, transitions } = ball
  const isUsable = () => rules.supported && !state.disposed

  return {
    /** Keeps the context even when the ball then fails to start, and returns that failure. */
    async setContext(given: unknown): Promise<StateResult> {
      if (!isUsable() || !validContext(given) || !deviceId) return INVALID_ARGUMENT
      const next = storedContext(given, installChannel)
      return transitions.run(() => (isUsable() ? enterContext(next) : INVALID_ARGUMENT))
    },

    async clearContext({ signedOut = false } = {}): Promise<StateResult> {
      if (!isUsable()) return INVALID_ARGUMENT
      return transitions.run(() => (isUsable() ? leaveContext(signedOut) : INVALID_ARGUMENT))
    },
  }

  async function enterContext(next: FloatingBallContext) {
    // Another program held the settings file at the start. Unread, the account's place for the ball would be overwritten.
    if (!ball.store.isLoaded()) state.settings = await ball.store.read()
    const previous = state.context
    const identityChanged = previous?.userId !== next.userId
    if (identityChanged || !next.cloudAvailable) {
      await state.pets?.endContext()
      await stopRuntime(ball, 'CONTEXT_CHANGED')
      forgetLaunch()
    }
    state.context = next
    state.profileKey = deriveProfileKey(next.userId, deviceId)
    voice?.contextChanged()
    state.pets?.enterAccount(previous, next)
    logContext(next)

    const result = await reconcile(ball)
    launches.releaseAfterContext(result.ok)
    return result
  }

  async function leaveContext(signedOut: boolean): Promise<StateResult> {
    // A workspace page that starts clears the context several times before it sets one.
    if (rules.anonymousAvailable() && !signedOut) return { ok: true, value: rules.getViewState() }
    if (state.context) launches.cancelPendingEntry()
    await state.pets?.endContext()
    await stopRuntime(ball, 'CONTEXT_CLEARED', !signedOut && !state.context)
    state.context = null
    state.profileKey = state.anonymousProfileKey
    forgetLaunch()
    voice?.contextChanged()
    state.pets?.enterAnonymous()
    if (rules.anonymousAvailable()) await reconcile(ball)
    return publish(ball)
  }

  function forgetLaunch() {
    state.launchContext = { type: 'open' }
    state.mainActionOwner = null
    state.latestVoiceRequestId = null
    clearMainFiles()
  }

  function logContext({
    cloudAvailable,
    defaultEnabled,
    defaultScreenshotPrompt,
  }: FloatingBallContext) {
    const { enabled, screenshotPrompt } = rules.profile()
    ball.log(
      `context cloud_available=${cloudAvailable} ball_allowed=${defaultEnabled} enabled_override=${enabled}` +
        ` screenshot_default=${defaultScreenshotPrompt} screenshot_override=${screenshotPrompt}`,
    )
  }
}
