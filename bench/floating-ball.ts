/** What the floating ball costs while nobody uses it. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { Client } from '../tests/harness/running-client.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import type { Bench } from './harness/bench.ts'

/** By then the start's own timers have run. */
const SETTLE_MS = 12_000
const MEASURE_MS = 10_000

export default async function (bench: Bench) {
  await Promise.all([measureIdle(bench, 'win32'), measureIdle(bench, 'darwin')])
}

async function measureIdle({ report }: Bench, platform: 'darwin' | 'win32') {
  const workspace = await createWorkspace({ platform })
  try {
    // Otherwise the start's event-loop monitor samples for three minutes.
    const client = await workspace.start({
      signedIn: true,
      hurry: { 'main-window-keeper:SETTLED_MS': 1000 },
    })
    const page = await client.devicePage()
    await page.click('#ball-context')
    await sleep(SETTLE_MS)
    const ours = await processorShare(client)
    await page.command('SetFloatingBallSettings', { enabled: false })
    await sleep(1000)
    const bare = await processorShare(client)
    report(`idle main process as ${platform}, with the ball and without`, {
      ours,
      bare,
      unit: '% of a core',
      limit: { value: Number(bare.toFixed(2)) + 1 }, // the bare figure is mostly devshell's own work
    })
  } finally {
    await workspace.remove()
  }
}

async function processorShare(client: Client) {
  const usedMs = () =>
    client.evaluate(() => {
      const { user, system } = process.cpuUsage()
      return (user + system) / 1000
    })
  const before = await usedMs()
  await sleep(MEASURE_MS)
  return (((await usedMs()) - before) / MEASURE_MS) * 100
}
