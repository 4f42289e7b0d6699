/** The starts that deploy the core's runtimes: the first one, interrupted ones, and the installer's. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { isRunning } from '../sandbox/core/behaviour.ts'
import { writeSampleArchive } from '../sandbox/runtimes/archives.ts'
import { type Client, openWorkspace, quit, until } from './client.ts'
import { withSampleRuntimes } from './runtimes.ts'

const CARD = /startup-loading\.html/
const CORE_READY = 'event=child-ready'
const WAITING = 'waiting for the preparation of another process'

/** Holds every preparation at its start, as another process at work does. Returns how to let them go. */
function holdPreparation(runtimeHome: string) {
  // The lock holds the pid of the test's own process, which is alive for as long as the lock is
  // needed. Clients that start meanwhile write WAITING and go no further with their preparation
  // until the returned function removes the file.
  const lock = path.join(runtimeHome, '.prepare.lock')
  fs.mkdirSync(runtimeHome, { recursive: true })
  fs.writeFileSync(lock, String(process.pid))
  // Without the force option, rmSync throws if the file is already gone, so the returned function
  // can be called only once.
  return () => fs.rmSync(lock)
}

/** The last part of each visible window's address, the floating ball's apart. */
const visibleWindows = (client: Client) =>
  client.evaluate(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()
      .filter(
        window => window.isVisible() && !window.webContents.getURL().includes('/floating-ball/'),
      )
      .map(({ webContents }) => /startup-loading|https/.exec(webContents.getURL())?.[0]),
  )

test('the first start shows its progress, then the workspace; the second opens no archive', async () => {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  const { runtimeHome, managed, health } = await withSampleRuntimes(workspace)
  // Held before the client opens, so that the progress listener below is in place before the first
  // step is reported. Otherwise early values could be missed.
  const letGo = holdPreparation(runtimeHome)
  const first = workspace.open({ signedIn: true })
  const card = await first.page(CARD)
  await first.written(WAITING)
  // The list must match exactly. A visible window with neither kind of address would add an
  // undefined entry and fail the check.
  await expect.poll(() => visibleWindows(first)).toEqual(['startup-loading'])
  // Each report appends its value to the title instead of replacing it, so the last title holds
  // the whole sequence, repeated values included. The closing null keeps the script's result a
  // plain value, whatever onProgress returns.
  await card.run(`startupLoading.onProgress(() => {
    document.title += ' ' + document.getElementById('progress').ariaValueNow
  }), null`)
  // Passes the card's titles on to the client's output, where written can wait for them. One match
  // on the full row of numbers then proves both their order and that none is missing.
  await first.evaluate(({ BrowserWindow }) => {
    for (const window of BrowserWindow.getAllWindows())
      window.on('page-title-updated', (_event, title) => console.log(`card: ${title}`))
  })
  letGo()
  await first.written(' 4 5 9 31 31 36 65 65 69 90 90 91 99')
  await first.devicePage()
  await expect.poll(() => visibleWindows(first)).toEqual(['https'])

  await first.written(CORE_READY)
  // Entries in environ end with a NUL character, so the \0 in the check below makes the path match
  // to its very end; a longer path with the same beginning would not pass.
  const environment = fs.readFileSync(`/proc/${(await health())!.pid}/environ`, 'utf8')
  expect(environment).toContain(`VIRTUAL_ENV=${runtimeHome}/shared/python/3.13\0`)
  expect(environment).toContain(`${managed}/node`)
  // Must come before the quit, which does not wait for pip. An install that was cut short could be
  // taken up again by the second start, whose output may not mention langfuse.
  await first.written('installed langfuse>=4.0,<5 into shared venv')
  const record = (event: string) =>
    until(event, () => workspace.records.logs.find(record => record.event === event))
  const timeline = await record('desktop.startup.timeline')
  expect(timeline.ext).toMatch(/解压-node.*解压-git/)
  expect(JSON.parse(timeline.ext1!).首次资源准备).toBe(true)
  const firstPage = await record('desktop.startup.fast_path')
  // If ext is itself JSON text, stringifying it escapes its quotes. \W+ accepts any run of quotes,
  // backslashes and colons between the name and its value.
  expect(JSON.stringify(firstPage.ext)).toMatch(/resLoading\W+true/)
  const install = await record('shared_runtime.langfuse.install')
  expect(JSON.parse(install.ext4!)).toMatchObject({ sourceKind: 'index', indexUrlIndex: 0 })
  expect(await quit(first)).toBe(0)

  const second = await workspace.start({ signedIn: true })
  await second.written('"首次资源准备":false')
  expect(second.output()).toContain('mode=index manifest_reads=0 extracts=0 index_hits=4/4')
  expect(second.output()).not.toMatch(/langfuse|shared Python/)
})

test('a closed card keeps the client in the tray, and a quit does not wait for pip', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const { runtimeHome, health } = await withSampleRuntimes(workspace)
  const index = deployment.pipIndexUrls[0]!.replace('https:', 'http:')
  workspace.route(`GET ${index}/langfuse/`, () => {}) // never answers
  const letGo = holdPreparation(runtimeHome)
  const client = workspace.open()
  await expect.poll(() => visibleWindows(client)).toEqual(['startup-loading'])
  // The function runs in the client's main process and cannot see the test's constants, so CARD is
  // passed as an argument. The card is closed while the preparation is still held, before the main
  // window is ready.
  await client.evaluate(
    ({ BrowserWindow }, card) =>
      BrowserWindow.getAllWindows()
        .find(({ webContents }) => card.test(webContents.getURL()))!
        .close(),
    CARD,
  )
  letGo()
  await client.written('stage=window-ready')
  await client.written(CORE_READY)
  expect(await visibleWindows(client)).toEqual([])

  // Asked for before the quit, because a stopped core can no longer tell its pid.
  const { pid } = (await health())!
  expect(await quit(client)).toBe(0)
  expect(isRunning(pid)).toBe(false)
})

test('killed again and again while it deploys, the next start has whole trees and a core', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const { platformDir, managed, health } = await withSampleRuntimes(workspace)
  // Many small files stretch the extraction, so that a kill can land in the middle of it. Each has
  // its own content, for example 500 characters for file 7 and 2000 for file 1499, so a truncated
  // or mixed-up file is noticed.
  const files = Object.fromEntries(
    Array.from({ length: 1500 }, (_, index) => [`lib/${index}`, `${index}`.repeat(500)]),
  )
  for (const artifact of ['node', 'python']) {
    const archive = path.join(platformDir, `${artifact}.zip`)
    await writeSampleArchive(archive, artifact, { platform: 'darwin', files })
  }

  // Each round starts on what the previous kill left behind, and is killed at a later stage:
  // during node, then around python, then in the shared runtime. The random delay varies the exact
  // point.
  for (const step of [
    'extracting artifact=node',
    'artifact=python',
    'shared-runtime state=start',
  ]) {
    const client = workspace.open()
    await client.written(step)
    await delay(Math.random() * 50)
    // SIGKILL leaves the client no chance to clean up. Its end is awaited so that the next start
    // never overlaps with it.
    client.process.kill('SIGKILL')
    await client.ended
  }

  const client = await workspace.start()
  await client.written('stage=core-lifecycle duration_ms')
  expect(await health()).toBeDefined()
  // True if a file's content is wrong; a missing file makes readFileSync throw, which fails the
  // test as well. The filter below leaves the names of the damaged trees.
  const differs = (tree: string) =>
    Object.keys(files).some(
      name => fs.readFileSync(path.join(managed, tree, name), 'utf8') !== files[name],
    )
  expect(['node', 'python'].filter(differs)).toEqual([])
})

test('a prewarm and a client that start together deploy each runtime once', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const { runtimeHome } = await withSampleRuntimes(workspace)
  const letGo = holdPreparation(runtimeHome)
  const prewarm = workspace.open({ args: ['--prewarm-resources'] })
  // Both processes must have reached the lock before it is removed, or one could finish before the
  // other starts and there would be no contest.
  await prewarm.written(WAITING)
  const client = workspace.open()
  await client.written(WAITING)
  expect(await visibleWindows(prewarm)).toEqual([])
  letGo()

  expect(await prewarm.ended).toBe(0)
  await client.written(CORE_READY)
  const both = prewarm.output() + client.output()
  // Counted over both outputs: four deployments in all, where two processes that each did the work
  // would make eight. Both still report success, one having deployed and the other possibly having
  // found the result.
  expect(both.match(/deploy start/g)).toHaveLength(4)
  expect(both.match(/outcome=success mode=(full|index)/g)).toHaveLength(2)
  expect(prewarm.output()).not.toMatch(/langfuse|child-spawned/)
  const done = { event: 'bundled_resource.prewarm_done', attr: 'success', startupLane: 'prewarm' }
  await expect.poll(() => workspace.records.logs).toContainEqual(expect.objectContaining(done))
})

test('a click on the icon of a client that starts in the background opens the workspace at once', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const { runtimeHome } = await withSampleRuntimes(workspace)
  // Never let go, so the workspace has to open while the preparation is still waiting.
  holdPreparation(runtimeHome)
  // The delay leaves two seconds in which the first page is not yet chosen. The launch is sent
  // once the request has arrived, and so falls into that gap.
  workspace.behaviour.answers['/api/vude/my'] = { delayMs: 2000 }
  const client = workspace.open({ signedIn: true, args: ['--background'] })
  const isChoosing = () => workspace.requests.some(({ url }) => url.pathname === '/api/vude/my')
  await until('the choice of the first page', isChoosing)
  await workspace.launch()
  await expect.poll(() => visibleWindows(client)).toEqual(['https'])
})

test('a start in the background has no card, and gets its main window after a failed repair too', async () => {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  const { platformDir } = await withSampleRuntimes(workspace)
  // Without this archive the runtime cannot be repaired, which forces the failure that the output
  // check expects.
  fs.rmSync(path.join(platformDir, 'node.7z'))
  const client = await workspace.start({ args: ['--background'] })
  // The s flag lets the dot cross line ends, so the pattern also proves the order: first the
  // failed repair, then the window.
  expect(client.output()).toMatch(/runtime repair failed.*stage=window-ready/s)
  expect(await visibleWindows(client)).toEqual([])
})
