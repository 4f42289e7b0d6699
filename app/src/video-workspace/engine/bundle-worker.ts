/** The process that compiles films and renders them. It ends with the connection to the process that started it. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { pathToFileURL } from 'node:url'
import { briefMessage, errorMessage } from '../../lib/coded-error'
import { lazy } from '../../lib/lazy'
import { untilAborted } from '../../lib/time-limit'
import type { VideoRuntimeLayout } from '../runtime-layout'
import { animationsIn } from './animations'
import {
  type FilmSource,
  IMPORTS_FILE,
  type PreviewRequest,
  partialFolder,
  type RenderRequest,
  type RenderResult,
  SCENES_FILE,
  type WorkerAnswer,
  type WorkerRequest,
} from './bundle-worker-host'
import { EXPORT_POLICY } from './content-policy'
import { startGuard } from './process-guard'
import { isSource } from './project/files'
import { instrument, SOURCE_MODULE } from './source/instrument'
import { type Imports, madeOf } from './source/made-of'
import {
  addNestings,
  type MissingEdit,
  missingEdits,
  type Nestings,
  textsLeft,
} from './source/missing-edits'
import { filesBehind, type SourceFile, tryReadSource } from './source/sources'
import type { Code } from './source/trace'

/** What is used of lattice, which comes with the runtime and not with the client's own packages. */
interface Bundler {
  bundleForPreview(options: object): Promise<void>
  bundleForExport(options: object): Promise<void>
}
interface Renderer {
  render(options: object): Promise<void>
}

/**
 * A preview's content policy comes as a header of each answer. Its font is asked for together with the script: the browser
 * itself would ask only once the script has drawn a text.
 */
const HEADS = {
  preview: '<link rel="preload" href="font.ttf" as="font" crossorigin>',
  render: `<meta http-equiv="Content-Security-Policy" content="${EXPORT_POLICY}">`,
}

/**
 * CSS animations follow no frame clock. Without `crossorigin` the errors of a preview's script would have no text. The
 * missing changes are left out, and the preview reports them.
 */
const pageOf = (
  entry: keyof typeof HEADS,
  missing: MissingEdit[],
  left: string[],
) => `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
${HEADS[entry]}
<style>
@font-face { font-family: OrvoVideoSans; src: url(font.ttf) }
html, body { height: 100%; margin: 0; overflow: hidden }
*, ::before, ::after { animation: none !important; transition: none !important }
</style>
<div id="root" data-missing-edits="${listOf(missing)}" data-texts-left="${listOf(left)}"></div>
<script crossorigin src="${entry}.js"></script>
`

const listOf = (all: unknown[]) => encodeURIComponent(JSON.stringify(all))

const guard = startGuard()
const ending = new AbortController()
/** How many renders run. Each removes its files before the process ends. */
let renders = 0

process.on('message', run)
process.on('disconnect', () => {
  ending.abort()
  if (!renders) process.exit()
})

async function run({ id, layout, ...task }: WorkerRequest) {
  try {
    if (task.action === 'preview') {
      await compilePreview(layout, task.request)
      answer({ id })
    } else answer({ id, result: await render(layout, task.request, id) })
  } catch (error) {
    answer({ id, error: briefMessage(error) })
  }
}

function answer(message: WorkerAnswer) {
  // The client may end at any moment, and then nobody waits for the answer.
  if (process.connected) process.send!(message, () => {})
}

async function compilePreview(layout: VideoRuntimeLayout, request: PreviewRequest) {
  const { bundleForPreview }: Bundler = await load(layout, '@lattice/bundler')
  const compiled = compile(bundleForPreview, layout, request, request.output, 'preview')
  await compiled.finally(guard.begin({ isForeign: true }))
}

async function render(
  layout: VideoRuntimeLayout,
  request: RenderRequest,
  id: number,
): Promise<RenderResult> {
  const { bundleForExport }: Bundler = await load(layout, '@lattice/bundler')
  const renderer: Renderer = await load(layout, '@lattice/renderer')
  const { film, project, output } = request
  const { width, height, fps } = film
  const frames = film.scenes.reduce((sum, { durationFrames }) => sum + durationFrames, 0)
  const scratch = partialFolder(output)
  const bundle = path.join(scratch, 'bundle')
  const { signal } = ending
  const finish = guard.begin({ leftover: scratch })
  renders++
  try {
    const compiled = compile(bundleForExport, layout, request, bundle, 'render')
    // The compiler can't be stopped. A cancelled render therefore ends this process, and the compiler with it.
    await untilAborted(compiled.finally(guard.begin({ isForeign: true })), signal)
    await renderer.render({
      signal,
      onProgress: (progress: number) => answer({ id, progress }),
      size: { width, height, fps, frames },
      bundle,
      assets: path.join(project, 'public'),
      font: layout.font,
      output,
      scratch,
      browser: layout.browserExecutable,
      withoutSandbox: layout.withoutSandbox,
      compositor: layout.binariesDirectory ?? compositorOf(layout),
    })
    return { width, height, fps, frames, sha256: await hashOf(output) }
  } finally {
    await fs.promises.rm(scratch, { recursive: true, force: true, maxRetries: 10 })
    finish()
    renders--
    if (signal.aborted && !renders) process.exit()
  }
}

async function compile(
  bundle: Bundler['bundleForPreview'],
  layout: VideoRuntimeLayout,
  { project, revision, film, scenes }: FilmSource,
  output: string,
  entry: 'preview' | 'render',
) {
  const template = (name: string) => JSON.stringify(path.join(layout.resources!, name))
  const nestings: Nestings = new Map()
  const imports = new Map<string, Set<string>>()
  await fs.promises.mkdir(output, { recursive: true })
  await bundle({
    entry: `lattice-${entry}`,
    output: path.join(output, `${entry}.js`),
    project,
    templates: layout.resources,
    modules: layout.modules,
    aliases: { 'video-nodes': path.join(__dirname, 'VideoPreviewDrag.ts') },
    generated: {
      'lattice-preview': ['page/confinement', 'page/errors', 'preview']
        .map(name => `import ${template(name)}`)
        .join(';'),
      'lattice-render': `import ${template('render')}; import '@lattice/renderer/page'`,
      'lattice-composition': `export { Video } from ${template('Composition')}`,
      'lattice-scene': sceneModule(template, project, scenes),
      [SOURCE_MODULE]: `export { videoSourceNode as sourceNode } from ${template('Instance')}`,
    },
    transform(text: string, file: string) {
      try {
        return instrument(text, file, places => addNestings(nestings, places))
      } catch (error) {
        throw new Error(`${file}: ${errorMessage(error)}`)
      }
    },
    onImport(importer: string, file: string) {
      imports.set(importer, (imports.get(importer) ?? new Set()).add(file))
    },
    define: {
      VIDEO_PROJECT: film,
      VIDEO_REVISION: revision,
      LATTICE_ANIMATIONS: animationsIn(path.join(project, 'public')),
    },
  })
  const lists = Object.fromEntries(Array.from(imports, ([file, all]) => [file, [...all]]))
  const readCode = lazy(() => readCodeOf(project, scenes, lists))
  const contents = {
    'index.html': pageOf(
      entry,
      missingEdits(film.scenes, nestings, readCode),
      textsLeft(film.scenes, readCode),
    ),
    [IMPORTS_FILE]: JSON.stringify(lists),
    [SCENES_FILE]: JSON.stringify(madeOf(project, film.scenes, scenes, lists)),
  }
  for (const [name, content] of Object.entries(contents))
    await fs.promises.writeFile(path.join(output, name), content)
}

/**
 * What the editor knows when it saves a change. The compiler has seen no data, and no imports that nothing uses. Whatever
 * else lies in the project isn't read: it may be data that takes more memory than the film.
 */
function readCodeOf(project: string, scenes: Record<string, string>, imports: Imports): Code {
  const entries = fs.readdirSync(project, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter(entry => entry.isFile())
    .map(({ parentPath, name }) => path.relative(project, path.join(parentPath, name)))
  const names = new Set(paths.map(name => name.replaceAll(path.sep, '/')).filter(isSource))
  const known = new Map<string, SourceFile | undefined>()
  function get(name: string) {
    if (names.has(name) && !known.has(name))
      known.set(name, tryReadSource(fs.readFileSync(path.join(project, name)), name))
    return known.get(name)
  }
  const modules = Object.values(scenes)
  const files = filesBehind({ get }, [...modules, ...Object.values(imports).flat()])
  const sources = new Map(Array.from(files, source => [source.file, source]))
  return { sources, sceneModules: new Set(modules) }
}

/** Picks each scene's own module by its id; the others are drawn from their elements. */
function sceneModule(
  template: (name: string) => string,
  project: string,
  scenes: Record<string, string>,
): string {
  const entries = Object.entries(scenes)
  const imports = entries.map(
    ([, file], i) => `import Scene${i} from ${JSON.stringify(path.join(project, file))}`,
  )
  return `
    import { createElement, useState } from 'react'
    import DefaultScene from ${template('Scene')}
    import { beginRandom } from ${template('page/random')}
    ${imports.join('\n')}
    const scenes = new Map([${entries.map(([id], i) => `[${JSON.stringify(id)}, Scene${i}]`)}])
    export default function SceneContent(props) {
      useState(() => beginRandom(props.scene.id)) // when the scene appears, and not for each frame
      return createElement(scenes.get(props.scene.id) ?? DefaultScene, props)
    }`
}

/** Loads one of the runtime's packages, wherever the engine itself lies. */
function load<Module>({ modules }: VideoRuntimeLayout, name: string): Promise<Module> {
  const { resolve } = createRequire(path.join(modules, 'package.json'))
  return import(pathToFileURL(resolve(name)).href)
}

/** A runtime that isn't split has the programs among its packages. */
function compositorOf({ modules }: VideoRuntimeLayout): string {
  const name = `@lattice/compositor-${process.platform}-${process.arch}`
  return path.join(modules, 'node_modules', name)
}

async function hashOf(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(fs.createReadStream(file), hash)
  return hash.digest('hex')
}
