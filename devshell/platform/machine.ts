/** What a played computer remembers. It lies in a folder, so that the test and all processes of the client share it. */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'

export type PlayedPlatform = 'darwin' | 'win32'

/** The system that really runs: `process.platform` may be played. */
export const hostPlatform = process.env.DEVSHELL_PLATFORM ? 'linux' : process.platform

export interface ToolAnswer {
  stdout?: string | Uint8Array
  stderr?: string | Uint8Array
  code?: number
  /** The tool runs until somebody ends it. */
  hang?: boolean
  /** A program of Linux, with its arguments, does the work. */
  run?: string[]
}

export type Machine = ReturnType<typeof openMachine>

export function openMachine(folder = process.env.DEVSHELL_MACHINE!) {
  fs.mkdirSync(folder, { recursive: true })
  const fileOf = (name: string) => path.join(folder, `${name}.json`)
  const callsOf = (tool: string) => path.join(folder, `${tool}.calls`)

  function read<Value>(name: string, initial: Value): Value {
    return fs.existsSync(fileOf(name)) ? JSON.parse(fs.readFileSync(fileOf(name), 'utf8')) : initial
  }

  function write(name: string, value: unknown) {
    const draft = path.join(folder, randomUUID())
    fs.writeFileSync(draft, JSON.stringify(value))
    fs.renameSync(draft, fileOf(name))
  }

  return {
    folder,
    /** A piece of the system's state, such as its registry, as JSON under a name that a stand-in chooses. */
    read,
    write,

    /** The arguments of every start of the tool so far. */
    calls(tool: string): string[][] {
      const text = fs.existsSync(callsOf(tool)) ? fs.readFileSync(callsOf(tool), 'utf8') : ''
      return text.split('\n').flatMap(line => (line ? [JSON.parse(line)] : []))
    },
    noteCall: (tool: string, args: string[]) =>
      fs.appendFileSync(callsOf(tool), `${JSON.stringify(args)}\n`),

    /** From now on the tool answers so, whatever it is asked; null gives it back to its stand-in. */
    forceAnswer: (tool: string, answer: (ToolAnswer & { stdout?: string }) | null) =>
      write(`${tool}.answer`, answer),
    forcedAnswer: (tool: string) => read<ToolAnswer | null>(`${tool}.answer`, null),

    /** The socket behind a named pipe of the played Windows. Like a pipe, it vanishes with its server. */
    pipeAddress(name: string): string {
      const pipe = name.replace(/^\\\\[.?]/, '').toLowerCase()
      return `\0pipe-${createHash('sha256').update(folder).update(pipe).digest('hex')}`
    },
  }
}
