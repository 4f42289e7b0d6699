/*
 * Drives the whole resource manager over a made-up Windows installation, with small real archives
 * and a mocked Python command. Each test prepares one or more times, damages or interrupts
 * something in between, and then compares the progress, the telemetry records and the list of
 * extracted folders. Because the files stay in place between the runs of a test, a later run shows
 * what is reused.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { ArchiveDeployError } from '../archives/archive-error'
import { type ExtractOptions, readArchiveJson, runArchiveExtract } from '../archives/extractor'
import { createInstallation } from '../deployment/installation.fixture'
import { createSharedRuntimeManager } from '../environment/shared-runtime'
import { BUILTIN_ARCHIVES } from '../registry'
import type { PreparationProgress, ResourceManagerOptions } from './preparation-context'
import { createBundledResourceManager } from './resource-manager'
import { serializeError } from './telemetry'

const ALL = ['node', 'codex', 'python', 'git']
const PREWARM = { installPrewarm: true, cpuCount: 8 }

/** Git ships as .7z only; here a ZIP beside it is read in its place. */
const asZip = <Job extends { archivePath: string }>(job: Job) => ({
  ...job,
  archivePath: job.archivePath.replace(/7z$/, 'zip'),
})
const extractZip = (job: ExtractOptions) => runArchiveExtract(asZip(job))

/**
 * Only the artifacts in `shipped` count as part of the package. The Git ZIP is written in any
 * case, but does not make Git a shipped archive: without "git" in the list, the runtime id has no
 * Git.
 */
function setUp(shipped = ALL, options: Partial<ResourceManagerOptions> = {}) {
  const installation = createInstallation()
  const { at, write, log, getPending, finalizePending } = installation
  for (const artifact of shipped) installation.ship(artifact, '1.0.0')
  installation.writeArchive('bundle/git.zip', 'git', '1.0.0')
  for (const name of BUILTIN_ARCHIVES) write(name, 'zip')
  const progress: PreparationProgress[] = []
  const records: Record<string, unknown>[] = []
  const extract = vi.fn(extractZip)
  // Leaves the two programs behind that the shared Python environment needs, as the real command
  // would. Its call count also tells whether that work has begun.
  const runCommand = vi.fn(async () => {
    for (const name of ['python', 'pip']) write(`shared/python/1.0/Scripts/${name}.exe`, name)
    return { stdout: '', stderr: '' }
  })
  const target = { platform: 'win32', arch: 'x64', log }
  const manager = createBundledResourceManager({
    ...{ ...target, getPending, finalizePending, extract, stateDir: at('state') },
    sharedRuntimeManager: createSharedRuntimeManager({
      ...target,
      runCommand,
      skipLangfuseInstall: true,
    }),
    readArchiveManifest: member => readArchiveJson(asZip(member)),
    onProgress: report => void progress.push(report),
    slsLog: record => void records.push(record),
    ...options,
  })
  // The same object goes to the test and into each call, so a test that empties `corePath` changes
  // what the manager receives.
  const binaries = { corePath: at('bundle/ovcore.exe'), runtimeDir: at('managed') }
  return {
    ...{ ...installation, progress, records, extract, runCommand, binaries },
    cancel: manager.cancel,
    prepare: () => manager.ensureReady(binaries),
    isNeeded: () => manager.needsPreparation(binaries),
    // Names folders and not artifacts: Codex appears as "orvo-harness".
    extracted: () => extract.mock.calls.map(([job]) => path.basename(job.destination)),
    lastRecord: (attr: string) => records.findLast(record => record.attr === attr),
  }
}

test('the first run deploys, the second opens no archive, and a third redoes only what is damaged', async () => {
  const run = setUp(['node', 'codex', 'python'])
  expect(run.isNeeded()).toBe(true)
  // The second call comes while the first is at work and must get the very same result object, not
  // a run of its own.
  const [ready, joined] = await Promise.all([run.prepare(), run.prepare()])
  expect(joined).toBe(ready)
  expect(ready).toMatchObject({
    runtimeId: 'node@1.0.0,codex@1.0.0,python@1.0.0',
    portableDir: run.at('managed'),
    sharedPythonDir: run.at('shared/python/1.0'),
    resourceVersions: { python: { version: '1.0.0' } },
  })
  // `splice(0)` also empties the list, so the next check sees the second run's reports alone.
  const values = run.progress.splice(0).map(({ progress }) => progress)
  expect(values).toEqual([4, 5, 9, 31, 31, 36, 65, 65, 69, 90, 100])
  expect(run.isNeeded()).toBe(false)

  expect(await run.prepare()).toEqual(ready)
  expect(run.progress.map(({ progress }) => progress)).toEqual([4, 100])
  const summary = () => run.lastRecord('startup_index_summary')
  expect(summary()).toMatchObject({ ext: 'index', ext1: '0', ext2: '3/4' })

  // One missing program makes the Python deployment incomplete, while Node and Codex are reused.
  fs.rmSync(run.at('managed/python/Scripts/pip.exe'))
  expect(run.isNeeded()).toBe(true)
  await run.prepare()
  expect(summary()).toMatchObject({ ext: 'full', ext2: '2/3', ext4: '1' })
  expect(run.lastRecord('prepare_done')!.ext1).toBe('node:reused,codex:reused,python:deployed')
  expect(run.lastRecord('resource_fallback')).toMatchObject({ ext1: 'active-incomplete' })

  // All archives are still deployed here; it is the shared environment alone that makes a
  // preparation necessary.
  fs.rmSync(run.at('shared/python'), { recursive: true })
  expect(run.isNeeded()).toBe(true)
})

type Run = ReturnType<typeof setUp>
const MISSING = 'RESOURCE_ARCHIVE_MISSING'
// The last two columns are the code that is thrown and the code in the progress and telemetry.
// They differ for Python, where the report is more specific, and the first two cases fail without
// any code being reported.
test.each<[string, (run: Run) => unknown, string, string | undefined]>([
  ['core', run => Object.assign(run.binaries, { corePath: '' }), 'BINARY_MISSING', undefined],
  ['builtin archive', run => fs.rmSync(run.at(BUILTIN_ARCHIVES[0]!)), MISSING, undefined],
  ['runtime archive', run => fs.rmSync(run.at('bundle/node.zip')), MISSING, MISSING],
  ['archive for a Git folder', run => run.write('managed/git/leftover', ''), MISSING, MISSING],
  [
    'working Python',
    run => run.runCommand.mockRejectedValue(new Error('blocked')),
    'RESOURCE_PREPARE_FAILED',
    'SHARED_PYTHON_PREPARE_FAILED',
  ],
])('with no %s the run fails with its code', async (_case, damage, code, reportedCode) => {
  const run = setUp(['node', 'codex', 'python'])
  damage(run)
  await expect(run.prepare()).rejects.toMatchObject({ name: 'BundledResourceError', code })
  expect(run.progress.at(-1)?.errorCode).toBe(reportedCode)
  expect(run.lastRecord('prepare_failed')?.ext).toBe(reportedCode)
  // Without a core there is nothing to prepare for, so the answer is no. Any other damage must
  // answer yes, so that the preparation runs and reports it.
  expect(run.isNeeded()).toBe(code !== 'BINARY_MISSING')
  expect(run.list()).not.toContain('.prepare.lock')
})

// Only Windows x64 counts as having runtimes when no archive is shipped. Elsewhere the binaries
// come back unchanged, without progress or records.
test('macOS without archives has nothing to prepare', async () => {
  const run = setUp([], { platform: 'darwin' })
  expect([run.isNeeded(), await run.prepare()]).toEqual([false, run.binaries])
  expect([...run.progress, ...run.records]).toEqual([])
})

test('two slots: Git runs beside the rest and the shared environment, and each counts its own', async () => {
  const run = setUp(ALL, PREWARM)
  run.extract.mockImplementation(async job => {
    const isGit = path.basename(job.destination) === 'git'
    // Git's extraction is held until the Python command has been called. If the shared environment
    // waited for Git, neither could go on and this wait would time out.
    if (isGit) await vi.waitUntil(() => run.runCommand.mock.calls.length > 0)
    return extractZip(job)
  })
  const { runtimeId } = await run.prepare()
  expect(runtimeId).toBe('node@1.0.0,codex@1.0.0,python@1.0.0,git@1.0.0')
  expect(run.log).toHaveBeenCalledWith(expect.stringMatching(/concurrency=2 .*-mmt=3$/))
  const values = run.progress.map(({ progress }) => progress)
  // Two slots report in turns, yet the listener must never see a value fall.
  expect(values).toEqual(values.toSorted((one, other) => one - other))
  const { ext1, ext5 } = run.lastRecord('startup_index_summary')!
  expect(ext1).toBe('8')
  // Each archive must show its own 2 operations, which make the 8 of the whole run. If the slots
  // shared their counts, some would show more.
  expect(JSON.parse(String(ext5)).perResource).toMatchObject(ALL.map(() => ({ sevenZipSpawns: 2 })))
})

test('a failure stops the other slot, and is thrown only when that has ended', async () => {
  const run = setUp(ALL, PREWARM)
  const failure = new ArchiveDeployError('ARCHIVE_EXTRACT_FAILED', 'disk full')
  const other = Promise.withResolvers<never>()
  // The first extraction stays open until the test ends it, and the second fails at once.
  run.extract.mockReturnValueOnce(other.promise).mockRejectedValueOnce(failure)
  const settled = vi.fn()
  const result = run.prepare().catch(settled)
  await vi.waitUntil(() => run.extract.mock.calls[0]?.[0].signal?.aborted)
  // The first slot has been told to stop but has not ended. Throwing now would let a caller go on
  // while files are still being written.
  expect(settled).not.toHaveBeenCalled()
  other.reject(new Error('a later error'))
  await result
  // The error that came first is thrown; the one from the stopped slot does not replace it.
  expect(settled.mock.lastCall![0]).toMatchObject({ code: failure.code, cause: failure })
  // Only the two extractions already begun are listed: Node and Codex were not started after the
  // failure.
  expect(run.extracted().sort()).toEqual(['git', 'python'])
})

test('the quit cancels an extraction, and the next run goes on from there', async () => {
  const run = setUp()
  // With no run in progress there is nothing to cancel, which the result tells.
  expect(await run.cancel()).toBe(false)
  let cancelled: Promise<boolean> | undefined
  run.extract.mockImplementationOnce(extractZip).mockImplementationOnce(async job => {
    // The promise is kept and not awaited here: a cancel that waits for the run to end would wait
    // for this very extraction.
    cancelled = run.cancel()
    await vi.waitUntil(() => job.signal!.aborted)
    return extractZip(job)
  })
  await expect(run.prepare()).rejects.toThrow('cancelled because the application is exiting')
  expect(await cancelled).toBe(true)
  expect(run.progress.at(-1)?.errorCode).toBe('ARCHIVE_EXTRACT_ABORTED')
  await run.prepare()
  // The list covers both runs. Node was finished before the cancel and is not extracted again,
  // while the interrupted second folder appears twice.
  expect(run.extracted()).toEqual(['node', 'orvo-harness', 'orvo-harness', 'python', 'git'])
})

test('a download is finalized after all deployments; no failing listener fails the run', async () => {
  const fail = () => {
    throw new Error('held open')
  }
  const run = setUp(ALL, { onProgress: fail, slsLog: fail })
  run.download('node', '2.0.0')
  let deployedByThen: string[] = []
  // Notes what had been extracted when finalizing began, then throws. The run must still succeed
  // with the downloaded version and only log that finalizing is deferred.
  run.finalizePending.mockImplementation(() => {
    deployedByThen = run.extracted()
    fail()
  })
  expect((await run.prepare()).runtimeId).toContain('node@2.0.0')
  expect(deployedByThen).toHaveLength(4)
  expect(run.log).toHaveBeenCalledWith('pending finalize deferred for node: held open')
})

test('any error becomes a line for the log', () => {
  // JSON has no form for a BigInt, and `JSON.stringify` throws on one, so it has to come out as a
  // string.
  const detail: Record<string, unknown> = { size: 2n ** 60n }
  const error = new ArchiveDeployError('CODE', 'text', { detail, cause: new Error('why') })
  expect(serializeError(error)).toMatch(/"size":"1152921504606846976".*"cause":.*"why"/)
  // A detail that contains itself cannot be written as JSON. The result must still be a valid JSON
  // line that says so, since an exception here would hide the error being logged.
  detail.self = detail
  expect(JSON.parse(serializeError(error))).toHaveProperty('serializationError')
})
