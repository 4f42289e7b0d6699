/** Asks the running core to prepare its browser profile or its built-in assets. Every failure is a result. */
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { publicErrorCode } from '../../lib/coded-error'
import { requestCore } from '../supervisor/core-request'

/**
 * One pause before each repeat: six attempts at most, with 7750 ms of pauses between them.
 */
const PREPARE_RETRY_DELAYS_MS = [250, 500, 1000, 2000, 4000]

/**
 * The timeout holds for a single attempt, not for the series. `success` becomes the requestStatus
 * of any 2xx answer.
 */
const BROWSER_PROFILE = {
  path: '/desktop/browser-profile/prepare',
  timeoutMs: 2000,
  codePrefix: 'BROWSER_PROFILE_PREPARE',
  success: 'accepted',
}
const BUILTIN_ASSETS = {
  path: '/desktop/builtin-assets/prepare',
  timeoutMs: 30_000,
  codePrefix: 'BUILTIN_ASSETS_PREPARE',
  success: 'completed',
}

export interface PrepareRequestResult {
  terminalOutcome: 'success' | 'error' | 'timeout' | 'cancelled'
  requestStatus: string
  httpStatus?: number
  errorCode?: string
  /**
   * The retry loop goes by this alone; left out, as after a timeout, it ends the series.
   */
  retryable?: boolean
}

export interface RetryOptions {
  delay?: (ms: number) => Promise<unknown>
  isCancelled?: () => boolean
  /** The token is only for a core that has been verified. */
  isCoreVerified?: () => boolean
}

export function requestBrowserProfilePrepare(
  host: string,
  port: number,
  launchId: string,
  options?: RetryOptions,
) {
  const body = JSON.stringify({ launchId })
  return runPrepareWithRetry(() => requestOnce(BROWSER_PROFILE, host, port, options, body), options)
}

export function requestBuiltinAssetsPrepare(host: string, port: number, options?: RetryOptions) {
  return runPrepareWithRetry(() => requestOnce(BUILTIN_ASSETS, host, port, options), options)
}

/**
 * The first attempt is made without asking isCancelled. After the last pause the result of the
 * sixth attempt is returned as it is, even if it could be retried.
 */
async function runPrepareWithRetry(
  attempt: () => Promise<PrepareRequestResult>,
  { delay = wait, isCancelled = () => false }: RetryOptions = {},
): Promise<PrepareRequestResult> {
  let result = await attempt()
  for (const delayMs of PREPARE_RETRY_DELAYS_MS) {
    // A stop during an attempt keeps that attempt's result; only one during a pause is reported as
    // cancelled.
    if (isCancelled() || !result.retryable) break
    await delay(delayMs)
    if (isCancelled())
      return {
        terminalOutcome: 'cancelled',
        requestStatus: 'cancelled',
        errorCode: 'PREPARE_CANCELLED',
      }
    result = await attempt()
  }
  return result
}

async function requestOnce(
  { path, timeoutMs, codePrefix, success }: typeof BROWSER_PROFILE,
  host: string,
  port: number,
  { isCoreVerified = () => true }: RetryOptions = {},
  body?: string,
): Promise<PrepareRequestResult> {
  // Asked again on each attempt and before the token is read, so an unverified core never gets it.
  // It can be retried because the core may be verified by the next attempt.
  if (!isCoreVerified()) return failed('network_error', `${codePrefix}_REQUEST_FAILED`, true)
  // Read anew each time, so a token written during the series is picked up.
  const token = await readPrepareToken()
  if (!token) return failed('token_unavailable', `${codePrefix}_TOKEN_UNAVAILABLE`, true)
  // Without a body this is undefined, which spreads into no headers. The length counts bytes: an
  // "é" in the launchId adds two.
  const content = body && {
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(body),
  }
  const headers = { ...content, 'x-orvo-desktop-token': token }
  try {
    const request = { host, port, path, headers, body, timeoutMs }
    const { status: httpStatus } = await requestCore({ ...request, method: 'POST' })
    if (httpStatus >= 200 && httpStatus < 300)
      return { terminalOutcome: 'success', requestStatus: success, httpStatus, retryable: false }
    // The only HTTP status that is tried again; a 401 or 500 ends the series at once.
    if (httpStatus === 503)
      return { ...failed('capability_not_ready', 'DESKTOP_CAPABILITY_NOT_READY', true), httpStatus }
    return { ...failed('rejected', `${codePrefix}_HTTP_REJECTED`, false), httpStatus }
  } catch (error) {
    // Any failure but a timeout, such as a refused connection, counts as a network error and is
    // retried.
    if (publicErrorCode(error, '') !== 'ETIMEDOUT')
      return failed('network_error', `${codePrefix}_REQUEST_FAILED`, true)
    const errorCode = `${codePrefix}_REQUEST_TIMEOUT`
    return { terminalOutcome: 'timeout', requestStatus: 'timeout', errorCode }
  }
}

/**
 * `as const` keeps 'error' a literal type, as terminalOutcome requires.
 */
function failed(requestStatus: string, errorCode: string, retryable: boolean) {
  return { terminalOutcome: 'error', requestStatus, errorCode, retryable } as const
}

/** The token lies in the state folder of the core's browser automation, which is not always the client's. */
async function readPrepareToken(): Promise<string> {
  const { DIZEVOZO_STATE_DIR, RUVEZERA_STATE_DIR } = process.env
  // With `||` an empty variable counts as unset, and the next choice is taken.
  const state = DIZEVOZO_STATE_DIR || RUVEZERA_STATE_DIR || path.join(os.homedir(), '.orvodesk')
  const file = path.resolve(state, 'runtime', 'browser-use', 'desktop-prepare-token')
  // A missing or unreadable file gives an empty token, which the caller turns into a retryable
  // result.
  return (await fs.readFile(file, 'utf8').catch(() => '')).trim()
}
