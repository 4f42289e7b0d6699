/** What the broker adds to a tool call of the driver. */
import path from 'node:path'
import { findBroker } from '../sandbox/core/desktop-task.ts'
import { installSampleDriver } from '../sandbox/driver/install.ts'
import type { Bench } from './harness/bench.ts'

/**
 * An even count has no single middle value: medianMs takes index 100 of 200 sorted times, the
 * upper of the two middle ones.
 */
const CALLS = 200
const CALL = { name: 'list_windows', arguments: {} }

export default async function ({ report, load, folder }: Bench) {
  // Set before the driver is installed and the client's modules are loaded, so that whatever they
  // keep under this path lands in the scratch folder.
  process.env.DEVSHELL_MACHINE = path.join(folder, 'machine')
  const binaryPath = path.join(installSampleDriver(folder, process.platform), 'desktop-driver')
  const { createComputerUseHost } = load<
    typeof import('../app/src/computer-use/computer-use-host.ts')
  >('src/computer-use/computer-use-host')
  const { createComputerUseBroker } =
    load<typeof import('../app/src/computer-use/broker.ts')>('src/computer-use/broker')
  const { createComputerUseMcp } = load<
    typeof import('../app/src/computer-use/driver/mcp-connection.ts')
  >('src/computer-use/driver/mcp-connection')
  // A preview that does nothing keeps its own work out of the measured calls.
  const previewFactory = () => ({ start() {}, async stop() {} })
  const host = createComputerUseHost({
    stateDir: folder,
    loadBroker: isPaused =>
      createComputerUseBroker({
        stateDir: folder,
        binaryPath,
        isPaused,
        isAttended: async () => true,
        previewFactory,
        onDiagnostic() {},
        platform: 'darwin',
      }),
  })
  // The host has to be up first: findBroker looks in the same folder that the host got as its
  // stateDir.
  await host.start()
  const { ask } = findBroker(folder)
  // The lease goes along with every later request: whole with 'cli', and spread into the arguments
  // of 'call'.
  const { result: lease } = await ask('begin')
  const { socket } = (await ask('cli', lease)).result
  // The same binary, started as a proxy onto the socket that the broker named, gives the bare side
  // a way that skips ask.
  const direct = createComputerUseMcp({
    command: binaryPath,
    args: ['proxy', socket],
    environment: [],
  })
  await direct.initialize()

  const ours = await medianMs(() => ask('call', { ...lease, ...CALL }))
  const bare = await medianMs(() => direct.request('tools/call', CALL))
  // The limit moves with the machine: a bare median of 2 ms allows 7 ms through the broker.
  report('a tool call through the broker', { ours, bare, unit: 'ms', limit: { value: bare + 5 } })
  direct.close()
  await host.stop()
}

async function medianMs(call: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < CALLS; round++) {
    const startedAt = performance.now()
    await call()
    times.push(performance.now() - startedAt)
  }
  return times.sort((a, b) => a - b)[CALLS / 2]!
}
