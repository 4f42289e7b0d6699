/** What the steps of the controller share: its state, and the questions that each of them asks of it. */
import type { HandoffCallbacks, WorkPage } from '../../../floating-ball/contracts'
import type { FloatingWorkHost } from '../../../floating-ball/controller/work-host'
import type { FloatingBallViewState } from '../../../floating-ball/records'
import type { SerialQueue } from '../../../lib/serial-queue'
import type { AuthProbeResult } from '../auth-state'
import type { Failure, TerminalStage } from '../constants'
import type { EntryBindingDescriptor } from '../entry-binding'
import type { ImageHandoffContext, ImageHandoffStore } from '../store/store'
import type { HandoffTelemetry, TelemetryFields, TelemetryStage } from '../telemetry'

export const TERMINAL_CACHE_LIMIT = 1024
export const UNAVAILABLE = { ok: false, code: 'WINDOW_UNAVAILABLE' } as const
export const UNKNOWN_AUTH: AuthProbeResult = { state: 'unknown', authFingerprint: '' }

export interface ImageHandoffControllerOptions {
  platform: NodeJS.Platform
  store: ImageHandoffStore
  windowHost: Pick<
    FloatingWorkHost,
    'open' | 'clearContext' | 'revokeBinding' | 'dispose' | 'getWindow'
  >
  probeAuthState: () => Promise<AuthProbeResult>
  onContextPending: (request: { requestId: string }) => void
  /** Resolves once the prompt has been delivered; the signal withdraws it. */
  onLoginRequired: (request: { requestId: string; signal: AbortSignal }) => Promise<{ ok: boolean }>
  telemetry: HandoffTelemetry
  log: (line: string) => void
}

/** An unfinished request. The record's own identity tells it from a later one of the same id. */
export interface AcceptedRequestRecord {
  requestId: string
  context: ImageHandoffContext
  originalCreatedAt: number
  /** What the request waits for. */
  awaiting?: 'context' | 'login'
  resumeFromLogin?: boolean
  /** The key of the workspace page that the request belongs to; none until a page could first take it. */
  bindingKey?: string
  /** The key of the workspace page on whose address the window was opened. */
  entryKey?: string
  /** The login cookies under which a request was accepted before the page had a context; else empty. */
  authFingerprint: string
}

export interface Handoff extends ImageHandoffControllerOptions {
  /** Every change of a request is a step of this queue. A step never awaits another. */
  queue: SerialQueue
  windowCallbacks: HandoffCallbacks
  started: boolean
  disposed: boolean
  hostState: Partial<FloatingBallViewState> | null
  contextEstablished: boolean
  entryBinding: EntryBindingDescriptor | null
  /** In the order of arrival. All but the active one are waiting. */
  acceptedRequests: Map<string, AcceptedRequestRecord>
  /** The request whose work window is open. */
  active?: AcceptedRequestRecord
  terminal: Map<string, TerminalStage>
  cancelledRequests: Set<string>
  /** Raised before the queued work of a change, so that a step in the middle of a wait sees it. */
  identityRevision: number
  requestIntentRevision: number
  latestRequestId: string
  /** There while a login prompt is out. */
  loginPrompt?: AbortController
}

export type Answer =
  | { ok: true; duplicate?: boolean; stage?: string; pending?: true }
  | { ok: false; code: Failure['code'] | 'INVALID_RECEIPT'; retryable?: boolean }

export function pendingOf({ acceptedRequests, active }: Handoff): AcceptedRequestRecord[] {
  return [...acceptedRequests.values()].filter(record => record !== active)
}

/** The workspace page whose account the handoffs belong to, for as long as its frame lives. */
export function resolveEntry({ entryBinding }: Handoff): WorkPage | undefined {
  try {
    const url = entryBinding?.getUrl()
    if (entryBinding && url) return { key: entryBinding.key, url, isValid: entryBinding.isValid }
  } catch {
    return // its frame is gone
  }
}

export function isSupported({ platform }: Handoff): boolean {
  return platform === 'win32'
}

/** The ball's own preferences don't count: a handoff works with the ball switched off. */
export function isHostUsable(handoff: Handoff): boolean {
  return isSupported(handoff) && !hostObstacle(handoff)
}

export function blockedReason(handoff: Handoff): string {
  if (!isSupported(handoff)) return 'UNSUPPORTED_PLATFORM'
  if (handoff.disposed) return 'DISPOSED'
  return handoff.started ? (hostObstacle(handoff) ?? 'NONE') : 'NOT_STARTED'
}

function hostObstacle(handoff: Handoff): string | undefined {
  if (!handoff.contextEstablished) return 'CONTEXT_PENDING'
  if (!resolveEntry(handoff)) return 'ENTRY_URL_UNAVAILABLE'
  if (!handoff.hostState?.imageHandoffAvailable) return 'HOST_UNAVAILABLE'
  if (handoff.hostState.hiddenUntilRestart) return 'HIDDEN_UNTIL_RESTART'
}

export function snapshotOf(handoff: Handoff) {
  return {
    supported: isSupported(handoff),
    contextEstablished: handoff.contextEstablished,
    entryAvailable: !!resolveEntry(handoff),
    hostAvailable: isHostUsable(handoff),
    pendingCount: pendingOf(handoff).length,
    activeRequestId: handoff.active?.requestId ?? null,
  }
}

export function probeAuthentication(handoff: Handoff): Promise<AuthProbeResult> {
  return handoff.probeAuthState().catch(() => UNKNOWN_AUTH)
}

export function hasOtherLogin(record: AcceptedRequestRecord, auth: AuthProbeResult): boolean {
  return !!record.authFingerprint && record.authFingerprint !== auth.authFingerprint
}

/** Durations count from the viewer's request, also after the context has been reissued. */
export function observe(
  handoff: Handoff,
  stage: TelemetryStage,
  requestId: string,
  fields: TelemetryFields = {},
) {
  const { acceptedRequests, contextEstablished, hostState } = handoff
  const record = acceptedRequests.get(requestId)
  const context = record && { ...record.context, createdAt: record.originalCreatedAt }
  handoff.telemetry(stage, {
    reason: 'NONE',
    ...fields,
    requestId,
    context,
    contextEstablished,
    hostState,
  })
}
