/** Renders films in the background, one for each session. */
import fs from 'node:fs'
import { errorMessage } from '../../../lib/coded-error'
import { untilAborted } from '../../../lib/time-limit'
import { fieldsOf } from '../../../lib/values'
import type { VideoRuntimeLayout } from '../../runtime-layout'
import type { VideoExport } from '../../shared/videoEdit'
import type { createBundleWorker, FilmSource } from '../bundle-worker-host'
import { newOutput, type Output, recordOutput } from './outputs'

export interface RenderRun {
  signal?: AbortSignal
  onProgress?(progress: number): void
  onDependency?(dependency: VideoExport['dependency']): void
}

/** What the core tells of the programs that it gets ready. */
export type PrepareExport = (options: {
  signal: AbortSignal
  onProgress(snapshot: unknown): void
}) => Promise<VideoRuntimeLayout>

export type RenderFilm = (source: FilmSource, output: string, run?: RenderRun) => Promise<string>

interface Job {
  state: VideoExport
  cancel: AbortController
  ended: Promise<unknown>
}

/** The last render of each session. All editors of a project share them: a render outlives the editor that began it. */
export type ExportJobs = Map<string, Job>

export type FilmRenders = ReturnType<typeof createFilmRenders>

/** The renders of all films that were opened under the present login. */
export function createFilmRenders() {
  const films = new Map<string, ExportJobs>()
  return {
    jobsOf(workspace: string): ExportJobs {
      const jobs: ExportJobs = films.get(workspace) ?? new Map()
      films.set(workspace, jobs)
      return jobs
    },

    /** The login has ended. The next one hears nothing of its renders. */
    cancelAll() {
      for (const jobs of films.values()) for (const { cancel } of jobs.values()) cancel.abort()
      films.clear()
    },
  }
}

const BUSY = '正在合成视频，请等待完成或先取消'
const DISK_FULL = '磁盘已满，请清理空间后重新合成'

/** Returns the SHA-256 of the MP4 file. */
export function createRenderer(
  createWorker: typeof createBundleWorker,
  prepare: PrepareExport,
): RenderFilm {
  return async (source, output, { signal = new AbortController().signal, ...run } = {}) => {
    signal.throwIfAborted()
    const layout = await prepare({
      signal,
      onProgress: snapshot => run.onDependency?.(dependencyOf(snapshot)),
    })
    run.onDependency?.(undefined)
    signal.throwIfAborted()
    const worker = createWorker({ layout })
    try {
      const { onProgress } = run
      const { sha256 } = await worker.render({ ...source, output }, { signal, onProgress })
      return sha256
    } finally {
      await worker.dispose()
    }
  }
}

export function createExports(render: RenderFilm, jobs: ExportJobs = new Map()) {
  const begunHere = new Set<Job>()
  let isDisposed = false

  return {
    /** The state of the session's last render. */
    status: (id: string): VideoExport => jobs.get(id)?.state ?? { status: 'idle', progress: 0 },

    /** The render counts as done once `finish` has taken the film. */
    start(
      id: string,
      workspace: string,
      revision: string,
      getSource: () => Promise<FilmSource>,
      finish?: (output: Output) => Promise<void>,
    ): VideoExport {
      const present = jobs.get(id)
      if (present?.state.status === 'rendering') {
        if (present.state.revision === revision && !finish) return present.state
        throw new Error(BUSY)
      }
      if (isDisposed) throw new Error('流光视频编辑器已关闭')
      const cancel = new AbortController()
      const job: Job = {
        state: { status: 'rendering', progress: 0, revision },
        cancel,
        ended: Promise.resolve(),
      }
      jobs.set(id, job)
      begunHere.add(job)
      job.ended = run(job, workspace, revision, getSource, finish)
      return job.state
    },

    /** Resolves once nothing of the render is left. */
    async cancel(id: string) {
      const job = jobs.get(id)
      job?.cancel.abort()
      await job?.ended
    },

    whenEnded,

    async dispose() {
      isDisposed = true
      for (const { cancel } of begunHere) cancel.abort()
      await whenEnded()
    },
  }

  async function whenEnded() {
    await Promise.all(Array.from(begunHere, ({ ended }) => ended))
  }

  async function run(
    job: Job,
    workspace: string,
    revision: string,
    getSource: () => Promise<FilmSource>,
    finish?: (output: Output) => Promise<void>,
  ) {
    const { signal } = job.cancel
    const update = (change: Partial<VideoExport>) => {
      job.state = { ...job.state, ...change }
    }
    let unfinished: string | undefined
    try {
      const source = await untilAborted(getSource(), signal)
      const { outputId, file } = await newOutput(workspace)
      unfinished = file
      const sha256 = await render(source, file, {
        signal,
        onProgress: progress => update({ progress }),
        onDependency: dependency => update({ dependency }),
      })
      const output = await recordOutput(workspace, { outputId, revision, sha256, file })
      unfinished = undefined
      await finish?.(output)
      job.state = { status: 'done', progress: 1, revision, outputId }
    } catch (error) {
      // What another program holds open now is removed later by `tidy`.
      if (unfinished) await fs.promises.rm(unfinished, { force: true }).catch(() => {})
      job.state = signal.aborted
        ? { status: 'cancelled', progress: 0, revision }
        : { status: 'error', progress: 0, revision, error: reasonOf(error) }
    }
  }
}

/** Node.js and ffmpeg each have their own words for a full disk. */
function reasonOf(error: unknown): string {
  const message = errorMessage(error)
  return /ENOSPC|No space left on device/.test(message) ? DISK_FULL : message
}

function dependencyOf(snapshot: unknown): VideoExport['dependency'] {
  const { dependencies } = fieldsOf(snapshot)
  const list = Array.isArray(dependencies) ? dependencies.map(fieldsOf) : []
  const found = list.find(({ id }) => id === 'video-export')
  if (typeof found?.status !== 'string') return
  const { status, downloadedBytes, totalBytes } = found
  return {
    status,
    ...(Number.isSafeInteger(downloadedBytes) && { downloadedBytes: Number(downloadedBytes) }),
    ...(Number.isSafeInteger(totalBytes) && { totalBytes: Number(totalBytes) }),
  }
}
