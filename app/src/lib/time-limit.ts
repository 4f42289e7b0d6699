/** Waits for the work no longer than the limit. Late work goes on by itself, and the result of `onLate` is returned instead. */
export async function withTimeLimit<Result, Late>(
  work: Promise<Result>,
  limitMs: number,
  onLate: () => Late,
): Promise<Result | Late> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<void>(resolve => {
    timer = setTimeout(resolve, limitMs)
  }).then(onLate)
  return Promise.race([work, late]).finally(() => clearTimeout(timer))
}
