/** Starts a client in devshell for a test and steers it: a function sent there runs in its main process. */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import type { DrivenElectron } from './control.ts'
import type { PlayedPlatform } from './platform/machine.ts'
import type { Windows } from './wine/windows.ts'

const REGISTER = path.join(import.meta.dirname, 'register.cjs')

export interface ClientOptions {
  args?: string[]
  /** The home folder, and with it all that the client keeps. */
  home: string
  env?: NodeJS.ProcessEnv
  /** The system that the client believes it runs on; without one it is Linux. */
  platform?: PlayedPlatform
  /** The client runs in this Windows, and nothing is played. */
  windows?: Windows
}

export interface Client {
  process: ChildProcess
  /** Everything that the client has written so far. */
  output(): string
  /** Waits until the client has written it. */
  written(text: string): Promise<void>
  /** The exit code, or the name of the signal that ended the client. */
  ended: Promise<number | string>
  /** Ends it without asking anybody, and its browser with it. */
  stop(): Promise<void>
  /** The function goes over as text: it may use its two arguments and what is global, nothing else. */
  evaluate<Argument, Value>(
    run: string | ((electron: DrivenElectron, argument: Argument) => Value),
    argument?: Argument,
  ): Promise<Awaited<Value>>
}

export function startClient(script: string, options: ClientOptions): Client {
  const child = forkClient(script, options)
  const answers = new Map<number, PromiseWithResolvers<never>>()
  let lastId = 0
  let output = ''
  for (const stream of [child.stdout!, child.stderr!])
    stream.setEncoding('utf8').on('data', text => {
      output += text
      child.emit('output')
    })

  child.on('message', ({ id, value, error }: { id: number; value: never; error?: string }) => {
    if (error === undefined) answers.get(id)?.resolve(value)
    else answers.get(id)?.reject(new Error(error))
    answers.delete(id)
  })

  // The client may have started a program anew, which holds these streams open as long as it lives.
  const ended = Promise.all([
    once(child, 'exit'),
    once(child.stdout!, 'close'),
    once(child.stderr!, 'close'),
  ]).then(([[code, signal]]) => {
    for (const { reject } of answers.values()) reject(new Error(`The client ended:\n${output}`))
    return code ?? signal
  })

  const evaluate: Client['evaluate'] = (run, argument) => {
    const id = ++lastId
    const answer = Promise.withResolvers<never>()
    answers.set(id, answer)
    child.send({ id, code: run.toString(), argument }, error => error && answer.reject(error))
    return answer.promise
  }

  return {
    process: child,
    ended,
    async stop() {
      const deadline = setTimeout(() => child.kill('SIGKILL'), 5000)
      if (child.connected) evaluate(({ app }) => app.exit()).catch(() => {})
      await ended
      clearTimeout(deadline)
    },
    output: () => output,
    async written(text) {
      while (!output.includes(text)) {
        const next = once(child, 'output')
        const more = await Promise.race([next, ended.then(() => undefined)])
        if (!more && !output.includes(text)) throw new Error(`Not written: ${text}\n${output}`)
      }
    },
    evaluate,
  }
}

function forkClient(
  script: string,
  { args = [], home, platform, windows, ...options }: ClientOptions,
) {
  const execArgv = ['--require', REGISTER]
  const env = { HOME: home, XDG_CONFIG_HOME: '', DEVSHELL_HEADLESS: '1', ...options.env }
  if (windows) return windows.fork([...execArgv, script, ...args], { home, env })
  return fork(script, args, {
    execArgv,
    env: { ...process.env, DEVSHELL_PLATFORM: platform, ...env },
    serialization: 'advanced',
    silent: true,
  })
}
