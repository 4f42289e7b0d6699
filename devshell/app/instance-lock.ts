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
import { hostPlatform } from '../platform/machine.ts'
import { gap, tell } from '../shell-object.ts'
import { getPath } from './app-paths.ts'
import { splitArguments } from './command-line.ts'

// A holder that is just starting or ending has no inbox; Electron waits as long for it.
const PATIENCE = 20_000

interface Launch {
  argv: string[]
  workingDirectory: string
  additionalData: unknown
}

export function createInstanceLock(events: EventEmitter, whenReady: () => Promise<void>) {
  let release: (() => void) | undefined

  return {
    requestSingleInstanceLock(additionalData: unknown = null): boolean {
      if (release) return true
      const folder = getPath('userData')
      const inbox = path.join(folder, 'Later launches')
      const argv = asReceived(process.argv)
      const launch = { argv, workingDirectory: process.cwd(), additionalData }
      for (const deadline = Date.now() + PATIENCE; Date.now() < deadline; wait(5)) {
        release = takeLock(folder)
        if (release) receiveLaunches(inbox)
        if (release || handOver(inbox, launch)) break
      }
      return !!release
    },

    hasSingleInstanceLock: () => !!release,

    releaseSingleInstanceLock() {
      if (!release) return
      removeInbox(path.join(getPath('userData'), 'Later launches'))
      release()
      release = undefined
    },
  }

  function receiveLaunches(inbox: string) {
    fs.mkdirSync(inbox, { recursive: true })
    // Whoever comes later waits for the end of this client and takes its place.
    events.once('quit', () => release && removeInbox(inbox))
    // The process itself may live on, as long as the system holds up one of its reads or writes.
    process.once('exit', () => release?.())

    const receive = () => {
      for (const { argv, workingDirectory, additionalData } of takeLaunches(inbox))
        tell(events, 'second-instance', argv, workingDirectory, additionalData)
    }
    whenReady().then(() => {
      if (!release || !fs.existsSync(inbox)) return // the client is ending already
      fs.watch(inbox, receive)
      receive()
    })
  }
}

/** The running client gets the list sorted: switches first, then those that Chromium adds, then the plain arguments. */
function asReceived(argv: readonly string[]): string[] {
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

function removeInbox(inbox: string) {
  fs.rmSync(inbox, { recursive: true, force: true })
}

/** Returns how to give it back; otherwise it is kept until this process ends. */
function takeLock(folder: string): (() => void) | undefined {
  if (hostPlatform === 'win32') return holdLockFile(folder)
  if (hostPlatform !== 'linux') throw gap('app.requestSingleInstanceLock on a real Mac')
  const server = new Server().unref()
  server.on('error', () => {}) // taken: `listening` says so at once
  server.listen(`\0devshell-${createHash('sha256').update(folder).digest('hex')}`)
  return server.listening ? () => void server.close() : undefined
}

/** Windows lets one process alone hold a file open. */
function holdLockFile(folder: string): (() => void) | undefined {
  const UNSHARED = 0x10000000
  fs.mkdirSync(folder, { recursive: true })
  try {
    const file = fs.openSync(path.join(folder, 'lockfile'), fs.constants.O_CREAT | UNSHARED)
    return () => fs.closeSync(file)
  } catch {
    return // another client holds it
  }
}

function handOver(inbox: string, launch: Launch): boolean {
  const file = path.join(inbox, `${Date.now()}-${process.pid}`)
  try {
    fs.writeFileSync(`${file}.part`, serialize(launch))
    fs.renameSync(`${file}.part`, `${file}.launch`)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
    throw error
  }
}

function takeLaunches(inbox: string): Launch[] {
  const names = fs.existsSync(inbox) ? fs.readdirSync(inbox).sort() : []
  return names
    .filter(name => name.endsWith('.launch'))
    .map(name => {
      const file = path.join(inbox, name)
      const launch = deserialize(fs.readFileSync(file))
      fs.rmSync(file)
      return launch
    })
}

function wait(milliseconds: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds)
}
