/**
 * One running client for each user-data folder; later launches hand over their arguments and end.
 * The lock is a socket name of the kernel, which vanishes with its holder however that ends. The arguments go through
 * a folder, so that handing over needs no answer from a holder that may be busy.
 */
import { createHash } from 'node:crypto'
import type { EventEmitter } from 'node:events'
import fs from 'node:fs'
import { Server } from 'node:net'
import path from 'node:path'
import { deserialize, serialize } from 'node:v8'
import type { App } from 'electron'
import { gap } from '../unavailable.ts'
import { createAppEvent } from './app-event.ts'
import { getPath } from './app-paths.ts'
import { splitArguments } from './command-line.ts'

// A holder that is just starting or ending has no inbox; the shell gives up on a holder after as long.
const PATIENCE = 20_000

interface Launch {
  argv: string[]
  workingDirectory: string
  additionalData: unknown
}

export function createInstanceLock(events: EventEmitter, whenReady: () => Promise<void>) {
  let lock: Server | undefined
  let inbox: ReturnType<typeof openInbox> | undefined
  events.once('quit', closeInbox) // whoever comes now waits for the end of this client and takes its place

  function closeInbox() {
    inbox?.close()
    inbox = undefined
  }

  return {
    requestSingleInstanceLock(additionalData: unknown = null) {
      if (lock) return true
      const folder = getPath('userData')
      const launch = {
        argv: asReceived(process.argv),
        workingDirectory: process.cwd(),
        additionalData,
      }
      for (const deadline = Date.now() + PATIENCE; Date.now() < deadline; wait(5)) {
        lock = takeLock(folder)
        if (lock) {
          inbox = openInbox(folder, whenReady, ({ argv, workingDirectory, additionalData }) =>
            events.emit(
              'second-instance',
              createAppEvent(),
              argv,
              workingDirectory,
              additionalData,
            ),
          )
          return true
        }
        if (handOver(folder, launch)) return false
      }
      return false
    },

    hasSingleInstanceLock: () => lock !== undefined,

    releaseSingleInstanceLock() {
      closeInbox()
      lock?.close()
      lock = undefined
    },
  } satisfies Partial<App>
}

/** The running client gets the list sorted: switches first, then the engine's own ones, then the plain arguments. */
export function asReceived(argv: readonly string[]): string[] {
  const { switches, plain } = splitArguments(argv)
  const microsecondsSince1601 = (Date.now() + 11_644_473_600_000) * 1000
  return [
    ...argv.slice(0, 1),
    ...switches,
    '--allow-file-access-from-files',
    `--original-process-start-time=${microsecondsSince1601}`,
    ...plain,
  ]
}

function takeLock(folder: string): Server | undefined {
  if (process.platform !== 'linux') throw gap('app.requestSingleInstanceLock outside Linux')
  const server = new Server().unref()
  server.on('error', () => {}) // taken: `listening` says so at once
  server.listen(`\0devshell-${createHash('sha256').update(folder).digest('hex')}`)
  return server.listening ? server : undefined
}

const inboxOf = (folder: string) => path.join(folder, 'Later launches')

function handOver(folder: string, launch: Launch): boolean {
  const file = path.join(inboxOf(folder), `${Date.now()}-${process.pid}`)
  try {
    fs.writeFileSync(`${file}.part`, serialize(launch))
    fs.renameSync(`${file}.part`, `${file}.launch`)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}

function openInbox(
  userData: string,
  whenReady: () => Promise<void>,
  receive: (launch: Launch) => void,
) {
  const folder = inboxOf(userData)
  fs.mkdirSync(folder, { recursive: true })
  let watcher: fs.FSWatcher | undefined
  let closed = false

  whenReady().then(() => {
    if (closed) return
    watcher = fs.watch(folder, deliver).unref()
    deliver()
  })

  function deliver() {
    const waiting = closed ? [] : fs.readdirSync(folder).sort()
    for (const name of waiting) {
      if (closed || !name.endsWith('.launch')) continue
      const file = path.join(folder, name)
      const launch = deserialize(fs.readFileSync(file))
      fs.rmSync(file)
      receive(launch)
    }
  }

  return {
    close() {
      closed = true
      watcher?.close()
      fs.rmSync(folder, { recursive: true, force: true })
    },
  }
}

function wait(milliseconds: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}
