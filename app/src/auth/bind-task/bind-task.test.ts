import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DeviceBindResult } from '../bind-result'
import type { BindingRuntime, DeviceCheck } from '../binding/binding-run'
import { createCurrentDeviceBindTaskManager } from './bind-task'

const ABSENT: DeviceCheck = { ok: true, device: undefined }
const FOUND: DeviceCheck = { ok: true, device: {} }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

async function startTask() {
  const outcome = Promise.withResolvers<DeviceBindResult>()
  const runtimes: Required<BindingRuntime>[] = []
  const lines: string[] = []
  const manager = createCurrentDeviceBindTaskManager({
    runBinding(runtime) {
      runtimes.push(runtime as Required<BindingRuntime>)
      return outcome.promise
    },
    logFailure: line => lines.push(line),
  })
  const { operationId } = manager.start()
  const input = JSON.stringify({ operationId })
  await vi.advanceTimersByTimeAsync(0)
  const get = async () => (await vi.advanceTimersByTimeAsync(0)) && manager.get(input)
  return { manager, operationId, input, outcome, lines, runtimes, runtime: runtimes[0]!, get }
}

test('progress never goes back, and a finished task is not started again', async () => {
  const { manager, operationId, input, outcome, runtime, runtimes, get } = await startTask()
  for (const phase of ['core_sync_start', 'bind', 'my_initial_start'])
    runtime.onProgress({ arrt: 'progress', phase, code: 0 })
  expect(manager.start()).toMatchObject({ operationId, phase: 'syncing_core', progress: 68 })

  outcome.resolve({ code: 0, data: { targetUrl: 'https://device' } })
  const ready = await get()
  expect(ready).toEqual({
    protocolVersion: 2,
    operationId,
    state: 'ready',
    phase: 'ready',
    progress: 100,
    data: { targetUrl: 'https://device' },
  })
  expect([manager.cancel(input), manager.start()]).toEqual([ready, ready])
  expect(runtimes).toHaveLength(1)
  expect(manager.get('{"operationId":"x"}')).toMatchObject({
    operationId: 'x',
    code: 'OPERATION_NOT_FOUND',
  })
})

test.each([
  [{ code: '332003' }, 'account_conflict', '332003'],
  [{ code: 0 }, 'failed', 0],
  [{ code: 'Q=secret; T=secret' }, 'failed', 'BIND_FAILED'],
  [new RangeError('secret\n/home/secret/a.js:1'), 'failed', 'INTERNAL_ERROR'],
])('%j ends as %s with %s, and the next start is a new task', async (end, state, code) => {
  const { manager, operationId, outcome, lines, get } = await startTask()
  if (end instanceof Error) outcome.reject(end)
  else outcome.resolve(end)
  expect(await get()).toMatchObject({ state, code })
  const cause =
    end instanceof Error ? 'RangeError frame=bind-task.test.ts:\\d+' : 'none frame=unknown'
  expect(lines.join()).toMatch(RegExp(` stage=created code=${code} error=${cause}$`))
  expect(manager.start().operationId).not.toBe(operationId)
})

test('an unlisted device is checked seven times, then every 30 seconds until it is there', async () => {
  const { runtime, get } = await startTask()
  const startedAt = Date.now()
  const seconds: number[] = []
  void runtime.waitForDeviceReady(async () => {
    const count = seconds.push((Date.now() - startedAt) / 1000)
    if (count === 2) throw new Error('offline')
    return count === 9 ? FOUND : ABSENT
  })
  await vi.advanceTimersByTimeAsync(28_000)
  expect(await get()).toMatchObject({ state: 'running', progress: 82 })
  await vi.advanceTimersByTimeAsync(40_000)
  expect(await get()).toMatchObject({ state: 'recoverable_timeout', code: 'DEVICE_READY_TIMEOUT' })
  await vi.advanceTimersByTimeAsync(600_000)
  expect(seconds).toEqual([0, 1, 3, 6, 11, 19, 29, 59, 89])
  expect(await get()).toEqual(expect.not.objectContaining({ code: expect.anything() }))
  expect(await get()).toMatchObject({ state: 'running', progress: 96 })
})

test('a retry voids the check in flight, and a cancel ends all checks for good', async () => {
  const { manager, input, outcome, runtime, lines, get } = await startTask()
  const late = Promise.withResolvers<DeviceCheck>()
  let checks = 0
  const waiting = runtime
    .waitForDeviceReady(async () => (++checks === 8 ? late.promise : ABSENT))
    .catch(({ name }) => name)
  await vi.advanceTimersByTimeAsync(59_000)

  expect(manager.retry(input)).toMatchObject({ state: 'running', progress: 82 })
  late.resolve(FOUND)
  expect(await get()).toMatchObject({ state: 'running', progress: 82 })
  expect(checks).toBe(9)

  const cancelled = manager.cancel(input)
  expect(cancelled).toMatchObject({ state: 'cancelled', code: 'CANCELLED', progress: 82 })
  expect([await waiting, vi.getTimerCount()]).toEqual(['AbortError', 0])
  runtime.onProgress({ arrt: 'progress', phase: 'browser_cookie_write_start', code: 0 })
  outcome.resolve({ code: 5 })
  expect([await get(), lines]).toEqual([cancelled, []])
})

test('a change of the login drops a task only once it has read the login', async () => {
  const { manager, runtime, get } = await startTask()
  manager.invalidateForAuthChange()
  expect(await get()).toMatchObject({ state: 'running' })
  runtime.onAuthContextLocked()
  manager.invalidateForAuthChange()
  expect(await get()).toMatchObject({ code: 'OPERATION_NOT_FOUND' })
  expect(runtime.signal.aborted).toBe(true)
})
