/**
 * What a later launch sends to the running client when it asks for the lock. Electron itself delivers the arguments
 * re-sorted, with Chromium's own switches between an option and its value.
 */
import { fieldsOf } from '../lib/values'

const MAX_ARGUMENTS = 128

/** Undefined for a plain start. */
export function buildLaunchData(argv: readonly string[]) {
  const isPlainStart = argv.length < 2
  return isPlainStart || argv.length > MAX_ARGUMENTS ? undefined : { launchArgv: [...argv] }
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
