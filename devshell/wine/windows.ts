/** A Windows for tests of code that calls into it: Wine on Linux, the computer itself on Windows. */
import {
  type ChildProcess,
  execFileSync,
  spawn as spawnProcess,
  spawnSync,
} from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { BUILD_FOLDER } from '../../scripts/build-folder.ts'
import { WINDOWS_COMPILER, WINE, WINE_FOLDER } from './setup.ts'
import { startWine, toWinePath } from './wine.ts'

interface ProgramOptions {
  /** Added to the test's own environment. */
  env?: NodeJS.ProcessEnv
  /** The user's profile folder. */
  home?: string
}

/** What a function gets that runs in Windows' Node.js. */
interface Guest {
  /** A module of the built client, such as "src/lib/values". */
  load<Module>(file: string): Module
  /** Finds the client's packages, koffi among them. */
  require: NodeJS.Require
}

export type Windows = Awaited<ReturnType<typeof startWindows>>

export const hasWindowsCompiler = spawnSync(WINDOWS_COMPILER, ['--version']).status === 0

export async function startWindows() {
  const folder = fs.realpathSync.native(fs.mkdtempSync(path.join(os.tmpdir(), 'windows-')))
  const wine = process.platform === 'win32' ? undefined : await startWine(folder)
  const node = wine ? path.join(WINE_FOLDER, 'node.exe') : process.execPath
  const inWindows = wine ? toWinePath : (text: string) => text

  /** Absolute paths among the arguments and in `env` are translated. */
  function spawn(
    program: string,
    args: string[] = [],
    options: ProgramOptions = {},
    channel = false,
  ) {
    const folders = translated(options.home ? userFolders(options.home) : {})
    const env = { ...process.env, ...wine?.env, ...translated(options.env), ...folders }
    if (wine) Object.assign(env, { DEVSHELL_FOLDERS: JSON.stringify(folders) })
    const command = [program, ...args].map(inWindows)
    return spawnProcess(wine ? WINE : command.shift()!, command, {
      env,
      stdio: ['ignore', 'pipe', 'pipe', channel ? 'ipc' : 'ignore'],
      serialization: 'advanced',
    })
  }

  function translated(env: NodeJS.ProcessEnv = {}) {
    return Object.fromEntries(
      Object.entries(env).map(([name, text]) => [name, text && inWindows(text)]),
    )
  }

  async function exec(program: string, args?: string[], options?: ProgramOptions) {
    const child = spawn(program, args, options)
    const [[code], stdout, stderr] = await Promise.all([
      once(child, 'exit'),
      buffer(child.stdout!).then(String),
      buffer(child.stderr!).then(String),
    ])
    return { code: code as number, stdout, stderr }
  }

  return {
    isWine: !!wine,
    /** For the test's own files; it goes with this Windows. */
    folder,
    node,
    /** The name of one of the test's files inside Windows. */
    path: inWindows,
    spawn: (program: string, args?: string[], options?: ProgramOptions) =>
      spawn(program, args, options),
    exec,

    /** In a Node.js process of its own. The function goes over as text, its argument and result as JSON. */
    async run<Argument, Value>(
      work: (guest: Guest, argument: Argument) => Value,
      argument?: Argument,
      options?: ProgramOptions,
    ): Promise<Awaited<Value>> {
      const script = path.join(folder, `${randomUUID()}.cjs`)
      fs.writeFileSync(
        script,
        guestScript(work, argument, inWindows(path.join(BUILD_FOLDER, 'index.js'))),
      )
      const { code, stdout, stderr } = await exec(node, [script], options)
      if (!fs.existsSync(`${script}.json`))
        throw new Error(`Ended with ${code}:\n${stdout}${stderr}`)
      return JSON.parse(fs.readFileSync(`${script}.json`, 'utf8')).value
    },

    /** Node.js with a channel to the test, for devshell's driver. */
    fork(args: string[], options: ProgramOptions): ChildProcess {
      if (!wine) return spawn(node, args, options, true)
      return wine.drive(env => spawn(node, args, { ...options, env: { ...options.env, ...env } }))
    },

    /** A program or, by its name, a DLL from C source. Returns its path. */
    compile(file: string, source: string, options: string[] = []): string {
      const output = path.resolve(folder, file)
      const kind = output.endsWith('.dll') ? ['-shared'] : []
      execFileSync(WINDOWS_COMPILER, [...kind, '-x', 'c', '-', '-o', output, ...options], {
        input: source,
      })
      return output
    },

    async stop() {
      await wine?.stop()
      await fs.promises.rm(folder, { recursive: true, force: true, maxRetries: 10 })
    },
  }
}

function userFolders(home: string) {
  return {
    USERPROFILE: home,
    APPDATA: path.join(home, 'AppData', 'Roaming'),
    LOCALAPPDATA: path.join(home, 'AppData', 'Local'),
  }
}

function guestScript(work: unknown, argument: unknown, application: string): string {
  return `const inClient = require('node:module').createRequire(${JSON.stringify(application)})
    const guest = { require: inClient, load: file => inClient('./' + file) }
    Promise.resolve((${work})(guest, ${JSON.stringify(argument)})).then(value => {
      require('node:fs').writeFileSync(__filename + '.json', JSON.stringify({ value }))
      process.exit()
    })`
}
