/** Handles the login imports of launches, and tells the user if one fails or the device is another account's. */
import type { LoginPair } from '../../foundation/login-cookie-names'
import type { Sls } from '../../foundation/telemetry/sls'
import { withTimeLimit } from '../../lib/time-limit'
import {
  CONFLICT_LEFT_TO_CALLER,
  CONFLICT_SHOWN,
  type DeviceBindResult,
  isLoginConfirmed,
  withConflictUi,
} from '../bind-result'
import type { LoginPrompt } from '../login-prompt'
import { createExternalLoginController, type LoginImportReceipt } from './login-controller'
import type { ExternalLoginIntent } from './login-intent'

const ACCOUNT_CONFLICT_URL = 'orvodesk://router/vude/account-conflict'
const CONFLICT_CONFIRMATION_MS = 5000
const CONTENT_FAILURES: Record<string, string> = {
  LOGIN_IMPORT_BUSY: '登录同步正在进行，请稍后重新发起打开请求。',
  ABORTED: '登录同步未完成，请完成登录后重新发起打开请求。',
  LOGIN_SYNC_PARTIAL: '登录同步未完成，请完成登录后重新发起打开请求。',
}

export interface ExternalLoginOptions {
  getDeviceSn: () => string
  salt: string
  sls: Pick<Sls, 'log'>
  requestMainWindow: () => void
  tellUser: (text: string) => void
}

/** Services that exist only after the desktop has been created. */
export interface LoginDesktop {
  /** Exists only on Windows. */
  prompt?: LoginPrompt
  /** Writes the login into the browsing session, never to the core. Returns whether that worked. */
  syncImportedBrowserCookies: (login: LoginPair) => Promise<boolean>
}

export function createExternalLogin({
  getDeviceSn,
  salt,
  sls,
  requestMainWindow,
  tellUser,
}: ExternalLoginOptions) {
  const log = (message: string) => console.log(`[external-login] ${message}`)
  const controller = createExternalLoginController({
    getDeviceSn,
    salt,
    log,
    onFailure: showExternalLoginFailureLogin,
    onAccountConflict: handleExternalLoginAccountConflict,
  })
  const importListeners: (() => void)[] = []
  let desktop: LoginDesktop | undefined
  let isPromptOwed = false
  let confirmConflictDialog: ((isShown: boolean) => void) | undefined

  return {
    controller,
    cancelExternalLoginPrompt,

    attach(next: LoginDesktop) {
      desktop = next
    },

    /** For a login that failed before there was a main window to say so. */
    showOwedPrompt() {
      if (isPromptOwed) showExternalLoginFailureLogin()
    },

    /** Calls back after each import that a launch has handed to the controller. */
    onImport(listener: () => void) {
      importListeners.push(listener)
    },

    /** With `returnCompletion`, files of the same launch wait for this login. Their delivery then reports a failure. */
    handleExternalLoginIntent(
      intent: ExternalLoginIntent,
      { returnCompletion = false } = {},
    ): LoginImportReceipt | undefined {
      if (!intent.ok) {
        log(`rejected code=${intent.error}`)
        return returnCompletion ? intent : undefined
      }
      if (intent.kind !== 'import') return
      const receipt = controller.accept(
        intent,
        returnCompletion ? { returnCompletion, onFailure() {} } : {},
      )
      if (!receipt.ok) {
        log(`request failed code=${receipt.error}`)
        if (!returnCompletion && receipt.error !== 'LOGIN_IMPORT_BUSY')
          showExternalLoginFailureLogin()
      }
      for (const listener of importListeners) listener()
      return receipt
    },

    /** Call it after every import and every device binding that was not aborted. */
    handleConfirmedLogin(result: DeviceBindResult) {
      if (isLoginConfirmed(result)) cancelExternalLoginPrompt()
    },

    notifyAccountConflictDialogShown: () => confirmConflictDialog?.(true),

    showContentLoginFailure(code: string | number) {
      const text = CONTENT_FAILURES[code]
      if (text) tellUser(text)
      else showExternalLoginFailureLogin()
    },
  }

  function showExternalLoginFailureLogin() {
    requestMainWindow()
    isPromptOwed = !desktop?.prompt
    desktop?.prompt?.open().catch(() => log('login prompt unavailable'))
  }

  function cancelExternalLoginPrompt() {
    isPromptOwed = false
    desktop?.prompt?.cancelPending()
    confirmConflictDialog?.(false)
  }

  async function handleExternalLoginAccountConflict(result: DeviceBindResult, login: LoginPair) {
    const record = (attr: string) =>
      sls.log({
        action: 'external_login_account_conflict',
        attr,
        ext: result.data?.conflictSource ?? 'unknown',
      })
    const isSynced = await desktop?.syncImportedBrowserCookies(login).catch(() => false)
    record(isSynced ? 'browser_cookie_synced' : 'browser_cookie_sync_failed')
    if (!isSynced || !desktop?.prompt) {
      showExternalLoginFailureLogin()
      return withConflictUi(result, CONFLICT_LEFT_TO_CALLER)
    }
    const isShown = await showConflictDialog(desktop.prompt)
    record(isShown ? 'desktop_dialog_shown' : 'desktop_dialog_unavailable')
    return withConflictUi(result, isShown ? CONFLICT_SHOWN : CONFLICT_LEFT_TO_CALLER)
  }

  /** Not awaited: it is repeated without end, and until it ended, every later import would be refused as busy. */
  async function showConflictDialog(prompt: LoginPrompt): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    confirmConflictDialog = resolve
    prompt.open({ url: ACCOUNT_CONFLICT_URL }).catch(() => resolve(false))
    const isShown = await withTimeLimit(promise, CONFLICT_CONFIRMATION_MS, () => false)
    confirmConflictDialog = undefined
    return isShown
  }
}

export type ExternalLogin = ReturnType<typeof createExternalLogin>
