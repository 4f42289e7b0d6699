/** Online updates of the core's components and the repair of its runtimes, in an installed Windows client. */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { sampleCoreRelease } from '../sandbox/core/release.ts'
import { SAMPLE_VERSIONS, writeSampleArchive } from '../sandbox/runtimes/archives.ts'
import updates, { updateEnvironment } from '../sandbox/services/updates.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Client, openWorkspace, quit, until } from './client.ts'
import { withSampleRuntimes } from './runtimes.ts'

const CORE_READY = 'event=child-ready'
/** On Windows a core without a window ends only by force, so every quit would wait out the grace. */
const QUIT_AT_ONCE = { hurry: { STOP_GRACE_MS: 100 } }
const CHECK_AT_ONCE = { hurry: { ...QUIT_AT_ONCE.hurry, RESOURCE_CHECK_DELAY_MS: 0 } }
const LAST_RESULT = 'resource update ovcore state='
const PLAY = path.join(import.meta.dirname, '..', 'devshell', 'platform', 'play.cjs')
const CARD = /startup-loading/

async function install() {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  const core = await withSampleRuntimes(workspace)
  fs.writeFileSync(core.executable, sampleCoreRelease('1.0.0'))
  Object.assign(workspace.env, updateEnvironment(workspace, workspace.home))
  const service = workspace.stateOf(updates)

  async function offerArchive(appName: string, artifact: string, version: string) {
    const file = path.join(workspace.home, 'offered.zip')
    await writeSampleArchive(file, artifact, { platform: 'win32', version })
    const content = fs.readFileSync(file)
    service.offer(appName, content, { version })
    return content
  }
  const offerCore = (version: string, firstCommand?: string) =>
    service.offer('ovcore', sampleCoreRelease(version, { firstCommand }), { version })
  const deployedNode = () =>
    JSON.parse(fs.readFileSync(path.join(core.managed, 'node', 'manifest.json'), 'utf8')).version
  const coreFiles = () => fs.readdirSync(core.platformDir).filter(name => /^ovcore/.test(name))
  return { workspace, core, service, offerArchive, offerCore, deployedNode, coreFiles }
}

test('newer components are downloaded and then active, and a core that fails in its place is rolled back', async () => {
  const { workspace, core, offerArchive, offerCore, deployedNode, coreFiles } = await install()
  const skills = await offerArchive('skills', 'builtin_skills', '1.1.0')
  await offerArchive('node', 'node', '23.0.0')
  offerCore('2.0.0')

  const first = await workspace.start(CHECK_AT_ONCE)
  await first.written(`${LAST_RESULT}downloaded`)
  expect(first.log()).toContain('builtin assets preparation after update outcome=success')
  expect(fs.readFileSync(path.join(core.bundleRoot, 'builtin_skills.zip'))).toEqual(skills)
  const check = workspace.requests.find(({ url }) => url.searchParams.get('app_name') === 'node')!
  expect(check.url.search).toMatch(/^\?currentVersion=22\.0\.0&clientVersion=\d.*&mid=\w/)
  expect(check.headers['x-orvodesk-channel']).toBe('official')
  expect([deployedNode(), (await core.health())?.version]).toEqual(['22.0.0', '1.0.0'])
  await quit(first)

  offerCore('3.0.0', `[ "$0" = '${core.executable}' ] && exit 1`)
  const second = await workspace.start(CHECK_AT_ONCE)
  await second.written(`${LAST_RESULT}downloaded`)
  expect(second.log()).toContain('resource update node state=up-to-date')
  expect([deployedNode(), (await core.health())?.version]).toEqual(['23.0.0', '2.0.0'])
  await quit(second)

  // The updated runtime comes back from its download, not from the older archive of the package.
  fs.rmSync(path.join(core.managed, 'node', 'node.exe'))
  const third = await workspace.start(QUIT_AT_ONCE)
  await third.written(CORE_READY)
  expect(third.log()).toContain('binary update ovcore: activation-failed')
  expect(third.log()).not.toContain('[runtime-repair]')
  expect([deployedNode(), (await core.health())?.version]).toEqual(['23.0.0', '2.0.0'])
  expect(coreFiles()).toEqual(['ovcore.exe'])
})

test('a runtime without an archive is repaired online: by itself, from the card and from the page', async () => {
  const { workspace, core, service, offerArchive } = await install()
  await offerArchive('node', 'node', SAMPLE_VERSIONS.node!)
  const loseNode = () => {
    for (const file of ['node.7z', 'node.zip'])
      fs.rmSync(path.join(core.platformDir, file), { force: true })
    fs.rmSync(path.join(core.managed, 'node', 'node.exe'), { force: true })
  }
  const openFailedCard = async () => {
    loseNode()
    const client = workspace.open({ ...QUIT_AT_ONCE, signedIn: true })
    await client.written('runtime repair failed reason=RESOURCE_LOCAL_INVALID')
    const card = await client.page(CARD)
    await card.waitFor(() => !document.getElementById('repair-actions')!.hidden)
    expect(client.log()).not.toContain('stage=window-ready')
    return { client, card }
  }
  const endsWithCore = async (client: Client, reason: string) => {
    await client.written(`runtime repair complete reason=${reason}`)
    await client.written('stage=window-ready')
    expect(await core.health()).toBeDefined()
    await quit(client)
  }

  loseNode()
  await endsWithCore(workspace.open(QUIT_AT_ONCE), 'RESOURCE_ARCHIVE_MISSING')

  service.trouble = 'cut'
  const cutOff = await openFailedCard()
  service.trouble = null
  await cutOff.card.click('#repair')
  await endsWithCore(cutOff.client, 'startup-loading-manual')
  expect(workspace.requests.filter(({ headers }) => headers.range)).toEqual([])

  workspace.behaviour.answers['/api/upgrade/check'] = { status: 503 }
  const { client, card } = await openFailedCard()
  await card.click('#continue')
  const page = await client.devicePage()
  const refused = { succ: false, error: { code: 'UPDATE_HTTP_FAILED', retryable: true } }
  expect(await page.command('RetryOvcoreLifecycle')).toMatchObject(refused)
  workspace.behaviour.answers = {}
  expect(await page.command('RetryOvcoreLifecycle')).toMatchObject({ succ: true, repaired: true })
  await endsWithCore(client, 'manual:RESOURCE_LOCAL_INVALID')
})

/** Downloads and activates the offered core, and kills itself after that many changes to files. */
const UPDATER = `
  const [play, build, stateDir, corePath, changes] = process.argv.slice(1)
  require(play).play('win32')
  let left = Number(changes)
  const changed = () => --left === 0 && process.kill(process.pid, 'SIGKILL')
  const { renameSync } = fs
  const { copyFile } = fs.promises
  fs.renameSync = (...files) => { renameSync(...files); changed() }
  fs.promises.copyFile = (...files) => copyFile(...files).then(changed)
  const service = require(build + '/src/runtimes/updates/update-service')
    .createResourceUpdateService({ stateDir, clientVersion: '1.0.0' })
  service.checkAndDownload({ corePath }, { artifacts: ['ovcore'] })
    .then(() => service.activatePendingBinaries({ corePath }))
`

test("killed in a download and after every step of the core's swap, a core always runs", async () => {
  const { workspace, core, service, offerCore, coreFiles } = await install()
  const update = (changes: number) => {
    const args = [PLAY, BUILD_FOLDER, workspace.stateFolder, core.executable, String(changes)]
    return spawn(process.execPath, ['-e', UPDATER, ...args], { env: workspace.env })
  }

  offerCore('2.0.1')
  service.trouble = 'stall'
  const stalled = update(Infinity)
  await until(
    'a partial file',
    () => fs.globSync('**/*.partial.exe', { cwd: workspace.stateFolder })[0],
  )
  stalled.kill('SIGKILL')
  await once(stalled, 'exit')
  service.trouble = null

  const versions = new Set<string>()
  let step = 0
  for (let wasKilled = true; wasKilled; ) {
    offerCore(`2.0.${++step}`)
    wasKilled = (await once(update(step), 'exit'))[1] === 'SIGKILL'
    versions.add(execFileSync(core.executable, ['--version']).toString())
  }
  expect(versions.size).toBeGreaterThan(2)
  expect(coreFiles()).toEqual(['ovcore.exe'])

  offerCore('3.0.0')
  await once(update(4), 'exit')
  expect(coreFiles()).toHaveLength(3) // with the staged copy and the backup
  await (await workspace.start(QUIT_AT_ONCE)).written(CORE_READY)
  expect([(await core.health())?.version, coreFiles()]).toEqual(['3.0.0', ['ovcore.exe']])
})
