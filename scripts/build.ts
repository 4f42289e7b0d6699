/**
 * Builds the application into `dist`: main-process files one to one, page-side scripts and pages bundled,
 * data files as they are. What has no source any more is removed. With `--watch` it builds again after each change, with
 * source maps.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { type BuildOptions, build } from 'esbuild'
import { BUILD_FOLDER as OUTPUT } from './build-folder.ts'
import { differingSources, digestSources, recordBuild } from './build-record.ts'
import { buildNativePrograms } from './native.ts'
import { buildOfficeRuntime } from './office-runtime.ts'
import { PAGE_WORLD_FUNCTION } from './page-world.ts'
import { buildVideoPage } from './video-page.ts'
import { stageVideoRuntime } from './video-runtime.ts'

const SOURCE = path.join(import.meta.dirname, '..', 'app')
const OFFICE_RUNTIME = path.join(OUTPUT, 'vendor', 'office-preview')
const VIDEO_PAGE = path.join(OUTPUT, 'src', 'video-workspace', 'dist')
/** The video workspace's pages have builds of their own. */
const NOT_SHIPPED =
  /\.(test|fixture)\.tsx?$|^tsconfig.*\.json$|^node_modules|^src.video-workspace.(runtime|ui)[\\/]/
const PAGE_SCRIPT = /\.page\.tsx?$/
const PRELOAD = /\.preload\.ts$/

/** Returns what went into the document editors, which take longest to build. */
export async function buildApplication({ sourceMaps = false } = {}): Promise<Set<string>> {
  const sources = digestSources() // first, so that a source that changes meanwhile counts as newer
  removeStaleOutput(listShippedFiles())
  const [editorSources] = await Promise.all([
    buildOfficeRuntime(OFFICE_RUNTIME, sourceMaps),
    buildClient(sourceMaps),
  ])
  recordBuild(sources)
  return editorSources
}

/** Nothing is removed when a source changes: a client may be running from the folder. */
async function buildAndWatch() {
  let built = digestSources()
  let editorSources = await buildApplication({ sourceMaps: true })
  let building = Promise.resolve()
  let soon: NodeJS.Timeout | undefined
  for (const folder of ['app', 'lattice', 'office-runtime'])
    fs.watch(path.join(SOURCE, '..', folder), { recursive: true }, () => {
      clearTimeout(soon)
      soon = setTimeout(() => {
        building = building.then(buildChanges).catch(error => console.error(error.message))
      }, 100)
    })
  console.log('Built. Watching for changes...')

  async function buildChanges() {
    const sources = digestSources()
    const changed = differingSources(built, sources)
    if (!changed.length) return
    recordBuild({}) // until it is complete
    await buildClient(true)
    if (changed.some(file => file.startsWith('office-runtime') || editorSources.has(file)))
      editorSources = await buildOfficeRuntime(OFFICE_RUNTIME, true)
    recordBuild(sources)
    built = sources
    console.log(`Built again: ${changed.join(', ')}`)
  }
}

/** Everything but the document editors. */
async function buildClient(sourceMaps: boolean) {
  const files = listShippedFiles()
  compileMainProcess(sourceMaps)
  await Promise.all([
    bundlePreloads(files, sourceMaps),
    bundlePages(files, sourceMaps),
    buildVideoPage(VIDEO_PAGE, sourceMaps),
  ])
  for (const file of files) if (!/\.tsx?$/.test(file)) copyWhenChanged(file)
  await stageVideoRuntime(OUTPUT)
}

/**
 * A page-side script that neither a page nor a main-process file names is part of the bundles that import it and has
 * no output of its own.
 */
function listShippedFiles(): string[] {
  const files = fs
    .readdirSync(SOURCE, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => path.relative(SOURCE, path.join(entry.parentPath, entry.name)))
    .filter(file => !NOT_SHIPPED.test(file))
  const named = files.filter(file => file.endsWith('.html')).flatMap(scriptsOf)
  const namedInCode = new Set(files.filter(file => file.endsWith('.ts')).flatMap(bundlesNamedIn))
  return files.filter(file => {
    if (!PRELOAD.test(file) && !PAGE_SCRIPT.test(file)) return true
    return namedInCode.has(path.basename(outputOf(file))) || named.includes(outputOf(file))
  })
}

function bundlesNamedIn(file: string): string[] {
  return fs.readFileSync(path.join(SOURCE, file), 'utf8').match(/[\w-]+\.(preload|page)\.js/g) ?? []
}

function scriptsOf(page: string): string[] {
  const html = fs.readFileSync(path.join(SOURCE, page), 'utf8')
  const tags = html.matchAll(/<script[^>]*\ssrc="([^"]+)"/g)
  return Array.from(tags, ([, source]) => path.join(path.dirname(page), source!))
}

function outputOf(file: string): string {
  return file.replace(/\.tsx?$/, '.js')
}

/** Only emits: `npm run check` checks the types. */
function compileMainProcess(sourceMaps: boolean) {
  const compiler = path.join(import.meta.dirname, '..', 'node_modules', 'typescript', 'bin', 'tsc')
  const output = ['--outDir', OUTPUT, '--tsBuildInfoFile', path.join(OUTPUT, '.tsbuildinfo')]
  const maps = sourceMaps ? ['--inlineSourceMap', '--inlineSources'] : []
  const args = [compiler, '-p', SOURCE, '--noCheck', ...output, ...maps]
  const { status } = spawnSync(process.execPath, args, { stdio: 'inherit' })
  if (status !== 0) throw new Error('The main process could not be compiled')
}

/** Run by Electron in its isolated world, where `require('electron')` works. */
function bundlePreloads(files: string[], sourceMaps: boolean) {
  return bundle(files, PRELOAD, sourceMaps, {
    format: 'cjs',
    external: ['electron', 'node:*'],
    plugins: [PAGE_WORLD_FUNCTION],
  })
}

function bundlePages(files: string[], sourceMaps: boolean) {
  return bundle(files, PAGE_SCRIPT, sourceMaps, { format: 'iife' })
}

/** The target is Electron's own Chromium, so that no function needs a helper from outside itself. */
function bundle(
  files: string[],
  kind: RegExp,
  sourceMaps: boolean,
  options: Pick<BuildOptions, 'format' | 'external' | 'plugins'>,
) {
  return build({
    ...options,
    entryPoints: files.filter(file => kind.test(file)).map(file => path.join(SOURCE, file)),
    outbase: SOURCE,
    outdir: OUTPUT,
    sourcemap: sourceMaps && 'inline',
    bundle: true,
    target: 'chrome150',
    logLevel: 'warning',
  })
}

function copyWhenChanged(file: string) {
  const from = path.join(SOURCE, file)
  const to = path.join(OUTPUT, file)
  if (fs.existsSync(to) && fs.readFileSync(to).equals(fs.readFileSync(from))) return
  fs.mkdirSync(path.dirname(to), { recursive: true })
  fs.copyFileSync(from, to)
}

function removeStaleOutput(files: string[]) {
  if (!fs.existsSync(OUTPUT)) return
  // The compiler's own record lies beside its output, so that neither outlives the other.
  const expected = new Set(['.tsbuildinfo', ...files.map(outputOf)])
  for (const entry of fs.readdirSync(OUTPUT, { recursive: true, withFileTypes: true })) {
    const file = path.join(entry.parentPath, entry.name)
    if (entry.isFile() && !expected.has(path.relative(OUTPUT, file))) fs.rmSync(file)
  }
}

if (import.meta.main) {
  if (process.argv.includes('--watch')) await buildAndWatch()
  else await buildApplication()
  buildNativePrograms(path.join(OUTPUT, 'resources'))
}
