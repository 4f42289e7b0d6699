/** What the entry page is told about its binding. */

const PROTOCOL_VERSION = 2

export const PHASE_PROGRESS = {
  waiting_auth_cookie: 15,
  checking_device: 28,
  binding: 45,
  syncing_core: 68,
  waiting_device: 82,
  syncing_browser_cookie: 96,
  ready: 100,
}

export type Phase = keyof typeof PHASE_PROGRESS

export interface BindTaskStatus {
  operationId: string
  state: 'running' | 'recoverable_timeout' | 'ready' | 'failed' | 'account_conflict' | 'cancelled'
  phase: Phase
  code?: number | string
  targetUrl?: string
}

export type BindTaskSnapshot = ReturnType<typeof publicSnapshot>

const PHASE_OF_BINDER: [RegExp, Phase][] = [
  [/^my_initial/, 'checking_device'],
  [/^bind_/, 'binding'],
  [/^core_sync/, 'syncing_core'],
  [/^my_verify/, 'waiting_device'],
  [/^browser_|^page_refresh$/, 'syncing_browser_cookie'],
]

export function publicSnapshot({ operationId, state, phase, code, targetUrl }: BindTaskStatus) {
  return {
    protocolVersion: PROTOCOL_VERSION,
    operationId,
    state,
    phase,
    progress: PHASE_PROGRESS[phase],
    ...(code !== undefined && { code }),
    ...(targetUrl && { data: { targetUrl } }),
  }
}

/** The answer to a call that is not allowed, or names no task of the page. */
export function refusedSnapshot(code: string, operationId = ''): BindTaskSnapshot {
  return publicSnapshot({ operationId, state: 'failed', phase: 'waiting_auth_cookie', code })
}

export function phaseFromInternal(name: string): Phase {
  return PHASE_OF_BINDER.find(([pattern]) => pattern.test(name))?.[1] ?? 'waiting_auth_cookie'
}
