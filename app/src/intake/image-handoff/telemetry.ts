/** Reports the steps of a handoff in fixed words. No request id, file name, path, token or digest leaves the client. */
import { createHash } from 'node:crypto'
import type { FloatingBallViewState } from '../../floating-ball/records'
import { isErrorCode, SOURCE_ACTIONS } from './constants'

/**
 * Gives both the type of a stage and the check at run time: a stage outside this list sends
 * nothing at all.
 */
const STAGES = [
  'accepted',
  'awaiting_login',
  'login_resumed',
  'queued',
  'window_opened',
  'context_requested',
  'image_consumed',
  'attachment_ready',
  'failed',
] as const

/**
 * The split takes a line break with its indentation as one separator, so wrapping the text adds no
 * empty reason. A reason that isn't found here, or that is absent, is reported as INTERNAL.
 */
const REASONS =
  `NONE VALIDATION_FAILED BOOTSTRAP_TIMEOUT CONTEXT_PENDING ENTRY_BUSY UNSUPPORTED_PLATFORM NOT_STARTED
  DISPOSED CONTEXT_UNAVAILABLE HOST_UNAVAILABLE FEATURE_DISABLED HIDDEN_UNTIL_RESTART CONTEXT_CLEARED
  ENTRY_URL_UNAVAILABLE LOGIN_REQUIRED LOGIN_RESUMED LOGIN_OPEN_FAILED LOGIN_REISSUE_FAILED CONTEXT_REISSUE_FAILED
  AUTH_CONTEXT_CHANGED CONTEXT_TIMEOUT ATTACHMENT_TIMEOUT REQUEST_DEADLINE_EXCEEDED WINDOW_OPEN_FAILED
  WINDOW_LOAD_FAILED CONTEXT_INVALIDATED WEB_RECEIPT WEB_ATTACHMENT_TIMEOUT RECEIPT_WRITE_FAILED INTERNAL
  user_close new_conversation open_main superseded failed`.split(/\s+/)

export type TelemetryStage = (typeof STAGES)[number]

export interface TelemetryFields {
  requestId?: string
  context?: { requestId?: string; sourceAction?: string; createdAt?: number }
  reason?: string
  code?: string
  hostState?: Partial<FloatingBallViewState> | null
  contextEstablished?: boolean
  nativeErrorCode?: unknown
}

export interface HandoffTelemetryOptions {
  send: (record: Record<string, string>) => unknown
  now?: () => number
}

export type HandoffTelemetry = ReturnType<typeof createHandoffTelemetry>

/** The reporter never throws and never waits. */
export function createHandoffTelemetry({ send, now = Date.now }: HandoffTelemetryOptions) {
  return (stage: TelemetryStage, fields: TelemetryFields) => {
    // Being async turns an error thrown by now, recordOf or send into a rejection, which the next
    // line swallows. The body still starts at once, so send is called before the reporter returns,
    // and only its result is left unawaited.
    const deliver = async () => STAGES.includes(stage) && send(recordOf(stage, fields, now()))
    deliver().catch(() => {}) // only the record is lost
  }
}

export function traceId(requestId = ''): string {
  // Takes only 36 hex digits and hyphens, the length of a UUID. Other text gives an empty trace id
  // and not a digest of it. The same id gives the same 24 characters, so the records of one
  // handoff can be matched.
  if (!/^[\da-f-]{36}$/i.test(requestId)) return ''
  return createHash('sha256').update(requestId).digest('hex').slice(0, 24)
}

function recordOf(stage: string, fields: TelemetryFields, now: number) {
  const { context = {}, code, hostState, nativeErrorCode } = fields
  const reason = REASONS.find(known => known === fields.reason) ?? 'INTERNAL'
  // Lets -105 through, but neither 10000 nor the text "5". For those, ext has no nativeErrorCode
  // key.
  const isNativeCode = Number.isInteger(nativeErrorCode) && Math.abs(Number(nativeErrorCode)) < 1e4
  return {
    action: 'image_handoff',
    attr: stage,
    ext1: traceId(fields.requestId ?? context.requestId),
    ext2: 'desktop',
    ext3: SOURCE_ACTIONS.has(context.sourceAction) ? context.sourceAction! : '',
    ext4: isErrorCode(code) ? code : code ? 'INTERNAL' : '',
    ext5: reason,
    durationMs: String(
      Number.isFinite(context.createdAt) ? Math.max(0, now - context.createdAt!) : 0,
    ),
    ext: JSON.stringify({
      reason,
      contextEstablished: fields.contextEstablished === true,
      available: hostState?.available === true,
      ballEnabled: hostState?.ballEnabled === true,
      imageHandoffAvailable: hostState?.imageHandoffAvailable === true,
      hiddenUntilRestart: hostState?.hiddenUntilRestart === true,
      fullscreen: hostState?.fullscreen === true,
      autoHideFullscreen: hostState?.autoHideFullscreen !== false,
      ...(isNativeCode && { nativeErrorCode }),
    }),
  }
}
