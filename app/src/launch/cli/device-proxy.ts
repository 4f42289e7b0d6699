/** The one-shot command by which other local programs read this device's identity: one JSON line, then the exit. */
import { steadyNow } from '../../lib/clock'
import { isOption } from '../../lib/command-line'
import { fieldsOf, parseJson } from '../../lib/values'
import { writeAllSync } from '../../lib/write-all'
import { INSTANCE_OPTIONS, OPTIONS } from '../options'
import { type CliDiagnostics, writeShortLine } from './cli-diagnostics'

const PROXY_OPTION = OPTIONS.orvodeskProxy
const MAX_PAYLOAD_BYTES = 16_384
/** Few enough that they never fill a pipe which the caller doesn't read. */
const STAGES_ON_STDERR = [
  'received',
  'payload_invalid',
  'payload_validated',
  'dispatch_result',
  'response_written',
  'stdout_failed',
]

interface ProxyRequest {
  method: string
  param1: string
  params2: string
}

interface ProxyResult {
  code: 0 | string
  /** JSON text. */
  data: string
}

export interface ProxyOptions {
  diagnostics: CliDiagnostics
  /** Throws for an option that this build refuses. */
  applyDeveloperOptions: () => void
  getDeviceData: () => unknown
}

/** Returns the exit code: 0 for an answer, 2 for refused input, 3 when the line could not be written. */
export function runOrvodeskProxy(argv: readonly string[], options: ProxyOptions): number {
  const stage = withShortLines(options.diagnostics)
  stage('received')
  const { result, exitCode } = answer(argv, options, stage)
  stage('stdout_write_start', { code: result.code })
  try {
    writeAllSync(1, `${JSON.stringify(result)}\n`, 'STDOUT_FAILED')
  } catch {
    stage('stdout_failed', { code: 'STDOUT_FAILED' })
    return 3
  }
  stage('response_written', { code: result.code })
  return exitCode
}

type Stage = ReturnType<typeof withShortLines>

function answer(argv: readonly string[], options: ProxyOptions, stage: Stage) {
  const { request, error } = parseProxyRequest(argv)
  if (!request) {
    stage('payload_invalid', { code: error })
    return { result: failure(error), exitCode: 2 }
  }
  stage('payload_validated', {
    method: request.method === 'GetDeviceData' ? request.method : 'unsupported',
  })
  const outcome = withoutConsole(() => {
    try {
      stage('runtime_prepare_start')
      options.applyDeveloperOptions()
      stage('runtime_prepare_complete')
      stage('dispatch_start')
      return { result: dispatchProxyRequest(request, options.getDeviceData), exitCode: 0 }
    } catch {
      return { result: failure('INVALID_ARGUMENT'), exitCode: 2 }
    }
  })
  stage('dispatch_result', { code: outcome.result.code })
  return outcome
}

export function parseProxyRequest(
  argv: readonly string[],
): { request: ProxyRequest; error?: undefined } | { request?: undefined; error: string } {
  const envelope = findEnvelope(argv)
  if (!envelope) return { error: 'INVALID_ARGUMENT' }
  if (Buffer.byteLength(envelope) > MAX_PAYLOAD_BYTES) return { error: 'PAYLOAD_TOO_LARGE' }
  const value = parseJson(envelope)
  if (value === undefined) return { error: 'INVALID_JSON' }
  const { method, param1, params2, ...others } = fieldsOf(value)
  const areTexts =
    typeof method === 'string' && typeof param1 === 'string' && typeof params2 === 'string'
  if (!areTexts || !method.trim() || Object.keys(others).length)
    return { error: 'INVALID_ARGUMENT' }
  return { request: { method, param1, params2 } }
}

export function dispatchProxyRequest(
  { method }: ProxyRequest,
  getDeviceData: () => unknown,
): ProxyResult {
  if (method !== 'GetDeviceData') return failure('METHOD_NOT_ALLOWED')
  try {
    const { ORVO_SN, ORVO_SN_SRC } = fieldsOf(getDeviceData())
    if (typeof ORVO_SN === 'string' && typeof ORVO_SN_SRC === 'string')
      return { code: 0, data: JSON.stringify({ ORVO_SN, ORVO_SN_SRC }) }
  } catch {
    // The error's own text may hold paths or credentials.
  }
  return failure('DEVICE_DATA_UNAVAILABLE')
}

/** Undefined when the command line asks for anything else as well, such as a login or a window. */
function findEnvelope(argv: readonly string[]): string | undefined {
  let envelope: string | undefined
  for (let index = 0; index < argv.length; index++) {
    const argument = argv[index]!
    if (isOption(argument, PROXY_OPTION)) {
      if (envelope) return
      envelope = argument === PROXY_OPTION ? argv[++index] : argument.slice(PROXY_OPTION.length + 1)
      if (!envelope || envelope.startsWith('--')) return
    } else if (INSTANCE_OPTIONS.some(option => isOption(argument, option))) {
      if (!argument.includes('=')) index++
    } else if (envelope || argument.startsWith('--')) return
  }
  return envelope
}

function failure(code: string): ProxyResult {
  return { code, data: JSON.stringify({ error: code }) }
}

/** The identity's code logs to the console, which would end up in the caller's one line. */
function withoutConsole<Result>(work: () => Result): Result {
  const { log, info, warn, error, debug } = console
  const silent = () => {}
  Object.assign(console, { log: silent, info: silent, warn: silent, error: silent, debug: silent })
  try {
    return work()
  } finally {
    Object.assign(console, { log, info, warn, error, debug })
  }
}

function withShortLines(diagnostics: CliDiagnostics) {
  const startedAt = steadyNow()
  return (stage: string, fields: { code?: 0 | string; method?: string } = {}) => {
    diagnostics(stage, fields)
    if (!STAGES_ON_STDERR.includes(stage)) return
    writeShortLine({
      action: 'orvodesk_proxy',
      stage,
      code: fields.code,
      durationMs: steadyNow() - startedAt,
    })
  }
}
