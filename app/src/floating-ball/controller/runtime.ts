/** Brings the ball's windows and native helpers in line with the rules, and stops them. */
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import type { Log, NativeSide } from '../contracts'
import { type FloatingBallViewState, type Result, refusal } from '../records'
import type { Ball } from './ball'

export type StateResult = Result<FloatingBallViewState>

export async function reconcile(ball: Ball, trace: Log = ball.log): Promise<StateResult> {
  const { state, rules } = ball
  const startedAt = steadyNow()
  const duration = () => `duration_ms=${steadyNow() - startedAt}`
  let stage = ''
  function enter(name: string) {
    stage = name
    trace(`runtime stage=${name} outcome=start`)
  }

  state.runtimeStatus = 'applying'
  state.errorCode = null
  let code: string | undefined
  try {
    if (ball.native && rules.runtimeEnabled()) code = await runBall(ball, ball.native, enter, trace)
    else {
      enter('stop')
      await stopBallRuntime(ball, 'DISABLED')
    }
  } catch (error) {
    trace(`runtime stage=${stage} error=${errorText(error)}`)
    code = 'UNAVAILABLE'
  }

  if (code) {
    markFailed(ball, code)
    trace(`runtime stage=${stage} outcome=failed code=${code} ${duration()}`)
    return refusal(code)
  }
  state.runtimeStatus = 'ready'
  if (stage !== 'stop') trace(`runtime stage=complete outcome=success ${duration()}`)
  return publish(ball)
}

/** Returns the code of the failure, if there is one. */
async function runBall(ball: Ball, native: NativeSide, enter: (stage: string) => void, trace: Log) {
  const { state, rules } = ball
  enter('window-create')
  const windows = ball.ensureWindows()
  windows.showBall(rules.profile().position, line => trace(`window ${line}`))

  enter('native-init')
  const services = await native.ensureNativeServices(trace)
  if (!services.ok) {
    windows.destroyBallWindows()
    return services.code
  }
  const { monitor, poller } = services.value

  // The poller samples first, so that a switch just turned on never hides the ball on an old sample.
  enter('fullscreen')
  poller.start()
  native.applySuppression()

  if (rules.effectiveScreenshotPrompt()) {
    enter('clipboard-start')
    const listening = await monitor.start()
    if (!listening.ok) return listening.code
  } else {
    enter('clipboard-stop')
    native.images.clearOffered('DISABLED')
    await monitor.stop('DISABLED')
  }
  // A window may have failed during the waits.
  return state.runtimeStatus === 'failed' ? (state.errorCode ?? 'UNAVAILABLE') : undefined
}

/** Stops the ball, its menu, the screenshot prompt and the native helpers. Quick chat stays. */
export async function stopBallRuntime({ state, native, windows }: Ball, reason: string) {
  const services = native?.services()
  native?.images.clear(reason)
  state.clipboardStatus = 'DISABLED'
  services?.poller.stop()
  state.fullscreen = false // nothing would report the end of it
  try {
    await services?.monitor.stop(reason)
  } finally {
    windows()?.destroyBallWindows()
  }
}

/**
 * Stops the ball, and destroys the quick chats too. One that shows the page for users without an account holds nobody's
 * data, and stays unless the client quits.
 */
export async function stopRuntime(
  ball: Ball,
  reason: string,
  preserveCompletedBootstrap = !ball.state.context,
) {
  try {
    await stopBallRuntime(ball, reason)
  } catch (error) {
    // The last account's windows must go, and the next account come, whatever a native helper does.
    ball.log(`runtime stage=stop error=${errorText(error)}`)
  }
  const preserveAnonymousWork = reason !== 'DISPOSED'
  ball.windows()?.destroyWindows({ preserveAnonymousWork, preserveCompletedBootstrap })
}

export function markFailed({ state }: Ball, code: string) {
  state.errorCode = code
  state.runtimeStatus = 'failed'
}

/** Tells everybody the state, and returns it as an operation's answer. */
export function publish(ball: Ball): StateResult {
  ball.broadcast()
  return { ok: true, value: ball.rules.getViewState() }
}

export const errorText = (error: unknown) => JSON.stringify(errorMessage(error).slice(0, 240))
