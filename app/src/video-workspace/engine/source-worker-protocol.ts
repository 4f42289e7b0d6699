/**
 * The engine's side of the process that reads films' sources, and the messages between the two.
 *
 * The sources are foreign code, and may be written to take all time and memory there is. So the process has a limit of
 * both. What it was doing fails when it breaks one, and the next request starts it anew.
 */
import { type ChildProcess, fork } from 'node:child_process'
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import type { VideoWriteCapabilities, VideoWriteTarget } from '../shared/videoEdit'
import { isSource } from './project/files'
import type { Film } from './project/film'
import type { ProjectSnapshot } from './project/snapshot'
import type { Design, Texts } from './source/draft'

/** What the process needs to know of a project. */
export interface SourceProject extends Pick<Film, 'text' | 'modules'> {
  folder: string
  /** Paths and hashes of the sources. */
  files: [name: string, hash: string][]
}

export interface SourceRequests {
  /** Gets ready for the requests that follow. */
  read(): void
  inspect(target: VideoWriteTarget): Omit<VideoWriteCapabilities, 'revision'>
  /** Returns the new texts of each state of the project; the designs are one state, or as `isSteps` one each. */
  design(designs: Design[], isSteps: boolean): Texts[]
  locate(sourceId: string): SourcePosition | undefined
}

export interface SourcePosition {
  file: string
  line?: number
  tag: string
}

export interface SourceRequest<Action extends keyof SourceRequests = keyof SourceRequests> {
  id: number
  project: SourceProject
  action: Action
  input: Parameters<SourceRequests[Action]>
}

export type SourceAnswer =
  { id: number; result?: unknown } | { id: number; error: string; code?: string }

export interface SourceWorkerOptions {
  /** The worker's compiled script. */
  script?: string
  limitMs?: number
}

interface Task {
  // biome-ignore lint/suspicious/noExplicitAny: what the process answers to that very request
  resolve(result: any): void
  reject(error: Error): void
}

export type SourceWorker = ReturnType<typeof createSourceWorker>

const TOO_COMPLEX = '视频源码过于复杂，无法直接修改，请使用批注'
const LIMIT_MS = 20_000
const LIMIT_MIB = 1024

export function createSourceWorker({
  script = path.join(__dirname, 'source-worker.js'),
  limitMs = LIMIT_MS,
}: SourceWorkerOptions = {}) {
  let child: ChildProcess | undefined
  let isDisposed = false
  let lastId = 0
  let deadline: NodeJS.Timeout | undefined
  const tasks = new Map<number, Task>()

  return {
    async ask<Action extends keyof SourceRequests>(
      { folder, text, modules, hashes }: ProjectSnapshot,
      action: Action,
      ...input: Parameters<SourceRequests[Action]>
    ): Promise<ReturnType<SourceRequests[Action]>> {
      if (isDisposed) throw new Error('The process that reads films was ended')
      child ??= start()
      const files = [...hashes].filter(([name]) => isSource(name))
      const request = { id: ++lastId, project: { folder, text, modules, files }, action, input }
      const worker = child
      return new Promise((resolve, reject) => {
        tasks.set(request.id, { resolve, reject })
        if (tasks.size === 1) watch(worker) // or a film that keeps asking would never be stopped
        worker.send(request, error => error && reject(error))
      })
    },

    dispose() {
      isDisposed = true
      end()
    },
  }

  function start(): ChildProcess {
    const worker = fork(script, [], {
      env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' }, // Electron's own program then runs the script as Node.js does
      execArgv: [`--max-old-space-size=${LIMIT_MIB}`],
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
    worker.on('message', (answer: SourceAnswer) => {
      const task = tasks.get(answer.id)
      tasks.delete(answer.id)
      watch(worker)
      if (!('error' in answer)) return task?.resolve(answer.result)
      const { error, code } = answer
      task?.reject(code ? codedError(code, error) : new Error(error))
    })
    return worker.once('error', () => end(worker)).once('exit', () => end(worker))
  }

  function end(worker = child) {
    worker?.kill('SIGKILL')
    if (worker !== child) return
    child = undefined
    clearTimeout(deadline)
    for (const task of tasks.values()) task.reject(new Error(TOO_COMPLEX))
    tasks.clear()
  }

  /** The time counts from the last answer. An idle process keeps nobody from ending. */
  function watch(worker: ChildProcess) {
    clearTimeout(deadline)
    const isBusy = tasks.size > 0
    if (isBusy) deadline = setTimeout(() => end(worker), limitMs)
    for (const handle of [worker, worker.channel]) isBusy ? handle?.ref() : handle?.unref()
  }
}
