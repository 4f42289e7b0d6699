/** Tells what holds the core's port: a core and which one, something else, or nothing. Neither probe rejects. */
import net from 'node:net'
import type { Statistic } from '../../foundation/telemetry/statistics'
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import { type Fields, fieldsOf, parseJson } from '../../lib/values'
import { requestCore } from './core-request'

/**
 * Applies when the caller sets no timeoutMs.
 */
const HEALTH_LIMIT_MS = 1500
const RUN_MODES = ['standalone', 'child', 'service'] as const
/** The client ran short of sockets or handles; that says nothing about the core. */
const RESOURCE_EXHAUSTION = [
  'EADDRINUSE',
  'EADDRNOTAVAIL',
  'ENOBUFS',
  'EMFILE',
  'ENFILE',
  'WSAENOBUFS',
]
/**
 * Stands for a body that gives no value, and in the statistics also for one that was parsed but
 * refused.
 */
export const HEALTH_INVALID_RESPONSE = 'HEALTH_INVALID_RESPONSE'

export type RunMode = (typeof RUN_MODES)[number]

export interface CoreHealthResponse {
  ok: true
  status: 'live'
  pid: number
  version: string
  runMode: RunMode
  /**
   * isIdentity doesn't check this field, so a reader has to convert and test it first, as
   * identifyOwner does with Number(parentPid) > 0.
   */
  parentPid?: unknown
}

/** A failed probe has the answer's body if that could be parsed, and otherwise the error. */
export type HealthProbeResult =
  | { ok: true; payload: CoreHealthResponse; error?: undefined }
  | { ok: false; payload: unknown; error?: { code: string; message: string } }

/**
 * An expectation that is left out accepts any core.
 */
export interface HealthProbeOptions {
  timeoutMs?: number
  expectedMode?: RunMode
  expectedPid?: number
  signal?: AbortSignal
  statistic?: Pick<Statistic, 'report'>
}

/**
 * Reports one outcome per probe. A parsed answer with status 503 has no error of its own, so it is
 * reported as HEALTH_INVALID_RESPONSE while the caller still gets the body.
 */
export async function probeCoreHealth(
  host: string,
  port: number,
  { statistic, ...options }: HealthProbeOptions = {},
): Promise<HealthProbeResult> {
  const result = await askHealth(host, port, options)
  const outcome = result.ok
    ? { result: 'ok' }
    : { result: 'fail', error_code: result.error?.code ?? HEALTH_INVALID_RESPONSE }
  try {
    statistic?.report('core_health', { port, ...outcome })
  } catch {
    // A failure of the analytics doesn't change the result.
  }
  return result
}

async function askHealth(
  host: string,
  port: number,
  { timeoutMs = HEALTH_LIMIT_MS, expectedMode, expectedPid, signal }: HealthProbeOptions,
): Promise<HealthProbeResult> {
  try {
    const request = { host, port, path: '/desktop/health', timeoutMs, signal }
    const { status, text } = await requestCore(request)
    // A body that is just the JSON text null ends here too, so a null payload without an error
    // can't occur.
    const payload = parseJson(text) ?? null
    if (payload === null) return failed(HEALTH_INVALID_RESPONSE, 'invalid desktop health response')
    // The identity check has to come before the expectations, because it is what makes runMode and
    // pid usable. The body is kept so that a caller can see who answered instead.
    if (status !== 200 || !isIdentity(payload)) return { ok: false, payload }
    const isExpected =
      (!expectedMode || payload.runMode === expectedMode) &&
      (!expectedPid || payload.pid === expectedPid)
    return isExpected ? { ok: true, payload } : { ok: false, payload }
  } catch (error) {
    // A refused connection, a timeout or broken HTTP becomes a result here, which keeps the
    // promise from rejecting.
    return failed(publicErrorCode(error, 'HEALTH_REQUEST_FAILED'), errorMessage(error))
  }
}

/**
 * The pid must be a whole number: "4242" as text and 12.5 both fail. Its range isn't tested here;
 * mayControl does that.
 */
function isIdentity(payload: unknown): payload is CoreHealthResponse {
  const { ok, status, pid, version, runMode }: Fields = fieldsOf(payload)
  return (
    ok === true &&
    status === 'live' &&
    Number.isInteger(pid) &&
    typeof version === 'string' &&
    RUN_MODES.includes(runMode as RunMode)
  )
}

function failed(code: string, message: string): HealthProbeResult {
  return { ok: false, payload: null, error: { code, message } }
}

/**
 * A refused body has no error and gives the empty string, which isn't in the list, so the result
 * is false.
 */
export function isProbeResourceExhaustion(result: HealthProbeResult): boolean {
  return RESOURCE_EXHAUSTION.includes(result.error?.code ?? '')
}

/** Whether anything accepts a TCP connection. */
export function probePort(host: string, port: number, timeoutMs = 1000): Promise<boolean> {
  // Declared outside the promise so that the last step can destroy it on every outcome; a timeout
  // event alone doesn't close a socket. It stays undefined if connect throws, as it does for port
  // 70000.
  let socket: net.Socket | undefined
  return new Promise<boolean>((resolve, reject) => {
    socket = net.connect({ host, port, timeout: timeoutMs }, () => resolve(true))
    socket.on('timeout', () => resolve(false)).on('error', reject)
  })
    .catch(() => false)
    .finally(() => socket?.destroy())
}
