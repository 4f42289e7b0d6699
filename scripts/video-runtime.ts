/**
 * Puts together what films are made with: the common half beside the built client, and the native half that the local
 * core deploys when the first film is exported. On Linux both bear the names of the system that devshell plays, with
 * Linux programs inside. Files are linked, not copied, so that a build stays quick.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { transform } from 'esbuild'
import { HEADLESS_SHELL } from '../devshell/chromium/headless-shell.ts'

const ROOT = path.join(import.meta.dirname, '..')
const WORKSPACE = path.join(ROOT, 'app', 'src', 'video-workspace')
const LATTICE = path.join(ROOT, 'lattice')
const BUNDLER = path.join(LATTICE, 'bundler')
const { version: LATTICE_VERSION } = readJson(path.join(LATTICE, 'core', 'package.json'))
const STORE = path.join('dependencies', 'node_modules')
const NOT_SHIPPED = /\.(test|fixture)\.tsx?$/

/** Every system that films are made on. The renderer says which compositor belongs to it. */
const COMPOSITORS = ['darwin', 'linux', 'win32'].flatMap(system =>
  ['arm64', 'x64'].map(arch => `@lattice/compositor-${system}-${arch}`),
)

/** The played systems on Linux, else the one that runs. */
const PLATFORMS = process.platform === 'linux' ? ['darwin', 'win32'] : [process.platform]

/** To be called after a build, which clears its folder. */
export async function stageVideoRuntime(buildFolder: string) {
  const workspace = path.join(buildFolder, 'src', 'video-workspace')
  placeFolder(path.join(WORKSPACE, 'runtime'), path.join(workspace, 'runtime'))
  placeFolder(path.join(WORKSPACE, 'shared'), path.join(workspace, 'shared'))
  const drag = path.join('engine', 'VideoPreviewDrag.ts')
  place(path.join(WORKSPACE, drag), path.join(workspace, drag))

  const lattice = await compileLattice()
  for (const platform of PLATFORMS) {
    const name = `${platform}-${process.arch}`
    stageCommon(
      path.join(buildFolder, 'resources', 'bundled-video-preview', name),
      platform,
      lattice,
    )
  }
}

function stageCommon(root: string, platform: string, lattice: Map<string, string>) {
  placeFolder(path.join(WORKSPACE, 'runtime'), path.join(root, 'runtime'))
  placeFolder(path.join(WORKSPACE, 'shared'), path.join(root, 'shared'))
  place(path.join(WORKSPACE, 'fonts', 'DroidSansFallback.ttf'), path.join(root, 'font.ttf'))
  const store = path.join(root, STORE)
  for (const [file, text] of lattice) write(path.join(store, file), text)

  const rolldown = packageFolder('rolldown', BUNDLER)
  const packages = {
    react: ROOT,
    'react-dom': ROOT,
    scheduler: ROOT,
    esbuild: ROOT,
    '@babel/parser': ROOT,
    rolldown: BUNDLER,
    '@rolldown/pluginutils': rolldown,
  }
  for (const [name, from] of Object.entries(packages))
    placeFolder(packageFolder(name, from), path.join(store, name))
  // An agent's own process isn't played: it looks for the program under the real name.
  const esbuild = packageFolder(`@esbuild/${process.platform}-${process.arch}`, ROOT)
  for (const system of new Set([platform, process.platform])) {
    const program = system === 'win32' ? 'esbuild.exe' : 'bin/esbuild'
    const folder = path.join(store, '@esbuild', `${system}-${process.arch}`)
    const source = process.platform === 'win32' ? 'esbuild.exe' : 'bin/esbuild'
    place(path.join(esbuild, source), path.join(folder, program))
    place(path.join(esbuild, 'package.json'), path.join(folder, 'package.json'))
  }
  writeManifest(root, { kind: 'common', platform, sourceHash: hashOf(['runtime', 'shared']) })
}

/** False where this system has no programs to make it from. */
export function stageNativeRuntime(root: string, platform: string): boolean {
  if (process.platform !== 'linux' || !fs.existsSync(HEADLESS_SHELL)) return false
  const exe = platform === 'win32' ? '.exe' : ''
  const system = { os: [platform], cpu: [process.arch] }

  const compositor = `@lattice/compositor-${platform}-${process.arch}`
  const programs = { ffmpeg: 'ffmpeg', ffprobe: 'ffprobe', lattice: 'ffmpeg' }
  for (const [name, program] of Object.entries(programs))
    place(`/usr/bin/${program}`, path.join(root, STORE, compositor, name + exe))
  writePackage(root, { name: compositor, version: LATTICE_VERSION, ...system })

  const source = path.join(
    packageFolder('rolldown', BUNDLER),
    '..',
    '@rolldown',
    `binding-linux-${process.arch}-gnu`,
  )
  const { version, main } = readJson(path.join(source, 'package.json'))
  const suffix = { win32: '-msvc', linux: '-gnu' }[platform] ?? ''
  const binding = `@rolldown/binding-${platform}-${process.arch}${suffix}`
  place(path.join(source, main), path.join(root, STORE, binding, main))
  writePackage(root, { name: binding, version, main, ...system })

  const browser = `browser/headless-shell${exe}`
  write(path.join(root, browser), `#!/bin/sh\nexec ${HEADLESS_SHELL} "$@"\n`, 0o755)
  writeManifest(root, { kind: 'native', platform, browser })
  return true
}

/**
 * Our packages as JavaScript, by their path in the package store: file by file, as bundles of several entries would each
 * have a frame clock of their own.
 */
export async function compileLattice(): Promise<Map<string, string>> {
  const compiled = new Map<string, string>()
  for (const folder of ['core', 'player', 'renderer', 'bundler']) {
    const source = path.join(LATTICE, folder)
    const record = readJson(path.join(source, 'package.json'))
    if (folder === 'renderer')
      record.optionalDependencies = Object.fromEntries(
        COMPOSITORS.map(name => [name, LATTICE_VERSION]),
      )
    // npm must not look for them: in a registry these names aren't ours.
    record.bundleDependencies = Object.keys({
      ...record.dependencies,
      ...record.optionalDependencies,
    }).filter(name => name.includes('lattice'))
    const text = JSON.stringify(record, null, 2).replace(/\.tsx?"/g, '.js"')
    compiled.set(path.join(record.name, 'package.json'), text)
    const files = fs
      .readdirSync(source)
      .filter(file => /\.tsx?$/.test(file) && !NOT_SHIPPED.test(file))
    await Promise.all(
      files.map(async file => {
        const { code } = await transform(fs.readFileSync(path.join(source, file), 'utf8'), {
          loader: file.endsWith('x') ? 'tsx' : 'ts',
          jsx: 'automatic',
          target: 'es2022',
        })
        const script = code.replace(/((?:from|import) "\.[^"]+)\.tsx?"/g, '$1.js"')
        compiled.set(path.join(record.name, file.replace(/\.tsx?$/, '.js')), script)
      }),
    )
  }
  return compiled
}

/** The folder of the package that an import from this place would find. */
export function packageFolder(name: string, from: string): string {
  const folder = path.join(from, 'node_modules', name)
  if (fs.existsSync(folder)) return folder
  const parent = path.dirname(from)
  if (parent === from) throw new Error(`The package ${name} is not installed`)
  return packageFolder(name, parent)
}

/** A hash of the templates and shared modules: previews that were built with others are out of date. */
function hashOf(folders: string[]): string {
  const hash = createHash('sha256')
  for (const file of folders.flatMap(folder => filesIn(path.join(WORKSPACE, folder)).sort()))
    hash.update(path.relative(WORKSPACE, file)).update(fs.readFileSync(file))
  return hash.digest('hex')
}

function writeManifest(root: string, fields: object) {
  const manifest = { version: 2, arch: process.arch, lattice: LATTICE_VERSION, ...fields }
  write(path.join(root, 'runtime-manifest.json'), JSON.stringify(manifest))
}

function writePackage(root: string, record: { name: string; [field: string]: unknown }) {
  write(path.join(root, STORE, record.name, 'package.json'), JSON.stringify(record))
}

function placeFolder(from: string, to: string) {
  for (const file of filesIn(from)) place(file, path.join(to, path.relative(from, file)))
}

function filesIn(folder: string): string[] {
  return fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !NOT_SHIPPED.test(entry.name))
    .map(entry => path.join(entry.parentPath, entry.name))
}

function place(from: string, to: string) {
  fs.mkdirSync(path.dirname(to), { recursive: true })
  fs.rmSync(to, { force: true })
  try {
    // A change of a staged template must not change its source.
    if (!from.startsWith(WORKSPACE)) return fs.linkSync(from, to)
  } catch {
    // It lies on another disk, or belongs to somebody else.
  }
  fs.copyFileSync(from, to)
}

function write(file: string, text: string, mode = 0o644) {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.rmSync(file, { force: true }) // it may be a link
  fs.writeFileSync(file, text, { mode })
}

function readJson(file: string) {
  return JSON.parse(fs.readFileSync(file, 'utf8'))
}
