/**
 * The engine's side of the process that reads films' sources, and the messages between the two. What it was doing fails
 * when a film breaks its limits, and the next request starts it anew.
 */
import type { ChildProcess } from 'node:child_process'
import type { Socket } from 'node:net'
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import type { VideoWriteCapabilities, VideoWriteTarget } from '../shared/videoEdit'
import { startGuarded } from './guarded-process'
import { isSource } from './project/files'
import type { Film } from './project/film'
import type { FilmFolder } from './project/snapshot'
import type { Design, KnownText, Texts } from './source/draft'
import type { MissingEdit } from './source/missing-edits'

/** What the process needs to know of a project. */
export interface SourceProject extends Pick<Film, 'text' | 'modules'> {
  folder: string
  /** Paths and hashes of the sources. */
  files: [name: string, hash: string][]
}

export interface SourceRequests {
  /** Parses the sources ahead of the requests that follow. */
  read(): void
  inspect(target: VideoWriteTarget, known: KnownText): Omit<VideoWriteCapabilities, 'revision'>
  /** Whether the picture surely shows the change of this instance that the project has. */
  isShown(target: VideoWriteTarget): boolean
  /** Returns the new texts of each state of the project: all designs make one, or with `isSteps` each its own. */
  design(designs: Design[], isSteps: boolean): Texts[]
  /** Whether no text has these words any more, and the scene has the ones again that were there before. */
  isTakenBack(sceneId: string, words: string, before: string): boolean
  locate(sourceId: string): SourcePosition | undefined
  /** The changes of which only the picture can tell whether it shows them. */
  maybeMissing(): MissingEdit[]
  /** Paths inside the project. */
  assets(): string[]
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
  const tasks = new Map<number, Task>()

  return {
    async ask<Action extends keyof SourceRequests>(
      { folder, text, modules, hashes }: FilmFolder,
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
        keepAlive(worker)
        worker.send(request, error => error && reject(error))
      })
    },

    dispose() {
      isDisposed = true
      end()
    },
  }

  function start(): ChildProcess {
    const worker = startGuarded(script, { limitMs, limitMib: LIMIT_MIB })
    worker.on('message', (answer: SourceAnswer) => {
      const task = tasks.get(answer.id)
      tasks.delete(answer.id)
      keepAlive(worker)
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
    for (const task of tasks.values()) task.reject(new Error(TOO_COMPLEX))
    tasks.clear()
  }

  /** Without tasks, the worker doesn't keep the client's own process alive. */
  function keepAlive(worker: ChildProcess) {
    for (const handle of [worker, worker.channel, worker.stdin as Socket])
      tasks.size ? handle?.ref() : handle?.unref()
  }
}
