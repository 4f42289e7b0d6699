/** Finds the office runtime, which holds every editor but the plain-text one, and loads it once. */
import fs from 'node:fs'
import path from 'node:path'
import type { App, BrowserWindow, IpcMainInvokeEvent, WebContents } from 'electron'
import { errorMessage } from '../../../lib/coded-error'
import { lazy } from '../../../lib/lazy'
import { formatOf } from '../../formats'
import type { Theme } from '../channels'
import type { HostHooks, OfficeViewHost } from '../contracts'

/**
 * The values are both the folder names of the modules and the keys of runtimePaths. Text and video
 * are absent because the runtime doesn't host them.
 */
export const RUNTIME_MODULES = {
  docx: 'docs',
  xlsx: 'sheets',
  pptx: 'slides',
  markdown: 'markdown',
  pdf: 'pdf',
} as const

export type RuntimeLayout = ReturnType<typeof resolveRuntimeLayout>
export type RuntimePaths = ReturnType<typeof runtimePaths>
export type ThemeResolver = (request: Pick<IpcMainInvokeEvent, 'sender' | 'senderFrame'>) => Theme

/** The exports of the runtime's entry script. */
export interface OfficeRuntime {
  createOfficePreviewHost(win: BrowserWindow, paths: RuntimePaths, hooks: HostHooks): OfficeViewHost
  /** A later call without a resolver keeps the first one. */
  registerPreviewShellIpc?(resolveTheme?: ThemeResolver): void
  orvoSlidesAgent?(page: WebContents): unknown
}

interface RuntimeLoaderOptions {
  layout: RuntimeLayout
  resolveTheme: ThemeResolver
  log: (line: string) => void
}

export function createRuntimeLoader({ layout, resolveTheme, log }: RuntimeLoaderOptions) {
  const paths = runtimePaths(layout)
  /** A load that failed halfway is not tried again. */
  const outcome = lazy((): { runtime?: OfficeRuntime; error?: unknown } => {
    // The error is kept as a value instead of being thrown, so that lazy stores a failure like a
    // success. It is logged once, and loadRuntime throws that same error at every call.
    try {
      const runtime: OfficeRuntime = require(layout.modulePath)
      runtime.registerPreviewShellIpc?.(resolveTheme)
      return { runtime }
    } catch (error) {
      log(`runtime unavailable: ${errorMessage(error)}`)
      return { error }
    }
  })

  return {
    paths,
    // This never starts a load, for callers that have no use for a runtime nobody has needed yet.
    ifLoaded: () => outcome.ifMade()?.runtime,

    loadRuntime(): OfficeRuntime {
      const { runtime, error } = outcome()
      if (!runtime) throw error
      return runtime
    },

    // An unknown extension has no format and gives false, as does plain text.
    canEdit(extension: string): boolean {
      const { kind, cloud } = formatOf(extension) ?? {}
      if (!cloud || !kind || kind === 'text') return false
      // All paths of the module count, so a spreadsheet also needs its sidecar and a PDF its main
      // script.
      const files = [layout.modulePath, ...Object.values(paths[RUNTIME_MODULES[kind]])]
      // The files are checked first, so a missing one gives false without loading the runtime. If
      // all are there, the first call does load it.
      return files.every(file => fs.existsSync(file)) && outcome().runtime !== undefined
    },
  }
}

export type RuntimeLoader = ReturnType<typeof createRuntimeLoader>

/**
 * A packaged app reads from its resources folder. Otherwise the files come from "vendor", with the
 * native ones in a folder per system, such as "darwin-arm64".
 */
export function resolveRuntimeLayout(app: Pick<App, 'isPackaged' | 'getAppPath'>) {
  const parent = app.isPackaged ? process.resourcesPath : path.join(app.getAppPath(), 'vendor')
  const root = path.join(parent, 'office-preview')
  const system = app.isPackaged ? '' : `${process.platform}-${process.arch}`
  return {
    modulePath: path.join(root, 'runtime', 'index.js'),
    modulesRoot: path.join(root, 'modules'),
    nativeRoot: path.join(root, 'native', system),
  }
}

/**
 * Only puts the paths together and doesn't look whether the files exist, which is left to canEdit.
 */
export function runtimePaths({ modulesRoot, nativeRoot }: RuntimeLayout) {
  const pageOf = (module: string) => ({
    preload: path.join(modulesRoot, module, 'preload', 'index.js'),
    renderer: path.join(modulesRoot, module, 'renderer', 'index.html'),
  })
  const withMain = (module: string) => ({
    ...pageOf(module),
    main: path.join(modulesRoot, module, 'main', 'index.js'),
  })
  const sidecar = process.platform === 'win32' ? 'xlsx-sidecar.exe' : 'xlsx-sidecar'
  return {
    docs: pageOf('docs'),
    slides: pageOf('slides'),
    sheets: { ...pageOf('sheets'), sidecar: path.join(nativeRoot, sidecar) },
    pdf: withMain('pdf'),
    markdown: withMain('markdown'),
  }
}
