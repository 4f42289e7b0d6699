/** One page's binding as a background task, which the page starts, polls, retries and cancels. */
import { randomUUID } from 'node:crypto'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import { isAbortError } from '../abort'
import { ACCOUNT_CONFLICT, type DeviceBindResult } from '../bind-result'
import type { BindingRuntime } from '../binding/binding-run'
import { startDeviceWait } from './device-wait'
import {
  type BindTaskStatus,
  PHASE_PROGRESS,
  phaseFromInternal,
  publicSnapshot,
  refusedSnapshot,
} from './snapshot'

export interface BindTaskOptions {
  runBinding: (runtime: BindingRuntime) => Promise<DeviceBindResult>
  /** Called with one line for each failed task. It contains no path, message or value. */
  logFailure?: (line: string) => void
}

type BindTask = ReturnType<typeof startTask>

/** `input` is the JSON text of `{ operationId }`. */
export function createCurrentDeviceBindTaskManager(options: BindTaskOptions) {
  let current: BindTask | undefined

  return {
    /** A binding that is under way or has succeeded is returned, not started again. */
    start() {
      if (!current?.isUnderWay() && current?.status.state !== 'ready') current = startTask(options)
      return publicSnapshot(current.status)
    },
    get: (input: string) => withTask(input),
    retry: (input: string) => withTask(input, 'retry'),
    cancel: (input: string) => withTask(input, 'cancel'),
    invalidateCurrent,

    /** For when another account has signed in. A binding that hasn't read the login yet will find that one. */
    invalidateForAuthChange() {
      if (current?.isAuthContextLocked()) invalidateCurrent()
    },
  }

  function withTask(input: string, action?: 'retry' | 'cancel') {
    const operationId = textOf(fieldsOf(parseJson(input)).operationId)
    if (current?.status.operationId !== operationId)
      return refusedSnapshot('OPERATION_NOT_FOUND', operationId)
    if (action) current[action]()
    return publicSnapshot(current.status)
  }

  function invalidateCurrent() {
    current?.cancel()
    current = undefined
  }
}

function startTask({ runBinding, logFailure = console.error }: BindTaskOptions) {
  const status: BindTaskStatus = {
    operationId: randomUUID(),
    state: 'running',
    phase: 'waiting_auth_cookie',
  }
  const controller = new AbortController()
  const { signal } = controller
  const diagnostic = { stage: 'created', errorName: 'none', frame: 'unknown' }
  let deviceWait: ReturnType<typeof startDeviceWait> | undefined
  let authContextLocked = false
  const isUnderWay = () => status.state === 'running' || status.state === 'recoverable_timeout'

  const runtime: BindingRuntime = {
    signal,
    onAuthContextLocked() {
      authContextLocked = true
    },
    onDiagnosticStage(stage) {
      diagnostic.stage = safeValue(stage, 'unknown')
    },
    onDiagnosticError: noteError,
    onProgress(event) {
      const phase = phaseFromInternal(event.phase)
      if (PHASE_PROGRESS[phase] >= PHASE_PROGRESS[status.phase]) update('running', { phase })
    },
    async waitForDeviceReady(verify) {
      const onTimeout = () => update('recoverable_timeout', { code: 'DEVICE_READY_TIMEOUT' })
      deviceWait = startDeviceWait({ verify, signal, onTimeout })
      update('running', { phase: 'waiting_device' })
      const answer = await deviceWait.found
      update('running', { phase: 'syncing_browser_cookie' })
      return answer
    },
  }
  queueMicrotask(run)

  return {
    status,
    isUnderWay,
    isAuthContextLocked: () => authContextLocked,

    retry() {
      if (status.state !== 'recoverable_timeout') return
      update('running')
      deviceWait?.restart()
    },

    cancel() {
      if (!isUnderWay()) return
      update('cancelled', { code: 'CANCELLED' })
      controller.abort()
    },
  }

  async function run() {
    try {
      const { code, data: { targetUrl } = {} } = await runBinding(runtime)
      if (code === 0 && targetUrl) return update('ready', { phase: 'ready', targetUrl })
      const isConflict = String(code) === String(ACCOUNT_CONFLICT)
      fail(isConflict ? 'account_conflict' : 'failed', safeCode(code, 'BIND_FAILED'))
    } catch (error) {
      if (isAbortError(error)) return
      noteError(error)
      fail('failed', safeCode(fieldsOf(error).code, 'INTERNAL_ERROR'))
    }
  }

  function fail(state: BindTaskStatus['state'], code: number | string) {
    if (signal.aborted) return
    update(state, { code })
    const { stage, errorName, frame } = diagnostic
    const where = `operationId=${status.operationId} phase=${status.phase} stage=${stage}`
    logFailure(`[device-bind-v2] failed ${where} code=${code} error=${errorName} frame=${frame}`)
  }

  /** A cancelled task stays as it is, whatever its binding still reports. */
  function update(state: BindTaskStatus['state'], change?: Partial<BindTaskStatus>) {
    if (!signal.aborted) Object.assign(status, { state, code: undefined }, change)
  }

  function noteError(error: unknown) {
    const { name, stack } = fieldsOf(error)
    diagnostic.errorName = safeValue(name, 'Error')
    diagnostic.frame = safeStackFrame(textOf(stack))
  }
}

function safeCode(code: unknown, fallback: string): number | string {
  return typeof code === 'number' && Number.isFinite(code) ? code : safeValue(code, fallback)
}

function safeValue(value: unknown, fallback: string): string {
  const text = textOf(value).trim()
  return /^[\w-]{1,64}$/.test(text) ? text : fallback
}

/** The first script's name and line, without its folder. */
function safeStackFrame(stack: string): string {
  return /^\s+at .*?([\w.-]+\.[cm]?[jt]s:\d+)/m.exec(stack)?.[1] ?? 'unknown'
}
