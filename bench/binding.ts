/** What a binding adds to the service's and the core's own time, and what the strict import command loads. */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { loginOf, SAMPLE_USER } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { withSampleCore } from '../tests/core.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

const ROUNDS = 9

export default async function (bench: Bench) {
  await measureStrictCommand(bench)
  await measureBinding(bench)
}

/** An empty input ends the command when all of its modules are loaded. */
async function measureStrictCommand({ compare, folder }: Bench) {
  const empty = path.join(folder, 'empty.cjs')
  fs.writeFileSync(empty, '')
  const preload = path.join(import.meta.dirname, 'harness', 'installer-command.cjs')
  const run = (script: string) =>
    spawnSync(process.execPath, ['--require', preload, script, '--import-qt-strict'], {
      env: { HOME: folder },
    })
  await compare('--import-qt-strict up to its request', {
    ours: () => run(path.join(BUILD_FOLDER, 'index.js')),
    bare: () => run(empty),
    rounds: 21,
    limit: { ratio: 2 },
  })
}

/** The processor time of the main process, devshell's requests and cookie store included. The first binding loads the modules. */
async function measureBinding({ report }: Bench) {
  const workspace = await createWorkspace({
    platform: 'darwin',
    binding: { credentialKey: '5a'.repeat(32) },
  })
  try {
    withSampleCore(workspace)
    const client = await workspace.start()
    await client.written('stage=core-lifecycle duration_ms')
    const page = await client.page()
    await client.evaluate(async ({ session }, login) => {
      const scope = { url: 'https://orvodesk.test', domain: '.orvodesk.test', secure: true }
      for (const [name, value] of Object.entries(login))
        await session.defaultSession.cookies.set({ ...scope, name, value })
    }, loginOf(SAMPLE_USER))

    const usedMs = () =>
      client.evaluate(
        () => (process.threadCpuUsage().user + process.threadCpuUsage().system) / 1000,
      )
    async function timeOf(command: string) {
      const before = await usedMs()
      const { code = 0 } = await page.command(command)
      if (code !== 0) throw new Error(`${command} ended with ${code}`)
      return (await usedMs()) - before
    }
    const ours: number[] = []
    const bare: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await timeOf('EnsureCurrentDeviceBound'))
      bare.push(await timeOf('hasLocateVude'))
    }
    report('first binding, processor time', { ours: ours[0]!, bare: bare[0]! })
    report('a binding, processor time', {
      ours: median(ours),
      bare: median(bare),
      limit: { value: 100 },
    })
  } finally {
    await workspace.remove()
  }
}
