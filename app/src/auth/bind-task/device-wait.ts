/** Waits for a bound device to appear in the device list: closely at first, then slowly and without end. */
import { abortError, checkAbort } from '../abort'
import type { DeviceCheck } from '../binding/binding-run'
import { BindingStop } from '../binding/binding-trace'

/** The pauses before the first checks. */
export const FOREGROUND_DELAYS_MS = [0, 1000, 2000, 3000, 5000, 8000, 10_000]
export const BACKGROUND_DELAY_MS = 30_000

interface DeviceWaitOptions {
  verify: () => Promise<DeviceCheck>
  signal: AbortSignal
  /** Called when the last quick check hasn't found the device. */
  onTimeout: () => void
}

export function startDeviceWait({ verify, signal, onTimeout }: DeviceWaitOptions) {
  checkAbort(signal)
  const { promise, resolve, reject } = Promise.withResolvers<DeviceCheck>()
  let timer: NodeJS.Timeout | undefined
  /** A restart makes the result of a running check invalid. */
  let pollGeneration = 0

  signal.addEventListener('abort', () => {
    clearTimeout(timer)
    reject(abortError())
  })
  restart()
  return { found: promise, restart }

  function restart() {
    schedule(++pollGeneration, 0)
  }

  function schedule(generation: number, attempt: number) {
    clearTimeout(timer)
    const delayMs = FOREGROUND_DELAYS_MS[attempt] ?? BACKGROUND_DELAY_MS
    timer = setTimeout(check, delayMs, generation, attempt).unref()
  }

  async function check(generation: number, attempt: number) {
    const answer = await verify().catch(error => {
      if (error instanceof BindingStop) return error
      // Any other failed check counts as "not yet".
    })
    if (signal.aborted || generation !== pollGeneration) return
    if (answer instanceof BindingStop) return reject(answer)
    if (answer?.ok && answer.device) return resolve(answer)
    if (attempt + 1 === FOREGROUND_DELAYS_MS.length) onTimeout()
    schedule(generation, attempt + 1)
  }
}
