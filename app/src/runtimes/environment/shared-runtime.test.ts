/*
 * Runs the shared-environment manager and its tracing installer against real files in a scratch
 * folder, with a fixed clock and mocks in place of the Python and pip programs. setUp lays out the
 * starting state; the tests then prepare the environment and look at the commands given, the
 * events reported and the marker left on disk. The install goes on in the background after
 * ensureReady has resolved, so a test must await whenLangfuseSettled, or poll, before it judges
 * what pip did. Where exit codes, time limits or environment variables matter, real child
 * processes run instead.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../archives/folder.fixture'
import { describeSharedRuntime } from './descriptor'
import { type RunCommand, runEnvironmentCommand } from './environment-command'
import { readMarker, SHARED_ENV_MARKER, LANGFUSE_MARKER_TAG as TAG } from './environment-marker'
import { createSharedRuntimeManager } from './shared-runtime'
import { PIP_INDEX_URLS } from './tracing-sources'

const NOW = Date.parse('2026-03-01T12:00:00Z')
const HOUR = 3_600_000
const CURRENT = { schemaVersion: 1, pythonVersion: '3.13.2', pythonAbi: '3.13' }
const QUIET = { stdout: '', stderr: '' }

/**
 * The versions are current, so preparation goes straight on to the back-off check. A negative
 * number of hours puts the failure in the future.
 */
const failedBefore = (langfuseAttempts: unknown, hours: number) => ({
  ...CURRENT,
  langfuse: null,
  langfuseAttempts,
  langfuseLastFailedAt: new Date(NOW - hours * HOUR).toISOString(),
})

/** A real process in pip's place. */
const runScript = (script: string, timeoutMs?: number) =>
  runEnvironmentCommand(process.execPath, ['-e', script], { cwd: '.', timeoutMs })

/**
 * By default the programs are there but the marker is not, which the manager treats as an
 * interrupted preparation and answers with an upgrade.
 */
function setUp({ marker = null as object | null, hasPrograms = true } = {}) {
  const { at, write } = scratchFolder()
  const location = {
    runtimeHome: at('home'),
    managedRuntimeDir: at('managed'),
    pythonVersion: '3.13.2',
    nodeVersion: '22.23.1',
    langfuseWheelhouseDir: at('wheels'),
  }
  const inEnvironment = (name: string) => `home/shared/python/3.13/${name}`
  // Stands in for what the venv command leaves behind. Nothing executes these files; they only
  // need some content, and an empty pip makes the environment count as incomplete.
  const writePrograms = (pip = 'pip') => {
    write(inEnvironment('Scripts/python.exe'), 'python')
    write(inEnvironment('Scripts/pip.exe'), pip)
    return QUIET
  }
  if (hasPrograms) writePrograms()
  if (marker) write(inEnvironment(SHARED_ENV_MARKER), JSON.stringify(marker))
  const python = vi.fn<RunCommand>(async () => writePrograms())
  const pip = vi.fn<RunCommand>(async () => QUIET)
  const events: Record<string, unknown>[] = []
  const manager = createSharedRuntimeManager({
    platform: 'win32',
    // With the clock standing still, the remaining back-off can be compared to the millisecond.
    now: () => NOW,
    log() {},
    observeLangfuseInstall: event => void events.push(event),
    // Both programs go through one runCommand, so the file name decides which mock records the
    // call.
    runCommand: (program, ...rest) =>
      (program.endsWith('pip.exe') ? pip : python)(program, ...rest),
  })
  return {
    ...manager,
    ...{ at, write, location, python, pip, events, writePrograms },
    marker: () => readMarker(describeSharedRuntime(location)),
    prepareAndInstall: () => manager.ensureReady(location).then(manager.whenLangfuseSettled),
  }
}

/**
 * Two failures mean a back-off of one hour and nine have passed, so the install is not held up.
 */
const OLDER = { ...failedBefore(2, 9), pythonVersion: '3.13.1', langfuse: TAG }
test.each([
  ['is complete', { ...CURRENT, langfuse: TAG }, true, undefined, undefined, TAG],
  ['has no SDK', { ...CURRENT, langfuse: null }, true, undefined, 'retry-after-fail', null],
  ['has an old SDK', { ...CURRENT, langfuse: 'old' }, true, undefined, 'missing-marker', 'old'],
  ['was interrupted', null, true, '-m venv --upgrade', 'upgrade-venv', null],
  ['is of an older patch', OLDER, true, '-m venv --upgrade', 'upgrade-venv', TAG],
  ['lost its programs', OLDER, false, '-m venv', 'create-venv', null],
])('an environment that %s', async (_case, marker, hasPrograms, command, reason, tagMeanwhile) => {
  const shared = setUp({ marker, hasPrograms })
  const install = Promise.withResolvers<typeof QUIET>()
  // Pip is held open so that the marker can be read between the preparation and the end of the
  // install.
  shared.pip.mockReturnValue(install.promise)
  const { nodePrefixDir } = await shared.ensureReady(shared.location)
  expect(nodePrefixDir).toBe(shared.at('home/shared/node/22'))
  // The last argument, the environment's folder, is cut off. An undefined command means that
  // Python was not run at all.
  expect(shared.python.mock.lastCall?.[1].slice(0, -1).join(' ')).toBe(command)
  // An upgrade keeps a current tag while pip is still at work, whereas a new environment starts
  // again from null.
  expect(shared.marker()).toMatchObject({ ...marker, ...CURRENT, langfuse: tagMeanwhile })

  install.resolve(QUIET)
  await shared.whenLangfuseSettled()
  expect(shared.events[0]?.reason).toBe(reason)
  expect(shared.marker().langfuse).toBe(TAG)
})

test.each([
  [{ pythonVersion: '03.13.1' }, 'python runtime version is invalid: 03.13.1'],
  [{ nodeVersion: '../..' }, 'node runtime version is invalid: ../..'],
])('%o is refused before any folder is made', async (version, message) => {
  // Without programs or a marker setUp writes nothing under the runtime home, so the folder would
  // exist only if ensureReady had made it.
  const { ensureReady, location } = setUp({ hasPrograms: false })
  await expect(ensureReady({ ...location, ...version })).rejects.toThrow(message)
  expect(fs.existsSync(location.runtimeHome)).toBe(false)
})

test('a creation that leaves an empty pip fails, and takes the old marker with it', async () => {
  const shared = setUp({ marker: { ...CURRENT, langfuse: TAG }, hasPrograms: false })
  shared.python.mockImplementation(async () => shared.writePrograms(''))
  await expect(shared.prepareAndInstall()).rejects.toMatchObject({ code: 'SHARED_PYTHON_INVALID' })
  expect(shared.marker()).toEqual({})
})

test('one home has one preparation and one pip at a time', async () => {
  const { ensureReady, location, python, pip } = setUp({ hasPrograms: false })
  // This pip never ends, so its task still holds the folder when the third call comes.
  pip.mockReturnValue(new Promise(() => {}))
  const otherCase = { ...location, runtimeHome: location.runtimeHome.toUpperCase() }
  const [one, other] = await Promise.all([ensureReady(location), ensureReady(otherCase)])
  // The first preparation is over by now, so this one runs afresh: it finds a finished environment
  // without the SDK and joins the pip that is running.
  await ensureReady(location)
  expect(other).toBe(one)
  // Polled because the installer module is loaded on demand, after ensureReady has resolved.
  await expect.poll(() => [python.mock.calls.length, pip.mock.calls.length]).toEqual([1, 1])
})

test('the wheels come first, then each index, and every failure is described', async () => {
  // Three failures mean a back-off of two hours, and three have passed.
  const shared = setUp({ marker: failedBefore(3, 3) })
  shared.write('wheels/langfuse-4.0.0.whl', '')
  const complain = 'console.error("WARNING: Retrying ".repeat(40)); process.exitCode = 2'
  shared.pip.mockImplementationOnce(() => runScript(complain))
  shared.pip.mockImplementationOnce(() => runScript('setInterval(() => {}, 1000)', 50))
  await shared.prepareAndInstall()

  // The first three arguments are the same for every source: install and two general options.
  expect(shared.pip.mock.calls.map(([, args]) => args.slice(3, 5))).toEqual([
    ['--no-index', '--find-links'],
    ['--index-url', PIP_INDEX_URLS[0]],
    ['--index-url', PIP_INDEX_URLS[1]],
  ])
  const sourceFailures = [
    { exitCode: 2, killedByTimeout: false, networkSymptoms: { retryWarnings: 40 } },
    { exitCode: null, killedByTimeout: true, sourceKind: 'index' },
  ]
  expect(shared.events).toMatchObject([
    { attr: 'success', attempt: 4, indexUrlIndex: 2, indexUrlCandidates: 5, sourceFailures },
  ])
  expect(shared.marker()).toMatchObject({ langfuse: TAG, langfuseAttempts: 0 })
})

test('when every source fails, the next start backs off', async () => {
  const shared = setUp({ marker: failedBefore(1, 1) })
  // A folder without a .whl file is no source, so the four calls below are the four indexes.
  shared.write('wheels/README', '')
  shared.pip.mockRejectedValue(new Error('no network'))
  await shared.prepareAndInstall()
  await shared.prepareAndInstall()
  expect(shared.pip).toHaveBeenCalledTimes(4)
  expect(shared.events).toMatchObject([
    { attr: 'fail', triedAllSources: true, nextBackoffMs: HOUR, errorMessage: 'no network' },
    { attr: 'skip', priorFailures: 2, backoffRemainingMs: HOUR },
  ])
})

// Three failures give 2 h, less 1 h waited. Nine would give 128 h but are capped at 24 h, less 23
// h. A count that is no number is taken as zero, so there is no back-off and pip runs.
test.each([
  [3, 1, HOUR],
  [9, 23, HOUR],
  [1, -5, HOUR / 2], // the clock was put back
  ['many', 0, undefined],
])('after %s failures, %s hours ago, %s ms remain', async (count, hours, remainingMs) => {
  const shared = setUp({ marker: failedBefore(count, hours) })
  await shared.prepareAndInstall()
  expect(shared.events[0]!.backoffRemainingMs).toBe(remainingMs)
  expect(shared.pip).toHaveBeenCalledTimes(remainingMs ? 0 : 1)
})

test('after the quit has begun no further source is tried, and no back-off begins', async () => {
  const shared = setUp({ marker: { ...CURRENT, langfuse: null } })
  const install = Promise.withResolvers<never>()
  shared.pip.mockReturnValue(install.promise)
  await shared.ensureReady(shared.location)
  // Called while pip is pending: the rejection below then finds the installer disposed, and the
  // loop stops after one of four sources.
  const disposed = shared.disposeLangfuse()
  install.reject(new Error('no network'))
  await disposed
  await shared.prepareAndInstall()
  expect(shared.pip).toHaveBeenCalledOnce()
  expect(shared.marker()).toEqual({ ...CURRENT, langfuse: null })
})

test("another program's Python settings do not reach the managed Python", async () => {
  scratchFolder()
  // The mixed case of PythonPath matters, as Windows ignores case in the names of variables.
  for (const name of ['PYTHONHOME', 'PythonPath', 'PYTHONUTF8']) vi.stubEnv(name, path.sep)
  const { stdout } = await runScript('console.log(Object.keys(process.env).join())')
  expect(stdout.match(/PYTHON(HOME|PATH|UTF8)/gi)).toEqual(['PYTHONUTF8'])
})
