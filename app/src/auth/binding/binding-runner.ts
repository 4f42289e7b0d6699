/** The entry page's binding: waits for the login and the core, binds the client's own session, and names the device's page. */

import { quietly } from '../../lib/quietly'
import { vmIdFromVudeHostUrl } from '../../startup/first-page/device-selection'
import { checkAbort } from '../abort'
import { clientFailure, type DeviceBindResult } from '../bind-result'
import { type Binder, devicePageUrl } from './binder'
import type { BindingRuntime } from './binding-run'

const RUNNER_ERRORS = {
  AUTH_COOKIE_CHECK_FAILED: '登录状态检查失败',
  AUTH_COOKIE_TIMEOUT: '登录状态同步超时',
  EXTERNAL_RUNTIME_SYNC_FAILED: '客户端登录态同步失败',
  BROWSER_COOKIE_SYNC_FAILED: '浏览器登录态同步未完成',
}

export interface BindingRunnerOptions {
  /** Resolves to false if the browser has no complete login in time. */
  waitForAuthCookiePair: () => Promise<boolean>
  waitForCoreStartup: () => Promise<{ status: string }>
  activateRuntime: () => Promise<unknown>
  bindCurrentSession: Binder
}

export function createCurrentDeviceBindingRunner(options: BindingRunnerOptions) {
  return async function runCurrentDeviceBinding(runtime: BindingRuntime) {
    checkAbort(runtime.signal)
    const wait = await attempt(runtime, 'auth_cookie_wait', options.waitForAuthCookiePair)
    if (!wait) return failure('AUTH_COOKIE_CHECK_FAILED')
    checkAbort(runtime.signal)
    if (!wait.value) return failure('AUTH_COOKIE_TIMEOUT')

    if (!(await attempt(runtime, 'external_runtime_sync', activateOnceCoreIsUp)))
      return failure('EXTERNAL_RUNTIME_SYNC_FAILED')
    checkAbort(runtime.signal)

    quietly(() => runtime.onDiagnosticStage?.('device_binding'))
    return withTargetUrl(await options.bindCurrentSession(undefined, runtime))
  }

  async function activateOnceCoreIsUp() {
    const { status } = await options.waitForCoreStartup()
    if (status !== 'running' && status !== 'degraded')
      throw new Error('Core startup has not completed successfully')
    await options.activateRuntime()
  }
}

/** Returns undefined when the stage has failed. */
async function attempt<Value>(runtime: BindingRuntime, stage: string, work: () => Promise<Value>) {
  quietly(() => runtime.onDiagnosticStage?.(stage))
  try {
    return { value: await work() }
  } catch (error) {
    quietly(() => runtime.onDiagnosticError?.(error))
  }
}

/** A partial result has code 0, but the device's page would open without a login. */
function withTargetUrl(result: DeviceBindResult): DeviceBindResult {
  const { code, data } = result
  if (code !== 0 || !data?.device) return result
  if (data.loginSync === 'partial') return failure('BROWSER_COOKIE_SYNC_FAILED')
  if (!/^[cn]/.test(vmIdFromVudeHostUrl(data.device))) return clientFailure('BIND_TARGET_INVALID')
  return { ...result, data: { ...data, targetUrl: devicePageUrl(data.device) } }
}

function failure(code: keyof typeof RUNNER_ERRORS): DeviceBindResult {
  return { code, msg: RUNNER_ERRORS[code] }
}
