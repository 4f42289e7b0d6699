/**
 * What a film needs to be seen: its compiled preview, single frames, notes with pictures, and MP4 files. May be called
 * with `new`.
 */
import { randomUUID } from 'node:crypto'
import { createLimitedQueue } from '../../lib/limited-queue'
import { untilAborted } from '../../lib/time-limit'
import type { VideoRuntimeLayout } from '../runtime-layout'
import {
  parseVideoAnnotation,
  parseVideoWriteTarget,
  type VideoExport,
  type VideoPreview,
  type VideoProject,
  type VideoRegion,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../shared/videoEdit'
import { type BundleWorker, createBundleWorker } from './bundle-worker-host'
import { previewPolicy } from './content-policy'
import { existingVideoPath } from './entry'
import { framesOf } from './project/film'
import type { FilmFolder } from './project/snapshot'
import { type Build, createBuilds, filesOf, missingIn, scenesOf } from './render/builds'
import {
  createExports,
  createRenderer,
  type ExportJobs,
  type PrepareExport,
  type RenderFilm,
  type RenderRun,
} from './render/exports'
import { type PreparedNote, writeNote } from './render/notes'
import { copyOutput, findOutput, type Output } from './render/outputs'
import { answerFile, notFound } from './render/resource'
import type { Design } from './source/draft'
import type { MissingEdit } from './source/missing-edits'
import { parseDesigns, STALE, type VideoService } from './VideoService'

export interface FrameRequest {
  url: string
  width: number
  height: number
  frame: number
  region?: VideoRegion
  normalizeScale?: boolean
  /** Aborted when nobody needs the picture any more. */
  signal?: AbortSignal
}

export type SelectDestination = (
  title: string,
  options?: { saveOutput?: boolean },
) => Promise<string | undefined>

export interface VideoRuntimeOptions extends VideoRuntimeLayout {
  /** A folder of the client's own. */
  cache: string
  capture(request: FrameRequest): Promise<Uint8Array>
  prepareExport?: PrepareExport
  selectExportDestination?: SelectDestination
  jobs?: ExportJobs
  createWorker?: typeof createBundleWorker
  /** Translates an address of the scheme `orvo-video` for hosts whose pages can't load that scheme. */
  pageAddress?: (address: string) => string
}

export type VideoRuntime = ReturnType<typeof VideoRuntime>

interface Preview {
  build: Build
  /** Set for an editor's page, which may need the build for hours: it is kept until this is called. */
  release?: () => void
}

const TIMELINE = { width: 192, height: 108 }
const EVIDENCE = { width: 1280, height: 720 }
/** The preview ignores a longer list, and would draw the frame without the changes. */
const MAX_DESIGNS_LENGTH = 500_000
const MAX_PREVIEWS = 20
/** Each is drawn by a browser page of its own. */
const PICTURES_AT_ONCE = 4
const LONGEST_NAME = 20
const MOST_NAMED = 3
const TO_GO_ON = '请重新选择后修改，或在修改列表中撤销此项修改，再重新生成'
/** No system opens a longer one. */
const LONGEST_PATH = 32_767
const BUILT = /^\/(index\.html|preview\.js|font\.ttf)$/

export function VideoRuntime(service: VideoService, options: VideoRuntimeOptions) {
  const { createWorker = createBundleWorker, pageAddress = (address: string) => address } = options
  const closing = new AbortController()
  /** Compiles the previews. */
  let worker: BundleWorker | undefined
  const builds = createBuilds({
    cache: options.cache,
    resources: options.resources ?? '',
    modules: options.modules,
    font: options.font ?? '',
    async compile(request) {
      closing.signal.throwIfAborted() // or a new process would outlive the editor
      worker ??= createWorker({ layout: layoutOf(options) })
      return worker.compilePreview(request)
    },
  })
  const renderBuild = createRenderer(createWorker, async run => {
    if (!options.prepareExport) throw new Error('当前环境不支持视频导出')
    return options.prepareExport(run)
  })
  const render: RenderFilm = (source, output, run) =>
    renderBuild(source, output, run).finally(builds.hold(source))
  const exports = createExports(render, options.jobs)
  const renders = new Set<Promise<unknown>>()
  const pictures = createLimitedQueue(PICTURES_AT_ONCE)
  /** What each preview address shows, oldest first. */
  const previews = new Map<string, Preview>()

  const runtime = {
    /** The host may change these at any time. */
    options,

    /** For the scheme `orvo-video`. Serves the page, its script, the font and the film's public files. */
    async resource(url: string, range: string | null = null): Promise<Response> {
      try {
        const { protocol, host, pathname } = new URL(url)
        const build = protocol === 'orvo-video:' ? previews.get(host)?.build : undefined
        if (!build) return notFound()
        const name = decodeURIComponent(pathname)
        if (name.length > LONGEST_PATH) return notFound()
        const root = BUILT.test(name)
          ? build.page
          : name.startsWith('/public/') && build.source.project
        if (!root) return notFound()
        const policy = previewPolicy(pageAddress(`orvo-video://${host}/`), name === '/index.html')
        return await answerFile(await existingVideoPath(root, name.slice(1)), range, policy)
      } catch {
        return notFound() // a malformed address, or no such file
      }
    },

    async preview(id: string): Promise<VideoPreview> {
      const film = await service.snapshot(id)
      const build = await builds.build(film)
      closing.signal.throwIfAborted() // or nobody would release the build
      const url = addressOf(build)
      previews.get(new URL(url).host)!.release ??= builds.hold(build.source)
      return { revision: film.revision, url, madeOf: await scenesOf(build) }
    },

    async build(id: string): Promise<{ fingerprint: string }> {
      const { fingerprint } = await builds.build(await service.snapshot(id))
      return { fingerprint }
    },

    /** Rejects when the film doesn't compile. Returns the texts whose changes the picture doesn't show. */
    async compile(film: FilmFolder): Promise<string[]> {
      const missing = await missingIn(await builds.build(film))
      return missing.map(({ text }) => text)
    },

    /** Names the project's files that one of its modules is made of. */
    filesOf: async (film: FilmFolder, module: string) => filesOf(await builds.build(film), module),

    /** A small picture for the timeline, or a large one as evidence of a note, drawn with changes that aren't written. */
    async thumbnail(
      id: string,
      input: { revision?: unknown; frame?: unknown; purpose?: unknown; designs?: unknown },
    ): Promise<{ image: string }> {
      const { revision, frame, purpose, designs } = input
      if (purpose !== undefined && purpose !== 'annotation') throw new Error('视频画面用途无效')
      const film = await current(id, revision)
      const isFrame = Number.isInteger(frame) && Number(frame) >= 0
      if (!isFrame || Number(frame) >= framesOf(film.project.scenes)) throw new Error('视频帧无效')
      const picture = await runtime.drawFrame(film, {
        frame: Number(frame),
        size: purpose ? fitted(film.project) : TIMELINE,
        designs: designs === undefined ? [] : parseDesigns(designs, false),
      })
      return { image: `data:image/png;base64,${Buffer.from(picture).toString('base64')}` }
    },

    /** As PNG; without a size as large as the film. */
    async drawFrame(
      film: FilmFolder,
      request: {
        frame: number
        region?: VideoRegion
        size?: { width: number; height: number }
        designs?: Design[]
      },
    ): Promise<Uint8Array> {
      const { frame, region, size, designs = [] } = request
      const { width, height } = size ?? film.project
      const text = JSON.stringify(designs)
      if (text.length > MAX_DESIGNS_LENGTH) throw new Error('修改内容过多，无法生成画面')
      const changes = designs.length ? `&localDesigns=${encodeURIComponent(text)}` : ''
      const shape = region ? { region } : { normalizeScale: true }
      const { signal } = closing
      return pictures.run(async () => {
        const url = addressOf(await builds.build(film)) + changes
        signal.throwIfAborted() // the editor was closed while this waited
        return options.capture({ url, width, height, frame, signal, ...shape })
      })
    },

    async annotate(input: unknown): Promise<PreparedNote> {
      const note = parseVideoAnnotation(input)
      const film = await current(note.sessionId, note.revision)
      const workspace = await service.workspaceOf(note.sessionId)
      return writeNote(workspace, film, note, {
        draw: (frame, region) => runtime.drawFrame(film, { frame, region }),
        locate: sourceId => service.locateSource(film, sourceId),
      })
    },

    status: exports.status,

    /** What the editor shows: the render that runs, or a finished film of this revision, whoever made it and when. */
    async exportStatus(id: string): Promise<VideoExport> {
      const job = exports.status(id)
      if (job.status === 'rendering') return job
      const film = await service.snapshot(id).catch(() => undefined) // the next poll asks again
      const output = film && (await findOutput(await service.workspaceOf(id), film.revision))
      return output ? doneWith(output) : job
    },

    /** Starts to render the revision, unless there is a film of it, or it would lack any of the changes. */
    async generate(id: string, revision: unknown, changes: unknown = []): Promise<VideoExport> {
      const film = await current(id, revision)
      const workspace = await service.workspaceOf(id)
      const targets = Array.isArray(changes) ? changes.map(parseVideoWriteTarget) : []
      const getSource = async () => {
        const build = await builds.build(film)
        const missing = (await missingIn(build)).filter(edit =>
          targets.some(target => isChangeOf(edit, target)),
        )
        if (missing.length) throw new Error(missingMessage(missing))
        return build.source
      }
      const output = await findOutput(workspace, film.revision)
      return output ? doneWith(output) : exports.start(id, workspace, film.revision, getSource)
    },

    /** Renders to a place that is chosen first. */
    async export(id: string, revision: unknown): Promise<VideoExport> {
      const film = await current(id, revision)
      const workspace = await service.workspaceOf(id)
      const destination = await options.selectExportDestination?.(film.project.title ?? '')
      if (!destination) return { status: 'cancelled', progress: 0 }
      const existing = await findOutput(workspace, film.revision)
      const save = ({ outputId }: Output) =>
        copyOutput(workspace, film.revision, outputId, destination)
      if (!existing) return exports.start(id, workspace, film.revision, sourceOf(film), save)
      await save(existing)
      return doneWith(existing)
    },

    cancel: exports.cancel,

    /** Copies a finished film to a place that the user picks. */
    async saveOutput(
      id: string,
      revision: unknown,
      outputId: unknown,
      select: SelectDestination | undefined = options.selectExportDestination,
    ): Promise<{ saved: boolean }> {
      const workspace = await service.workspaceOf(id)
      const title = await service.snapshot(id).then(
        ({ project }) => project.title ?? '',
        () => '', // a film can be saved whatever has become of its project
      )
      const destination = await select?.(title, { saveOutput: true })
      if (!destination) return { saved: false }
      await copyOutput(workspace, revision, outputId, destination)
      return { saved: true }
    },

    /** Renders any film to a file; returns its SHA-256. */
    async render(film: FilmFolder, output: string, run: RenderRun = {}): Promise<string> {
      const { signal: closed } = closing
      const signal = run.signal ? AbortSignal.any([run.signal, closed]) : closed
      const task = untilAborted(builds.build(film), signal).then(({ source }) =>
        render(source, output, { ...run, signal }),
      )
      renders.add(task)
      return task.finally(() => renders.delete(task))
    },

    /** The user has closed the editor: the film that he has asked for is still finished. */
    async retire() {
      await exports.whenEnded()
      await runtime.dispose()
    },

    /** Resolves once no process and no unfinished film is left. */
    async dispose() {
      while (previews.size) dropOldest()
      closing.abort()
      await exports.dispose()
      await Promise.allSettled(renders)
      await worker?.dispose()
    },
  }
  return runtime

  async function current(id: string, revision: unknown) {
    const film = await service.snapshot(id)
    if (film.revision !== revision) throw new Error(STALE)
    return film
  }

  function sourceOf(film: FilmFolder) {
    return async () => (await builds.build(film)).source
  }

  function addressOf(build: Build): string {
    const known = [...previews].find(([, shown]) => shown.build.fingerprint === build.fingerprint)
    const [host, preview] = known ?? [randomUUID(), { build }]
    previews.delete(host)
    previews.set(host, preview)
    if (previews.size > MAX_PREVIEWS) dropOldest()
    return `orvo-video://${host}/index.html?revision=${build.revision}`
  }

  function dropOldest() {
    const [host, { release }] = previews.entries().next().value!
    previews.delete(host)
    release?.()
  }
}

const isChangeOf = (edit: MissingEdit, { sceneId, instance }: VideoWriteTarget) =>
  edit.sceneId === sceneId && instance && edit.instance === videoSourceInstanceKey(instance)

function missingMessage(edits: MissingEdit[]): string {
  const names = edits.slice(0, MOST_NAMED).map(({ text }) => `“${text.slice(0, LONGEST_NAME)}”`)
  const count = edits.length > MOST_NAMED ? `等 ${edits.length} 处` : ''
  return `源内容已变化，视频中会缺少对${names.join('、')}${count}的修改。${TO_GO_ON}`
}

function doneWith({ revision, outputId }: Output): VideoExport {
  return { status: 'done', progress: 1, revision, outputId }
}

/** The runtime's layout, without the options that can't be sent to another process. */
function layoutOf(options: VideoRuntimeOptions): VideoRuntimeLayout {
  const {
    resources,
    modules,
    font,
    browserExecutable,
    packaged,
    binariesDirectory,
    nativeModules,
  } = options
  return { resources, modules, font, browserExecutable, packaged, binariesDirectory, nativeModules }
}

/** The film's own proportions, as large as the box allows and no larger than the film. */
function fitted({ width, height }: VideoProject) {
  const scale = Math.min(1, EVIDENCE.width / width, EVIDENCE.height / height)
  return { width: Math.round(width * scale), height: Math.round(height * scale) }
}
