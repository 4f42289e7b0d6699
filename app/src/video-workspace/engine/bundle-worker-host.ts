/**
 * The engine's side of the process that compiles and renders films, and the messages between the two.
 *
 *     const worker = createBundleWorker({ layout })
 *     await worker.compilePreview({ project, revision, film, scenes, output })
 *     await worker.render({ ..., output }, { signal, onProgress })
 *     await worker.dispose()
 */
import type { ChildProcess } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { VideoRuntimeLayout } from '../runtime-layout'
import type { VideoProject } from '../shared/videoEdit'
import { endGuarded, startGuarded } from './guarded-process'

/** What a bundle is made from. */
export interface FilmSource {
  /** The folder of a snapshot of the project, which nobody writes to while the bundle is built or rendered. */
  project: string
  revision: string
  /** The checked content of `project.json`. */
  film: VideoProject
  /** The module of each scene, by the scene's id and relative to the project. The others get the default scene. */
  scenes: Record<string, string>
}

export interface PreviewRequest extends FilmSource {
  /**
   * Gets `index.html` and `preview.js`; the folder is made. Both expect `font.ttf` (the layout's `font`) beside them
   * and the project's `public` folder at `/public`. Write to a folder of a temporary name and rename it when done.
   */
  output: string
}

export interface RenderRequest extends FilmSource {
  /** The MP4 file. It appears there whole and checked, or not at all; until then `<output>.partial/` lies beside it. */
  output: string
}

export interface RenderResult {
  width: number
  height: number
  fps: number
  frames: number
  /** Of the MP4 file. */
  sha256: string
}

export interface RenderOptions {
  /** Ends the render, its browsers and its ffmpeg, removes its files and then rejects with the signal's reason. */
  signal?: AbortSignal
  /** 0 to 1 */
  onProgress?(progress: number): void
}

export interface BundleWorker {
  /** Rejects with the compiler's message, which names file and line inside the project. */
  compilePreview(request: PreviewRequest): Promise<void>
  /** Needs a layout with the native half. */
  render(request: RenderRequest, options?: RenderOptions): Promise<RenderResult>
  /** Ends the process and all it has started; what still runs rejects. Resolves once everything is gone. */
  dispose(): Promise<void>
}

export interface BundleWorkerOptions {
  layout: VideoRuntimeLayout
  /** The worker's compiled script. */
  script?: string
  /** How long a film may take to compile. */
  limitMs?: number
}

/** To the process. Both carry the layout, so that it needs no start-up message. */
export type WorkerRequest =
  | { id: number; action: 'preview'; layout: VideoRuntimeLayout; request: PreviewRequest }
  | { id: number; action: 'render'; layout: VideoRuntimeLayout; request: RenderRequest }

/** From the process. */
export type WorkerAnswer =
  | { id: number; progress: number }
  | { id: number; result?: RenderResult }
  | { id: number; error: string }

interface Task {
  resolve(result: unknown): void
  reject(error: Error): void
  onProgress?(progress: number): void
}

const IDLE_LIMIT_MS = 300_000
const COMPILE_LIMIT_MS = 120_000
const MEMORY_LIMIT_MIB = 2048

/**
 * The process starts with the first request, and anew when it has ended: after some idle minutes, or by a crash, which
 * ends only what it was doing.
 */
export function createBundleWorker({
  layout,
  script = path.join(__dirname, 'bundle-worker.js'),
  limitMs = COMPILE_LIMIT_MS,
}: BundleWorkerOptions): BundleWorker {
  let child: ChildProcess | undefined
  let ended: Promise<void> = Promise.resolve()
  let idle: NodeJS.Timeout | undefined
  let isDisposed = false
  let lastId = 0
  const tasks = new Map<number, Task>()

  function start(): ChildProcess {
    const limits = { limitMs, limitMib: MEMORY_LIMIT_MIB }
    const env = workerEnvironment(layout)
    const process = startGuarded(script, { ...limits, env, stderr: 'pipe' })
    let complaint = ''
    process.stderr!.setEncoding('utf8').on('data', text => {
      complaint = (complaint + text).slice(-2000)
    })
    process.on('message', (answer: WorkerAnswer) => receive(answer))
    ended = new Promise(resolve => {
      const end = (reason: unknown) => {
        if (child === process) child = undefined
        const error = new Error(
          `The process that compiles films ended (${reason}). This film may take too much time or memory. ${complaint}`,
        )
        for (const task of tasks.values()) task.reject(error)
        tasks.clear()
        resolve()
      }
      process.once('error', end)
      process.once('exit', (code, signal) => end(signal ?? code))
    })
    return process
  }

  function receive(answer: WorkerAnswer) {
    const task = tasks.get(answer.id)
    if ('progress' in answer) return task?.onProgress?.(answer.progress)
    tasks.delete(answer.id)
    if ('error' in answer) task?.reject(new Error(answer.error))
    else task?.resolve(answer.result)
    if (!tasks.size) idle = setTimeout(end, IDLE_LIMIT_MS).unref()
  }

  function end() {
    if (child) endGuarded(child)
  }

  async function ask(
    what:
      | { action: 'preview'; request: PreviewRequest }
      | { action: 'render'; request: RenderRequest },
    { signal, onProgress }: RenderOptions = {},
  ): Promise<unknown> {
    if (child && !child.connected) await ended
    if (isDisposed) throw new Error('The process that compiles films was ended')
    signal?.throwIfAborted()
    clearTimeout(idle)
    child ??= start()
    const worker = child
    const id = ++lastId
    // Ends the whole process: a compiler can't be stopped otherwise, and a process that renders does nothing else.
    const cancel = () => endGuarded(worker)
    signal?.addEventListener('abort', cancel)
    return new Promise<unknown>((resolve, reject) => {
      tasks.set(id, { resolve, reject, onProgress })
      worker.send({ id, layout, ...what }, error => error && reject(error))
    })
      .catch(error => {
        throw signal?.aborted ? signal.reason : error
      })
      .finally(() => signal?.removeEventListener('abort', cancel))
  }

  return {
    async compilePreview(request) {
      await ask({ action: 'preview', request })
    },

    async render(request, options) {
      try {
        return (await ask({ action: 'render', request }, options)) as RenderResult
      } finally {
        // The process removes this folder itself, unless it was killed.
        const leftOver = partialFolder(request.output)
        await fs.promises.rm(leftOver, { recursive: true, force: true, maxRetries: 10 })
      }
    },

    async dispose() {
      isDisposed = true
      end()
      await ended
    },
  }
}

/** Lies beside a compiled page, and lists what each file of the project imports of the others. */
export const IMPORTS_FILE = 'imports.json'
/** Beside it, and tells what each scene is made of. */
export const SCENES_FILE = 'scenes.json'

/** Holds all that a render writes before its film is whole. */
export const partialFolder = (output: string) => `${output}.partial`

function workerEnvironment({ nativeModules }: VideoRuntimeLayout): NodeJS.ProcessEnv {
  if (!nativeModules) return process.env
  const scope = path.join(nativeModules, '@rolldown')
  const folder = path.join(scope, fs.readdirSync(scope).find(name => name.startsWith('binding-'))!)
  const { main } = JSON.parse(fs.readFileSync(path.join(folder, 'package.json'), 'utf8'))
  return { ...process.env, NAPI_RS_NATIVE_LIBRARY_PATH: path.join(folder, main) }
}
