/** Fetching an installer beside a bare download that hashes and writes, and the start's look for a live install helper. */
import { execFile } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Bench, median } from './harness/bench.ts'

const ROUNDS = 3
const BLOCKS = Array<Buffer>(500).fill(randomBytes(1_000_000))

type Figures = { ms: number; megabytes: number }
type Rounds = Record<'idle' | 'bare' | 'ours' | 'live', Figures[]>

/** Each runs in a process of its own, where loading and memory can be measured. */
const PROLOGUE = `
const [build, homeDir, url, md5] = process.argv.slice(1)
const load = name => require(build + '/src/' + name)
// Every start loads these before its first window.
const started = ['lib/atomic-file', 'lib/values', 'lib/lazy', 'lib/clock', 'runtimes/registry-rows']
for (const name of started) load(name)
const [startedAt, memory] = [performance.now(), process.memoryUsage().rss]
const done = () => console.log(JSON.stringify({
  ms: performance.now() - startedAt,
  megabytes: (process.resourceUsage().maxRSS * 1024 - memory) / 2 ** 20,
}))
const describe = () => ({
  ...load('app-update/chains').describeChains({
    homeDir, platform: 'win32', isPackaged: true,
    isSupportedTarget: load('runtimes/registry-rows').hasCompletePackage('win32', 'x64'),
  }).full,
  log() {},
})
const reports = () => load('runtimes/updates/protocol/update-reports').createUpdateReports({})`

const FETCH = `
const chain = describe()
load('app-update/package/service')
  .createAppUpdateService({ chain, reports: reports(), allowedDownloadProtocols: ['http:'] })
  .downloadOrReuse({ version: '2.0.0', platform: 'win32', arch: chain.arch, url, md5, size: 500e6 }, '1.0.0')
  .then(done)`

const FETCH_BARE = `
const hash = require('node:crypto').createHash('md5')
http.get(url, response => response
  .on('data', chunk => hash.update(chunk))
  .pipe(fs.createWriteStream(homeDir + '/bare'))
  .on('close', done))`

const LOOK = `
const chain = describe()
if (load('app-update/startup').hasInstallTraces(chain))
  load('app-update/install/helper-watch').shouldBlockStartup(chain, reports())
done()`

export default async function ({ report, folder }: Bench) {
  const server = http.createServer((_, response) => Readable.from(BLOCKS).pipe(response))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const md5 = BLOCKS.reduce((hash, block) => hash.update(block), createHash('md5')).digest('hex')
  const home = path.join(folder, 'home')

  async function run(script: string, isFresh = true): Promise<Figures> {
    if (isFresh) fs.rmSync(home, { recursive: true, force: true })
    fs.mkdirSync(home, { recursive: true })
    const args = ['-e', PROLOGUE + script, BUILD_FOLDER, home, url, md5]
    return JSON.parse((await promisify(execFile)(process.execPath, args)).stdout)
  }

  const { idle, bare, ours, live }: Rounds = { idle: [], bare: [], ours: [], live: [] }
  for (let round = 0; round < ROUNDS; round++) {
    idle.push(await run(LOOK))
    bare.push(await run(FETCH_BARE))
    ours.push(await run(FETCH))
    markInstalling(home)
    live.push(await run(LOOK, false))
  }
  server.close()

  const ms = (rounds: Figures[]) => median(rounds.map(round => round.ms))
  const megabytes = (rounds: Figures[]) => median(rounds.map(round => round.megabytes))
  report('fetch 500 MB', { ours: ms(ours), bare: ms(bare), limit: { ratio: 1.25 } })
  const memory = { ours: megabytes(ours), bare: megabytes(bare), unit: 'MB' }
  report('  extra memory', { ...memory, limit: { ratio: 1.5 } })
  report('look for a helper, none', { ours: ms(idle), bare: 0, limit: { value: 5 } })
  report('look for a helper, alive', { ours: ms(live), bare: 0, limit: { value: 5 } })
}

/** This process plays the helper. */
function markInstalling(home: string) {
  const file = path.join(home, '.orvodesk', 'desktop', 'app-updates', 'orvodesk', 'pending.json')
  const helper = { pid: process.pid, startedAt: new Date().toISOString() }
  const pending = JSON.parse(fs.readFileSync(file, 'utf8'))
  fs.writeFileSync(file, JSON.stringify({ ...pending, state: 'installing', helper }))
}
