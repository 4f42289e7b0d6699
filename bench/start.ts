/** What every start pays: the installer's identity command, and the way to the first page. */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import deployment from '../app/deployment.json' with { type: 'json' }
import { type Client, startClient } from '../devshell/driver.ts'
import { forUser } from '../sandbox/routes.ts'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { createWorkspace } from '../tests/harness/workspace.ts'
import { type Bench, median } from './harness/bench.ts'

const HARNESS = path.join(import.meta.dirname, 'harness')
const STARTS = 5
const ACCOUNT_SERVICE_MS = 100

/** Like the client, it asks the account service before it opens its window. */
const BARE_CLIENT = `const { app, BrowserWindow, net } = require('electron')
app.whenReady().then(async () => {
  await (await net.fetch('https://${deployment.workHost}/api/vude/my')).text()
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

/** From the account service's last answer on, a signed-in user waits for nothing but the client. */
async function measureStart({ report, folder }: Bench, platform: 'darwin' | 'win32') {
  const workspace = await createWorkspace({ platform })
  const answers: number[] = []
  for (const endpoint of ['vude/my', 'user/info'])
    workspace.route(`GET ${deployment.workHost}/api/${endpoint}`, async question => {
      await pause(ACCOUNT_SERVICE_MS)
      answers.push(Date.now())
      return forUser(question, { uid: '1', list: SAMPLE_DEVICES })
    })

  const bareScript = path.join(folder, 'bare.cjs')
  fs.writeFileSync(bareScript, BARE_CLIENT)
  const probed = [
    path.join(HARNESS, '..', '..', 'devshell', 'register.cjs'),
    path.join(HARNESS, 'start-probe.cjs'),
  ]
  const env = { NODE_OPTIONS: probed.map(file => `--require ${JSON.stringify(file)}`).join(' ') }
  const { home, args } = workspace
  const ours: number[][] = []
  const bare: number[][] = []
  try {
    await (await workspace.start()).stop() // the first start of an installation does more
    for (let round = 0; round < STARTS; round++) {
      const [toReady, toNavigation] = await readProbe(workspace.open({ env }), answers)
      const [, , sinceAnswer] = await readProbe(workspace.open({ env, signedIn: true }), answers)
      ours.push([toReady, toNavigation, sinceAnswer])
      bare.push(await readProbe(startClient(bareScript, { home, args, platform, env }), answers))
    }
  } finally {
    await workspace.remove()
  }
  const stages = {
    'main script to ready, processor time': 150,
    'ready to first navigation, processor time': 100,
    'account answer to first navigation': 10,
  }
  for (const [index, [stage, budget]] of Object.entries(stages).entries()) {
    const of = (starts: number[][]) => median(starts.map(times => times[index]!))
    report(`${stage} as ${platform}`, {
      ours: of(ours),
      bare: of(bare),
      limit: { value: Math.round(of(bare)) + budget }, // the bare figure is devshell's own work
    })
  }
}

async function readProbe(
  client: Pick<Client, 'written' | 'output' | 'stop'>,
  answers: number[],
): Promise<[number, number, number]> {
  await client.written('\nprobe ')
  await client.stop()
  const [, toReady, toNavigation, navigation] = /^probe (\S+) (\S+) (\S+)/m.exec(client.output())!
  const navigatedAt = Number(navigation)
  const answeredAt = answers.findLast(time => time <= navigatedAt) ?? Number.NaN // none when nobody is signed in
  return [Number(toReady), Number(toNavigation), navigatedAt - answeredAt]
}
