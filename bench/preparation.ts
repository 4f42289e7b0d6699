/** What a start pays for its runtimes when all of them are in place. */
import { execFileSync } from 'node:child_process'
import path from 'node:path'
import { installSampleCore } from '../sandbox/core/install.ts'
import { installSampleRuntimes } from '../sandbox/runtimes/archives.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Bench, median } from './harness/bench.ts'

const ROUNDS = 9

/** A new process each time, with what the client has loaded by then. Prints the processor time of both steps. */
const START = `
const [client, corePath, stateDir] = process.argv.slice(1)
for (const name of ['child_process', 'crypto', 'perf_hooks', 'timers/promises', 'worker_threads', 'zlib']) require(name)
for (const name of ['foundation/core/core-paths', 'foundation/deployment', 'lib/atomic-file', 'lib/clock', 'lib/file-kind', 'lib/lazy', 'lib/time-limit', 'lib/values', 'runtimes/registry-rows']) require(client + '/src/' + name)
const spent = () => (({ user, system }) => (user + system) / 1000)(process.threadCpuUsage())
const startedAt = spent()
const { createBundledResourceManager } = require(client + '/src/runtimes/preparation/resource-manager')
const loadedAt = spent()
const manager = createBundledResourceManager({ platform: 'darwin', stateDir, skipLangfuseInstall: true, log() {}, slsLog() {} })
manager.needsPreparation({ corePath })
manager.ensureReady({ corePath }).then(() => {
  const figures = [loadedAt - startedAt, spent() - loadedAt]
  console.log(JSON.stringify(figures))
})`

export default async function ({ folder, report }: Bench) {
  const target = { platform: 'darwin' }
  const args = [BUILD_FOLDER, installSampleCore(folder, target), path.join(folder, 'state')]
  await installSampleRuntimes(folder, target)
  const start = (): [loading: number, work: number] =>
    JSON.parse(String(execFileSync(process.execPath, ['-e', START, ...args])))
  start() // deploys
  const starts = Array.from({ length: ROUNDS }, start)
  const ours = median(starts.map(([loading, work]) => loading + work))
  report('everything in place, processor time', { ours, bare: 0, limit: { value: 20 } })
  report('of that, loading modules', { ours: median(starts.map(([loading]) => loading)), bare: 0 })
}
