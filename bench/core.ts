/** What supervising the core costs the main thread, and how soon a healthy core is noticed. */
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as delay } from 'node:timers/promises'
import { installSampleCore } from '../sandbox/core/install.ts'
import { reservePort } from '../tests/harness/ports.ts'
import { type Bench, median } from './harness/bench.ts'

type Supervisor = typeof import('../app/src/core/supervisor/supervisor.ts')
type ProcessHost = typeof import('../app/src/core/supervisor/process-host.ts')

const STARTS = 5
/** One period of the health check. */
const IDLE_MS = 10_500

export default async function ({ folder, load, report }: Bench) {
  // Processor time of this thread alone, so waiting for the disk doesn't count as loading.
  const loadingSince = process.threadCpuUsage()
  load('src/core/lifecycle/lifecycle-manager')
  load('src/core/service/runtime-stager')
  const loadingMs = milliseconds(process.threadCpuUsage(loadingSince))
  report('loading the lifecycle, processor time', {
    ours: loadingMs,
    bare: 0,
    limit: { value: 50 },
  })

  // Both variables get the same scratch folder, before the supervisor is loaded and the core is
  // started.
  process.env.ORVODESK_STATE_DIR = process.env.DIZEVOZO_STATE_DIR = path.join(folder, 'state')
  const binaries = { corePath: installSampleCore(folder), coreArgs: ['daemon'] }
  const port = await reservePort()
  const processHost = load<ProcessHost>('src/core/supervisor/process-host').createCoreProcessHost()
  // Shared between the log callback, which overwrites it at every start, and the loop below, which
  // reads it once start has resolved.
  let listeningAt = 0
  const supervisor = load<Supervisor>('src/core/supervisor/supervisor').createCoreSupervisor({
    addr: { host: '127.0.0.1', port, addr: `127.0.0.1:${port}` },
    processHost,
    log(line) {
      // This is the moment at which the core's line reaches this process, so the lag leaves out
      // the time that the core needs to come up.
      if (line.startsWith('stdout: listening')) listeningAt = performance.now()
    },
  })

  const loop = monitorEventLoopDelay({ resolution: 1 })
  const lags: number[] = []
  loop.enable()
  for (let round = 0; round < STARTS; round++) {
    // Stopping comes first, so stop must also cope with a supervisor that hasn't started yet. It
    // also leaves the core running after the last round, which the idle measurement needs.
    await supervisor.stop()
    await supervisor.start(binaries)
    lags.push(performance.now() - listeningAt)
  }
  loop.disable()
  report('healthy to running, worst', { ours: Math.max(...lags), bare: 0, limit: { value: 550 } })
  report('healthy to running, median', { ours: median(lags), bare: 0 })
  // The histogram counts in nanoseconds: a max of 40,000,000 is reported as 40 ms.
  report('longest stall in start and stop', { ours: loop.max / 1e6, bare: 0, limit: { value: 50 } })

  await delay(IDLE_MS) // V8 tidies up once after a busy time
  // Unlike the loading above, this covers every thread of this process. The core is a process of
  // its own and isn't included.
  const idleSince = process.cpuUsage()
  await delay(IDLE_MS)
  // 105 ms of processor time in 10,500 ms makes 1 %, which is just within the limit.
  const share = (milliseconds(process.cpuUsage(idleSince)) / IDLE_MS) * 100
  report('idle supervision', { ours: share, bare: 0, unit: '%', limit: { value: 1 } })
  // The supervisor goes before the process host that it was given to work with.
  await supervisor.stop()
  await processHost.close()
}

/**
 * Node gives both parts in microseconds: 30,000 user and 12,000 system make 42 ms.
 */
function milliseconds({ user, system }: NodeJS.CpuUsage): number {
  return (user + system) / 1000
}
