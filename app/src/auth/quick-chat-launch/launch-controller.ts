/**
 * Holds another program's request for quick chat, the "small window" of launches, until it can open on the right account:
 * a login import has settled and, where a login is needed, the workspace page has given the floating ball its context.
 */
import { OK, type Result, refusal } from '../../floating-ball/records'
import { quietly } from '../../lib/quietly'

const READINESS_TIMEOUT_MS = 30_000
const PENDING = { ok: true, value: 'pending' } as const

type Answer = Result<unknown>

export interface QuickChatLaunchOptions {
  probeAuthState(): Promise<{ state: string }>
  /** Shows the main window and asks its page for the login, until the page accepts or the signal aborts. */
  openLogin(options: { signal: AbortSignal }): Promise<unknown>
  isImportPending(): boolean
  waitForImport(): Promise<unknown>
  isContextReady(): boolean
  isAnonymousEntryAvailable(): boolean
  /** The value is "pending" when the floating ball has only queued the request. */
  openEntry(options: { forFileAttach: boolean }): Answer | Promise<Answer>
  cancelEntry(): void
  log(message: string): void
}

interface LaunchRequest {
  forFileAttach: boolean
  /** Ends the login prompt that is shown for this request. */
  abort: AbortController
  loginShown: boolean
  waitingImport: boolean
  /** The request has waited so long that the login is shown. It never expires itself. */
  deadlineReached: boolean
  timer: NodeJS.Timeout
}

export function createSmallWindowLaunchController(options: QuickChatLaunchOptions) {
  const { log } = options
  let pending: LaunchRequest | undefined
  let checking: Promise<Answer> | undefined
  let refreshAgain = false
  let isDisposed = false

  return {
    async request({ forFileAttach = false } = {}): Promise<Answer> {
      if (isDisposed) return refusal('UNAVAILABLE')
      pending ??= newRequest()
      pending.forFileAttach ||= forFileAttach
      if (pending.loginShown) showLogin(pending, { refocus: true })
      return refresh()
    },

    refresh,
    cancel,

    dispose() {
      isDisposed = true
      cancel()
    },
  }

  function newRequest(): LaunchRequest {
    const request: LaunchRequest = {
      forFileAttach: false,
      abort: new AbortController(),
      loginShown: false,
      waitingImport: false,
      deadlineReached: false,
      timer: setTimeout(() => {
        request.deadlineReached = true
        void refresh()
      }, READINESS_TIMEOUT_MS).unref(),
    }
    return request
  }

  function cancel() {
    clearTimeout(pending?.timer)
    pending?.abort.abort()
    pending = undefined
  }

  /** Calls during a check fold into one further check. Never rejects. */
  function refresh(): Promise<Answer> {
    const request = pending
    if (!request) return Promise.resolve(OK)
    refreshAgain = checking !== undefined
    checking ??= check(request)
      .catch(() => endFailedCheck(request))
      .finally(() => {
        checking = undefined
        if (refreshAgain) void refresh()
      })
    return checking
  }

  async function check(request: LaunchRequest): Promise<Answer> {
    if (options.isImportPending()) return awaitImport(request)
    const { state } = await options.probeAuthState().catch(() => ({ state: 'unknown' }))
    if (pending !== request) return OK
    // Another login may have arrived while the cookies were read.
    if (options.isImportPending()) {
      refreshAgain = true
      return PENDING
    }

    const needsLogin = request.forFileAttach || !options.isAnonymousEntryAvailable()
    const isSignedOut = state === 'signed_out'
    if (!needsLogin || (!isSignedOut && options.isContextReady())) return open(request)
    if (isSignedOut || request.deadlineReached) showLogin(request)
    return PENDING
  }

  function awaitImport(request: LaunchRequest): Answer {
    if (!request.waitingImport) {
      request.waitingImport = true
      const checkAgain = () => {
        request.waitingImport = false
        if (pending === request) void refresh()
      }
      options.waitForImport().then(checkAgain, checkAgain)
    }
    if (request.deadlineReached) showLogin(request)
    return PENDING
  }

  async function open(request: LaunchRequest): Promise<Answer> {
    withdrawLogin(request)
    const { forFileAttach } = request
    const answer = await options.openEntry({ forFileAttach })
    if (pending !== request) return answer

    if (!answer.ok || answer.value === 'pending') {
      // The floating ball may have queued the request too, and the window would then open twice.
      options.cancelEntry()
      showLogin(request)
    } else if (request.forFileAttach !== forFileAttach) {
      // Files have come while the quick-answer window opened, and they need the work surface.
      refreshAgain = true
    } else {
      cancel()
      log('small stage=opened')
    }
    return answer
  }

  function endFailedCheck(request: LaunchRequest): Answer {
    if (pending === request) {
      quietly(options.cancelEntry)
      showLogin(request)
    }
    log('small unavailable code=INTERNAL')
    return refusal('INTERNAL')
  }

  function showLogin(request: LaunchRequest, { refocus = false } = {}) {
    if (request.loginShown && !refocus) return
    request.loginShown = true
    log('small stage=awaiting_login')
    const { signal } = request.abort
    // Later, because showing the main window calls back into this controller.
    queueMicrotask(async () => {
      try {
        if (!signal.aborted) await options.openLogin({ signal })
      } catch {
        if (signal.aborted) return
        request.loginShown = false
        log('small login_prompt code=UNAVAILABLE')
      }
    })
  }

  function withdrawLogin(request: LaunchRequest) {
    request.abort.abort()
    request.abort = new AbortController()
    request.loginShown = false
  }
}

export type QuickChatLaunchController = ReturnType<typeof createSmallWindowLaunchController>
