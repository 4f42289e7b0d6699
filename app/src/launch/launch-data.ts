/**
 * What a later launch sends to the running client when it asks for the lock. Electron itself delivers the arguments
 * re-sorted, with Chromium's own switches between an option and its value.
 */
import { fieldsOf } from '../lib/values'

const MAX_ARGUMENTS = 128

/** A plain start sends its list too: a client that quits passes it on, and Chromium's switches must not go with it. */
export function buildLaunchData(argv: readonly string[]) {
  return argv.length > MAX_ARGUMENTS ? undefined : { launchArgv: [...argv] }
}

/** The arguments to read a later launch by: its own list when it sent a sound one, else the one Electron delivered. */
export function launchArguments(received: string[], data: unknown): string[] {
  const own = fieldsOf(data).launchArgv
  const isSound =
    Array.isArray(own) &&
    own.length <= MAX_ARGUMENTS &&
    own.every(argument => typeof argument === 'string')
  return isSound ? own : received
}
