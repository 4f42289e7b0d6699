/** Holds the files or documents of a launch back until the login that came with them has settled. */
import { type DeviceBindResult, isLoginConfirmed } from '../bind-result'
import type { LoginImportReceipt } from './login-controller'

export interface ContentAfterLoginOptions<Content> {
  /** Undefined when the launch brought no login. */
  loginResult?: LoginImportReceipt
  accept: (intent: Content) => unknown
  onFailure: (code: string | number) => unknown
}

/** Returns whether the content was accepted. Without a login that happens before this returns. */
export async function queueContentAfterLogin<Intent extends { ok: boolean }>(
  intent: Intent | undefined,
  { loginResult, accept, onFailure }: ContentAfterLoginOptions<Extract<Intent, { ok: true }>>,
): Promise<boolean> {
  if (!intent?.ok) return false
  const take = () => accept(intent as Extract<Intent, { ok: true }>)
  if (!loginResult || (loginResult.ok && loginResult.status === 'empty')) {
    take()
    return true
  }
  if (!loginResult.ok) return fail(loginResult.error || 'LOGIN_FAILED')
  if (!loginResult.completion) return fail('LOGIN_IMPORT_INCOMPLETE')
  try {
    const result = await loginResult.completion
    if (!isLoginConfirmed(result)) return fail(whyUnconfirmed(result))
    await take()
    return true
  } catch {
    return fail('INTERNAL_ERROR')
  }

  async function fail(code: string | number) {
    try {
      await onFailure(code)
    } catch {
      // The content is dropped either way.
    }
    return false
  }
}

function whyUnconfirmed({ code, data }: DeviceBindResult) {
  if (code !== 0) return code || 'LOGIN_FAILED'
  return data?.loginSync === 'partial' ? 'LOGIN_SYNC_PARTIAL' : 'LOGIN_IMPORT_INCOMPLETE'
}
