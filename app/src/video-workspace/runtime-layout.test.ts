/*
 * Builds a common and a native half out of tiny files in a scratch folder, then checks which
 * layout comes out of them, or which error. The setup writes both halves as valid for darwin on
 * arm64, so a refusal case only has to do its own damage before it runs its check. The write
 * helpers at the end replace whole files, so a case that rewrites a manifest or a package has to
 * repeat the fields it still needs. The client tests use the platform and processor they run on
 * instead.
 */
import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import lattice from '../../../lattice/core/package.json'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import {
  resolveSplitVideoRuntime,
  resolveVideoRuntimePaths,
  validateVideoCommon,
  validateVideoPreview,
  validateVideoRuntime,
} from './runtime-layout'

const SYSTEM = { platform: 'darwin', arch: 'arm64' }
/**
 * Manifests made with this version are compared with `LATTICE_VERSION`, so the valid cases fail as
 * soon as that constant and the framework's package differ.
 */
const VERSION = lattice.version
/**
 * These names must match the lists in `runtime-layout.ts`: a source required there but not written
 * here makes the valid layouts fail with ENOENT.
 */
const TEMPLATES = ['Scene', 'Element', 'Instance', 'Composition', 'preview', 'render']
const SHARED = ['videoEdit', 'videoTypography', 'videoMoveGeometry', 'videoTextIndex']
const COMPOSITOR = '@lattice/compositor-darwin-arm64'
const BINDING = '@rolldown/binding-darwin-arm64'

let root: string
let common: string
let native: string

beforeEach(() => {
  root = scratchFolder()
  common = path.join(root, 'common')
  native = path.join(root, 'native')
  // The common check wants 64 lowercase hex digits here; the preview check doesn't look at the
  // hash.
  writeManifest(common, { kind: 'common', sourceHash: 'a'.repeat(64) })
  write(common, 'font.ttf')
  for (const name of TEMPLATES) write(common, `runtime/${name}.tsx`)
  for (const name of SHARED) write(common, `shared/${name}.ts`)
  for (const name of [
    'lattice',
    '@lattice/player',
    '@lattice/bundler',
    'react',
    'react-dom',
    'esbuild',
  ])
    writePackage(common, name)
  // The native packages are accepted only in the version that these two wrappers pin under their
  // exact names.
  writePackage(common, '@lattice/renderer', { optionalDependencies: { [COMPOSITOR]: VERSION } })
  writePackage(common, 'rolldown', { optionalDependencies: { [BINDING]: VERSION } })

  writeManifest(native, { kind: 'native', browser: 'browser/shell' })
  write(native, 'browser/shell')
  const system = { os: ['darwin'], cpu: ['arm64'] }
  writePackage(native, COMPOSITOR, system)
  for (const name of ['lattice', 'ffmpeg', 'ffprobe']) write(storeOf(native, COMPOSITOR), name)
  // The binding's `main` decides which file is required, while the compositor's three files are
  // fixed by the platform.
  writePackage(native, BINDING, { ...system, main: 'binding.node' })
  write(storeOf(native, BINDING), 'binding.node')
})

test('both halves together make the layout of an export', () => {
  // The native half adds only the last three entries; `modules` stays with the common half.
  expect(join()).toEqual({
    resources: path.join(common, 'runtime'),
    modules: path.join(common, 'dependencies'),
    font: path.join(common, 'font.ttf'),
    packaged: true,
    browserExecutable: path.join(native, 'browser/shell'),
    binariesDirectory: storeOf(native, COMPOSITOR),
    nativeModules: path.join(native, 'dependencies/node_modules'),
  })
})

describe('refusals', () => {
  const preview = () => validateVideoPreview(common, 'darwin', 'arm64')
  const checked = () => validateVideoCommon(common, 'darwin', 'arm64')
  const full = () => validateVideoRuntime(common, 'darwin', 'arm64')
  // Returns a function because the table is built before the setup has assigned `common`. Version
  // 1 without a `kind` is what counts as a full runtime, and `fields` can still override each
  // value.
  const asFull = (fields: object) => () =>
    writeManifest(common, { version: 1, browser: 'browser/shell', ...fields })
  const otherNative = (fields: object) => () =>
    writeManifest(native, { kind: 'native', browser: 'browser/shell', ...fields })
  // Writes only `package.json` anew, so the compositor's programs from the setup stay in place.
  const otherCompositor = (fields: object) => () =>
    writePackage(native, COMPOSITOR, { os: ['darwin'], cpu: ['arm64'], ...fields })

  // Each row holds a name, the check to run, a part of the expected message and the damage. ENOENT
  // and JSON come from Node's own errors, thrown before the check gets to its own refusal.
  test.each<[string, () => unknown, string, () => void]>([
    [
      'another system',
      preview,
      '视频预览运行时与客户端平台不匹配',
      () => writeManifest(common, { kind: 'common', platform: 'win32' }),
    ],
    [
      'another framework version',
      preview,
      '视频预览运行时与客户端平台不匹配',
      () => writeManifest(common, { kind: 'common', lattice: '4.0.536' }),
    ],
    [
      'a native half as preview',
      preview,
      '视频预览运行时与客户端平台不匹配',
      () => writeManifest(common, { kind: 'native' }),
    ],
    [
      'an empty shared module',
      preview,
      '视频预览运行时资源不完整',
      () => write(common, 'shared/videoMoveGeometry.ts', ''),
    ],
    [
      'a folder in place of a template',
      preview,
      '视频预览运行时资源不完整',
      () => replaceByFolder('runtime/Scene.tsx'),
    ],
    ['no template', preview, 'ENOENT', () => fs.rmSync(path.join(common, 'runtime/render.tsx'))],
    [
      'a manifest that is no JSON',
      preview,
      'JSON',
      () => write(common, 'runtime-manifest.json', '{'),
    ],
    [
      'a preview from before the split',
      join,
      '视频公共运行时布局不匹配',
      () => writeManifest(common, { version: 1, kind: 'preview' }),
    ],
    [
      'a source hash in capitals',
      checked,
      '视频公共运行时布局不匹配',
      () => writeManifest(common, { kind: 'common', sourceHash: 'A'.repeat(64) }),
    ],
    [
      'another renderer',
      checked,
      '视频模块版本不匹配',
      () => writePackage(common, '@lattice/renderer', { version: '4.0.1' }),
    ],
    [
      'a compositor in the common half',
      checked,
      '视频公共运行时包含重复平台资源',
      () => writePackage(common, COMPOSITOR),
    ],
    [
      'a binding in the common half',
      checked,
      '视频公共运行时包含重复平台资源',
      () => writePackage(common, BINDING),
    ],
    [
      'a full runtime for another processor',
      full,
      '视频运行时与客户端平台不匹配',
      asFull({ arch: 'x64' }),
    ],
    [
      'a browser outside of its folder',
      full,
      '视频运行时与客户端平台不匹配',
      asFull({ browser: 'browser/../x' }),
    ],
    [
      'a browser path with an empty part',
      full,
      '视频运行时与客户端平台不匹配',
      asFull({ browser: 'browser//x' }),
    ],
    [
      'a browser path with a blank',
      full,
      '视频运行时与客户端平台不匹配',
      asFull({ browser: 'browser/a b' }),
    ],
    [
      'an empty browser',
      full,
      '视频运行时资源不完整',
      () => {
        // The manifest has to pass first, or the platform message would come instead. The browser
        // file must exist too: a missing one gives ENOENT, an empty one the refusal.
        asFull({})()
        write(common, 'browser/shell', '')
      },
    ],
    [
      'a native half for another system',
      join,
      '视频原生运行时不匹配',
      otherNative({ platform: 'win32' }),
    ],
    [
      'a native half of another version',
      join,
      '视频原生运行时不匹配',
      otherNative({ lattice: '4.1.0' }),
    ],
    [
      'two compositors',
      join,
      '视频原生模块缺失或不唯一',
      () => writePackage(native, '@lattice/compositor-x'),
    ],
    [
      'a compositor that nobody pins',
      join,
      '视频原生模块版本或平台不匹配',
      () => writePackage(common, '@lattice/renderer'),
    ],
    [
      'another compositor version',
      join,
      '视频原生模块版本或平台不匹配',
      otherCompositor({ version: '4.0.1' }),
    ],
    [
      'a compositor for another processor',
      join,
      '视频原生模块版本或平台不匹配',
      otherCompositor({ cpu: ['x64'] }),
    ],
    [
      'a binding that names a file elsewhere',
      join,
      '视频原生模块入口不匹配',
      () => writePackage(native, BINDING, { os: ['darwin'], cpu: ['arm64'], main: '../x.node' }),
    ],
    [
      'an empty ffprobe',
      join,
      '视频原生模块资源不完整',
      () => write(storeOf(native, COMPOSITOR), 'ffprobe', ''),
    ],
    ['an empty native browser', join, '视频浏览器缺失', () => write(native, 'browser/shell', '')],
  ])('%s', (_name, check, message, damage) => {
    damage()
    expect(check).toThrow(message)
  })
})

test('a runtime from before the split is used alone, as either half', () => {
  const manifest = { version: 1, browser: 'browser/shell' }
  const old = path.join(root, 'old')
  fs.cpSync(common, old, { recursive: true })
  write(old, 'browser/shell')
  writeManifest(old, manifest)
  const layout = validateVideoRuntime(old, 'darwin', 'arm64')
  expect(layout.browserExecutable).toBe(path.join(old, 'browser/shell'))
  // A full runtime in the first place is used before the native manifest is even read; in the
  // second place it wins over a valid common half.
  expect(resolveSplitVideoRuntime(old, native, 'darwin', 'arm64')).toEqual(layout)
  expect(resolveSplitVideoRuntime(common, old, 'darwin', 'arm64')).toEqual(layout)
})

test('on Windows the programs end in ".exe"', () => {
  for (const half of [common, native]) {
    const manifest = path.join(half, 'runtime-manifest.json')
    // Replaces the first match only, which is enough because each manifest names the system once,
    // as its platform.
    fs.writeFileSync(manifest, fs.readFileSync(manifest, 'utf8').replace('darwin', 'win32'))
  }
  const system = { os: ['win32'], cpu: ['arm64'] }
  // The package keeps darwin in its name: only the prefix, the pin, `os` and `cpu` are checked.
  writePackage(native, COMPOSITOR, system)
  writePackage(native, BINDING, { ...system, main: 'binding.node' })
  const joinForWindows = () => resolveSplitVideoRuntime(common, native, 'win32', 'arm64')
  // The setup wrote the programs without an extension, so the file lookup fails, and its error
  // names the missing path.
  expect(joinForWindows).toThrow('lattice.exe')
  for (const name of ['lattice.exe', 'ffmpeg.exe', 'ffprobe.exe'])
    write(storeOf(native, COMPOSITOR), name)
  expect(joinForWindows().binariesDirectory).toBe(storeOf(native, COMPOSITOR))
})

describe('the client', () => {
  const { platform, arch } = process
  const client = (isPackaged: boolean) => ({ isPackaged, getAppPath: () => path.join(root, 'app') })

  test('uses the templates of its sources with the built packages', () => {
    const staged = path.join(root, `app/resources/bundled-video-preview/${platform}-${arch}`)
    fs.cpSync(common, staged, { recursive: true })
    // The copied manifest is for darwin on arm64, but the client checks against the running
    // process.
    writeManifest(staged, { kind: 'common', platform, arch })
    expect(resolveVideoRuntimePaths(client(false))).toMatchObject({
      resources: path.join(root, 'app/src/video-workspace/runtime'),
      font: path.join(root, 'app/src/video-workspace/fonts/DroidSansFallback.ttf'),
      modules: path.join(staged, 'dependencies'),
    })
  })

  test('uses what was installed, and nothing else', () => {
    write(root, 'app/package.json', '{}')
    // The second argument takes the place of `process.resourcesPath`, which Electron sets.
    const resolve = () => resolveVideoRuntimePaths(client(true), root)
    expect(resolve).toThrow('ENOENT')
    fs.cpSync(common, path.join(root, 'video-preview'), { recursive: true })
    writeManifest(path.join(root, 'video-preview'), { kind: 'preview', platform, arch })
    expect(resolve().modules).toBe(path.join(root, 'video-preview/dependencies'))
    // With this layout the client looks in `video-runtime` and fails, although a valid preview is
    // installed: it doesn't fall back.
    write(root, 'app/package.json', '{"videoRuntimeTestBuild":{"layout":"full"}}')
    expect(resolve).toThrow('video-runtime')
  })
})

const join = () => resolveSplitVideoRuntime(common, native, 'darwin', 'arm64')
const storeOf = (half: string, name: string) => path.join(half, 'dependencies/node_modules', name)

function writeManifest(half: string, fields: object) {
  const manifest = { version: 2, ...SYSTEM, lattice: VERSION, ...fields }
  write(half, 'runtime-manifest.json', JSON.stringify(manifest))
}

function writePackage(half: string, name: string, fields: object = {}) {
  const record = { name, version: VERSION, ...fields }
  write(storeOf(half, name), 'package.json', JSON.stringify(record))
}

/**
 * One character is enough by default, since the checks refuse files of size zero; pass an empty
 * text to get one.
 */
function write(folder: string, file: string, text = 'x') {
  const target = path.join(folder, file)
  fs.mkdirSync(path.dirname(target), { recursive: true })
  fs.writeFileSync(target, text)
}

/**
 * The path still exists afterwards, so the lookup succeeds and the refusal comes from the test for
 * a regular file.
 */
function replaceByFolder(file: string) {
  fs.rmSync(path.join(common, file))
  fs.mkdirSync(path.join(common, file))
}
