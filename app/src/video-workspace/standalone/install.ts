/**
 * Makes a freshly unpacked installation ready: its package folder has been filled without running any install script.
 * What vouches for the installation is written last.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { parseJson } from '../../lib/values'
import { validateVideoCommon } from '../runtime-layout'

const VIDEO_WORKSPACE = path.join(__dirname, '..')
const ROOT = path.join(VIDEO_WORKSPACE, '..')
const COMMON = path.join(ROOT, 'common')
const DEPENDENCIES = path.join(COMMON, 'dependencies')
const STORE = path.join(DEPENDENCIES, 'node_modules')
const MANIFEST = path.join(ROOT, 'standalone-manifest.json')
const PARSER = '@babel/parser'
/** These come with the native half, and no second copy may be loaded. */
const NATIVE_PACKAGES = { '@lattice': 'compositor-', '@rolldown': 'binding-' }
const { platform, arch } = process

type Bundler = typeof import('esbuild')
interface PageBuild {
  buildVideoWorkbench(root: string, output: string, options: object): Promise<unknown>
}

const readManifest = (...parts: string[]) => {
  const file = path.join(...parts)
  const value = parseJson(readFileSync(file, 'utf8'))
  if (typeof value !== 'object' || value === null) throw new Error(`${file} is no JSON object`)
  return value as Record<string, string>
}

async function install() {
  rmSync(MANIFEST, { force: true }) // an earlier one would confirm an installation that is only half replaced
  const { commonSourceHash, nodeMinimum } = readManifest(ROOT, 'source-manifest.json')
  const load = createRequire(path.join(DEPENDENCIES, 'package.json'))
  const bundler: Bundler = load('esbuild')

  for (const [scope, prefix] of Object.entries(NATIVE_PACKAGES)) {
    const folder = path.join(STORE, scope)
    const names = existsSync(folder) ? readdirSync(folder) : []
    for (const name of names.filter(name => name.startsWith(prefix)))
      rmSync(path.join(folder, name), { recursive: true })
  }
  for (const folder of ['runtime', 'shared'])
    cpSync(path.join(VIDEO_WORKSPACE, folder), path.join(COMMON, folder), { recursive: true })
  cpSync(
    path.join(VIDEO_WORKSPACE, 'fonts', 'DroidSansFallback.ttf'),
    path.join(COMMON, 'font.ttf'),
  )
  await buildParser(bundler)
  const pages: PageBuild = load(path.join(DEPENDENCIES, 'scripts', 'build-video-workbench'))
  await pages.buildVideoWorkbench(ROOT, path.join(VIDEO_WORKSPACE, 'dist'), {
    source: VIDEO_WORKSPACE,
    modules: [STORE],
  })

  const { version: lattice } = readManifest(STORE, 'lattice', 'package.json')
  const common = {
    version: 2,
    kind: 'common',
    platform,
    arch,
    lattice,
    sourceHash: commonSourceHash,
  }
  writeFileSync(path.join(COMMON, 'runtime-manifest.json'), JSON.stringify(common))
  validateVideoCommon(COMMON, platform, arch)
  // The first run here shows whether the installed program is the one for this system.
  await bundler.transform('export const ready = true')
  writeFileSync(MANIFEST, JSON.stringify({ schemaVersion: 2, platform, arch, nodeMinimum }))
  console.log(JSON.stringify({ status: 'built', platform, arch }))
}

/** Bundles the parser into the root's package folder, the only one in which the engine finds packages. */
async function buildParser({ build }: Bundler) {
  const source = path.join(STORE, PARSER)
  const target = path.join(ROOT, 'node_modules', PARSER)
  const { name, version } = readManifest(source, 'package.json')
  mkdirSync(target, { recursive: true })
  await build({
    entryPoints: [source],
    outfile: path.join(target, 'index.js'),
    bundle: true,
    minify: true,
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    legalComments: 'eof',
  })
  writeFileSync(
    path.join(target, 'package.json'),
    JSON.stringify({ name, version, main: 'index.js' }),
  )
  cpSync(path.join(source, 'LICENSE'), path.join(target, 'LICENSE'))
}

install().catch(error => {
  console.error(error)
  process.exitCode = 1
})
