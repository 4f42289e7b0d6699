/** The result of binding this computer to an account. */
import type { DeviceRecord } from '../startup/first-page/device-selection'

/** The device is bound to another account. */
export const ACCOUNT_CONFLICT = 332003

export const CLIENT_ERRORS = {
  INVALID_ARGUMENT: 'QT 参数无效',
  DEVICE_ID_UNAVAILABLE: '无法获取当前设备信息',
  SERVICE_TIMEOUT: '服务端请求超时',
  SERVICE_UNAVAILABLE: '无法连接服务端',
  SERVICE_RESPONSE_INVALID: '服务端返回格式异常',
  BIND_CREDENTIALS_INVALID: '绑定成功但返回凭据不完整',
  CORE_CREDENTIAL_SYNC_FAILED: '设备已绑定，但凭据写入 ovcore 失败',
  BIND_VERIFY_FAILED: '绑定完成但未查到当前设备',
  BIND_TARGET_INVALID: '绑定成功但目标地址无效',
  CLIENT_AUTH_CHECK_FAILED: '无法核实客户端登录账号',
  INTERNAL_ERROR: '客户端内部异常',
}

/** The user has signed out meanwhile, or signed in as somebody else. That needs no message. */
export const LOGIN_CHANGED = { code: 'ABORTED', msg: '登录账号已变化，操作已取消' }

export interface Failure {
  code: number | string
  msg: string
}

export interface DeviceBindResult {
  /** 0 for success. Otherwise a number from the account service, or one of the client's own codes. */
  code: number | string
  msg?: string
  data?: DeviceBindData
}

export interface DeviceBindData {
  bindState?: string
  /** This computer's entry in the device list, as the service sent it. */
  device?: DeviceRecord
  outcome?: string
  /** "partial": the device is bound, but the login did not fully reach the browser's cookies or the page. */
  loginSync?: string
  failedStage?: string
  syncError?: Failure
  targetUrl?: string
  conflictSource?: string
  /** Who tells the user about an account conflict. */
  conflictUi?:
    | { owner: 'desktop'; state: 'shown' }
    | { owner: 'caller'; state: 'fallback_required' }
}

export const CONFLICT_SHOWN = { owner: 'desktop', state: 'shown' } as const
export const CONFLICT_LEFT_TO_CALLER = { owner: 'caller', state: 'fallback_required' } as const

export function clientFailure(code: keyof typeof CLIENT_ERRORS): Failure {
  return { code, msg: CLIENT_ERRORS[code] }
}

/** Only such a result proves that the user is signed in to the workspace. */
export function isLoginConfirmed({ code, data = {} }: DeviceBindResult): boolean {
  if (code !== 0) return false
  if (data.loginSync) return data.loginSync === 'refreshed' || data.loginSync === 'deferred'
  return data.outcome === 'client_already_logged_in'
}

export function withConflictUi(
  result: DeviceBindResult,
  conflictUi: DeviceBindData['conflictUi'],
): DeviceBindResult {
  return { ...result, data: { ...result.data, conflictUi } }
}
