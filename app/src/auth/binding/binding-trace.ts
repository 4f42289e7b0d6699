/** Reports the progress of a binding to the caller and the log service. No record contains a login. */
import { randomUUID } from 'node:crypto'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { steadyNow } from '../../lib/clock'
import { quietly } from '../../lib/quietly'
import { type Fields, textOf } from '../../lib/values'
import type { Account } from '../account/account-client'
import type { DeviceBindResult, Failure } from '../bind-result'

const MAX_TEXT_LENGTH = 300

export interface ProgressEvent {
  /** The kind of event, in the log service's spelling. */
  arrt: string
  phase: string
  code: number | string
}

interface TraceOptions {
  input: Partial<LoginPair> | undefined
  source: string | undefined
  emit: (record: Fields) => void
  onProgress: ((event: ProgressEvent) => void) | undefined
}

/** Ends a binding early with a result. */
export class BindingStop extends Error {
  readonly result: DeviceBindResult

  constructor(result: DeviceBindResult) {
    super(String(result.code))
    this.result = result
  }
}

export type BindingTrace = ReturnType<typeof createBindingTrace>

export function createBindingTrace({ input, source, emit, onProgress }: TraceOptions) {
  const traceId = randomUUID()
  const startedAt = steadyNow()
  const fields = {
    has_cookie: has(input?.Q || input?.T),
    has_q: has(input?.Q),
    has_t: has(input?.T),
    has_server_q: 'false',
    has_server_t: 'false',
    has_refresh_token: 'false',
    user_info_code: '',
    user_info_msg: '',
  }
  let account: Account | undefined
  let lastPhase = ''

  return {
    raise,
    begin: (phase: string, detail?: Fields) => raise('progress', phase, '', detail),
    passed: (phase: string, detail?: Fields) => raise('progress', phase, 0, detail),
    cancelled: () => raise('cancelled', lastPhase, 'ABORTED', { cancelled_phase: lastPhase }),

    /** Records the failure, and returns the error that the step then throws. */
    fail(phase: string, result: DeviceBindResult, detail?: Fields) {
      raise('fail', phase, result.code, detail)
      return new BindingStop(result)
    },

    /** The account whose login is being bound, once it is known. */
    account: () => account,

    setAccount({ uid, nickname }: Account, login: LoginPair) {
      account = { uid, nickname: mask(nickname, login) }
    },

    setAccountFailure({ code, msg }: Failure, login: LoginPair) {
      Object.assign(fields, { user_info_code: String(code), user_info_msg: mask(msg, login) })
    },

    setBindAnswer({ server_q, server_t, refresh_token }: Fields) {
      fields.has_server_q = has(server_q)
      fields.has_server_t = has(server_t)
      fields.has_refresh_token = has(refresh_token)
    },
  }

  function raise(arrt: string, phase: string, code: number | string, detail: Fields = {}) {
    lastPhase = phase
    quietly(() => onProgress?.({ arrt, phase, code }))
    const ext = {
      trace_id: traceId,
      imported_uid: account?.uid ?? '',
      imported_nickname: account?.nickname ?? '',
      source: source === 'ai_browser' ? source : 'legacy_import_qt',
      elapsed_ms: steadyNow() - startedAt,
      ...detail,
    }
    quietly(() =>
      emit({
        action: 'ensure_current_device_bound',
        arrt,
        phase,
        code: String(code),
        ...fields,
        ext1: account ? JSON.stringify(account) : '',
        trace_id: traceId,
        ext: JSON.stringify(ext),
      }),
    )
  }
}

/** Hides the login in a text from outside. The longer value is replaced first, as it may contain the other. */
export function mask(text: string, { Q, T }: LoginPair): string {
  const [longer, shorter] = Q.length > T.length ? [Q, T] : [T, Q]
  return text.replaceAll(longer, '***').replaceAll(shorter, '***').slice(0, MAX_TEXT_LENGTH)
}

function has(value: unknown): string {
  return String(textOf(value) !== '')
}
