/** Waits for the work no longer than the limit. Late work goes on by itself, and the result of `onLate` is returned instead. */
export async function withTimeLimit<Result, Late>(
  work: Promise<Result>,
  limitMs: number,
  onLate: () => Late,
): Promise<Result | Late> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<void>(resolve => {
    timer = setTimeout(resolve, limitMs)
  }).then(onLate)
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}

/** Waits for the work until the signal is aborted, and then rejects with its reason. The work goes on by itself. */
export async function untilAborted<Result>(
  work: Promise<Result>,
  signal: AbortSignal,
): Promise<Result> {
  let abort = () => {}
  const aborted = new Promise<never>((_resolve, reject) => {
    abort = () => reject(signal.reason)
  })
  if (signal.aborted) abort()
  signal.addEventListener('abort', abort)
  return Promise.race([work, aborted]).finally(() => signal.removeEventListener('abort', abort))
}
