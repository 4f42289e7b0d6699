/** The built deployer in separate processes, with the sample archives. Some are killed while they work. */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createHome } from '../devshell/fixture.ts'
import { installSampleRuntimes, writeSampleArchive } from '../sandbox/runtimes/archives.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'

/** Deploys every runtime of a platform as a start does, or the named one; prints the events. */
const DEPLOY = `
const [runtimes, platform, platformDir, runtimeDir, only] = process.argv.slice(1)
const load = name => require(path.join(runtimes, name))
const { readArchiveJson, runArchiveExtract } = load('archives/extractor')
const specs = load('registry').createRuntimeResources(platform, 'x64')
const nothing = () => {}
const deployer = load('deployment/resource-deployer').createResourceDeployer({
  platform, log: nothing, getPending: nothing, emitFallback: nothing,
  emitSls: attr => console.log(attr),
  emitProgress: ({ artifact, phase }) => console.log(artifact, phase),
  progressRanges: load('registry').resourceProgressRanges(specs),
  archiveDeployer: load('deployment/archive-deployer').createArchiveDeployer({ log: nothing }),
  runtimeProbe: only ? { probe: () => ({ ok: true }) } : load('deployment/runtime-probe').createRuntimeProbe(),
  catalogIdentityFor: async (...archive) =>
    load('archives/catalog').catalogIdentityOf(...archive, { platform, arch: 'x64' }),
  readArchiveManifest: member => readArchiveJson({ ...member, platform }),
  extract: job => runArchiveExtract({ ...job, platform }),
})
;(async () => {
  for (const spec of specs.filter(spec => !only || spec.artifact === only))
    await deployer.deployResource(platformDir, runtimeDir, spec)
})()`

const deployArguments = (...args: string[]) => [
  '-e',
  DEPLOY,
  path.join(BUILD_FOLDER, 'src', 'runtimes'),
  ...args,
]

test.each([
  ['win32', ['git', 'node', 'orvo-harness', 'python'], 'python/python.exe'],
  ['darwin', ['node', 'orvo-harness', 'python'], 'python/bin/python3'],
])('the samples of %s deploy and run', async (platform, folders, python) => {
  const home = createHome()
  const managed = path.join(home, 'managed')
  const { platformDir } = await installSampleRuntimes(home, { platform, arch: 'x64' })
  const events = execFileSync(process.execPath, deployArguments(platform, platformDir, managed))
  expect(String(events)).not.toMatch(/resource_|untrusted/)
  expect(fs.readdirSync(managed).sort()).toEqual(folders)
  execFileSync(path.join(managed, python), ['-m', 'venv', path.join(home, 'environment')])
  expect(fs.readdirSync(path.join(home, 'environment'))).toHaveLength(1)
})

test('killed at any instant, the tree is whole or unmarked, and the next run completes it', async () => {
  const home = createHome()
  const tree = path.join(home, 'managed', 'node')
  const args = deployArguments('darwin', home, path.dirname(tree), 'node')
  const filesOf = (version: string) =>
    Object.fromEntries(
      Array.from({ length: 400 }, (_, index) => [`lib/${version}/${index}`, version.repeat(2000)]),
    )

  function expectWholeTree(version: string) {
    expect(fs.readdirSync(path.join(tree, 'lib'))).toEqual([version])
    const differs = ([name, text]: [string, string]) =>
      fs.readFileSync(path.join(tree, name), 'utf8') !== text
    expect(Object.entries(filesOf(version)).filter(differs)).toEqual([])
  }

  /** Returns how long the work has taken since the extraction began. */
  async function run(killAfterMs?: number) {
    const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] })
    let startedAt = Date.now()
    child.stdout.on('data', output => {
      if (!String(output).includes('extracting')) return
      startedAt = Date.now()
      if (killAfterMs !== undefined) setTimeout(() => child.kill('SIGKILL'), killAfterMs)
    })
    await once(child, 'close')
    return Date.now() - startedAt
  }

  let firstRunMs = 0
  let unmarked = 0
  for (let round = 0; round <= 8; round++) {
    const version = `${round + 1}.0.0`
    const sample = { platform: 'darwin', version, files: filesOf(version) }
    await writeSampleArchive(path.join(home, 'node.zip'), 'node', sample)
    if (round > 0) {
      await run((firstRunMs * (round - Math.random())) / 8)
      const marker = path.join(tree, '.archive-ready.json')
      const committed = fs.existsSync(marker) && fs.readFileSync(marker, 'utf8')
      if (committed) expectWholeTree(JSON.parse(committed).version)
      else unmarked++
    }
    const durationMs = await run()
    firstRunMs ||= durationMs
    expectWholeTree(version)
  }
  expect(unmarked).toBeGreaterThan(0)
})
