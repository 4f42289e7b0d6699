/**
 * Takes logins from other programs, one at a time, and binds this device with them once the core is there. A plain
 * import gets a receipt at once; a strict one is answered with the binding's result.
 */
import { createHash } from 'node:crypto'
import type { LoginPair } from '../../foundation/login-cookie-names'
import type { CliDiagnostics } from '../../launch/cli/cli-diagnostics'
import { publicErrorCode } from '../../lib/coded-error'
import {
  ACCOUNT_CONFLICT,
  CLIENT_ERRORS,
  CONFLICT_LEFT_TO_CALLER,
  clientFailure,
  type DeviceBindResult,
  withConflictUi,
} from '../bind-result'
import { decodePayload, decryptLogin } from './encrypted-login'
import type { ExternalLoginIntent } from './login-intent'

const ABORTED = { code: 'ABORTED' }
const BUSY = 'LOGIN_IMPORT_BUSY'
const DECRYPTION_CODES = ['INVALID_ARGUMENT', 'DECRYPT_FAILED', 'DEVICE_ID_NOT_READY']
const STRICT_BINDING = {
  source: 'ai_browser',
  accountPolicy: 'require_same_account',
  includeTargetUrl: true,
} as const

export type ImportBindOptions = Partial<typeof STRICT_BINDING> & { signal?: AbortSignal }

export interface ExternalLoginRuntime {
  ensureBound(login: LoginPair, options?: ImportBindOptions): Promise<DeviceBindResult | undefined>
}

export type LoginImportReceipt =
  | { ok: false; error: string }
  | {
      ok: true
      status: 'duplicate' | 'empty' | 'processing' | 'waiting_core'
      completion?: Promise<DeviceBindResult>
    }

export interface StrictImportContext {
  signal: AbortSignal
  diagnostics: (...line: Parameters<CliDiagnostics>) => void
}

export interface ExternalLoginControllerOptions {
  getDeviceSn: () => string
  salt: string
  log: (message: string) => void
  /** Tells the user that a plain import has failed. A request can bring an `onFailure` of its own in its place. */
  onFailure: (result: DeviceBindResult) => unknown
  onAccountConflict: (result: DeviceBindResult, login: LoginPair) => Promise<DeviceBindResult>
}

interface Import {
  login: LoginPair
  completion: PromiseWithResolvers<DeviceBindResult>
  /** "amending": the binding is over, and the user is being told about an account conflict. */
  stage: 'waiting' | 'binding' | 'amending'
  plain?: { digest: string; onFailure: ExternalLoginControllerOptions['onFailure'] }
  strict?: StrictImportContext
}

export function createExternalLoginController(options: ExternalLoginControllerOptions) {
  const { getDeviceSn, salt, log } = options
  let runtime: ExternalLoginRuntime | undefined
  let current: Import | undefined
  let lastCompleted: Import | undefined

  return {
    accept(
      intent: ExternalLoginIntent,
      { returnCompletion = false, onFailure = options.onFailure } = {},
    ): LoginImportReceipt {
      if (!intent.ok) return intent
      if (intent.kind !== 'import') return { ok: false, error: 'INVALID_ARGUMENT' }
      const receipt = (
        status: 'duplicate' | 'processing' | 'waiting_core',
        { completion }: Import,
      ) => ({
        ok: true as const,
        status,
        ...(returnCompletion && { completion: completion.promise }),
      })
      try {
        const digest = createHash('sha256').update(decodePayload(intent.encrypted)).digest('hex')
        if (current?.plain?.digest === digest && current.stage !== 'amending')
          return receipt('duplicate', current)
        // A caller that waits must never take an earlier result for its own while another login is being bound.
        if (current && returnCompletion) return { ok: false, error: BUSY }
        if (lastCompleted?.plain?.digest === digest) return receipt('duplicate', lastCompleted)
        if (current) return { ok: false, error: BUSY }

        const login = decryptLogin(intent.encrypted, getDeviceSn(), {
          salt,
          allowEmptyLogin: intent.allowEmptyLogin,
        })
        if (!login) return { ok: true, status: 'empty' }
        log(runtime ? 'accepted' : 'accepted waiting_core')
        return receipt(
          runtime ? 'processing' : 'waiting_core',
          enqueue({ login, plain: { digest, onFailure } }),
        )
      } catch (error) {
        const code = publicErrorCode(error, 'DECRYPT_FAILED')
        log(`rejected code=${code}`)
        return { ok: false, error: code }
      }
    },

    /** A strict request that is repeated is carried out again, since the client's account may have changed. */
    async acceptStrict(
      { encryptedQt }: { encryptedQt: string },
      strict: StrictImportContext,
    ): Promise<DeviceBindResult> {
      const { signal, diagnostics } = strict
      const refuse = (stage: string, code: string) => {
        diagnostics(stage, { code })
        return { code }
      }
      diagnostics('controller_received')
      if (signal.aborted) return refuse('controller_rejected', ABORTED.code)
      if (current) return refuse('controller_rejected', BUSY)
      diagnostics('decrypt_start')
      let login: LoginPair
      try {
        login = decryptLogin(encryptedQt, getDeviceSn(), { salt })!
      } catch (error) {
        const code = publicErrorCode(error, '')
        return refuse(
          'decrypt_failed',
          DECRYPTION_CODES.includes(code) ? code : 'DEVICE_ID_UNAVAILABLE',
        )
      }
      diagnostics('decrypt_complete')
      diagnostics('controller_queued', { runtimeReady: !!runtime })
      const queued = enqueue({ login, strict })
      const cancel = () => {
        if (queued.stage !== 'waiting') return // the binding handles the abort itself
        current = undefined
        queued.completion.resolve(refuse('controller_cancelled', ABORTED.code))
      }
      signal.addEventListener('abort', cancel, { once: true })
      return queued.completion.promise.finally(() => signal.removeEventListener('abort', cancel))
    },

    setRuntime(next: ExternalLoginRuntime) {
      runtime = next
      void drain()
    },

    /** After a sign-out, the same login counts as a new import and not as a duplicate. */
    forgetLastCompleted() {
      lastCompleted = undefined
    },

    waitForIdle: async () => current?.completion.promise,

    getState: () => ({
      ready: !!runtime,
      pending: !!current && current.stage !== 'amending',
      processing: !!current && current.stage !== 'waiting',
    }),
  }

  function enqueue(request: Pick<Import, 'login' | 'plain' | 'strict'>): Import {
    const queued: Import = { ...request, stage: 'waiting', completion: Promise.withResolvers() }
    current = queued
    void drain()
    return queued
  }

  async function drain() {
    const job = current
    if (!runtime || job?.stage !== 'waiting') return
    job.stage = 'binding'
    const bound = await bind(job, runtime)
    job.stage = 'amending'
    const result = await amend(job, bound)
    current = undefined
    job.strict?.diagnostics('controller_result_ready', { code: result.code })
    job.completion.resolve(result)
  }

  async function bind(job: Import, binder: ExternalLoginRuntime): Promise<DeviceBindResult> {
    const { login, strict } = job
    strict?.diagnostics('business_start')
    try {
      const answer = await binder.ensureBound(
        login,
        strict && { ...STRICT_BINDING, signal: strict.signal },
      )
      const result: DeviceBindResult = answer ?? clientFailure('INTERNAL_ERROR')
      const { bindState = 'unknown', loginSync = 'none' } = result.data ?? {}
      strict?.diagnostics('binding_result', { code: result.code })
      if (result.code === 0 && job.plain && loginSync !== 'partial') lastCompleted = job
      log(
        result.code === 0
          ? `completed bind_state=${bindState} login_sync=${loginSync}`
          : `failed code=${result.code}`,
      )
      return result
    } catch (error) {
      const code = publicErrorCode(error, 'INTERNAL_ERROR')
      strict?.diagnostics('binding_failed', { code })
      log(`failed code=${code}`)
      return { code, msg: CLIENT_ERRORS.INTERNAL_ERROR }
    }
  }

  async function amend({ login, plain, strict }: Import, result: DeviceBindResult) {
    const leftToCaller = () => withConflictUi(result, CONFLICT_LEFT_TO_CALLER)
    if (strict?.signal.aborted) return ABORTED
    // The client is signed in to another account, whose cookies must stay as they are.
    if (strict && result.data?.conflictSource === 'desktop_account_mismatch') return leftToCaller()
    if (Number(result.code) === ACCOUNT_CONFLICT)
      return options.onAccountConflict(result, login).catch(leftToCaller)
    if (plain && result.code !== 0 && result.code !== ABORTED.code)
      void reportFailure(plain, result)
    return result
  }

  async function reportFailure(
    { onFailure }: NonNullable<Import['plain']>,
    result: DeviceBindResult,
  ) {
    try {
      await onFailure(result)
    } catch {
      log('login prompt unavailable')
    }
  }
}
