/** Puts the checked files of a script override into effect, for the rest of the process. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import threads from 'node:worker_threads'
import type { App } from 'electron'
import type { ResolvePath } from '../foundation/application'
import { type OverrideFile, pathKey } from './manifest'
import { replaceModules } from './module-replacement'

export function installJsOverrideRuntime(app: App, files: readonly OverrideFile[]): ResolvePath {
  const copies = copyToPrivateFolder(files.filter(file => !isMainScript(file)))
  const resolvePath: ResolvePath = filePath => copies.get(pathKey(filePath)) ?? filePath

  const modules = files.filter(file => file.kind === 'main')
  if (files.some(file => file.kind === 'renderer')) replacePageScripts(app, resolvePath)
  replaceModulesOfWorkers(modules)
  replaceModules(modules)
  return resolvePath
}

/** These go through the module loader; everything else is opened by its path. */
function isMainScript({ kind, target }: OverrideFile): boolean {
  return kind === 'main' && /js$/i.test(target)
}

/** The override folder may change while the client runs, so the checked bytes move out of reach. */
function copyToPrivateFolder(files: readonly OverrideFile[]): Map<string, string> {
  const copies = new Map<string, string>()
  if (files.length === 0) return copies
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'orvodesk-override-'))
  process.once('exit', () => {
    try {
      fs.rmSync(folder, { recursive: true, force: true })
    } catch {
      // A page that is still closing may hold a file; the system clears its temporary folder.
    }
  })
  for (const { target, targetPath, content } of files) {
    const copy = path.join(folder, target)
    fs.mkdirSync(path.dirname(copy), { recursive: true })
    fs.writeFileSync(copy, content, { mode: 0o600 })
    copies.set(pathKey(targetPath), copy)
  }
  return copies
}

/** Every worker thread has a module loader of its own, to be prepared before its first script. */
function replaceModulesOfWorkers(modules: readonly OverrideFile[]) {
  threads.setEnvironmentData('js-override', modules)
  const preparation = ['--require', path.join(__dirname, 'runtime.worker.js')]
  class PreparedWorker extends threads.Worker {
    constructor(script: string | URL, options: threads.WorkerOptions = {}) {
      super(script, { ...options, execArgv: [...(options.execArgv ?? []), ...preparation] })
    }
  }
  Object.assign(threads, { Worker: PreparedWorker })
}

/** A page names its scripts relative to itself, so they are replaced when it asks for them. */
function replacePageScripts(app: App, resolvePath: ResolvePath) {
  const direct = { bypassCustomProtocolHandlers: true }
  app.on('session-created', session => {
    session.protocol.handle('file', request => {
      const filePath = fileURLToPath(request.url)
      const copy = resolvePath(filePath)
      return session.fetch(copy === filePath ? request : pathToFileURL(copy).href, direct)
    })
  })
}
