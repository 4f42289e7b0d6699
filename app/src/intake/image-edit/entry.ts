/** Joins an image with the login that its launch carries. A failed login delays the image, but never loses it. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DeviceBindResult } from '../../auth/bind-result'
import type { LoginImportReceipt } from '../../auth/login-import/login-controller'
import type { ExternalLoginIntent } from '../../auth/login-import/login-intent'
import type { ImageEditIntent } from './launch-intent'
import type { ImageEditService } from './service'

export interface ImageEditEntryOptions {
  service: Pick<ImageEditService, 'accept'>
  acceptLogin: (
    login: ExternalLoginIntent,
    options: { onFailure: () => void },
  ) => LoginImportReceipt
  /** Resolves to nothing when no import is running. */
  waitForLogin: () => Promise<DeviceBindResult | undefined>
  /** Resolves once the user has been told. */
  onLoginFailure: (code: string | number) => unknown
}

export function createImageEditEntry(options: ImageEditEntryOptions) {
  const { service, acceptLogin, waitForLogin, onLoginFailure } = options

  /** Returns at once whether the image was taken. */
  return function acceptImageEdit(intent: ImageEditIntent, login?: ExternalLoginIntent): boolean {
    if (!login || (login.ok && login.kind === 'background')) return service.accept(intent)
    const settled = Promise.withResolvers<void>()
    if (!service.accept(intent, { waitForReady: settled.promise })) return false
    settled.resolve(logInOrTell(login))
    return true
  }

  async function logInOrTell(login: ExternalLoginIntent) {
    const code = await failureOf(login).catch(() => 'INTERNAL_ERROR')
    if (!code) return
    await nextTurn()
    await onLoginFailure(code)
  }

  async function failureOf(login: ExternalLoginIntent) {
    if (!login.ok) return login.error || 'INVALID_ARGUMENT'
    // The editor opens without a login, so the import must not fall back to the login page.
    const receipt = acceptLogin(login, { onFailure: () => {} })
    if (!receipt.ok) return receipt.error || 'INTERNAL_ERROR'
    const result = await waitForLogin()
    if (result?.code) return result.code
    if (result?.data?.loginSync === 'partial') return 'LOGIN_SYNC_PARTIAL'
  }
}
