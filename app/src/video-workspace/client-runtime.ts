/** The engine's runtime as it runs in the client: where its programs lie, and how it takes pictures of a film. */
import path from 'node:path'
import type { App } from 'electron'
import { videoOpenError } from './engine/open-failure'
import type { ExportJobs } from './engine/render/exports'
import type { SelectDestination, VideoRuntime } from './engine/VideoRuntime'
import type { VideoService } from './engine/VideoService'
import type { CaptureVideoFrame } from './frame-capture'

/**
 * These three are types alone and load nothing. The modules are loaded by the `require` calls
 * inside the functions, when they are first needed.
 */
type RuntimeModule = typeof import('./engine/VideoRuntime')
type LayoutModule = typeof import('./runtime-layout')
type ExportModule = typeof import('./export-runtime')

export interface ClientRuntimeOptions {
  app: App
  captureVideoFrame: CaptureVideoFrame
}

export type CreateRuntime = ReturnType<typeof createRuntimeMaker>

export function createRuntimeMaker({ app, captureVideoFrame }: ClientRuntimeOptions) {
  return function createRuntime(
    service: VideoService,
    selectExportDestination?: SelectDestination,
    jobs?: ExportJobs,
  ): VideoRuntime {
    const module: RuntimeModule = require('./engine/VideoRuntime')
    // The paths are resolved while the options are built, so an invalid layout throws before any
    // runtime exists.
    const runtime = module.VideoRuntime(service, {
      ...findPreviewRuntime(app),
      cache: path.join(app.getPath('userData'), 'video-workspace', 'cache'),
      // `runtime` gets its value only when `VideoRuntime` returns, so a picture must not be taken
      // during that call.
      capture: frame => captureVideoFrame(frame, runtime),
      prepareExport: run => prepareExport(app, run),
      selectExportDestination,
      jobs,
    })
    return runtime
  }
}

/**
 * The return type `never` lets callers end a branch with it; the cause travels along in the error.
 */
export function refuseRuntime(cause: unknown): never {
  throw videoOpenError('RUNTIME_INVALID', cause)
}

function findPreviewRuntime(app: App) {
  const { resolveVideoRuntimePaths }: LayoutModule = require('./runtime-layout')
  // Only the resolving is covered. A failure to load the module itself passes on unchanged.
  try {
    return resolveVideoRuntimePaths(app)
  } catch (error) {
    return refuseRuntime(error)
  }
}

/** The programs that render a film come from the core, which may have to download them first. */
async function prepareExport(app: App, options: Parameters<ExportModule['waitForRuntime']>[0]) {
  const { waitForRuntime }: ExportModule = require('./export-runtime')
  const { resolveSplitVideoRuntime, resolveVideoRuntimePaths }: LayoutModule =
    require('./runtime-layout')
  const nativeRoot = await waitForRuntime(options)
  const { modules } = resolveVideoRuntimePaths(app)
  // The folder above the client's own modules is joined with the downloaded root: modules at
  // `/a/b/modules` give `/a/b`.
  return resolveSplitVideoRuntime(path.dirname(modules), nativeRoot)
}
