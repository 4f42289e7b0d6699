/** The first steps of a binding: whose login is bound, and whether the client's own login allows that. */
import { isFilled } from '../../core/cookies/header-notifier'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { quietly } from '../../lib/quietly'
import { checkAbort } from '../abort'
import type { Account, DeviceIdentity } from '../account/account-client'
import { accountOf } from '../account/auth-cookies'
import { ACCOUNT_CONFLICT, clientFailure, type Failure, LOGIN_CHANGED } from '../bind-result'
import type { BindingRun, Subject } from './binding-run'
import { BindingStop, mask } from './binding-trace'

const EXPIRED_CODES = [100, 401, 4001]
const EXPIRED_MESSAGES = /登录失效|登录过期|登录超时|请先登录|未登录/

const ALREADY_SIGNED_IN = {
  code: 0,
  msg: '客户端已登录，无需导入 Cookie',
  data: { outcome: 'client_already_logged_in' },
}
const OTHER_ACCOUNT = {
  code: ACCOUNT_CONFLICT,
  msg: '该设备已被绑定',
  data: { outcome: 'account_conflict', conflictSource: 'desktop_account_mismatch' },
}

/** Throws a `BindingStop` when nothing is to be bound. */
export async function chooseLogin(run: BindingRun, input: LoginPair | undefined): Promise<Subject> {
  const { account, runtime, trace } = run
  const isStrict = runtime.accountPolicy === 'require_same_account'
  let knownIdentity: DeviceIdentity | undefined
  let clientLogin: LoginPair | null = null

  if (isStrict) await identifyImport()
  const client = await readClientSession()
  let login = validate((client && judgeClientSession(client.login, client.user)) ?? input)
  const identity = requireIdentity(failure => trace.setAccountFailure(failure, login))
  if (isStrict) trace.passed('user_info_success')
  else await describeAccount(login, identity)
  return { getLogin, identity, agreesWith }

  async function identifyImport() {
    const login = validate(input)
    const identity = requireIdentity()
    trace.begin('imported_account_start')
    const user = await account.requestUserInfo(login, identity)
    if (!user.ok)
      throw trace.fail('imported_account', user.result, { error_msg: mask(user.result.msg, login) })
    trace.setAccount(user, login)
    trace.passed('imported_account_success')
  }

  /** Returns undefined when the client is signed out or its login has expired. */
  async function readClientSession() {
    trace.begin('client_auth_start')
    const login = await run.getClientLogin().catch(() => {
      throw trace.fail('client_auth_read', clientFailure('CLIENT_AUTH_CHECK_FAILED'))
    })
    clientLogin = login
    checkAbort(runtime.signal)
    if (!login) return void trace.passed('client_auth_signed_out')
    quietly(() => runtime.onAuthContextLocked?.())

    const user = await account.requestUserInfo(login, requireIdentity())
    if (user.ok) return { login, user }
    const { code, msg } = user.result
    if (!EXPIRED_CODES.includes(Number(code)) && !EXPIRED_MESSAGES.test(msg))
      throw trace.fail('client_auth_request', user.result, { error_msg: mask(msg, login) })
    trace.raise('progress', 'client_auth_expired', code)
  }

  async function getLogin(): Promise<LoginPair> {
    if (!run.bindCurrentClientSession) return login
    const now = await run.getClientLogin().catch(() => login) // the last known one is still the best
    if (!now || !agreesWith(now)) throw trace.fail('login_changed', LOGIN_CHANGED)
    login = now
    return login
  }

  function agreesWith(now: LoginPair | null): boolean {
    if (now?.Q === clientLogin?.Q && now?.T === clientLogin?.T) return true
    // A page removes an expired login, and may renew the login of the same account.
    return now ? isSameAccount(now, login) : !client
  }

  /** Returns the client's login when that is the one to bind. */
  function judgeClientSession(login: LoginPair, user: Account): LoginPair | undefined {
    const who = { client_uid: user.uid, client_nickname: mask(user.nickname, login) }
    if (isStrict) {
      if (user.uid !== trace.account()?.uid)
        throw trace.fail('account_conflict', OTHER_ACCOUNT, who)
      return void trace.passed('account_match', who)
    }
    if (!run.bindCurrentClientSession) {
      const { outcome } = ALREADY_SIGNED_IN.data
      trace.raise('success', outcome, 0, { skip_reason: outcome, ...who })
      throw new BindingStop(ALREADY_SIGNED_IN)
    }
    trace.setAccount(user, login)
    trace.passed('client_session_authorized')
    return login
  }

  /** Reads the account's name for the records and for the later check. If this fails, the binding goes on. */
  async function describeAccount(login: LoginPair, identity: DeviceIdentity) {
    trace.begin('user_info_start')
    const user = await account
      .requestUserInfo(login, identity)
      .catch(() => ({ ok: false as const, result: clientFailure('INTERNAL_ERROR') }))
    if (user.ok) {
      trace.setAccount(user, login)
      trace.passed('user_info_success')
    } else {
      trace.setAccountFailure(user.result, login)
      trace.raise('user_info_fail', 'user_info', user.result.code)
    }
  }

  function validate(pair: LoginPair | undefined): LoginPair {
    trace.begin('validate_import_cookie')
    const login = normalizeLogin(pair)
    if (!login) throw trace.fail('validate', clientFailure('INVALID_ARGUMENT'))
    return login
  }

  function requireIdentity(onMissing?: (failure: Failure) => void): DeviceIdentity {
    knownIdentity ??= readIdentity(run)
    if (knownIdentity) return knownIdentity
    const failure = clientFailure('DEVICE_ID_UNAVAILABLE')
    onMissing?.(failure)
    throw trace.fail('identity', failure)
  }
}

function isSameAccount(one: LoginPair, other: LoginPair): boolean {
  if (one.Q === other.Q) return true
  try {
    const account = accountOf(one)
    return !!account && account === accountOf(other)
  } catch {
    return false // the account's id can't be read from one of the cookies
  }
}

/** Undefined unless both values exist and can stand in a header. */
function normalizeLogin({ Q, T }: Partial<LoginPair> = {}): LoginPair | undefined {
  return isFilled(Q) && isFilled(T) && !/[\r\n\0]/.test(Q + T) ? { Q, T } : undefined
}

function readIdentity({ getIdentity }: BindingRun): DeviceIdentity | undefined {
  try {
    const identity = getIdentity()
    const { orvoSn, orvoSnSource, mid } = identity
    return [orvoSn, orvoSnSource, mid].every(isFilled) ? identity : undefined
  } catch {
    // The caller reports DEVICE_ID_UNAVAILABLE.
  }
}
