/** What every start pays: the installer's identity command, and the way to the first page. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { type Client, startClient } from '../devshell/driver.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

const HARNESS = path.join(import.meta.dirname, 'harness')
const STARTS = 5

/** Like the client, it asks a service before it opens its window. */
const BARE_CLIENT = `const { app, BrowserWindow, net } = require('electron')
app.whenReady().then(async () => {
  await net.fetch('https://localhost:1/').catch(() => {})
  new BrowserWindow().loadURL('https://localhost:1/').catch(() => {})
})`

export default async function (bench: Bench) {
  await measureIdentityCommand(bench)
  await measureStart(bench, 'win32')
  await measureStart(bench, 'darwin')
}

async function measureIdentityCommand({ compare, folder }: Bench) {
  const empty = path.join(folder, 'empty.cjs')
  fs.writeFileSync(empty, '')
  const preload = path.join(HARNESS, 'installer-command.cjs')
  // In a new home each time, so that the identity is really created.
  const run = (script: string) =>
    execFileSync(process.execPath, ['--require', preload, script, '--init-device-identity'], {
      env: {
        HOME: fs.mkdtempSync(path.join(folder, 'home-')),
        ORVODESK_CREDENTIAL_KEY: '5a'.repeat(32),
      },
    })
  await compare('--init-device-identity as Windows', {
    ours: () => run(path.join(BUILD_FOLDER, 'index.js')),
    bare: () => run(empty),
    rounds: 41,
    limit: { ratio: 1.5 },
  })
}

async function measureStart({ report, folder }: Bench, platform: 'darwin' | 'win32') {
  const workspace = await createWorkspace({ platform })
  const bareScript = path.join(folder, 'bare.cjs')
  fs.writeFileSync(bareScript, BARE_CLIENT)
  const probed = [
    path.join(HARNESS, '..', '..', 'devshell', 'register.cjs'),
    path.join(HARNESS, 'start-probe.cjs'),
  ]
  const env = { NODE_OPTIONS: probed.map(file => `--require ${JSON.stringify(file)}`).join(' ') }
  const ours: number[][] = []
  const bare: number[][] = []
  try {
    await (await workspace.start()).stop() // the first start of an installation does more
    for (let round = 0; round < STARTS; round++) {
      ours.push(await readProbe(workspace.open({ env })))
      bare.push(await readProbe(startClient(bareScript, { home: workspace.home, platform, env })))
    }
  } finally {
    await workspace.remove()
  }
  const stages = { 'main script to ready': 150, 'ready to first navigation': 100 }
  for (const [index, [stage, budget]] of Object.entries(stages).entries()) {
    const of = (starts: number[][]) => median(starts.map(times => times[index]!))
    report(`${stage} as ${platform}, processor time`, {
      ours: of(ours),
      bare: of(bare),
      limit: { value: Math.round(of(bare)) + budget }, // the bare figure is devshell's own work
    })
  }
}

async function readProbe(client: Pick<Client, 'written' | 'output' | 'stop'>): Promise<number[]> {
  await client.written('\nprobe ')
  await client.stop()
  return /^probe (\S+) (\S+)/m.exec(client.output())!.slice(1).map(Number)
}
