/**
 * The last steps of a binding: the user's login goes into the browser's store, is read back, and reaches the page.
 * The core has its credentials by now, so these steps are not cancelled, and a failure is only a partial success.
 */
import { errorMessage, publicErrorCode } from '../../lib/coded-error'
import type { DeviceRecord } from '../../startup/first-page/device-selection'
import type { DeviceBindResult, Failure } from '../bind-result'
import type { BindingRun, Subject } from './binding-run'
import { mask } from './binding-trace'

const FLUSH_FAILED = 'BROWSER_COOKIE_FLUSH_FAILED'
const SUCCESS = {
  already_bound: { phase: 'recovered', msg: '当前设备已绑定，登录态已恢复' },
  newly_bound: { phase: 'newly_bound', msg: '设备绑定成功，登录态已同步' },
}

export interface BoundDevice {
  bindState: keyof typeof SUCCESS
  device: DeviceRecord
  targetUrl?: string
}

interface Shortfall {
  failedStage: string
  syncError?: Failure
}

export async function signInBrowser(
  run: BindingRun,
  { agreesWith, getLogin, identity }: Subject,
  { bindState, device, targetUrl }: BoundDevice,
): Promise<DeviceBindResult> {
  const { trace } = run
  const state = { bind_state: bindState }
  const login = await getLogin()

  const shortfall = (await writePair()) ?? (await readBack())
  if (shortfall) return endPartial(shortfall)
  const loginSync = (await run.refreshPage?.().catch(() => 'failed')) ?? 'deferred'
  if (loginSync === 'failed') return endPartial({ failedStage: 'page_refresh' })

  const { phase, msg } = SUCCESS[bindState]
  trace.raise('success', phase, 0, { ...state, page_sync: loginSync })
  return { code: 0, msg, data: { bindState, device, loginSync, ...(targetUrl && { targetUrl }) } }

  async function writePair(): Promise<Shortfall | undefined> {
    trace.begin('browser_cookie_write_start', state)
    try {
      const isWritten = await run.syncBrowserLogin(
        login,
        (kind, phase, detail) =>
          trace.raise(kind, phase, (detail.error_code as string) ?? 0, { ...detail, ...state }),
        { isBrowsersOwn: run.bindCurrentClientSession },
      )
      if (!isWritten) return { failedStage: 'browser_cookie_write' }
    } catch (error) {
      const [failedStage, code] =
        publicErrorCode(error, '') === FLUSH_FAILED
          ? ['browser_cookie_persist', FLUSH_FAILED]
          : ['browser_cookie_write', 'BROWSER_COOKIE_WRITE_FAILED']
      return { failedStage, syncError: { code, msg: mask(errorMessage(error), login) } }
    }
    trace.passed('browser_cookie_write_success')
  }

  async function readBack(): Promise<Shortfall | undefined> {
    const stored = await run.getClientLogin().catch(() => null)
    if (!stored || !agreesWith(stored)) return { failedStage: 'browser_cookie_readback' }
    const user = await run.account.requestUserInfo(stored, identity)
    if (!user.ok) return { failedStage: 'browser_user_info', syncError: user.result }
    const known = trace.account()
    if (!known) trace.setAccount(user, stored)
    else if (known.uid !== user.uid) return { failedStage: 'browser_account_mismatch' }
    trace.passed('browser_cookie_verify_success', state)
  }

  function endPartial(shortfall: Shortfall): DeviceBindResult {
    const { code = '', msg = '' } = shortfall.syncError ?? {}
    const detail = { ...state, sync_error_code: code, sync_error_msg: mask(msg, login) }
    trace.raise('partial', shortfall.failedStage, 0, detail)
    return {
      code: 0,
      msg: 'Core 已可用，浏览器登录态同步未完成',
      data: { bindState, device, loginSync: 'partial', ...shortfall },
    }
  }
}
