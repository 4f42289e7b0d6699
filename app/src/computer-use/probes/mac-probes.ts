/** Read-only questions to macOS about a running application, through the Objective-C runtime. */
import { publicErrorCode } from '../../lib/coded-error'
import { nativeFunction } from '../../lib/native-function'
import { type AppEntry, isPid, type ProcessState } from './states'

const OBJC = '/usr/lib/libobjc.A.dylib'
const APPKIT = '/System/Library/Frameworks/AppKit.framework/AppKit'

type Id = number | bigint
/** Looked up through AppKit, whose loading registers the class. */
const getClass = nativeFunction<[string], Id>('uintptr_t objc_getClass(const char *)')
/**
 * The runtime gives the same selector for the same name, so repeated lookups are harmless.
 */
const selector = nativeFunction<[string], Id>('uintptr_t sel_registerName(const char *)')
/**
 * The token returned here has to go to `popPool`, which releases everything autoreleased since.
 */
const pushPool = nativeFunction<[], Id>('uintptr_t objc_autoreleasePoolPush()')
const popPool = nativeFunction<[Id], void>('void objc_autoreleasePoolPop(uintptr_t)')
const sendWithPid = nativeFunction<[Id, Id, number], Id>(
  'uintptr_t objc_msgSend(uintptr_t, uintptr_t, int32_t)',
)
/**
 * The declared result must match what the method really returns: a double, for example, comes back
 * in a floating-point register, and read as an integer it would be garbage.
 */
const getObject = getter<Id>('uintptr_t')
const getInteger = getter<number>('int32_t')
const getBoolean = getter<boolean>('bool')
const getDouble = getter<number>('double')
const getUtf8 = getter<string | null>('const char *')

/**
 * Gives undefined on another platform, for an invalid pid, when macOS knows no such application
 * and when a native call throws. The limit 2 ** 31 - 1 is the largest pid that fits the `int32_t`
 * of the message.
 */
export function getMacRunningApplication(pid: number): AppEntry | undefined {
  if (process.platform !== 'darwin' || !isPid(pid, 2 ** 31 - 1)) return
  try {
    const applications = getClass(APPKIT, 'NSRunningApplication')
    if (!applications) return
    // The objects fetched below may be autoreleased, so they must not be used after the pool is
    // popped. `describe` therefore runs inside it and returns plain values only.
    const pool = pushPool(OBJC)
    try {
      const application = sendWithPid(
        OBJC,
        applications,
        selector(OBJC, 'runningApplicationWithProcessIdentifier:'),
        pid,
      )
      // A nil application ends here, and so does one that no longer reports the pid that was asked
      // for.
      return application && getInteger(application, 'processIdentifier') === pid
        ? describe(application, pid)
        : undefined
    } finally {
      popPool(OBJC, pool)
    }
  } catch {
    return // undecided, which no caller takes for "gone"
  }
}

/**
 * Only ESRCH proves an exit. Any other error, such as EPERM for a process of another user, leaves
 * the state unknown.
 */
export function getMacProcessState(pid: number): ProcessState {
  const unknown = { status: 'unknown', pid } as const
  if (!isPid(pid, 2 ** 31 - 1)) return unknown
  try {
    // Signal 0 delivers nothing and merely tests whether the process exists.
    process.kill(pid, 0)
  } catch (error) {
    return publicErrorCode(error, '') === 'ESRCH' ? { status: 'exited', pid } : unknown
  }
  const {
    running,
    bundle_id,
    launch_path,
    launched_at = null,
  } = getMacRunningApplication(pid) ?? {}
  // A living process without a bundle, such as a command-line tool, ends here as unknown, because
  // no identity can be formed for it.
  if (!running || !bundle_id || !launch_path) return unknown
  // Tells apart two processes that received the same pid one after the other. A launch at
  // 1700000000.25 gives "1700000000.25"; the comparison with null keeps a time of 0 valid.
  const startToken = launched_at === null ? null : String(launched_at)
  return {
    status: 'running',
    pid,
    identity: JSON.stringify([bundle_id, launch_path]),
    startToken,
    startTime: launched_at,
  }
}

function describe(application: Id, pid: number): AppEntry {
  const text = (string: Id) => (string ? getUtf8(string, 'UTF8String') : null)
  const bundleUrl = getObject(application, 'bundleURL')
  const launchDate = getObject(application, 'launchDate')
  // NaN stands for a missing launch date and turns into null below.
  const launchedAt = launchDate ? getDouble(launchDate, 'timeIntervalSince1970') : Number.NaN
  return {
    pid,
    bundle_id: text(getObject(application, 'bundleIdentifier')),
    launch_path: text(bundleUrl && getObject(bundleUrl, 'path')),
    running: !getBoolean(application, 'isTerminated'),
    active: getBoolean(application, 'isActive'),
    launched_at: Number.isFinite(launchedAt) ? launchedAt : null,
  }
}

/** `objc_msgSend` has to be declared once for each type of result. */
function getter<Result>(type: string) {
  // Every getter binds the same symbol anew with its own result type, for methods that take no
  // arguments.
  const send = nativeFunction<[Id, Id], Result>(`${type} objc_msgSend(uintptr_t, uintptr_t)`)
  return (receiver: Id, name: string) => send(OBJC, receiver, selector(OBJC, name))
}
