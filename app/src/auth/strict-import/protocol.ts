/**
 * The strict login import as its three parties speak it: the calling program, the command that it runs, and the
 * desktop client that does the import.
 */
import { deployment } from '../../foundation/deployment'
import { INSTANCE_OPTIONS, OPTIONS } from '../../launch/options'
import { codedError } from '../../lib/coded-error'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import {
  ACCOUNT_CONFLICT,
  CONFLICT_LEFT_TO_CALLER,
  CONFLICT_SHOWN,
  type DeviceBindData,
  type DeviceBindResult,
} from '../bind-result'
import { MAX_ENCRYPTED_LENGTH } from '../login-import/login-intent'

export const SESSION_ENV = 'ORVODESK_STRICT_IMPORT_SESSION'
export const MAX_MESSAGE_BYTES = 24_576
export const TOTAL_TIMEOUT_MS = 60_000
export const STDIN_LIMIT_MS = 10_000

/** Ignored, since the command always waits, and always starts the client in the background. */
const IGNORED_OPTIONS: string[] = [OPTIONS.waitResult, OPTIONS.background]
const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i
const PUBLIC_CODE = /^([A-Z][A-Z\d_]{0,63}|\d{1,10})$/

export interface StrictImportRequest {
  encryptedQt: string
  protocolVersion: 1
  /** Chosen by the caller. It proves nothing. */
  requestId: string
  source: 'ai_browser'
}

/** Made for one request. Only a process that holds the token gets the encrypted login. */
export interface StrictImportSession {
  version: 1
  id: string
  token: string
}

export interface StrictImportResult {
  code: number | string
  /** JSON text. */
  data: string
}

/** Returns the developer options, which the host gets too. The list begins with the executable. */
export function parseStrictArguments(argv: readonly string[]): string[] {
  const rest = argv.slice(argv[1]?.startsWith('-') ? 1 : 2)
  const seen = new Set<string>()
  const forwarded: string[] = []
  for (let argument = rest.shift(); argument !== undefined; argument = rest.shift()) {
    const key = argument.split('=', 1)[0]!
    if (seen.has(key)) throw codedError('INVALID_ARGUMENT')
    seen.add(key)
    if (argument === OPTIONS.importLoginStrict || IGNORED_OPTIONS.includes(argument)) continue
    if (!INSTANCE_OPTIONS.includes(key)) throw codedError('INVALID_ARGUMENT')
    forwarded.push(argument)
    if (argument !== key) continue
    const value = rest.shift()
    if (!value || value.startsWith('--')) throw codedError('INVALID_ARGUMENT')
    forwarded.push(value)
  }
  if (!seen.has(OPTIONS.importLoginStrict)) throw codedError('INVALID_ARGUMENT')
  return forwarded
}

export function parseRequest(bytes: Uint8Array): StrictImportRequest {
  if (bytes.length === 0) throw codedError('STDIN_EMPTY')
  if (bytes.length > MAX_MESSAGE_BYTES) throw codedError('PAYLOAD_TOO_LARGE')
  let value: unknown
  try {
    value = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    throw codedError('INVALID_JSON')
  }
  return validateRequest(value)
}

export function validateRequest(value: unknown): StrictImportRequest {
  const { encryptedQt, protocolVersion, requestId, source, ...others } = fieldsOf(value)
  const payload = textOf(encryptedQt)
  const isValid =
    payload.length <= MAX_ENCRYPTED_LENGTH &&
    payload.length % 4 === 0 &&
    /^[A-Za-z\d+/]+={0,2}$/.test(payload) &&
    protocolVersion === 1 &&
    UUID.test(textOf(requestId)) &&
    source === 'ai_browser' &&
    Object.keys(others).length === 0
  if (!isValid) throw codedError('INVALID_REQUEST')
  return value as StrictImportRequest
}

export function validSession(value: unknown): value is StrictImportSession {
  const { version, id, token } = fieldsOf(value)
  return version === 1 && UUID.test(textOf(id)) && isSessionToken(token)
}

export function isSessionToken(value: unknown): value is string {
  return /^[\da-f]{64}$/.test(textOf(value))
}

/** Takes the session out of the environment first, so that no child process ever inherits it. */
export function consumeHostSession(
  argv: readonly string[],
  env: NodeJS.ProcessEnv,
): StrictImportSession {
  const session = parseJson(env[SESSION_ENV] ?? '')
  delete env[SESSION_ENV]
  const { importLoginStrict, importLoginStrictHost } = OPTIONS
  parseStrictArguments(
    argv.map(argument => (argument === importLoginStrictHost ? importLoginStrict : argument)),
  )
  if (!validSession(session)) throw codedError('INVALID_SESSION')
  return session
}

/** The part of a binding's result that the calling program may see. */
export function publicResult({ code, data = {} }: DeviceBindResult): StrictImportResult {
  const isPublic = typeof code === 'string' ? PUBLIC_CODE.test(code) : Number.isSafeInteger(code)
  if (!isPublic) return failure('INTERNAL_ERROR')
  if (Number(code) === ACCOUNT_CONFLICT) return failure(code, conflictDetails(data))
  if (Number(code) !== 0) return failure(code)
  if (data.loginSync === 'partial') return failure('BROWSER_COOKIE_SYNC_FAILED')
  const origin = ownDeviceOrigin(data.targetUrl)
  // Only the origin is returned, never a path or query from the service.
  return origin
    ? { code, data: JSON.stringify({ targetUrl: `${origin}/?src=tarnnav` }) }
    : failure('BIND_TARGET_INVALID')
}

export function failure(code: number | string, details?: object): StrictImportResult {
  return { code, data: JSON.stringify({ error: code, ...details }) }
}

function conflictDetails({ conflictSource, conflictUi }: DeviceBindData) {
  const isKnownSource = conflictSource === 'desktop_account_mismatch' || conflictSource === 'bind'
  return {
    message: '该设备已被绑定',
    conflictSource: isKnownSource ? conflictSource : undefined,
    conflictUi: conflictUi?.state === 'shown' ? CONFLICT_SHOWN : CONFLICT_LEFT_TO_CALLER,
  }
}

function ownDeviceOrigin(targetUrl = ''): string | undefined {
  const url = URL.parse(targetUrl)
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return
  const [, site] = /^[cn][\da-f]{32}\.(.+)$/.exec(url.hostname) ?? []
  return site === deployment().workHost ? url.origin : undefined
}
