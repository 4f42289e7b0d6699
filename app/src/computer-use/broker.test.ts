/** What happens during a lease's start or end, in orders that a running driver gives only now and then. */
import fs from 'node:fs'
import os from 'node:os'
import { setImmediate as settle } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createComputerUseBroker, type PreviewSources } from './broker'
import type { ComputerUseMcp } from './driver/mcp-connection'

const DRIVER = { pid: 1, generation: 1, mcp: { command: '', args: [], environment: [] } }

/**
 * Builds a broker on fakes for the driver host, the preview and the connections. Each test gets
 * its own, and changes a single fake call to force the order it is about.
 */
function openBroker(leaseMs?: number) {
  const host = {
    start: vi.fn(async () => DRIVER),
    stop: vi.fn(async () => {}),
    connection: () => ({ ...DRIVER, socketPath: '/driver.sock' }),
    // Never resolves, so a driver in these tests doesn't exit by itself.
    waitForExit: () => new Promise(() => {}),
  }
  const preview = { start: vi.fn(), stop: vi.fn(async () => {}) }
  const connections: ComputerUseMcp[] = []
  const sockets: unknown[] = []
  const ensurePermissions = vi.fn(async () => {})
  let sources: PreviewSources | undefined
  const broker = createComputerUseBroker({
    stateDir: os.tmpdir(),
    binaryPath: process.execPath,
    platform: 'darwin',
    leaseMs,
    isPaused: () => false,
    isAttended: async () => true,
    onDiagnostic() {},
    ensurePermissions,
    // Called while the broker is being created, which is why `sources` can be returned below
    // without a wait.
    previewFactory(given) {
      sources = given
      return preview
    },
    hostFactory(_file, socket) {
      sockets.push(socket)
      return host
    },
    // push returns the new length, so the index is that of the connection just added. Tests find
    // them in the order of their creation.
    mcpFactory: () => connections[connections.push(createSilentConnection()) - 1]!,
  })
  onTestFinished(broker.dispose)
  const begin = () => broker.dispatch({ operation: 'begin' }) as Promise<{ lease: string }>
  return {
    ...broker,
    begin,
    connections,
    ensurePermissions,
    host,
    preview,
    sockets,
    sources: sources!,
  }
}

/** Answers no request, and fails them all when it closes. */
function createSilentConnection(): ComputerUseMcp {
  // One promise serves all requests: those made before the close fail with it, and those made
  // later fail at once.
  const { promise, resolve } = Promise.withResolvers<void>()
  return {
    closed: false,
    initialize: async () => {},
    request: () => promise.then(() => Promise.reject(new Error('CUA_OUTCOME_UNKNOWN'))),
    close: resolve,
  }
}

test('a lease that begins while the last one still ends keeps its preview', async () => {
  const { begin, dispatch, host, preview } = openBroker()
  const lease = await begin()
  const remove = vi.spyOn(fs.promises, 'rm').mockResolvedValue() // leaves the preview as the only wait
  onTestFinished(() => remove.mockRestore())
  const gone = Promise.withResolvers<void>()
  preview.stop.mockReturnValueOnce(gone.promise)
  // Both are sent without a wait between them, so the new lease arrives while the old one is held
  // up in preview.stop.
  const both = Promise.all([dispatch({ ...lease, operation: 'end' }), begin()])
  // An end that overlapped the next start would take that lease's preview away.
  await settle()
  // Still the one start of the first lease. The second follows only once `gone` is resolved.
  expect(preview.start).toHaveBeenCalledOnce()
  gone.resolve()
  await both
  expect(preview.start).toHaveBeenCalledTimes(2)
  // The driver outlives the change of lease, and only the preview is started anew.
  expect(host.start).toHaveBeenCalledOnce()
})

test('a lease that is not renewed ends, and its driver with it', async () => {
  // Only these two are faked, so that other timers, such as setImmediate, keep working.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { begin, dispatch, host } = openBroker(1000)
  const renew = { ...(await begin()), operation: 'renew' }
  await vi.advanceTimersByTimeAsync(999)
  await dispatch(renew)
  // 1998 ms have passed since the start, more than the 1000 ms of a lease, so only the renewal at
  // 999 can have kept it. One more millisecond completes 1000 since then.
  await vi.advanceTimersByTimeAsync(999)
  expect(host.stop).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  await expect(dispatch(renew)).rejects.toThrow('CUA_LEASE_EXPIRED')
  expect(host.stop).toHaveBeenCalledOnce()
})

test('a stop ends the driver before anything else is awaited', async () => {
  const { begin, host, invalidate, preview } = openBroker()
  await begin()
  const gone = Promise.withResolvers<void>()
  preview.stop.mockReturnValueOnce(gone.promise)
  const stopped = invalidate()
  await settle()
  // preview.stop is still pending here, so the driver's stop can't have waited for it.
  expect(host.stop).toHaveBeenCalledOnce()
  gone.resolve()
  await stopped
})

test('once the core knows the socket of the driver, the end of the lease ends the driver', async () => {
  const { begin, dispatch, host } = openBroker()
  const lease = await begin()
  // This step makes the difference. Without it, as in the first test, the driver stays for the
  // next lease.
  await dispatch({ ...lease, operation: 'cli' })
  await dispatch({ ...lease, operation: 'end' })
  expect(host.stop).toHaveBeenCalledOnce()
})

test('each driver has a name of its own, and the preview follows it', async () => {
  const { begin, invalidate, sockets, sources } = openBroker()
  for (const _ of [1, 2]) {
    // Each round ends with a teardown, so the next begin has to create a new host with a new
    // socket. The path is asked of the same sources both times and must follow the latest one.
    await begin()
    expect(sources.getWindowTargetPath()).toBe(`${sockets.at(-1)}.window-target`)
    await invalidate()
  }
  expect(new Set(sockets).size).toBe(2)
})

test('permissions are asked for at each lease, and their end is the end of the driver', async () => {
  const { begin, dispatch, ensurePermissions, host } = openBroker()
  await dispatch({ ...(await begin()), operation: 'end' })
  ensurePermissions.mockRejectedValueOnce(new Error('CUA_PERMISSIONS_REQUIRED'))
  await expect(begin()).rejects.toThrow('CUA_PERMISSIONS_REQUIRED')
  // One start and one stop in all: the refused lease brings up no second driver, and the one kept
  // from the first lease is stopped.
  expect([host.start.mock.calls.length, host.stop.mock.calls.length]).toEqual([1, 1])
})

test('a program that does not answer the preview costs the agent nothing', async () => {
  const { begin, connections, dispatch, host, sources } = openBroker()
  const lease = await begin()
  const clicks = [sources.activateTarget('7'), sources.rememberTarget('7')]
  // The second connection is the one the preview uses. The first, which serves the agent, is left
  // alone.
  connections[1]!.close()
  expect(await Promise.allSettled(clicks)).toMatchObject(Array(2).fill({ status: 'rejected' }))
  // The renewal would reject if the failed clicks had ended the lease.
  await dispatch({ ...lease, operation: 'renew' })
  expect([connections[0]!.closed, host.stop.mock.calls.length]).toEqual([false, 0])
})

test('a start that a stop ends is cancelled, and not broken', async () => {
  const { begin, host, invalidate } = openBroker()
  const started = Promise.withResolvers<typeof DRIVER>()
  host.start.mockReturnValueOnce(started.promise)
  // The expectation is attached before anything fails, so the rejection never goes unhandled.
  const refused = expect(begin()).rejects.toThrow('CUA_CANCELLED')
  // Waits until the start is really under way, since a stop before it would test another path.
  await vi.waitUntil(() => host.start.mock.calls.length)
  void invalidate()
  // The driver's own error arrives after the stop, yet the caller must see the cancellation and
  // not this message.
  started.reject(new Error('the driver ended'))
  await refused
})

test('a driver that comes up after its start was cancelled is stopped again', async () => {
  const { begin, connections, host, invalidate } = openBroker()
  const started = Promise.withResolvers<typeof DRIVER>()
  host.start.mockReturnValueOnce(started.promise)
  const refused = expect(begin()).rejects.toThrow('CUA_CANCELLED')
  await vi.waitUntil(() => host.start.mock.calls.length)
  void invalidate()
  await settle()
  // Forgets the stop that the teardown itself may have made, so the one counted below belongs to
  // the late driver.
  host.stop.mockClear()
  started.resolve(DRIVER)
  await refused
  expect(host.stop).toHaveBeenCalledOnce()
  // No connection may be opened to a driver whose start was cancelled.
  expect(connections).toEqual([])
})

test.each(['its connection', 'a teardown'])(
  'a call that %s cuts off has an unknown outcome, and the next lease can begin at once',
  async cause => {
    const { begin, connections, dispatch, host, invalidate } = openBroker()
    // The silent connection never answers the click, so the call can end only through one of the
    // two causes.
    const call = dispatch({ ...(await begin()), operation: 'call', name: 'click' })
    // Makes a shutdown fail as well, which must not keep the next lease from starting.
    host.stop.mockRejectedValueOnce(new Error('shutdown timed out'))
    // The teardown may reject because of the failed stop. That is not what is tested, so it is
    // caught here.
    if (cause === 'a teardown') invalidate().catch(() => {})
    else connections[0]!.close()
    await expect(call).rejects.toThrow('CUA_OUTCOME_UNKNOWN')
    await expect(begin()).resolves.toHaveProperty('lease')
  },
)
