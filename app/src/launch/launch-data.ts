/**
 * Hands a later launch's arguments to the running client as they were typed. Electron itself delivers them
 * re-sorted, with Chromium's own switches between an option and its value.
 */

const MAX_ARGUMENTS = 128

export interface LaunchData {
  launchArgv?: string[]
}

/** What a launch sends along when it asks for the single-instance lock; nothing for a plain start. */
export function buildLaunchData(argv: readonly string[]): LaunchData | undefined {
  const isPlainStart = argv.length < 2
  return isPlainStart || argv.length > MAX_ARGUMENTS ? undefined : { launchArgv: [...argv] }
}

/** The arguments to read a later launch by: its own list when it sent a sound one, else the one Electron delivered. */
export function launchArguments(received: string[], data: unknown): string[] {
  const own = (data as LaunchData | null | undefined)?.launchArgv
  const isSound =
    Array.isArray(own) &&
    own.length <= MAX_ARGUMENTS &&
    own.every(argument => typeof argument === 'string')
  return isSound ? own : received
}
