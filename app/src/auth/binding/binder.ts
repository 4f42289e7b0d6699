/**
 * Binds this computer to the account of one login. The device's own credentials go only to the core, the user's login
 * to the browser. If a later step fails, the core keeps its credentials.
 */
import { isFilled } from '../../core/cookies/header-notifier'
import type { ServerCredentials } from '../../core/cookies/login-delivery'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { quietly } from '../../lib/quietly'
import { textOf } from '../../lib/values'
import {
  type DeviceRecord,
  isThisMachineElec,
  vmIdFromVudeHostUrl,
} from '../../startup/first-page/device-selection'
import { buildChildUrl } from '../../startup/first-page/fast-path'
import { checkAbort, isAbortError } from '../abort'
import {
  ACCOUNT_CONFLICT,
  clientFailure,
  type DeviceBindResult,
  LOGIN_CHANGED,
} from '../bind-result'
import type { BinderOptions, BindingRun, BindingRuntime, DeviceCheck, Subject } from './binding-run'
import { BindingStop, createBindingTrace, mask } from './binding-trace'
import { chooseLogin } from './choose-login'
import { signInBrowser } from './sign-in-browser'

/** Rejects only when cancelled. A cancellation waits for the request in flight. */
export type Binder = (
  login: LoginPair | undefined,
  runtime?: BindingRuntime,
) => Promise<DeviceBindResult>

export function createEnsureCurrentDeviceBound(options: BinderOptions): Binder {
  return async function ensureCurrentDeviceBound(input, runtime = {}) {
    const { source, onProgress } = runtime
    const trace = createBindingTrace({ input, source, onProgress, emit: options.emit })
    try {
      trace.raise('start', 'client_auth_check', '')
      checkAbort(runtime.signal)
      return await bindDevice({ ...options, runtime, trace }, input)
    } catch (error) {
      if (error instanceof BindingStop) return error.result
      if (isAbortError(error)) {
        trace.cancelled()
        throw error
      }
      quietly(() => runtime.onDiagnosticError?.(error))
      return trace.fail('unexpected', clientFailure('INTERNAL_ERROR')).result
    }
  }
}

async function bindDevice(run: BindingRun, input: LoginPair | undefined) {
  const subject = await chooseLogin(run, input)
  const wasListed = await isListed(run, subject)
  await handToCore(run, subject, await requestCredentials(run, subject, wasListed))
  const device = await awaitListing(run, subject)
  const targetUrl = run.runtime.includeTargetUrl ? requireTargetUrl(run, device) : undefined
  await insistOnLogin(run, subject)
  const bindState = wasListed ? 'already_bound' : 'newly_bound'
  return signInBrowser(run, subject, { bindState, device, targetUrl })
}

/** Checks before each write that the login is still the client's: it would undo a sign-out, or replace another account. */
async function insistOnLogin(
  { getClientLogin, runtime, trace }: BindingRun,
  { agreesWith }: Subject,
) {
  // `getClientLogin` rejects while the browser holds two logins, of which one is just replacing the other.
  const isSame = await getClientLogin().then(agreesWith, () => false)
  checkAbort(runtime.signal)
  if (!isSame) throw trace.fail('login_changed', LOGIN_CHANGED)
}

async function isListed({ account, runtime, trace }: BindingRun, { getLogin, identity }: Subject) {
  trace.begin('my_initial_start')
  const login = await getLogin()
  const answer = await account.requestMy(login, identity)
  checkAbort(runtime.signal)
  if (!answer.ok)
    throw trace.fail('my_initial', answer.result, { error_msg: mask(answer.result.msg, login) })
  const { list } = answer
  const isFound = list.some(device => isThisMachineElec(device, identity.orvoSnSource))
  trace.passed('my_initial_success', { current_device_bound: isFound, device_count: list.length })
  return isFound
}

/** A device that is already listed is bound again, since only this gives it new credentials. */
async function requestCredentials(
  run: BindingRun,
  subject: Subject,
  recovery: boolean,
): Promise<ServerCredentials> {
  const { account, runtime, trace } = run
  const { getLogin, identity } = subject
  const phase = recovery ? 'bind_recovery' : 'bind_new'
  trace.begin(`${phase}_start`)
  await insistOnLogin(run, subject) // or the computer would belong to an account that has left
  const login = await getLogin()
  const answer = await account.requestBind(login, identity)
  checkAbort(runtime.signal)
  await insistOnLogin(run, subject) // also for a conflict, after which the browser still gets the login
  if (!answer.ok) {
    const { code, msg } = answer.result
    const data = { outcome: 'account_conflict', conflictSource: 'bind' }
    const result = code === ACCOUNT_CONFLICT ? { code, msg, data } : answer.result
    throw trace.fail('bind', result, { error_msg: mask(msg, login), recovery })
  }
  trace.setBindAnswer(answer.data)
  trace.passed(`${phase}_success`)
  const { server_q: Q, server_t: T, refresh_token: refreshToken, vm_id: vmId } = answer.data
  if (!isFilled(Q) || !isFilled(T) || !isFilled(refreshToken))
    throw trace.fail('bind_credentials', clientFailure('BIND_CREDENTIALS_INVALID'))
  return { Q, T, refreshToken, vmId: textOf(vmId) }
}

async function handToCore(run: BindingRun, subject: Subject, credentials: ServerCredentials) {
  const { runtime, trace } = run
  trace.begin('core_sync_start')
  checkAbort(runtime.signal)
  const isAcknowledged = await run.syncCredentials(credentials).catch(() => false)
  checkAbort(runtime.signal)
  await insistOnLogin(run, subject)
  if (!isAcknowledged) throw trace.fail('core_sync', clientFailure('CORE_CREDENTIAL_SYNC_FAILED'))
  trace.passed('core_sync_success')
}

async function awaitListing(
  { account, runtime, trace }: BindingRun,
  { getLogin, identity }: Subject,
) {
  trace.begin('my_verify_start')
  let login = await getLogin()
  const check = await (runtime.waitForDeviceReady?.(verifyCurrentDevice) ?? verifyCurrentDevice())
  checkAbort(runtime.signal)
  if (!check.ok)
    throw trace.fail('my_verify', check.result, { error_msg: mask(check.result.msg, login) })
  if (!check.device) throw trace.fail('verify_not_found', clientFailure('BIND_VERIFY_FAILED'))
  trace.passed('my_verify_success')
  return check.device

  async function verifyCurrentDevice(): Promise<DeviceCheck> {
    checkAbort(runtime.signal)
    login = await getLogin()
    const answer = await account.requestMy(login, identity)
    checkAbort(runtime.signal)
    if (!answer.ok) return answer
    const device = answer.list.find(each => isThisMachineElec(each, identity.orvoSnSource))
    return { ok: true, device }
  }
}

/** The address goes to another program. With an id of this form it can only be a page under the work host. */
function requireTargetUrl({ trace }: BindingRun, device: DeviceRecord): string {
  if (!/^[cn][\da-f]{32}$/i.test(vmIdFromVudeHostUrl(device)))
    throw trace.fail('target_url', clientFailure('BIND_TARGET_INVALID'))
  return new URL(devicePageUrl(device)).href
}

export function devicePageUrl(device: DeviceRecord): string {
  const status = device.status === 'online' ? 'online' : 'offline'
  return buildChildUrl(vmIdFromVudeHostUrl(device), status)
}
