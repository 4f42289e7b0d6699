/** The GET request below checks and downloads: follows redirects, and gives up on a silent connection. */
import { once } from 'node:events'
import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import { ResourceUpdateError } from './update-error'

const DEFAULT_MAX_REDIRECTS = 5

export interface GetOptions {
  headers?: Record<string, string>
  /** Of silence on the connection, not of the whole transfer. */
  timeoutMs: number
  maxRedirects?: number
  signal?: AbortSignal
  /** Throws for a redirect target that must not be followed. */
  checkRedirect?: (target: URL) => void
  timeoutError: () => Error
  redirectLimitMessage: string
}

/** Resolves to what `read` makes of the first response that is no redirect. The rest of its body is dropped. */
export async function httpGet<Result>(
  url: URL,
  options: GetOptions,
  read: (response: IncomingMessage, url: URL) => Promise<Result>,
): Promise<Result> {
  const { maxRedirects = DEFAULT_MAX_REDIRECTS } = options
  const outcome = await exchange(url, options, async response => {
    const { statusCode = 0, headers } = response
    const isRedirect = statusCode >= 300 && statusCode < 400
    if (isRedirect && headers.location) return headers.location
    return { result: await read(response, url) }
  })
  if (typeof outcome !== 'string') return outcome.result

  if (maxRedirects <= 0)
    throw new ResourceUpdateError('UPDATE_REDIRECT_LIMIT', options.redirectLimitMessage)
  const target = new URL(outcome, url)
  options.checkRedirect?.(target)
  return httpGet(target, { ...options, maxRedirects: maxRedirects - 1 }, read)
}

async function exchange<Result>(
  url: URL,
  { headers, timeoutMs, signal, timeoutError }: GetOptions,
  read: (response: IncomingMessage) => Promise<Result>,
): Promise<Result> {
  const client = url.protocol === 'https:' ? https : http
  const request = client.get(url, { headers, timeout: timeoutMs, signal, agent: false })
  let failure: Error | undefined
  const fail = (error: Error) => {
    failure ??= error
    request.destroy()
  }
  request.on('timeout', () => fail(timeoutError())).on('error', fail)

  try {
    const [response] = await once(request, 'response')
    const result = await read(response)
    // A body without a declared length ends with its connection, even with one that was broken off.
    if (failure) throw failure
    return result
  } catch (error) {
    throw failure instanceof ResourceUpdateError ? failure : error
  } finally {
    request.destroy()
  }
}
