/**
 * What a system tool's stand-in is. It decides its answer inside the calling process, which is quick; a small real
 * process then gives that answer, so that streams, exit codes, time limits and kills work as they do with the tool.
 */
import { type Machine, openMachine, type ToolAnswer } from './machine.ts'

export type Tool = (args: string[], machine: Machine) => ToolAnswer

const PRINT = 'printf "$1"; printf "$2" >&2; exit "$3"'

/** The program and arguments to run in the tool's place. */
export function commandFor(name: string, tool: Tool, args: string[]): string[] {
  const machine = openMachine()
  machine.noteCall(name, args)
  const answer = machine.forcedAnswer(name) ?? tool(args, machine)
  const { stdout = '', stderr = '', code = 0, hang, run } = answer
  if (hang) return ['/bin/sleep', '600']
  return run ?? ['/bin/sh', '-c', PRINT, name, escaped(stdout), escaped(stderr), String(code)]
}

/** As a format of printf, so that any byte survives being an argument. */
function escaped(output: string | Uint8Array): string {
  return Buffer.from(output)
    .toString('latin1')
    .replace(/[^\w ]/g, byte => `\\${byte.charCodeAt(0).toString(8).padStart(3, '0')}`)
}
