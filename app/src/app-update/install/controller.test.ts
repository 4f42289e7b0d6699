/*
 * Runs the install controller against a scratch chain with a real update service and real helper
 * processes, while the dialog and the quit sequence are doubles. A test lays down the records and
 * files that an earlier run would have left, then calls `reconcileStartup` as a start does, or
 * `installNow` as a user's request does. It then checks the pending record, the remaining files
 * and the reported results. Helpers are real children that idle for a minute, so the quit double
 * ends them through the pid in the pending record. A test that replaces this double has to see to
 * the helper's end in another way.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { MessageBoxOptions } from 'electron'
import { afterEach, expect, test, vi } from 'vitest'
import { isProcessAlive } from '../../lib/process-alive'
import { placeFile, placePending, placeResult, scratchChain } from '../chain.fixture'
import { createAppUpdateService } from '../package/service'
import { getPending } from '../pending'
import { createAppUpdateController } from './controller'
import { resolveRunner } from './hand-over'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

const FAILED = { state: 'failed', code: 'APP_UPDATE_INSTALL_EXIT_NONZERO', exitCode: 2 }
/**
 * Indexes of the dialog's buttons, as `showMessageBox` returns them in `response`. With NOW a
 * failed install is retried during the start, with LATER the start goes on and the update stays
 * ready.
 */
const [NOW, LATER] = [0, 1]

/** As on macOS, where this process's own executable runs the helper: here a script that only waits. */
function setUp({ version = '1.0.0', answer = LATER, kind = 'full' as 'full' | 'shell' } = {}) {
  const scratch = scratchChain(kind)
  const { chain, homeDir, reports, counted } = scratch
  Object.assign(chain, { platform: 'darwin', appPath: process.execPath })
  const shown: MessageBoxOptions[] = []
  // `push` returns the new length, which is at least 1, so the expression records the box and
  // still yields the answer.
  const showMessageBox = async (box: MessageBoxOptions) => shown.push(box) && { response: answer }
  // Stands for the app's quit and ends the helper at once. It relies on the helper being recorded
  // before the quit is requested: without a pid in the pending record it would throw.
  const requestQuit = vi.fn((_wishes: { onCancelled: () => unknown }) => {
    process.kill(getPending(chain)!.helper!.pid)
  })
  const quit = { askFirst: vi.fn(async () => true), withdraw: vi.fn(), request: requestQuit }
  // Has no `pending.json` beside it, so it never counts as a newer download. Retirement then moves
  // the whole components folder with a single rename.
  const component = placeFile(path.join(homeDir, 'components', 'node', '1.0.0', 'node.7z'))
  const controller = createAppUpdateController({
    app: { getVersion: () => version },
    chain,
    dialog: { showMessageBox: showMessageBox as never },
    reports,
    service: createAppUpdateService({ chain, reports }),
    resourceUpdateRoot: path.join(homeDir, 'components'),
    quit,
    helperSourcePath: placeFile(path.join(homeDir, 'helper.js'), 'setTimeout(() => {}, 60_000)'),
  })
  // A report without an error code is trimmed to its bare result, such as `ok`.
  const results = () =>
    counted.map(({ result, error_code = '' }) => `${result} ${error_code}`.trim())

  // Leaves the state of a helper that has finished: the record still says `installing`, and the
  // result lies beside it. The script's name carries the operation id, which a retry of the same
  // update uses again.
  function placeInstall(result: object) {
    const scriptPath = placeFile(path.join(chain.updateRoot, 'install-helper-op-1.cjs'))
    placePending(chain, { state: 'installing', helper: { scriptPath } as never })
    placeResult(chain, { ...result })
  }
  return { ...scratch, controller, shown, quit, requestQuit, component, results, placeInstall }
}

// A full package replaces what the downloaded components were meant for, a shell update doesn't.
// The component can be checked at once because it is renamed away before the start goes on, while
// the chain's own files are deleted in the background and need polling.
test.each([
  ['full', false],
  ['shell', true],
] as const)('a confirmed install of the %s chain leaves components: %s', async (kind, stay) => {
  const { controller, placeInstall, files, component, shown } = setUp({ kind, version: '1.1.0' })
  placeInstall({})
  expect(await controller.reconcileStartup()).toEqual({ state: 'completed', version: '1.1.0' })
  expect(fs.existsSync(component)).toBe(stay)
  await expect.poll(files).toEqual([])
  expect(shown).toEqual([])
})

test('components that cannot be retired stop the start, and the next one tries again', async () => {
  const { controller, placeInstall, results } = setUp({ version: '1.1.0' })
  placeInstall({})
  // The first rename is the one of the components folder, so the records are still in place when
  // it fails, and the second start can confirm the same install. The text is only in the message
  // and there is no error code, so this failure isn't waited out like that of a held file.
  vi.spyOn(fs, 'renameSync').mockImplementationOnce(() => {
    throw new Error('EBUSY')
  })
  await expect(controller.reconcileStartup()).rejects.toThrow('failed to retire component update')
  expect((await controller.reconcileStartup()).state).toBe('completed')
  expect(results()).toEqual(['fail APP_UPDATE_RESOURCE_PENDING_RETIRE_FAILED', 'ok'])
})

// The second case is a result that reports success while 1.0.0 is still running instead of 1.1.0,
// which counts as a failure too. In the third there is neither a code nor an exit code, so a
// general code is shown without the part in brackets.
test.each([
  [FAILED, 'APP_UPDATE_INSTALL_EXIT_NONZERO（安装器退出码 2）'],
  [{}, 'APP_UPDATE_INSTALL_VERSION_MISMATCH（安装器退出码 0）'],
  [{ state: 'failed', exitCode: null }, 'APP_UPDATE_INSTALL_FAILED'],
])('the result %j is shown at every start as %s', async (result, detail) => {
  const { controller, placeInstall, shown, files } = setUp()
  placeInstall(result)
  await controller.reconcileStartup()
  expect((await controller.reconcileStartup()).state).toBe('failed')
  expect(controller.getReadyUpdate()).not.toBeNull()
  expect(shown).toMatchObject([{ message: 'Orvodesk 未能完成更新', detail }, { detail }])
  // The failed helper's script goes, although the installer and the pending record stay for
  // another attempt.
  await expect.poll(files).not.toContain('install-helper-op-1.cjs')
})

// The running 1.2.0 is above the 1.1.0 that the record aims at, so there is nothing left to retry:
// no box is shown and the whole update folder goes.
test('a failed install is forgotten once the user has installed a newer version by hand', async () => {
  const { chain, controller, placeInstall, shown } = setUp({ version: '1.2.0' })
  placeInstall(FAILED)
  expect(await controller.reconcileStartup()).toEqual({ state: 'none' })
  expect([shown, fs.existsSync(chain.updateRoot)]).toEqual([[], false])
})

test("a retry starts a new helper, whose files the failed run's clean-up leaves alone", async () => {
  const { chain, controller, placeInstall, requestQuit, files } = setUp({ answer: NOW })
  placeInstall(FAILED)
  // One failed removal is enough to make the clean-up schedule its retry, which is the one that
  // could hit the new helper's files.
  vi.spyOn(fs.promises, 'rm').mockRejectedValueOnce(new Error('EBUSY'))
  const timers = vi.spyOn(globalThis, 'setTimeout')
  expect((await controller.reconcileStartup()).state).toBe('installing')
  // Takes the callback and its arguments from the scheduled call, leaving out the delay, and runs
  // the retry right away instead of a second later. By then the names that the new attempt uses
  // must have been withdrawn from it.
  const [retryRemoval, , ...removal] = timers.mock.calls.find(([, ms]) => ms === 1000)!
  await retryRemoval(...removal)

  expect(requestQuit).toHaveBeenCalledOnce()
  expect(getPending(chain)?.state).toBe('installing')
  expect(files().slice(1)).toEqual([
    'install-helper-op-1.cjs',
    'install-request-op-1.json',
    'pending.json',
  ])
})

test('a retry that cannot start leaves the old version running', async () => {
  const { chain, controller, placeInstall, results, files } = setUp({ answer: NOW })
  placeInstall(FAILED)
  // On this chain the app's own executable runs the helper, so a path that doesn't exist makes the
  // spawn fail.
  chain.appPath = path.join(chain.updateRoot, 'missing')
  expect((await controller.reconcileStartup()).state).toBe('failed')
  expect(results().slice(1)).toEqual([
    'confirm',
    'start',
    'helper_fail APP_UPDATE_HELPER_SPAWN_FAILED',
    'fail APP_UPDATE_HELPER_SPAWN_FAILED',
  ])
  // The helper's files are gone again, but the installer and its record are kept, so that the
  // update can still be offered.
  expect(files()).toEqual(['Orvodesk_setup_1.1.0.exe', 'pending.json'])
  expect(controller.getReadyUpdate()).not.toBeNull()
})

test('a helper whose install cannot be recorded is ended', async () => {
  const { chain, controller, quit, requestQuit } = setUp()
  const { ChildProcess } = await import('node:child_process')
  // The child is created inside the controller, out of the test's reach, hence the spy on the
  // prototype. It still calls the real `kill`, whose `true` means that the signal was sent.
  const kill = vi.spyOn(ChildProcess.prototype, 'kill')
  const pending = placePending(chain)
  // Fails only where the pending record would be replaced. Other renames are done as copies, since
  // the real function is hidden behind this mock.
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (to === chain.pendingPath) throw new Error('EIO')
    fs.copyFileSync(from, to)
  })
  await expect(controller.installNow(pending)).rejects.toThrow('failed to start app update helper')
  expect(kill).toHaveReturnedWith(true)
  // The user had already agreed to quit, so that consent has to be withdrawn, and no quit may be
  // requested.
  expect([requestQuit.mock.calls.length, quit.withdraw.mock.calls.length]).toEqual([0, 1])
})

test('a quit that the user cancels after all takes the install back', async () => {
  const { chain, controller, files, requestQuit } = setUp()
  const pending = placePending(chain)
  const before = files()
  // Keeps the helper alive, as if the quit were still pending, so that its end can only come from
  // the cancellation.
  requestQuit.mockImplementation(() => {})
  const onCancelled = vi.fn()
  const { pid } = await controller
    .installNow(pending, onCancelled)
    .then(() => getPending(chain)!.helper!)
  placeResult(chain, { state: 'failed', exitCode: null }) // after a minute the helper gives up waiting
  await requestQuit.mock.calls[0]![0].onCancelled()
  // Neither the helper's files nor its failure result may remain: a leftover result would be
  // reported as a failed install at the next start.
  expect([getPending(chain)?.state, files(), onCancelled.mock.calls.length]).toEqual([
    'ready',
    before,
    1,
  ])
  await expect.poll(() => isProcessAlive(pid)).toBe(false)
})

test('an installer that arrives while the user is asked is the one that is installed', async () => {
  const { chain, controller, quit } = setUp()
  const pending = placePending(chain)
  // The new record is written while the question is open. The controller therefore has to read the
  // record again after the answer instead of using the one it was called with.
  quit.askFirst.mockImplementation(async () => !!placePending(chain, { operationId: 'op-2' }))
  expect(await controller.installNow(pending)).toMatchObject({ pending: { operationId: 'op-2' } })
  quit.askFirst.mockImplementation(async () => {
    // Here the installer no longer matches its own new record, so it must be verified after the
    // question too. The single withdrawal belongs to this failure, as the first install went
    // through.
    fs.writeFileSync(placePending(chain, { operationId: 'op-3' }).installerPath, 'changed')
    return true
  })
  await expect(controller.installNow(placePending(chain))).rejects.toThrow('changed')
  expect(quit.withdraw).toHaveBeenCalledOnce()
})

test('no helper starts while the user stays with a draft, and the update waits', async () => {
  const { chain, controller, files, quit } = setUp()
  const pending = placePending(chain)
  quit.askFirst.mockResolvedValue(false)
  expect(await controller.installNow(pending)).toEqual({ state: 'deferred', pending })
  expect([getPending(chain)?.state, files()]).toEqual([
    'ready',
    ['Orvodesk_setup_1.1.0.exe', 'pending.json'],
  ])
  expect(quit.request).not.toHaveBeenCalled()
})

// The first content differs only in one letter's case, so its size still fits and only the hash
// gives it away. The second would fail both checks, and its code shows that the size is compared
// first.
test.each([
  ['installeR', 'APP_UPDATE_HASH_MISMATCH'],
  ['longer installer', 'APP_UPDATE_SIZE_MISMATCH'],
  [null, 'APP_UPDATE_INSTALLER_MISSING'],
])('an installer changed to %j is not handed over', async (content, code) => {
  const { chain, controller, results } = setUp()
  const pending = placePending(chain)
  if (content) placeFile(pending.installerPath, content)
  else fs.rmSync(pending.installerPath)
  await expect(controller.installNow(pending)).rejects.toMatchObject({ code })
  expect(results()).toEqual(['start', `validate_fail ${code}`])
})

test('the helper works in no folder that it may have to replace', async () => {
  const { chain, controller, homeDir, requestQuit } = setUp()
  const report = path.join(homeDir, 'working-folder')
  const script = `require('node:fs').writeFileSync(${JSON.stringify(report)}, process.cwd())`
  placeFile(path.join(homeDir, 'helper.js'), `${script}; setTimeout(() => {}, 60_000)`)
  // Without this the default double would kill the helper, possibly before it has written its
  // working folder.
  requestQuit.mockImplementation(() => {})
  await controller.installNow(placePending(chain))
  // The file can exist for a moment before its content is written, so the poll goes on until the
  // text matches. `process.cwd()` gives the path with links resolved, hence `realpathSync`.
  await expect
    .poll(() => fs.existsSync(report) && fs.readFileSync(report, 'utf8'), { timeout: 30_000 })
    .toBe(fs.realpathSync(homeDir))
  process.kill(getPending(chain)!.helper!.pid)
})

// There is no result record and the pending one lists no helper. The install counts as completed
// because the running version is the target, and the leftovers can only be recognised by their
// names.
test('a helper that was killed after its work leaves nothing behind', async () => {
  const { chain, controller, homeDir, files, results } = setUp({ version: '1.1.0' })
  const applications = path.join(homeDir, 'Applications')
  chain.appBundle = path.join(applications, 'Orvodesk.app')
  // Close to the names of leftovers but not to be touched: the installed bundle, a backup without
  // the two numbers, and a folder that merely starts like the staging one.
  const others = ['Orvodesk.app/new', 'Orvodesk.app.backup-mine/x', '.install/x']
  const left = ['Orvodesk.app.backup-17-1900000000000/old', '.install-staging-op-1/Orvodesk.app/x']
  for (const name of [...others, ...left]) placeFile(path.join(applications, name))
  placePending(chain)
  // The partial download belongs to 1.2.0, which is above the completed 1.1.0, so it's still of
  // use.
  const kept = ['Orvodesk_setup_1.2.0.zip.partial', 'install-helper.log']
  const helpers = ['install-request-op-1.json', 'install-helper-op-1.cjs', 'node-op-1.exe']
  for (const name of [...kept, ...helpers]) placeFile(path.join(chain.updateRoot, name))

  expect(await controller.reconcileStartup()).toMatchObject({ state: 'completed' })
  await expect.poll(files).toEqual(kept)
  const beside = () => fs.readdirSync(applications).sort()
  await expect.poll(beside).toEqual(['.install', 'Orvodesk.app', 'Orvodesk.app.backup-mine'])
  expect(results()).toEqual(['ok'])
})

// With no result and the old version running, the start can't tell success from failure. It
// reports nothing and leaves even the helper's request file.
test('after an interrupted install its files stay for the next attempt', async () => {
  const { chain, controller, files } = setUp()
  placePending(chain)
  placeFile(path.join(chain.updateRoot, 'install-request-op-1.json'))
  const before = files()
  expect(await controller.reconcileStartup()).toEqual({ state: 'none' })
  expect(files()).toEqual(before)
})

test("on Windows the runtime's Node.js runs the helper, also when its Python is broken", () => {
  // Takes the chain directly, as `setUp` would turn it into a macOS one.
  const { chain, homeDir } = scratchChain()
  vi.stubEnv('ORVODESK_CORE_BIN', placeFile(path.join(homeDir, 'ovcore')))
  vi.stubEnv('ORVODESK_STATE_DIR', homeDir)
  expect(resolveRunner(chain)).toBeNull()
  const runtime = path.join(homeDir, 'runtime', `${process.platform}-${process.arch}`, 'managed')
  const node = placeFile(path.join(runtime, 'node', 'node.exe'))
  // Only Node.js has been placed and no Python, so the lookup must not depend on a complete
  // runtime.
  expect(resolveRunner(chain)).toBe(node)
})
