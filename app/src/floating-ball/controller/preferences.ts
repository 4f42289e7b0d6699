/** What the user chooses about the ball: its switches, its place, and hiding it until the next start. */
import { randomUUID } from 'node:crypto'
import { steadyNow } from '../../lib/clock'
import type { Log } from '../contracts'
import { type BallPosition, type FloatingBallViewState, OK, type Result, refusal } from '../records'
import { type SettingsPatch, validSettingsPatch } from '../settings/context'
import { ensureProfile, type FloatingBallProfile } from '../settings/profiles'
import type { Ball } from './ball'
import { errorText, markFailed, publish, reconcile, stopBallRuntime } from './runtime'

/** A setting can be saved and yet fail to take effect: the page is told how far it got. */
export type SettingsResult = ({ ok: true } | { ok: false; code: string }) & {
  saved?: boolean
  stage?: 'persist' | 'runtime'
  value?: FloatingBallViewState
}

export function keepPreferences(
  ball: Ball,
  { cancelPendingEntry }: { cancelPendingEntry: () => void },
) {
  const { state, rules, transitions } = ball

  return {
    async setSettings(patch: unknown): Promise<SettingsResult> {
      const { profileKey } = state
      if (!rules.supported || state.disposed || !profileKey || !validSettingsPatch(patch))
        return refusal('INVALID_ARGUMENT')
      const requestId = randomUUID()
      const trace = (line: string) => ball.log(`settings request_id=${requestId} ${line}`)
      const queuedAt = steadyNow()
      const duration = () => `duration_ms=${steadyNow() - queuedAt}`
      trace(`stage=queue outcome=start patch=${JSON.stringify(patch)}`)

      return transitions.run(async () => {
        trace(`stage=queue outcome=success ${duration()}`)
        if (state.disposed || !rules.ballAvailable() || state.profileKey !== profileKey) {
          trace('stage=validate outcome=failed code=DISABLED')
          return refusal('DISABLED')
        }
        const written = await writeProfile(ball, profileKey, patch, trace)
        if (!written.ok) {
          trace(`stage=complete outcome=failed saved=false code=${written.code} ${duration()}`)
          return { ...written, saved: false, stage: 'persist', value: rules.getViewState() }
        }
        if (patch.enabled) state.hiddenUntilRestart = false

        const result = await applyPatch(patch, trace)
        const [outcome, code] = result.ok ? ['success', 'OK'] : ['failed', result.code]
        trace(`stage=complete outcome=${outcome} saved=true code=${code} ${duration()}`)
        return { ...result, saved: true, stage: 'runtime', value: rules.getViewState() }
      })
    },

    async persistPosition(position: BallPosition): Promise<Result<unknown>> {
      const { profileKey } = state
      return profileKey ? writeProfile(ball, profileKey, { position }) : refusal('DISABLED')
    },

    hideUntilRestart() {
      cancelPendingEntry()
      state.hiddenUntilRestart = true // before the queue's turn: a click on the ball doesn't wait for that
      return transitions.run(async () => {
        state.hiddenUntilRestart = true // an earlier step, such as the end of a pet's installation, may have revealed it
        await stopBallRuntime(ball, 'HIDDEN_UNTIL_RESTART')
        return publish(ball)
      })
    },
  }

  async function applyPatch(patch: SettingsPatch, trace: Log): Promise<Result<unknown>> {
    try {
      const isPolicyOnly = Object.keys(patch).every(key => key === 'autoHideFullscreen')
      if (!isPolicyOnly) return await reconcile(ball, trace)
      if (rules.runtimeEnabled()) ball.native?.services()?.poller.start()
      ball.native?.applySuppression()
      ball.broadcast()
      return OK
    } catch (error) {
      markFailed(ball, 'UNAVAILABLE')
      trace(`stage=runtime outcome=failed error=${errorText(error)}`)
      return refusal('UNAVAILABLE')
    }
  }
}

/** The file holds every account's profile, so the state takes it over even when the account has changed meanwhile. */
export async function writeProfile(
  { state, store }: Ball,
  profileKey: string,
  change: Partial<FloatingBallProfile>,
  trace?: Log,
) {
  const written = await store.update(
    settings => void Object.assign(ensureProfile(settings, profileKey), change),
    { trace },
  )
  if (written.ok) state.settings = written.value
  return written
}
