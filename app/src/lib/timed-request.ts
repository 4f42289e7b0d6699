/** One request that is over in time, whatever the service does: the limit covers the body too. */
import type { net } from 'electron'
import { codedError, publicErrorCode } from './coded-error'

export type Fetch = typeof net.fetch

const TIMEOUT = 'TIMEOUT'

export type TimedRequest = Parameters<Fetch>[1] & { timeoutMs: number; signal?: AbortSignal }

/** Resolves to what `read` makes of the answer. */
export async function request<T>(
  fetch: Fetch,
  url: string,
  { timeoutMs, signal, ...init }: TimedRequest,
  read: (response: Response) => T | Promise<T>,
): Promise<T> {
  const exchange = new AbortController()
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    exchange.abort()
  }, timeoutMs).unref()
  signal?.addEventListener('abort', () => exchange.abort(), { signal: exchange.signal })
  if (signal?.aborted) exchange.abort()

  try {
    const response = await fetch(url, { ...init, signal: exchange.signal })
    return await read(response)
  } catch (error) {
    throw timedOut ? codedError(TIMEOUT) : error
  } finally {
    clearTimeout(timer)
    exchange.abort() // Nobody wants the rest of the answer, which may have no end.
  }
}

export function isTimeout(error: unknown): boolean {
  return publicErrorCode(error, '') === TIMEOUT
}
