/** The two ways to bind, by an imported login and from the entry page, and what the client does after each. */
import type { BrowserWindow, WebContents } from 'electron'
import type { LoginPair } from '../../foundation/login-cookie-names'
import type { DeviceBindResult } from '../bind-result'
import { createEnsureCurrentDeviceBound } from './binder'
import type { BinderOptions, BindingRuntime } from './binding-run'
import { type BindingRunnerOptions, createCurrentDeviceBindingRunner } from './binding-runner'
import { followBinding, refreshMainPage } from './main-page'

export interface DeviceBindingOptions
  extends Omit<BinderOptions, 'refreshPage' | 'bindCurrentClientSession'>,
    Omit<BindingRunnerOptions, 'bindCurrentSession'> {
  /** Withdraws what the old page told the floating ball, so that quick chat waits for the new page's account. */
  clearWebContext: () => Promise<unknown>
  /** Saves the open documents or asks about them. Resolves to false if one of them must stay open. */
  prepareReload: () => Promise<boolean>
  getMainWindow: () => BrowserWindow | null
  handleConfirmedLogin: (result: DeviceBindResult) => void
}

export function createDeviceBinding(options: DeviceBindingOptions) {
  const { getMainWindow, handleConfirmedLogin } = options
  const bindImport = createEnsureCurrentDeviceBound({
    ...options,
    async refreshPage() {
      await options.clearWebContext()
      return (await options.prepareReload()) ? refreshMainPage(getMainWindow()) : 'deferred'
    },
  })
  const runBinding = createCurrentDeviceBindingRunner({
    ...options,
    bindCurrentSession: createEnsureCurrentDeviceBound({
      ...options,
      bindCurrentClientSession: true,
    }),
  })

  return {
    async ensureBound(login: LoginPair, runtime: BindingRuntime = {}) {
      const result = await bindImport(login, runtime)
      if (!runtime.signal?.aborted) handleConfirmedLogin(result)
      return result
    },

    /** `owner` is the page to which the task belongs. */
    async runCurrentDeviceBinding(runtime: BindingRuntime = {}, owner?: WebContents) {
      const result = await runBinding(runtime)
      if (runtime.signal?.aborted) return result
      handleConfirmedLogin(result)
      void followBinding(getMainWindow(), result, owner, options.prepareReload)
      return result
    },
  }
}
