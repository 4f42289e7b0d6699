/** The switches of the client's own start and those it adds; Chromium is started with all of them. */
import type { CommandLine } from 'electron'
import { withClearGaps } from '../unavailable.ts'

export function isSwitch(argument: string): boolean {
  return argument.startsWith('-') && argument !== '-' && argument !== '--'
}

/** The program itself left out; what follows a lone "--" is never a switch. */
export function splitArguments(argv: readonly string[]): { switches: string[]; plain: string[] } {
  const [, ...rest] = argv
  const terminator = rest.indexOf('--')
  const mayBeSwitch = (index: number) => terminator < 0 || index < terminator
  const isOne = rest.map((argument, index) => mayBeSwitch(index) && isSwitch(argument))
  return {
    switches: rest.filter((_, index) => isOne[index]),
    plain: rest.filter((_, index) => !isOne[index]),
  }
}

const switches = splitArguments(process.argv).switches.filter(text => text.startsWith('--'))

const nameOf = (text: string) => text.slice(2).split('=', 1)[0]!

export const commandLine = withClearGaps('app.commandLine', {
  appendSwitch(name: string, value?: string) {
    switches.push(value ? `--${name}=${value}` : `--${name}`)
  },
  hasSwitch: name => switches.some(text => nameOf(text) === name),
  getSwitchValue(name) {
    const found = switches.findLast(text => nameOf(text) === name)
    return found?.slice(name.length + 3) ?? ''
  },
  removeSwitch(name) {
    switches.splice(0, Infinity, ...switches.filter(text => nameOf(text) !== name))
  },
} satisfies Partial<CommandLine>)

export function chromiumSwitches(): string[] {
  return [...switches]
}
