import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { type CoreBinaries, parseCoreAddr } from '../../foundation/core/core-paths'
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
} from '../supervisor/computer.fixture'
import type { HealthProbeResult } from '../supervisor/probes'
import { createCoreSupervisor } from '../supervisor/supervisor'
import type { LifecycleOptions, ServiceCommands } from './lifecycle-context'
import { createCoreLifecycleManager } from './lifecycle-manager'
import { createCoreLifecycleSettings } from './settings'

let settingsFile: string
beforeEach(() => {
  vi.useFakeTimers()
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'lifecycle-'))
  settingsFile = path.join(folder, 'desktop', 'core-lifecycle.json')
  return () => {
    vi.useRealTimers()
    fs.rmSync(folder, { recursive: true })
  }
})

const CHILD = { actualMode: 'child', status: 'running', healthOk: true }
const SERVICE = { actualMode: 'service', status: 'running', serviceRunning: true }

/** The real supervisor on a pretended computer. `steps` notes what was done, elevation with a "!"; `failing` names what fails. */
function setUp(options: Partial<LifecycleOptions> = {}) {
  const computer = createComputer()
  const world = { installed: false, failing: [] as string[], steps: [] as string[], pending: false }
  const fails = (step: string) => world.failing.includes(step)
  const isRunning = () => computer.owner !== 'stranger' && computer.owner?.runMode === 'service'

  const command =
    (name: string, act: () => boolean) =>
    async ({ allowElevation = false } = {}) => {
      const step = allowElevation ? `${name}!` : name
      world.steps.push(step)
      if (fails('prompt') && allowElevation) return { ok: false, code: 'USER_CANCELLED' }
      return { ok: !fails(step) && act(), code: 0 }
    }
  const setOwner = (owner: typeof computer.owner) => !!Object.assign(computer, { owner })
  const service: ServiceCommands = {
    status: vi.fn(async () => ({ ok: true, installed: world.installed, running: isRunning() })),
    install: command('install', () => !!Object.assign(world, { installed: true })),
    uninstall: command('uninstall', () => !!Object.assign(world, { installed: false })),
    start: command(
      'start',
      () => world.installed && (fails('health') || setOwner(core('service'))),
    ),
    stop: command('stop', () => isRunning() && (fails('stopping') || setOwner(null))),
    serviceEnvironmentCurrent: () => ({ ok: !fails('check'), current: !fails('environment') }),
  }
  computer.onSpawn = child => {
    world.steps.push('spawn')
    if (!fails('spawn')) setOwner(core('child', child.pid))
  }

  const settings = createCoreLifecycleSettings(settingsFile)
  const sls = { log: vi.fn(), baseData: () => ({ uid: '7' }) }
  const lines: string[] = []
  const { processHost, probe: healthProbe, portProbe, coreRecord } = computer
  const onOutsideCore = vi.fn()
  const manager = createCoreLifecycleManager({
    ...{ settings, sls, healthProbe, portProbe, delay, onOutsideCore },
    isAlive: computer.isAlive,
    addr: ADDRESS,
    log: line => lines.push(line),
    resolveBinaries: () => BINARIES as CoreBinaries,
    serviceManagerFactory: () => service,
    supervisorFactory: given =>
      createCoreSupervisor({
        ...given,
        ...{ processHost, portProbe, coreRecord, delay, platform: 'darwin' },
      }),
    portOccupierProbe: computer.portOccupierProbe,
    runtimePreparer: {
      async ensureReady(source) {
        world.steps.push('prepare')
        return source
      },
    },
    updateCoordinator: {
      hasPendingUpdates: () => world.pending,
      async activatePendingBinaries() {
        if (!world.pending) return []
        world.pending = false
        world.steps.push(computer.owner ? 'activate under a running core' : 'activate')
        return [{ artifact: 'ovcore', state: 'activated' }]
      },
    },
    stager: {
      isCurrent: async () => !fails('staged'),
      async stage(source) {
        world.steps.push('stage')
        if (fails('stage')) throw new Error('disk full')
        return source!
      },
    },
    ...options,
  })

  return {
    ...{ computer, world, service, settings, manager, lines, onOutsideCore },
    records: (event: string) => sls.log.mock.calls.flat().filter(record => record.event === event),
    installService() {
      world.installed = true
      setOwner(core('service'))
    },
    /** The operation's answer, with the steps that it took. */
    async run<Answer>(operation: () => Promise<Answer>, failing = '') {
      Object.assign(world, { steps: [], failing: failing.split(' ') })
      return { ...(await settle(operation())), steps: world.steps.join(' ') }
    },
  }
}

describe('the start in child mode', () => {
  test('runs the child without asking for the service status; a stop ends it', async () => {
    const { manager, service, computer, settings, records } = setUp()
    settings.write({ desiredMode: 'service', transition: { targetMode: 'child' } })
    const timersBefore = vi.getTimerCount()
    const started = manager.start()
    const busy = {
      succ: false,
      status: 'transitioning',
      operation: 'child',
      error: { code: 'BUSY' },
    }
    const refusals = [manager.setPersistentService(true), manager.retry()]
    expect(await Promise.all(refusals)).toMatchObject([busy, busy])
    expect(await settle(started)).toEqual({
      ...CHILD,
      desiredMode: 'child',
      operation: 'idle',
      serviceInstalled: false,
      serviceRunning: false,
      portBlocked: false,
      needsElevation: false,
      error: null,
    })
    expect(service.status).not.toHaveBeenCalled()
    expect(records('core.startup_stage')).toMatchObject([
      { stage: 'runtime-prepare', terminalOutcome: 'success', uid: '7', reason: 'app-start' },
      { stage: 'core-spawn-health', running: 'true', spawnReason: 'spawned' },
    ])

    await manager.stop()
    expect(await manager.getStatus()).toMatchObject({ actualMode: 'none', status: 'stopped' })
    expect([computer.child, vi.getTimerCount()]).toEqual([null, timersBefore])
  })

  test('beside a stranger is degraded, and heals when the port is free', async () => {
    const { manager, computer, run, records } = setUp()
    computer.owner = 'stranger'
    const degraded = { status: 'degraded', portBlocked: true, error: { code: 'PORT_IN_USE' } }
    expect(await run(manager.start)).toMatchObject({ ...degraded, actualMode: 'none' })
    expect(records('core.port_blocked.handoff')).toMatchObject([
      { waitedMs: '5000', occupierPid: '4242' },
    ])
    expect(await run(manager.retry)).toMatchObject({ ...degraded, succ: false })
    computer.owner = null
    await vi.advanceTimersByTimeAsync(3000)
    expect(await manager.getStatus()).toMatchObject({ ...CHILD, error: null })
  })

  test.for([
    ['', 'prepare stop uninstall activate prepare spawn', CHILD],
    ['uninstall', 'prepare stop uninstall activate prepare spawn', CHILD],
    ['stop', 'prepare stop', { actualMode: 'service', error: { code: 'LEGACY_SERVICE_ACTIVE' } }],
  ] as const)(
    'clears a legacy service away (failing: "%s")',
    async ([failing, steps, expected]) => {
      const { manager, world, installService, run } = setUp()
      installService()
      world.pending = true
      expect(await run(manager.start, failing)).toMatchObject({ ...expected, steps })
    },
  )

  test('without an executable, or with a failed preparation, is an error that a retry mends', async () => {
    const missing = setUp({ resolveBinaries: () => null })
    expect((await missing.manager.start()).error?.code).toBe('BINARY_MISSING')
    await missing.manager.stop()
    expect([missing.records('core.startup_stage'), vi.getTimerCount()]).toEqual([[], 0])

    const ensureReady = vi.fn(async () => BINARIES)
    ensureReady.mockRejectedValueOnce(codedError('RESOURCE_ARCHIVE_MISSING'))
    const { manager, run, records } = setUp({ runtimePreparer: { ensureReady } })
    const code = 'RESOURCE_ARCHIVE_MISSING'
    expect(await manager.start()).toMatchObject({ status: 'error', error: { code } })
    expect(records('core.startup_stage')).toMatchObject([
      { terminalOutcome: 'fail', errorCode: code },
    ])
    expect(await run(manager.retry)).toMatchObject({ ...CHILD, succ: true, error: null })
  })

  test.for(['start', 'retry'] as const)(
    'a %s that a stop overtakes spawns nothing',
    async operation => {
      const cancel = vi.fn()
      const ensureReady = () => delay(1000).then(() => BINARIES)
      const { manager, computer } = setUp({ runtimePreparer: { ensureReady, cancel } })
      const late = manager[operation]()
      await manager.stop()
      expect((await settle(late)).status).toBe('error')
      expect(cancel).toHaveBeenCalled()
      expect(computer.processHost.spawn).not.toHaveBeenCalled()
      expect(vi.getTimerCount()).toBe(0)
    },
  )
})

describe('the start in service mode', () => {
  const fallback = (code: string) => ({ actualMode: 'child', status: 'degraded', error: { code } })
  const PROVISION = 'prepare stop stage install start'

  test.for([
    ['', 'prepare', SERVICE, []],
    ['staged', PROVISION, SERVICE, [{ refreshReason: 'stable_runtime_stale' }]],
    ['environment', PROVISION, SERVICE, [{ refreshReason: 'stale', terminalOutcome: 'success' }]],
    [
      'check start',
      `${PROVISION} stop uninstall spawn`,
      fallback('SERVICE_START_FAILED'),
      [
        {
          refreshReason: 'check_failed',
          terminalOutcome: 'error',
          errorCode: 'SERVICE_START_FAILED',
        },
      ],
    ],
    [
      'staged stop',
      'prepare stop stop uninstall',
      { actualMode: 'none', status: 'error', error: { code: 'ROLLBACK_FAILED' } },
      [{ errorCode: 'SERVICE_STOP_FAILED' }],
    ],
  ] as const)(
    'finds a healthy service (failing: "%s")',
    async ([failing, steps, expected, sent]) => {
      const { manager, settings, installService, run, records } = setUp()
      settings.completeTransition('service')
      installService()
      const answer = await run(manager.start, failing)
      expect(answer).toMatchObject({ ...expected, steps, desiredMode: 'service' })
      expect(records('core.service_env.summary')).toMatchObject(sent)
    },
  )

  test('leaves a healthy service alone when the settings cannot be written', async () => {
    const { manager, settings, installService, run } = setUp()
    settings.beginTransition('service')
    installService()
    vi.spyOn(settings, 'completeTransition').mockImplementation(() => {
      throw codedError('ENOSPC')
    })
    expect(await run(manager.start)).toMatchObject({ actualMode: 'service', steps: 'prepare' })
  })

  test('activates an update only once the service is down, and outlives the client', async () => {
    const { manager, settings, world, installService, run } = setUp()
    settings.completeTransition('service')
    installService()
    world.pending = true
    expect((await run(manager.start)).steps).toBe(
      'prepare stop activate prepare stage install start',
    )
    await manager.stop()
    expect(await manager.getStatus()).toMatchObject(SERVICE)
  })

  test.for([
    ['', { ...SERVICE, desiredMode: 'service' }],
    ['install', { ...fallback('SERVICE_INSTALL_FAILED'), desiredMode: 'child' }],
  ] as const)(
    'ends a switch cut short, past a crashed service (failing: "%s")',
    async ([failing, expected]) => {
      const { manager, settings, world, run } = setUp()
      settings.beginTransition('service')
      world.installed = true
      expect(await run(manager.start, failing)).toMatchObject(expected)
      expect(settings.read().transition).toBeNull()
    },
  )
})

describe('a core that the client does not start', () => {
  test('is a service that dies: the system restarts it, and each start is announced', async () => {
    const { manager, settings, computer, installService, onOutsideCore, run } = setUp()
    settings.completeTransition('service')
    installService()
    await run(manager.start)
    expect([manager.isCoreVerified(), onOutsideCore.mock.calls.length]).toEqual([true, 1])

    const { steps } = await run(async () => {
      computer.owner = null
      const silent = { actualMode: 'service', status: 'degraded', healthOk: false }
      expect(await manager.getStatus()).toMatchObject({ ...silent, error: { code: 'HEALTH_LOST' } })
      expect(manager.isCoreVerified()).toBe(false)
      await vi.advanceTimersByTimeAsync(30_000)
    })
    expect(steps).toBe('')

    computer.owner = core('service', FIRST_PID - 2)
    await vi.advanceTimersByTimeAsync(11_000)
    expect(await manager.getStatus()).toMatchObject({ ...SERVICE, error: null })
    expect([manager.isCoreVerified(), onOutsideCore.mock.calls.length]).toEqual([true, 2])
  })

  test('is trusted as a service also when the system names no listeners', async () => {
    const { manager, settings, computer, installService, run } = setUp()
    settings.completeTransition('service')
    installService()
    computer.listener = null
    expect(await run(manager.start)).toMatchObject({ ...SERVICE, error: null })
    expect(manager.isCoreVerified()).toBe(true)
  })

  test.for([
    ['runs by hand', undefined, true],
    ['runs by hand, if the system does not say so,', null, false],
    ['names the pid of another program', STRANGER_PID, false],
  ] as const)('and that %s is never ended', async ([, listener, isVerified]) => {
    const { manager, computer, onOutsideCore, run } = setUp()
    Object.assign(computer, { owner: core('standalone'), listener })
    expect(await run(manager.start)).toMatchObject({ status: 'degraded', portBlocked: true })
    await vi.advanceTimersByTimeAsync(60_000)
    expect(manager.isCoreVerified()).toBe(isVerified)
    expect(onOutsideCore).toHaveBeenCalledTimes(isVerified ? 1 : 0)
    expect(computer.processHost.terminate).not.toHaveBeenCalled()
  })

  test.for([
    ['localhost:19798', false],
    ['[::1]:19798', false],
    ['LOCALHOST:19798', false],
    ['core.test:19798', true],
  ] as const)('and was not seen yet at %s may have the login: %s', ([address, isVerified]) => {
    const { manager } = setUp({ addr: parseCoreAddr({ ORVODESK_CORE_ADDR: address }) })
    expect(manager.isCoreVerified()).toBe(isVerified)
  })

  test('is looked for no longer after a stop, not even by a probe in flight', async () => {
    const computer = createComputer()
    const healthProbe = vi.fn(computer.probe)
    const { manager } = setUp({
      healthProbe,
      portProbe: async () => true,
      resolveBinaries: () => null,
    })
    const mute = Promise.withResolvers<HealthProbeResult>()
    healthProbe.mockReturnValue(mute.promise)
    await manager.start()
    await vi.advanceTimersByTimeAsync(0)
    const { signal } = healthProbe.mock.lastCall![2]!
    await manager.stop()
    expect(signal!.aborted).toBe(true)

    mute.resolve({ ok: true, payload: core('service') })
    await vi.advanceTimersByTimeAsync(60_000)
    expect(healthProbe).toHaveBeenCalledOnce()
    expect(manager.isCoreVerified()).toBe(false)
  })
})

describe('the switch', () => {
  async function startIn(mode: 'child' | 'service', failing = '') {
    const setup = setUp()
    setup.settings.completeTransition(mode)
    await setup.run(setup.manager.start, failing)
    const flip = async (enabled: boolean, failing = '') => {
      const answer = await setup.run(() => {
        const switching = setup.manager.setPersistentService(enabled)
        expect(setup.settings.read().transition?.targetMode).toBe(enabled ? 'service' : 'child')
        return switching
      }, failing)
      expect(setup.settings.read().transition).toBeNull()
      return answer
    }
    return { ...setup, flip }
  }

  test('there and back, with an update each way', async () => {
    const { flip, world } = await startIn('child')
    world.pending = true
    const on = { succ: true, desiredMode: 'service', serviceInstalled: true }
    const steps = 'activate prepare stage install! start!'
    expect(await flip(true)).toMatchObject({ ...SERVICE, ...on, steps })
    world.pending = true
    const off = { succ: true, desiredMode: 'child', serviceInstalled: false }
    const stepsBack = 'stop! activate prepare spawn uninstall!'
    expect(await flip(false)).toMatchObject({ ...CHILD, ...off, steps: stepsBack })
  })

  test.for([
    ['stage', 'LIFECYCLE_FAILED', 'stage spawn'],
    ['prompt', 'USER_CANCELLED', 'stage install! stop uninstall spawn'],
    ['install!', 'SERVICE_INSTALL_FAILED', 'stage install! stop uninstall spawn'],
    ['start!', 'SERVICE_START_FAILED', 'stage install! start! stop uninstall spawn'],
    ['health', 'HEALTH_TIMEOUT', 'stage install! start! stop uninstall spawn'],
  ])('on rolls back when "%s" fails', async ([failing, code, steps]) => {
    const { flip } = await startIn('child')
    const error = { code, retryable: code !== 'USER_CANCELLED' }
    const expected = { succ: false, desiredMode: 'child', serviceInstalled: false, error, steps }
    expect(await flip(true, failing)).toMatchObject({ ...CHILD, ...expected })
  })

  test('on rejects when the child does not come back either', async () => {
    const { flip, manager } = await startIn('child')
    await expect(flip(true, 'install! spawn')).rejects.toThrow(
      'failed to install ovcore service; child rollback failed: failed to start ovcore child: health-timeout',
    )
    expect(await manager.getStatus()).toMatchObject({ actualMode: 'none', status: 'error' })
  })

  test.for([
    ['stop!', 'SERVICE_STOP_FAILED', 'stop!', SERVICE],
    ['spawn', 'CHILD_START_FAILED', 'stop! spawn start', SERVICE],
    ['uninstall!', 'SERVICE_UNINSTALL_FAILED', 'stop! spawn uninstall! start', SERVICE],
    [
      'spawn start',
      'CHILD_START_FAILED',
      'stop! spawn start',
      { actualMode: 'none', status: 'error' },
    ],
  ] as const)(
    'off puts the service back when "%s" fails',
    async ([failing, code, steps, state]) => {
      const { flip, computer } = await startIn('service')
      const expected = { succ: false, desiredMode: 'service', error: { code }, steps }
      expect(await flip(false, failing)).toMatchObject({ ...state, ...expected })
      expect(computer.child).toBeNull()
    },
  )

  test('off goes past a service that has crashed', async () => {
    const { flip, computer } = await startIn('service')
    computer.owner = null
    expect(await flip(false)).toMatchObject({
      ...CHILD,
      succ: true,
      steps: 'stop! spawn uninstall!',
    })
  })

  test('off leaves alone the child to which the start fell back', async () => {
    const { flip } = await startIn('service', 'start uninstall')
    expect(await flip(false, 'uninstall!')).toMatchObject({ ...CHILD, succ: false })
    const done = { ...CHILD, succ: true, desiredMode: 'child', error: null }
    expect(await flip(false)).toMatchObject({ ...done, steps: 'uninstall!' })
    expect(await flip(false)).toMatchObject({ ...done, steps: '' })
  })

  test('a retry replaces the service that holds the port, and keeps it when the user declines', async () => {
    const { manager, run } = await startIn('service')
    const steps = 'stop! stage install! start!'
    expect(await run(manager.retry)).toMatchObject({ ...SERVICE, succ: true, steps })
    const declined = { succ: false, error: { code: 'USER_CANCELLED' }, steps: 'stop!' }
    expect(await run(manager.retry, 'prompt')).toMatchObject({ ...SERVICE, ...declined })
  })

  test.for([true, false])('to %s keeps a service that ignores an elevated stop', async enabled => {
    const { manager, settings, installService, run } = setUp()
    settings.write({ desiredMode: 'service' })
    installService()
    await run(manager.start)
    const answer = await run(() => manager.setPersistentService(enabled), 'stopping start')
    expect(answer).toMatchObject({
      ...SERVICE,
      succ: false,
      error: { code: 'PORT_RELEASE_TIMEOUT' },
    })
  })

  test('waits for a retry, whose child would take the port from the service', async () => {
    const { manager, computer, run } = await startIn('child')
    computer.exit()
    computer.spawnMs = 300
    void manager.retry()
    expect(await run(() => manager.setPersistentService(true))).toMatchObject(SERVICE)
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await manager.getStatus()).toMatchObject({ ...SERVICE, portBlocked: false })
  })
})

test('the settings file: exact values only, and damage means the defaults', () => {
  const settings = createCoreLifecycleSettings(settingsFile)
  settings.completeTransition('service')
  const stored = '{\n  "version": 1,\n  "desiredMode": "service",\n  "transition": null\n}\n'
  expect(fs.readFileSync(settingsFile, 'utf8')).toBe(stored)
  const read = (text: string) => {
    fs.writeFileSync(settingsFile, text)
    return settings.read()
  }
  const defaults = { version: 1, desiredMode: 'child', transition: null }
  expect(read('{"desired')).toEqual(defaults)
  expect(read('{"version":7,"desiredMode":"SERVICE","transition":{"targetMode":"x"}}')).toEqual(
    defaults,
  )
  expect(read('{"transition":{"targetMode":"child"}}').transition?.startedAt).toBe('')
})
