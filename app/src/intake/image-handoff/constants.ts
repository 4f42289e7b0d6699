/** What the client and an outside image viewer have agreed on: limits, formats, stages and error codes. */

export const HANDOFF_VERSION = 1
export const MAX_AI_IMAGE_BYTES = 20 * 1024 * 1024
/** The greatest age of a manifest, and the lifetime of a file token. */
export const REQUEST_TTL_MS = 60_000
export const CRASH_RESIDUE_TTL_MS = 86_400_000
export const ATTACHMENT_READY_RETENTION_MS = 86_400_000
/** Time for the viewer to read a failed receipt before its folder goes. */
export const FAILED_RECEIPT_GRACE_MS = 5000

export const MIME_BY_EXT: Record<string, string> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.bmp': 'image/bmp',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
}

/** The viewer's action, and the page's action key that it must name. */
export const SOURCE_ACTIONS = new Map<unknown, string>([
  ['ai_create', 'image_zento_work_create'],
  ['ask_orvodesk', 'image_zento_work_query'],
])

export const TERMINAL_STAGES = ['attachment_ready', 'failed'] as const
export const RECEIPT_STAGES = [
  'accepted',
  'awaiting_context',
  'awaiting_login',
  ...TERMINAL_STAGES,
] as const

export const ERROR_CODES = [
  'INVALID_REQUEST_ID',
  'REQUEST_NOT_FOUND',
  'MANIFEST_INVALID',
  'REQUEST_EXPIRED',
  'UNSUPPORTED_FORMAT',
  'IMAGE_TOO_LARGE',
  'SOURCE_GONE',
  'PATH_REJECTED',
  'HASH_MISMATCH',
  'TOKEN_INVALID',
  'TOKEN_CONSUMED',
  'WINDOW_UNAVAILABLE',
  'ATTACHMENT_FAILED',
  'INTERNAL',
  'CANCELLED',
] as const

export type ReceiptStage = (typeof RECEIPT_STAGES)[number]
export type TerminalStage = (typeof TERMINAL_STAGES)[number]
export type ErrorCode = (typeof ERROR_CODES)[number]

export interface Failure {
  ok: false
  code: ErrorCode
  /** The cause may pass, so the viewer may try again. */
  retryable: boolean
}

export function failure(code: ErrorCode, retryable = false): Failure {
  return { ok: false, code, retryable }
}

export const CANCELLED = failure('CANCELLED')
export const INTERNAL = failure('INTERNAL', true)

export function isErrorCode(code: unknown): code is ErrorCode {
  return ERROR_CODES.includes(code as ErrorCode)
}

export function isTerminalStage(stage: unknown): stage is TerminalStage {
  return TERMINAL_STAGES.includes(stage as TerminalStage)
}

/** Keeps a memory of ids from growing for the whole run. */
export function dropOldest(ids: Set<string> | Map<string, unknown>, limit: number) {
  for (const id of ids.keys()) {
    if (ids.size <= limit) return
    ids.delete(id)
  }
}
