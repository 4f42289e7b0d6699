/** The two ways to bind, by an imported login and from the entry page, and what the client does after each. */
import type { BrowserWindow, WebContents } from 'electron'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { withTimeLimit } from '../../lib/time-limit'
import type { DeviceBindResult } from '../bind-result'
import { createEnsureCurrentDeviceBound } from './binder'
import type { BinderOptions, BindingRuntime, PageRefresh } from './binding-run'
import { type BindingRunnerOptions, createCurrentDeviceBindingRunner } from './binding-runner'
import { followBinding, refreshMainPage } from './main-page'

/** How long an import waits for the user's answer about an open draft. Its caller gives up after a minute. */
export const RELOAD_ANSWER_MS = 15_000

export interface DeviceBindingOptions
  extends Omit<BinderOptions, 'refreshPage' | 'bindCurrentClientSession'>,
    Omit<BindingRunnerOptions, 'bindCurrentSession'> {
  /** Withdraws what the old page told the floating ball, so that quick chat waits for the new page's account. */
  clearWebContext: () => Promise<unknown>
  /** Saves the open documents or asks about them. Resolves to false if one of them must stay open. */
  prepareReload: () => Promise<boolean>
  /** Keeps what launches bring from the page until this is settled: a reload would close it again. */
  holdContentFor: (reload: Promise<unknown>) => void
  getMainWindow: () => BrowserWindow | null
  handleConfirmedLogin: (result: DeviceBindResult) => void
}

export function createDeviceBinding(options: DeviceBindingOptions) {
  const { getMainWindow, handleConfirmedLogin } = options
  /** Whether the page may reload. While it is open, further imports wait for the same answer. */
  let question: ReturnType<typeof askAndReload> | undefined
  const bindImport = createEnsureCurrentDeviceBound({ ...options, refreshPage })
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

  /** A late yes still reloads the page. */
  async function refreshPage() {
    if (!question) {
      question = askAndReload().finally(() => {
        question = undefined
      })
      options.holdContentFor(question.then(({ outcome }) => outcome))
    }
    const late = () => ({ outcome: 'deferred' as const })
    return (await withTimeLimit(question, RELOAD_ANSWER_MS, late)).outcome
  }

  /** Resolves with the user's answer, and not only after the reload. */
  async function askAndReload(): Promise<{ outcome: PageRefresh | Promise<PageRefresh> }> {
    const mayReload = await options.prepareReload()
    return { outcome: mayReload ? reload().catch(() => 'failed') : 'deferred' }
  }

  async function reload() {
    await options.clearWebContext()
    return refreshMainPage(getMainWindow())
  }
}
