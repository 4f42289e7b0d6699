/*
 * Drives a whole supervisor against a simulated computer with fake timers, so minutes of health
 * checks, pauses and restarts pass at once. `setUp` gives each test its own computer, supervisor
 * and log. A test then changes fields of that computer, such as the port's owner, the probe's
 * failure or what a spawn does, and moves the clock. It judges the outcome by results, status, log
 * lines and calls to the process host. The times waited follow from the supervisor's default
 * limits, so a change of those limits can break tests here.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { codedError } from '../../lib/coded-error'
import {
  ADDRESS,
  BINARIES,
  core,
  createComputer,
  delay,
  FIRST_PID,
  STRANGER_PID,
  settle,
} from './computer.fixture'
import { createCoreSupervisor } from './supervisor'

beforeEach(() => {
  vi.useFakeTimers()
  // Vitest runs a function returned from `beforeEach` after the test, so real timers come back
  // even if it fails.
  return () => vi.useRealTimers()
})

/**
 * The async variant lets promise callbacks run between timers. Without that, the supervisor's
 * awaited steps would lag behind the clock.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

function setUp() {
  const computer = createComputer()
  const lines: string[] = []
  const onReady = vi.fn()
  const onStageTiming = vi.fn()
  const sls = { log: vi.fn(), baseData: () => ({}) }
  const { processHost, probe, portProbe, portOccupierProbe, isAlive, coreRecord } = computer
  const supervisor = createCoreSupervisor({
    ...{ processHost, probe, portProbe, portOccupierProbe, isAlive, coreRecord },
    ...{ delay, onReady, onStageTiming, sls },
    addr: ADDRESS,
    platform: 'darwin',
    sessionId: 's',
    // Nothing is found by searching, so a core can start only after a test has handed over
    // `BINARIES`.
    resolveBinaries: () => null,
    log: line => lines.push(line),
  })
  // The fixed session id 's' lets `events` cut a line behind its event name. A line about another
  // event doesn't split, and `slice(1)` leaves nothing of it.
  return {
    ...processHost,
    ...{ computer, supervisor, lines, onReady, onStageTiming, sls },
    start: () => settle(supervisor.start(BINARIES)),
    /** Returns the fields of each log line about this event. */
    events: (name: string) =>
      lines.flatMap(line => line.split(`event=${name} session_id=s `).slice(1)),
  }
}

test('starts the core, logs its output, and ends it', async () => {
  const { computer, supervisor, start, spawn, lines, onReady, onStageTiming } = setUp()
  // A listener that throws must cost neither the start its result nor the core its running state.
  // The log line below is the only trace.
  onReady.mockImplementation(() => {
    throw new Error('no window')
  })
  // The retry joins the start under way: both get 'spawned' from a single spawn.
  const results = await Promise.all([start(), supervisor.ensureRunning('retry')])
  expect(results).toMatchObject([{ running: true, reason: 'spawned' }, { reason: 'spawned' }])
  expect(spawn).toHaveBeenCalledExactlyOnceWith(
    BINARIES.corePath,
    `daemon --host 127.0.0.1 --port 19798 --parent-pid ${process.pid} --run-mode child`.split(' '),
    expect.objectContaining({ cwd: '/bundle', detached: true }),
  )
  expect(onStageTiming.mock.calls.map(([key]) => key)).toEqual(['端口预检', '进程启动', '健康等待'])
  expect((await supervisor.ensureRunning()).reason).toBe('already-managed')
  expect(onReady.mock.calls).toEqual([['app-start']])
  expect(lines.at(-1)).toBe('onReady failed: no window')

  lines.length = 0
  // The chunk holds 30 early lines, 19 late ones and an empty one, then 'un' without an end. The
  // last 20 lines are the 19 late ones and the empty one, which is dropped. 'un' is kept until the
  // next chunk completes it.
  computer.child!.stdout.write(`${'early\n'.repeat(30)}${'late\r\n'.repeat(19)}\nun`)
  computer.child!.stdout.write('finished\n')
  await pass(0)
  expect(lines).toEqual([...Array(19).fill('stdout: late'), 'stdout: unfinished'])

  await supervisor.stop()
  expect(lines.slice(-2)).toEqual([
    `event=child-exit session_id=s child_pid=${FIRST_PID} exit_code=1 signal=null uptime_ms=0 expected=true termination_reason=app-stop`,
    'event=session-stop session_id=s',
  ])
  expect(supervisor.getStatus()).toMatchObject({ status: 'stopped', managed: false, error: null })
  // A timer left over would go on checking, and could bring the core back after the stop.
  expect(vi.getTimerCount()).toBe(0)
})

describe('whoever holds the port', () => {
  // An owner with version '0.1' would be ended if it were mistaken for a left-over core, so these
  // rows also show that the version alone decides nothing.
  test.for([
    ['a stranger', 'stranger', 'port-in-use-unknown', 'PORT_IN_USE_UNKNOWN'],
    ['a service', core('service'), 'port-in-use', 'PORT_IN_USE'],
    ['a standalone core', core('standalone', FIRST_PID - 1, '0.1'), 'port-in-use', 'PORT_IN_USE'],
    ['pid 1', core('child', 1, '0.1'), 'port-in-use', 'PORT_IN_USE'],
    ['who names a program of the user', core('child'), 'port-in-use', 'PORT_IN_USE'],
    ['who names it as older', core('child', FIRST_PID - 1, '0.1'), 'port-in-use', 'PORT_IN_USE'],
  ] as const)('%s is waited for', async ([name, owner, reason, code]) => {
    const { computer, supervisor, start, terminate, sls } = setUp()
    computer.owner = owner
    // The health answer names one pid while another process listens, so what the answer says about
    // itself must not be believed.
    if (name.startsWith('who')) computer.listener = STRANGER_PID
    expect(await start()).toMatchObject({ running: false, reason })
    // Passes the 600000 ms after which a blocked port is reported, and the report must still come
    // only once.
    await pass(700_000)
    expect(supervisor.getStatus()).toMatchObject({ status: 'blocked', error: { code } })
    expect(supervisor.isVerified()).toBe(false)

    // The port is looked at every 2000 ms. It is freed after 700000 ms, so the next look finds it
    // free at 702000 ms, the time in the recovery report.
    Object.assign(computer, { owner: null, listener: undefined })
    await pass(3000)
    expect(supervisor.getStatus()).toMatchObject({ status: 'running', error: null })
    expect(terminate).not.toHaveBeenCalled()
    expect(sls.log.mock.calls.flat()).toMatchObject([
      { event: 'core.port_blocked.persistent', blockedMs: '600000', uid: 'unknown' },
      { event: 'core.port_blocked.recovered', blockedMs: '702000' },
    ])
  })

  test('the core of an earlier run is adopted, watched, and replaced when it goes', async () => {
    const { computer, supervisor, start, spawn, terminate, onReady } = setUp()
    computer.owner = core('child')
    expect((await start()).reason).toBe('adopted-external')
    expect(supervisor.getStatus()).toMatchObject({ pid: FIRST_PID - 1, adoptedExternal: true })
    expect(spawn).not.toHaveBeenCalled()

    computer.owner = null
    // Three failed checks, 10 seconds apart, end the core after 30000 ms, and the first restart
    // follows 1000 ms later.
    await pass(31_000)
    // The start time must come with the pid, because an adopted core sends no exit event and its
    // pid may be reused.
    expect(terminate).toHaveBeenCalledWith(
      FIRST_PID - 1,
      expect.objectContaining({ startTime: 'noon' }),
    )
    expect(onReady.mock.calls).toEqual([['adopted-external'], ['restart:health']])
  })

  test.for([true, false])(
    'the core of a living client is left to it, and taken over once that has gone (noted: %s)',
    async isNoted => {
      const { computer, supervisor, start, spawn, terminate } = setUp()
      const [pid, client] = [FIRST_PID - 1, FIRST_PID - 2]
      computer.owner = core('child', pid, '1.0.0', client)
      computer.others = [client]
      // The noted case has no listener to go by, so the record must tie the core to its client. In
      // the other case no record is written.
      if (isNoted) {
        computer.listener = null
        const startTime = 'noon'
        computer.coreRecord.write({ core: { pid, startTime }, client: { pid: client, startTime } })
      }
      expect((await start()).reason).toBe('port-in-use')
      await pass(100_000)
      expect(supervisor.getStatus().status).toBe('blocked')

      // Only the client goes. The next look at the port, within 2000 ms, must then take over the
      // same core without a spawn or a termination, and note this process as its client.
      computer.others = []
      await pass(3000)
      expect(supervisor.getStatus()).toMatchObject({
        status: 'running',
        pid,
        adoptedExternal: true,
      })
      expect([spawn.mock.calls, terminate.mock.calls]).toEqual([[], []])
      expect(computer.coreRecord.read()?.client.pid).toBe(process.pid)
    },
  )

  test.for([
    [true, 'spawned'],
    [false, 'port-release-timeout'],
  ] as const)('a core of another version is ended (port freed: %s)', async ([frees, reason]) => {
    const { computer, start, terminate } = setUp()
    computer.owner = core('child', FIRST_PID - 1, '0.9.0')
    // The termination succeeds but the core stays on the port, so the start waits out its five
    // seconds and gives up.
    if (!frees) terminate.mockResolvedValue()
    expect((await start()).reason).toBe(reason)
    expect(terminate.mock.calls.map(([pid]) => pid)).toEqual([FIRST_PID - 1])
  })

  // The first row is the one case in which a silent core may be ended. Each other row changes one
  // circumstance that must protect it.
  test.for([
    { of: 'a crashed client', isEnded: true },
    { of: 'a living client', isEnded: false, living: [FIRST_PID - 2] },
    { of: 'a crashed client that is merely slow', isEnded: false, recoversAfterMs: 400 },
    { of: 'a stranger on the port', isEnded: false, listener: STRANGER_PID },
    { of: 'a stranger with the core’s old pid', isEnded: false, startTime: 'midnight' },
  ])('a silent core of $of is ended and replaced: $isEnded', async given => {
    const { computer, supervisor, start, terminate } = setUp()
    const { isEnded, living = [], listener, startTime = 'noon', recoversAfterMs } = given
    const [pid, client] = [FIRST_PID - 1, { pid: FIRST_PID - 2, startTime: 'noon' }]
    computer.coreRecord.write({ core: { pid, startTime }, client })
    Object.assign(computer, { owner: core('child'), isMute: true, others: living, listener })
    // The new core has to answer, so the silence ends together with the old process.
    terminate.mockImplementation(async pid => {
      computer.isMute = false
      computer.exit(pid)
    })
    // The core stays silent at first but answers the longer second probe, and is kept.
    if (recoversAfterMs) setTimeout(() => (computer.isMute = false), recoversAfterMs)
    const result = await start()
    expect(terminate.mock.calls.map(([pid]) => pid)).toEqual(isEnded ? [pid] : [])
    // The slow core counts as running too, though nothing was ended or started for it.
    const isRunning = isEnded || !!recoversAfterMs
    expect([result.running, supervisor.getStatus().status]).toEqual([
      isRunning,
      isRunning ? 'running' : 'blocked',
    ])
  })

  test('without its own version the supervisor ends nobody', async () => {
    const { computer, start, probeVersion, terminate, events } = setUp()
    // The line break tries to add an event of its own to the log. The value must come out quoted
    // and on one line.
    computer.owner = core('child', FIRST_PID - 1, '1\nevent=forged')
    // The empty message also shows that an empty value is written as "" and doesn't vanish from
    // the line.
    probeVersion.mockRejectedValue(new Error(''))
    expect((await start()).reason).toBe('port-in-use')
    expect(terminate).not.toHaveBeenCalled()
    expect(events('version-probe-failed')).toEqual([
      'error_code=VERSION_PROBE_FAILED error_message=""',
    ])
    expect(events('port-blocked')[0]).toContain(
      'owner_version="1\\nevent=forged" expected_version=null',
    )
  })
})

describe('a core that fails', () => {
  test('is restarted three times a minute, and then again when the minute is over', async () => {
    const { computer, supervisor, start, events } = setUp()
    await start()
    for (const delayMs of [1000, 2000, 4000]) {
      computer.exit()
      // One millisecond before its delay is over the restart must still be pending, which pins
      // down the doubling.
      await pass(delayMs - 1)
      expect(supervisor.getStatus().status).toBe('starting')
      await pass(1)
    }
    computer.exit()
    expect(supervisor.getStatus().error?.code).toBe('RESTART_LIMIT')
    // Counted from the first exit, the limit is hit at 7 seconds and by the checks at 10, 20, 30,
    // 40 and 50, six times in all. At 60 the first restart leaves the window and two remain, so a
    // third attempt is planned with 4000 ms. It runs at 64, just as this wait ends.
    await pass(57_000)
    expect(events('restart-limit')).toHaveLength(6)
    expect(events('restart-scheduled').at(-1)).toContain(
      'reason=missing-child attempt=3 delay_ms=4000',
    )
    expect(supervisor.getStatus().status).toBe('running')
  })

  // One core answers in the wrong mode. The other answers correctly while a stranger listens on
  // the port. Both leave an answer behind, hence the mismatch as the health error.
  test.for([
    ['standalone', undefined],
    ['child', STRANGER_PID],
  ] as const)('to show its identity (a %s, listener %s) is ended', async ([mode, listener]) => {
    const { computer, supervisor, start, onReady } = setUp()
    computer.onSpawn = child => {
      Object.assign(computer, { owner: core(mode, child.pid), listener })
    }
    expect((await start()).reason).toBe('health-timeout')
    expect([computer.child, onReady.mock.calls]).toEqual([null, []])
    const error = { code: 'HEALTH_TIMEOUT', healthErrorCode: 'HEALTH_IDENTITY_MISMATCH' }
    expect(supervisor.getStatus().error).toMatchObject(error)
  })

  test('at its start can be started again at once', async () => {
    const { computer, supervisor } = setUp()
    const { onSpawn } = computer
    // The core starts but never answers, so the first attempt is still waiting when its process
    // exits.
    computer.onSpawn = () => {}
    const first = supervisor.start(BINARIES)
    await pass(100)
    computer.onSpawn = onSpawn
    computer.exit()
    // Lets the exit end the first attempt. Otherwise the retry would join it and share its
    // failure.
    await pass(0)
    expect((await settle(supervisor.ensureRunning('retry'))).reason).toBe('spawned')
    // An exit during the wait is reported with the same reason as a core that never answers, here
    // after 100 ms.
    expect((await first).reason).toBe('health-timeout')
  })

  test('by hanging is ended after a minute and a half, and replaced', async () => {
    const { computer, supervisor, start } = setUp()
    computer.isMute = true
    const startedAt = Date.now()
    expect((await start()).reason).toBe('health-timeout')
    // The limit is 90000 ms. A last probe that kept its full 30000 ms could run past it.
    expect(Date.now() - startedAt).toBeLessThan(100_000)
    computer.isMute = false
    // Up to 10 seconds until the next check, and one more for the restart's delay.
    await pass(11_000)
    expect(supervisor.getStatus()).toMatchObject({ status: 'running', pid: FIRST_PID + 1 })
  })

  test('to spawn is tried again by the periodic check, also after a mere retry', async () => {
    const { supervisor, spawn } = setUp()
    expect((await supervisor.ensureRunning()).reason).toBe('binary-missing')
    spawn.mockRejectedValueOnce(codedError('EACCES'))
    // A spawn that throws rejects, unlike the missing binary above, which is a plain result. The
    // binaries given here are kept, and the periodic check starts the core with them.
    await expect(supervisor.ensureRunning('retry', BINARIES)).rejects.toThrow('EACCES')
    expect(supervisor.getStatus().error?.code).toBe('SPAWN_ERROR')
    await pass(11_000)
    expect(supervisor.getStatus().status).toBe('running')
  })

  test('twice, or only for the client’s lack of sockets, is kept', async () => {
    const { computer, start, terminate, events } = setUp()
    await start()
    // Only the two ETIMEDOUT count. The three failures between them are the client's own lack of
    // sockets, and neither add to the count nor reset it. If they counted, the total of five would
    // pass the threshold of three.
    for (const failure of ['ETIMEDOUT', 'EMFILE', 'WSAENOBUFS', 'EMFILE', 'ETIMEDOUT', '']) {
      computer.probeFailure = failure
      await pass(10_000)
    }
    expect(terminate).not.toHaveBeenCalled()
    expect(events('health-recovered')).toEqual([`child_pid=${FIRST_PID} previous_failures=2`])
  })

  test('and survives its termination keeps every other core out until it has gone', async () => {
    const { computer, supervisor, start, spawn, terminate } = setUp()
    await start()
    computer.probeFailure = 'ETIMEDOUT'
    terminate.mockRejectedValue(codedError('PROCESS_STOP_TIMEOUT'))
    // The third failed check comes at 30 seconds, and the termination it asks for fails. The core
    // stays managed, and a further start must fail too instead of spawning a second one.
    await pass(40_000)
    await expect(supervisor.ensureRunning()).rejects.toThrow('PROCESS_STOP_TIMEOUT')
    expect(supervisor.getStatus()).toMatchObject({ status: 'error', pid: FIRST_PID })
    expect(spawn).toHaveBeenCalledOnce()

    computer.probeFailure = ''
    // Termination works again from here, so the next check can finish the old core and start
    // another.
    terminate.mockReset()
    await pass(11_000)
    expect(supervisor.getStatus()).toMatchObject({ status: 'running', pid: FIRST_PID + 1 })
  })

  test('during a retry, and then recovers, is running again', async () => {
    const { computer, supervisor, start, onReady } = setUp()
    await start()
    computer.probeFailure = 'ETIMEDOUT'
    // The port is open but the probe fails, so the retry finds its own core silent and waits
    // without ending it.
    expect((await supervisor.ensureRunning('retry')).reason).toBe('port-in-use-unknown')
    computer.probeFailure = ''
    // One look at the blocked port is enough to find the core well again. Its pid is unchanged,
    // and `onReady` is called a second time.
    await pass(2000)
    expect(supervisor.getStatus()).toMatchObject({ status: 'running', pid: FIRST_PID, error: null })
    expect(onReady).toHaveBeenCalledTimes(2)
  })

  test('after the host’s thread has died is ended by its pid, and replaced', async () => {
    const { computer, supervisor, start, terminate } = setUp()
    await start()
    // The process lives on without the thread that started it. It must stay managed under its pid,
    // still be checked, and later be ended by pid and start time.
    computer.child!.emit('error', codedError('PROCESS_HOST_EXITED'))
    computer.child = null
    await pass(20_000)
    expect(supervisor.getStatus()).toMatchObject({ healthOk: true, pid: FIRST_PID })
    computer.owner = null
    await pass(31_000)
    expect(terminate).toHaveBeenCalledWith(
      FIRST_PID,
      expect.objectContaining({ startTime: 'noon' }),
    )
    expect(supervisor.getStatus()).toMatchObject({ healthOk: true, pid: FIRST_PID + 1 })
  })
})

describe('a stop during the start', () => {
  // A `stopAfterMs` of -1 stops before any time has passed. With a spawn of 20 seconds the stop
  // returns while the child is still there, and the start has to clean up.
  test.for([
    { moment: 'the preflight', spawnMs: 0, stopAfterMs: -1, isGoneAtOnce: true },
    { moment: 'the spawn', spawnMs: 1000, stopAfterMs: 500, isGoneAtOnce: true },
    {
      moment: 'a spawn that takes very long',
      spawnMs: 20_000,
      stopAfterMs: 500,
      isGoneAtOnce: false,
    },
    { moment: 'the wait for health', spawnMs: 0, stopAfterMs: 700, isGoneAtOnce: true },
  ])('leaves no child: in $moment', async ({ spawnMs, stopAfterMs, isGoneAtOnce }) => {
    const { computer, supervisor, onReady } = setUp()
    // The empty `onSpawn` gives a core that never answers, so the start can't finish before the
    // stop.
    Object.assign(computer, { spawnMs, onSpawn() {} })
    const started = supervisor.start(BINARIES)
    if (stopAfterMs >= 0) await pass(stopAfterMs)
    await settle(supervisor.stop())
    expect(!computer.child).toBe(isGoneAtOnce)
    expect((await settle(started)).reason).toBe('stopping')
    // Checked once both calls have settled: however late the child came, neither it nor a timer
    // may remain.
    expect([computer.child, vi.getTimerCount(), onReady.mock.calls]).toEqual([null, 0, []])
    expect(supervisor.getStatus()).toMatchObject({ status: 'stopped', error: null })
  })

  test('does not cost the next start its core', async () => {
    const { computer, supervisor } = setUp()
    computer.probeFailure = 'ECONNREFUSED'
    const first = supervisor.start(BINARIES)
    await pass(700)
    await supervisor.stop()
    computer.probeFailure = ''
    // The second start begins while the first may still be winding down. The first must end only
    // its own child, and the new core must survive.
    const results = await settle(Promise.all([first, supervisor.ensureRunning()]))
    expect(results.map(result => result.reason)).toEqual(['stopping', 'spawned'])
  })
})
