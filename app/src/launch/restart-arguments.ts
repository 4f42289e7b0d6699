/** The command line with which the client restarts. What the last launch was for has been done, and must not come again. */
import { isOption } from '../lib/command-line'
import { INSTANCE_OPTIONS, OPTIONS } from './options'

/** They describe the client itself, not what a launch is for. */
const LASTING_OPTIONS = [...INSTANCE_OPTIONS, OPTIONS.dockSlot, OPTIONS.jsOverride]
const LAUNCH_OPTIONS = Object.values(OPTIONS).filter(option => !LASTING_OPTIONS.includes(option))

/** Keeps the switches of Electron and Chromium too, and the application's path in a development run. */
export function restartArguments(argv = process.argv, isDevelopment = process.defaultApp) {
  const content = argv.indexOf('--')
  const given = argv.slice(1, content < 0 ? undefined : content)
  const isSwitch = (argument: string) => argument.startsWith('-')
  const application = isDevelopment ? given.findIndex(argument => !isSwitch(argument)) : -1

  return given.filter((argument, index) => {
    if (index === application || LASTING_OPTIONS.includes(given[index - 1] ?? '')) return true
    return isSwitch(argument) && !LAUNCH_OPTIONS.some(option => isOption(argument, option))
  })
}
