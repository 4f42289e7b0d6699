/**
 * The install helper, a program of its own: it waits for the client to end, installs the verified package, records the
 * result and starts the client again. It runs from a lone copy, so it may use nothing but Node.js's own modules.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

// Electron shows app.asar as a folder, and the old bundle could then not be deleted.
Object.assign(process, { noAsar: true })

const DEFAULT_PARENT_WAIT_MS = 60_000
const POLL_INTERVAL_MS = 250
const DEFAULT_INSTALL_TIMEOUT_MS = 600_000
/**
 * The client accepts a heartbeat up to 15 seconds old, so several failed beats in a row don't make
 * a working helper look dead.
 */
const HEARTBEAT_INTERVAL_MS = 1000
/**
 * The longest delay a Node.js timer takes. A larger one would fire after a millisecond and kill
 * the installer at once.
 */
const MAX_TIMER_MS = 2_147_483_647
const RENAME_ATTEMPTS = 5

/**
 * The id becomes part of file and folder names, so it may hold no path separator.
 */
const OPERATION_PATTERN = /^[\w.-]+$/
/**
 * Exactly three numbers without leading zeros: 1.10.0 passes, 1.02.0 and 1.2.3-beta don't.
 */
const VERSION_PATTERN = /^(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)\.(?:0|[1-9]\d*)$/

type Job = ReturnType<typeof validateRequest>
type InstallOutcome = { ok: boolean; code: string | null; exitCode: number | null; message: string }

/**
 * The Mac install returns this too, though it has no installer process: `isSuccess` in the client
 * demands exit code 0 along with the state.
 */
const SUCCESS: InstallOutcome = { ok: true, code: null, exitCode: 0, message: '' }

/**
 * A request that fails validation ends here, before there is a job: no result is written and no
 * client started. The trace goes beside the script, as the update folder may not be known yet.
 */
async function main() {
  try {
    await runHelper(validateRequest(parseArgs(process.argv.slice(2))))
  } catch (error) {
    appendLine(path.join(__dirname, 'install-helper-crash.log'), traceOf(error))
    process.exitCode = 1
    console.error(`[install-helper] ${messageOf(error)}`)
  }
}

function parseArgs(args: string[]) {
  // A missing option, or one at the very end without a value, gives an empty string, which
  // `required` turns into an error.
  const optional = (name: string) => (args.includes(name) && args[args.indexOf(name) + 1]) || ''
  const required = (name: string) => optional(name) || fail(`install-helper requires ${name}`)
  const isMac = optional('--platform') === 'darwin'
  const config = required('--config')
  const trusted = {
    isMac,
    updateRoot: path.resolve(required('--root')),
    operationId: required('--operation'),
    targetVersion: required('--target'),
    md5: required('--md5').toLowerCase(),
    size: Number(required('--size')),
    appPath: path.resolve(required('--app')),
    prefix: optional('--prefix') || 'Orvodesk_setup',
    appExe: (optional('--app-exe') || (isMac ? 'Orvodesk' : 'orvodesk.exe')).toLowerCase(),
    appBundle: isMac ? path.resolve(required('--app-bundle')) : '',
  }
  // A file holding just `null` becomes an empty request, which then fails the ordinary checks.
  const request: Record<string, unknown> = JSON.parse(fs.readFileSync(config, 'utf8')) ?? {}
  return { request, trusted }
}

/** The command line decides. The request must agree with it, and its own paths are never used. */
function validateRequest({ request, trusted }: ReturnType<typeof parseArgs>) {
  const { isMac, updateRoot, operationId, targetVersion, md5, size, appPath, appBundle } = trusted
  const parentPid = request.parentPid as number
  // The casts above prove nothing, so types are checked here. A process id of 0 or below would
  // address a process group on POSIX systems instead of the client.
  const metadata = [
    request.schemaVersion === 1,
    OPERATION_PATTERN.test(operationId) && request.operationId === operationId,
    VERSION_PATTERN.test(targetVersion) && request.targetVersion === targetVersion,
    /^[0-9a-f]{32}$/.test(md5) && String(request.md5).toLowerCase() === md5,
    Number.isSafeInteger(size) && size > 0 && request.size === size,
    Number.isInteger(parentPid) && parentPid > 0,
  ]
  if (metadata.includes(false)) fail('install-helper request metadata is invalid')

  // The name is built rather than read from the request: version 1.2.3 with the default prefix
  // gives Orvodesk_setup_1.2.3.exe on Windows.
  const installer = `${trusted.prefix}_${targetVersion}.${isMac ? 'zip' : 'exe'}`
  const paths = {
    updateRoot,
    appPath,
    installerPath: path.join(updateRoot, installer),
    resultPath: path.join(updateRoot, 'install-result.json'),
    logPath: path.join(updateRoot, 'install-helper.log'),
    heartbeatPath: path.join(updateRoot, `install-heartbeat-${operationId}.json`),
  }
  // A path missing from the request counts as a disagreement too, since `isSamePath` accepts
  // strings only.
  const agrees = Object.entries(paths).every(([name, file]) => isSamePath(request[name], file))
  if (!agrees || path.basename(appPath).toLowerCase() !== trusted.appExe)
    fail('install-helper request path is invalid')
  if (isMac && !(isBundleOf(appPath, appBundle) && isSamePath(request.appBundle, appBundle)))
    fail('install-helper mac app bundle is invalid')

  // Both time limits may come from the request; one that is absent, zero or not a number falls
  // back to its default. `placeFiles` in the client writes neither, so its installs run with the
  // defaults.
  return {
    ...trusted,
    ...paths,
    parentPid,
    parentWaitMs: Number(request.parentWaitMs) || DEFAULT_PARENT_WAIT_MS,
    installTimeoutMs: Number(request.installTimeoutMs) || DEFAULT_INSTALL_TIMEOUT_MS,
    log: (message: string) => appendLine(paths.logPath, message),
  }
}

function isSamePath(given: unknown, expected: string): boolean {
  return typeof given === 'string' && path.resolve(given).toLowerCase() === expected.toLowerCase()
}

/**
 * For /Applications/X.app and /Applications/X.app/Contents/MacOS/X the relative path is
 * Contents/MacOS/X, which passes. The bundle itself gives an empty path and a neighbour one
 * starting with `..`; both are refused.
 */
function isBundleOf(appPath: string, bundle: string): boolean {
  const inside = path.relative(bundle, appPath)
  return /\.app$/i.test(bundle) && !!inside && !inside.startsWith('..') && !path.isAbsolute(inside)
}

/** Whatever happens here, the user gets the client back. */
async function runHelper(job: Job) {
  // Beats begin before the wait for the client, so that a client started meanwhile finds the
  // helper at work.
  const stopHeartbeat = startHeartbeat(job)
  try {
    job.log(`helper start operationId=${job.operationId} parentPid=${job.parentPid}`)
    await writeResult(job, await install(job))
  } finally {
    // Without a result, a fresh heartbeat would make the relaunched client quit again.
    await stopHeartbeat()
    if (job.isMac)
      job.log(`relaunch mac app bundle=${job.appBundle} ok=${await relaunchMacApp(job)}`)
    else job.log(`relaunch app path=${job.appPath} ok=${await relaunchApp(job)}`)
  }
}

/**
 * Beats at once and then every second. The returned function must be awaited: it lets the latest
 * write finish before deleting the file, or that write's rename could bring the heartbeat back.
 * Clearing the timer also lets the process end.
 */
function startHeartbeat({ heartbeatPath, operationId }: Job) {
  let writing: Promise<void>
  const beat = () => {
    const heartbeat = { schemaVersion: 1, operationId, helperPid: process.pid, updatedAt: now() }
    writing = writeJson(heartbeatPath, heartbeat).catch(() => {}) // the next beat tries again
  }
  beat()
  const timer = setInterval(beat, HEARTBEAT_INTERVAL_MS)
  return async () => {
    clearInterval(timer)
    await writing
    await remove(heartbeatPath).catch(() => {}) // the client's clean-up deletes it as well
  }
}

/**
 * Failures of these steps come back as outcomes instead of being thrown, so that `runHelper` can
 * record them. The package is checked after the wait, right before it is used.
 */
async function install(job: Job): Promise<InstallOutcome> {
  if (!(await waitForParentExit(job)))
    return failure('APP_UPDATE_PARENT_ALIVE', 'parent process did not exit in time')
  try {
    await validateInstaller(job)
  } catch (error) {
    return failure('APP_UPDATE_INSTALLER_INVALID', traceOf(error))
  }
  if (job.isMac) {
    job.log(`installing mac bundle ${job.installerPath} -> ${job.appBundle}`)
    return runMacInstall(job).catch(error => failure('APP_UPDATE_MAC_SWAP_FAILED', error))
  }
  job.log(`running installer ${job.installerPath} -UPDATE=1`)
  return runInstaller(job).catch(error => failure('APP_UPDATE_INSTALL_SPAWN_FAILED', error))
}

async function waitForParentExit({ parentPid, parentWaitMs }: Job): Promise<boolean> {
  // A monotonic clock, so that setting the computer's time neither shortens nor lengthens the
  // wait.
  const deadline = performance.now() + parentWaitMs
  while (isAlive(parentPid)) {
    if (performance.now() >= deadline) return false
    await delay(POLL_INTERVAL_MS)
  }
  return true
}

/**
 * Signal 0 only asks whether the process exists. EPERM means that it does but belongs to someone
 * else.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

async function validateInstaller({ installerPath, size, md5 }: Job) {
  // `lstat` doesn't follow links, so a link in the installer's place is refused. The cheap size
  // check spares hashing an incomplete file.
  const stats = fs.lstatSync(installerPath)
  if (!stats.isFile() || stats.size !== size) fail('installer size or file type is invalid')
  const hash = createHash('md5')
  for await (const chunk of fs.createReadStream(installerPath, { highWaterMark: 1 << 20 }))
    hash.update(chunk)
  if (hash.digest('hex') !== md5) fail('installer MD5 is invalid')
}

/** Rejects when the installer cannot be started. */
async function runInstaller({ installerPath, installTimeoutMs }: Job): Promise<InstallOutcome> {
  const installer = spawn(installerPath, ['-UPDATE=1'], { stdio: 'ignore', windowsHide: false })
  let hasTimedOut = false
  const terminate = () => {
    hasTimedOut = true
    installer.kill()
  }
  const timer = setTimeout(terminate, Math.min(installTimeoutMs, MAX_TIMER_MS))
  const exitCode = await exitOf(installer).finally(() => clearTimeout(timer))
  // Comes first because the kill may fail or come too late: an installer that ends with 0 after
  // the limit still counts as timed out.
  if (hasTimedOut) return failure('APP_UPDATE_INSTALL_TIMEOUT', 'installer timed out', exitCode)
  if (exitCode === 0) return SUCCESS
  const message = `installer exited with code ${exitCode}`
  return failure('APP_UPDATE_INSTALL_EXIT_NONZERO', message, exitCode)
}

/** Staged beside the bundle, so that the swap is two renames on one volume. */
async function runMacInstall(job: Job): Promise<InstallOutcome> {
  const staging = path.join(path.dirname(job.appBundle), `.install-staging-${job.operationId}`)
  try {
    // Leftovers of an earlier attempt with the same id would mix with the new files and could
    // spoil the count of bundles.
    await remove(staging)
    fs.mkdirSync(staging, { recursive: true })
    try {
      await runDittoExtract(job.installerPath, staging)
    } catch (error) {
      return failure('APP_UPDATE_MAC_EXTRACT_FAILED', error)
    }
    // Other entries of the archive are ignored. With no bundle or several, the install fails while
    // the old one is still untouched.
    const bundles = fs.readdirSync(staging).filter(name => /\.app$/i.test(name))
    if (bundles.length !== 1) {
      const message = `expected exactly one .app in archive, found ${bundles.length}`
      return failure('APP_UPDATE_MAC_BUNDLE_NOT_FOUND', message)
    }
    await swapBundle(path.join(staging, bundles[0]!), job)
    return SUCCESS
  } finally {
    // Only logged, since an error thrown in `finally` would replace the outcome already reached.
    await remove(staging).catch(error => job.log(`staging folder left: ${messageOf(error)}`))
  }
}

/** Unlike most unpackers, ditto restores a bundle's links, execute permissions and resource forks. */
async function runDittoExtract(archive: string, destination: string) {
  const ditto = spawn('/usr/bin/ditto', ['-x', '-k', archive, destination], { stdio: 'ignore' })
  const exitCode = await exitOf(ditto)
  if (exitCode !== 0) fail(`ditto exited with code ${exitCode}`)
}

/**
 * The old bundle is moved aside, not deleted, until the new one is in place; if that fails, it is
 * moved back and the error passed on. Process id and time keep the backup's name apart from an
 * earlier one left behind.
 */
async function swapBundle(staged: string, { appBundle, log }: Job) {
  const backup = `${appBundle}.backup-${process.pid}-${Date.now()}`
  const hadBundle = fs.existsSync(appBundle)
  if (hadBundle) fs.renameSync(appBundle, backup)
  try {
    await moveInto(staged, appBundle)
  } catch (error) {
    if (hadBundle) {
      // A copy that broke off halfway may lie here, and a folder can't be renamed over one that
      // isn't empty.
      await remove(appBundle).catch(() => {}) // the rename reports what matters
      fs.renameSync(backup, appBundle)
    }
    throw error
  }
  // Another administrator's bundle can be renamed but not emptied. The update is in place all the same.
  await remove(backup).catch(error => log(`backup left: ${messageOf(error)}`))
}

async function moveInto(source: string, target: string) {
  try {
    fs.renameSync(source, target)
  } catch (error) {
    // EXDEV means that the two paths are on different volumes, where only copying works. Links are
    // copied verbatim, or relative ones would be rewritten to point into the staging folder, which
    // is about to go.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    await fs.promises.cp(source, target, { recursive: true, verbatimSymlinks: true })
    await remove(source)
  }
}

async function writeResult(job: Job, { ok, code, exitCode, message }: InstallOutcome) {
  const { operationId, targetVersion } = job
  const state = ok ? 'success' : 'failed'
  // `matchingResult` in the client compares the schema version, id and target version, and ignores
  // a result where one differs.
  const result = { operationId, targetVersion, finishedAt: now(), state, code, exitCode, message }
  await writeJson(job.resultPath, { schemaVersion: 1, ...result })
  const reason = message && ` message=${message}`
  job.log(`result state=${state} exitCode=${exitCode ?? ''} code=${code ?? ''}${reason}`)
}

async function relaunchApp({ appPath }: Job): Promise<boolean> {
  try {
    // Detached, without shared streams and unreferenced below, the client outlives the helper.
    // `once` rejects on an `error` event, so a program that can't be started gives false.
    const client = spawn(appPath, [], { detached: true, stdio: 'ignore', windowsHide: false })
    await once(client, 'spawn')
    client.unref()
    return true
  } catch {
    return false
  }
}

/** Removes the flag that runs this helper: with it the application would start as plain Node.js and end at once. */
async function relaunchMacApp({ appBundle }: Job): Promise<boolean> {
  const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env
  try {
    // `open` ends as soon as it has passed the bundle on, so this doesn't wait for the client to
    // quit.
    return (await exitOf(spawn('open', ['-a', appBundle], { env, stdio: 'ignore' }))) === 0
  } catch {
    return false
  }
}

/** Rejects only when the program never ran: after a failed kill it is still to be waited for. */
function exitOf(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve, reject) => {
    // A child without a process id was never started. The exit code is null when a signal ended
    // the program.
    child.on('exit', resolve).on('error', error => child.pid ?? reject(error))
  })
}

/** Renamed straight over the target, so that the client never finds the file missing. */
async function writeJson(file: string, value: object) {
  const temporary = `${file}.tmp-${process.pid}-${Date.now()}`
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(temporary, JSON.stringify(value, null, 2))
  // Four tries here, with pauses of 20, 40, 60 and 80 ms, then a fifth below whose error reaches
  // the caller. The temporary file is removed either way.
  for (let attempt = 1; attempt < RENAME_ATTEMPTS; attempt++) {
    try {
      return fs.renameSync(temporary, file)
    } catch {
      await delay(attempt * 20) // Windows refuses while a reader or a virus scanner has either file open
    }
  }
  await fs.promises.rename(temporary, file).finally(() => remove(temporary))
}

function appendLine(file: string, message: string) {
  try {
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.appendFileSync(file, `${now()} ${message}\n`)
  } catch {
    // Logging must never change the outcome.
  }
}

function failure(code: string, reason: unknown, exitCode: number | null = null): InstallOutcome {
  return { ok: false, code, exitCode, message: messageOf(reason) }
}

/**
 * Returning `never` lets `required` use it after `||` and still have the type `string`.
 */
function fail(message: string): never {
  throw new Error(message)
}

const now = () => new Date().toISOString()
/**
 * With `force`, a path that doesn't exist is no error, so callers needn't check first.
 */
const remove = (target: string) => fs.promises.rm(target, { recursive: true, force: true })
const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
const traceOf = (error: unknown) => (error instanceof Error && error.stack) || messageOf(error)

void main()
