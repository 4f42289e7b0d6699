/** The switches of the client's own start and those it adds; Chromium is started with all of them. */
import type { CommandLine } from 'electron'
import { shellObject } from '../shell-object.ts'

/** Skips the program itself. What follows a lone "--" is never a switch. */
export function splitArguments(argv: readonly string[]): { switches: string[]; plain: string[] } {
  const [, ...rest] = argv
  const terminator = rest.indexOf('--')
  const isSwitch = (argument: string, index: number) =>
    /^-(?!-?$)/.test(argument) && (terminator < 0 || index < terminator)
  return {
    switches: rest.filter(isSwitch),
    plain: rest.filter((argument, index) => !isSwitch(argument, index)),
  }
}

/** `DEVSHELL_SWITCHES`, a JSON list, also reaches a client that another client starts with arguments of its own. */
const switches: string[] = [
  ...JSON.parse(process.env.DEVSHELL_SWITCHES ?? '[]'),
  ...splitArguments(process.argv).switches.filter(text => text.startsWith('--')),
]

const nameOf = (text: string) => text.slice(2).split('=', 1)[0]

export const commandLine = shellObject<CommandLine>('app.commandLine', {
  appendSwitch(name, value) {
    switches.push(value ? `--${name}=${value}` : `--${name}`)
  },
  hasSwitch: name => switches.some(text => nameOf(text) === name),
  getSwitchValue(name) {
    const found = switches.findLast(text => nameOf(text) === name)
    return found?.slice(name.length + 3) ?? ''
  },
})

export const chromiumSwitches: readonly string[] = switches
