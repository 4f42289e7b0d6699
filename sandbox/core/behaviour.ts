/** How the sample core misbehaves. A test writes a file into the state directory; the core reads it at every step. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'

export interface Behaviour {
  version?: string
  /** The daemon waits this long before it listens. */
  startDelayMs?: number
  crashAtStart?: boolean
  /** Mute: no answer. Cut: the core dies in the middle of its answer. */
  health?: 'mute' | 'cut'
  /** The status of the preparation requests. */
  prepareStatus?: number
  /** The service commands that fail. */
  refuse?: string[]
  /** The service commands that fail unless they are run elevated. */
  needElevation?: string[]
  /** How far the download of the programs for films has come. A status stays until the behaviour changes. */
  videoRuntime?: {
    status?: string
    errorCode?: string
    /** Mute: no answer. Cut: the connection ends in the middle of it. Noise: no JSON. */
    reply?: 'mute' | 'cut' | 'noise'
    /** Of the deployed programs, when it differs from the client's. */
    frameworkVersion?: string
  }
  /** By task id. Every other task is idle, and owns whichever folder it is asked about. */
  tasks?: Record<string, { isBusy?: boolean; folder?: string }>
}

export const stateDir = path.resolve(
  process.env.ORVODESK_STATE_DIR || path.join(os.homedir(), '.orvodesk'),
)

export function setBehaviour(folder: string, behaviour: Behaviour) {
  writeJson(path.join(folder, 'sample-core.json'), behaviour)
}

/** Says of one task whether an agent works on it, and leaves everything else as it is. */
export function setTaskBusy(folder: string, taskId: string, isBusy: boolean) {
  const behaviour = readBehaviour(folder)
  const tasks = { ...behaviour.tasks, [taskId]: { ...behaviour.tasks?.[taskId], isBusy } }
  keepJson(path.join(folder, 'sample-core.json'), { ...behaviour, tasks })
}

export function readBehaviour(folder = stateDir): Behaviour {
  return readJson(path.join(folder, 'sample-core.json')) ?? {}
}

/** On Windows the executable is Node.js itself, which answers `--version` with its own. */
export function coreVersion(): string {
  const version = readBehaviour().version ?? process.env.SAMPLE_CORE_VERSION
  return version ?? (process.platform === 'win32' ? process.versions.node : '1.0.0')
}

export function readJson<Value>(file: string): Value | undefined {
  return fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : undefined
}

export function writeJson(file: string, value: object) {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(`${file}.new`, JSON.stringify(value), { mode: 0o600 })
  fs.renameSync(`${file}.new`, file)
}

/** On a full disk the sample workspace goes on, and the file stays as it was. */
export function keepJson(file: string, value: object) {
  try {
    writeJson(file, value)
  } catch (error) {
    console.error(`The sample workspace couldn't store ${file}:`, error)
  }
}

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM' // it runs, but not for us to signal
  }
}
