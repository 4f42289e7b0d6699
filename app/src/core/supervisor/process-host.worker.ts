/** The process host's thread. It has at most one core as its child, and does whatever may block. */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import { parentPort } from 'node:worker_threads'
import { fieldsOf } from '../../lib/values'
import type { HostReply, HostRequest, Numbered, ProcessHostMessage } from './process-host-messages'
import { readProcessStartTime } from './process-start-time'
import { hasExited, terminatePid, terminateProcessTree } from './process-stop'

/**
 * Also applies when the request gives 0.
 */
const VERSION_TIMEOUT_MS = 15_000
/**
 * Output beyond this makes execFile end the program and reject.
 */
const MAX_VERSION_BYTES = 65_536

type RequestOf<Type> = Extract<HostRequest, { type: Type }>

/**
 * Keyed by the request's type. The failure code is used only when the error brings none of its
 * own.
 */
const SERVICES = {
  spawn: { serve: spawnChild, failure: 'SPAWN_ERROR' },
  'probe-version': { serve: probeVersion, failure: 'VERSION_PROBE_FAILED' },
  'start-time': { serve: readStartTime, failure: 'START_TIME_FAILED' },
  terminate: { serve: terminate, failure: 'TERMINATE_FAILED' },
}

/**
 * Set as soon as a start is tried, so after a failed one it holds a child without a pid.
 */
let owned: ChildProcess | null = null

// Requests can overlap, because the handler awaits each service; the requestId matches a reply to
// its request whatever the order. A message of unknown type gets no reply.
parentPort?.on('message', async (request: Numbered<HostRequest>) => {
  if (!Object.hasOwn(SERVICES, String(fieldsOf(request).type))) return
  const { serve, failure } = SERVICES[request.type]
  // The services are async, so even a synchronous throw inside one arrives here as a rejection and
  // is answered.
  const reply = await serve(request as never).catch(
    (error): HostReply => ({
      type: 'error',
      code: error.code || failure,
      message: error.message || String(error.stderr ?? ''),
    }),
  )
  post({ ...reply, requestId: request.requestId })
})

function post(message: ProcessHostMessage) {
  parentPort?.postMessage(message)
}

async function spawnChild({ file, args, options }: RequestOf<'spawn'>): Promise<HostReply> {
  // A child without a pid never started and one that has exited is done, so neither blocks a new
  // start.
  if (owned?.pid && !hasExited(owned))
    return { type: 'error', message: 'process host already owns a child' }
  const child = spawn(file, args, options)
  owned = child
  // An error event before the spawn event makes this reject, so a missing program is answered with
  // ENOENT.
  await once(child, 'spawn')

  const pid = child.pid!
  // Attached right after the spawn event: waiting for anything else first could let the exit pass
  // unheard. Decoding here keeps a character that is split between two chunks whole.
  for (const type of ['stdout', 'stderr'] as const)
    child[type]?.setEncoding('utf8').on('data', chunk => post({ type, pid, chunk }))
  child.on('error', ({ code, message }: NodeJS.ErrnoException) =>
    post({ type: 'child-error', pid, code, message }),
  )
  child.on('exit', (code, signal) => {
    // By now a newer child may have taken the place, and that one must stay owned.
    if (owned === child) owned = null
    post({ type: 'exit', pid, code, signal })
  })
  return { type: 'spawned', pid }
}

async function probeVersion(request: RequestOf<'probe-version'>): Promise<HostReply> {
  const { file, cwd, env, timeoutMs } = request
  const { stdout, stderr } = await promisify(execFile)(file, ['--version'], {
    cwd,
    env,
    windowsHide: true,
    timeout: timeoutMs || VERSION_TIMEOUT_MS,
    killSignal: 'SIGKILL', // the caller has no time limit of its own
    maxBuffer: MAX_VERSION_BYTES,
  })
  // Some programs print their version to stderr; that output counts only when stdout is empty.
  return { type: 'version', output: (stdout || stderr).trim() }
}

async function readStartTime({ pid, platform }: RequestOf<'start-time'>): Promise<HostReply> {
  return { type: 'started-at', startTime: await readProcessStartTime(pid, platform) }
}

/**
 * The thread's own child is ended by way of its exit event. For any other pid the start time is
 * compared first, and the end is found by polling.
 */
async function terminate(request: RequestOf<'terminate'>): Promise<HostReply> {
  const { pid, platform, graceMs } = request
  if (owned?.pid === pid) await terminateProcessTree(owned, { platform, graceMs })
  else if (!(await isReused(request))) await terminatePid(pid, { platform, graceMs })
  return { type: 'terminated', pid }
}

/**
 * Says yes only on proof: both start times are known and differ. Without a startTime in the
 * request, or if the current one can't be read, the pid counts as the same process.
 */
async function isReused({ pid, platform, startTime }: RequestOf<'terminate'>): Promise<boolean> {
  const current = startTime ? await readProcessStartTime(pid, platform) : null
  return current !== null && current !== startTime
}
