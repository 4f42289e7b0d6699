/**
 * Finds the folders that films are previewed and rendered with, and checks them. The common half comes with the client;
 * the native half, with the browser and all that only runs on one system, comes when the first film is exported.
 */
import fs from 'node:fs'
import path from 'node:path'
import { type Fields, fieldsOf, textOf } from '../lib/values'

/** All paths are absolute. */
export interface VideoRuntimeLayout {
  /** The composition templates; the shared modules lie in `shared` beside them. */
  resources?: string
  /** The folder whose `node_modules` holds the packages. */
  modules: string
  font?: string
  /** Draws frames without a window; only in layouts that can export. */
  browserExecutable?: string
  /** The user lets that browser run films without its sandbox. Never so in the client. */
  withoutSandbox?: true
  /** The folder came from a build and passed its checks. */
  packaged?: true
  /** The folder of ffmpeg, ffprobe and `lattice`, which is ffmpeg once more. */
  binariesDirectory?: string
  /** The `node_modules` of the native half. */
  nativeModules?: string
}

/** What is used of Electron's `app`. */
export interface VideoApplication {
  isPackaged: boolean
  getAppPath(): string
}

/** The version of the framework's packages, in `lattice/`, that this client works with. */
export const LATTICE_VERSION = '4.0.537'

const FONT = 'font.ttf'
const TEMPLATES = ['Scene', 'Element', 'Instance', 'Composition', 'preview', 'render'].map(
  name => `runtime/${name}.tsx`,
)
const SHARED = ['videoEdit', 'videoTypography', 'videoMoveGeometry', 'videoTextIndex'].map(
  name => `shared/${name}.ts`,
)
const SOURCES = [FONT, ...TEMPLATES, ...SHARED]
const STORE = path.join('dependencies', 'node_modules')
const packageFile = (name: string) => path.join(STORE, name, 'package.json')
const FULL_PACKAGES = ['lattice', 'esbuild', '@lattice/renderer', '@lattice/bundler']
const PREVIEW_PACKAGES = ['lattice', 'react', 'react-dom', '@lattice/player', 'esbuild']

interface NativePackage {
  scope: string
  prefix: string
  /** The package of the common half that says which version it works with. */
  wrapper: string
  filesOf(metadata: Fields, platform: string): unknown[]
}

const COMPOSITOR: NativePackage = {
  scope: '@lattice',
  prefix: 'compositor-',
  wrapper: '@lattice/renderer',
  filesOf: (_metadata, platform) =>
    ['lattice', 'ffmpeg', 'ffprobe'].map(name => (platform === 'win32' ? `${name}.exe` : name)),
}
const BINDING: NativePackage = {
  scope: '@rolldown',
  prefix: 'binding-',
  wrapper: 'rolldown',
  filesOf: ({ main }) => [main],
}

/** For opening, previewing and editing. */
export function resolveVideoRuntimePaths(
  application: VideoApplication,
  resourcesFolder = (process as { resourcesPath?: string }).resourcesPath,
): VideoRuntimeLayout {
  const root = application.getAppPath()
  if (application.isPackaged) {
    const { videoRuntimeTestBuild } = readJson(path.join(root, 'package.json'))
    return fieldsOf(videoRuntimeTestBuild).layout === 'full'
      ? validateVideoRuntime(path.join(resourcesFolder!, 'video-runtime'))
      : validateVideoPreview(path.join(resourcesFolder!, 'video-preview'))
  }

  // In a checkout the sources are used directly, so that their changes show at once.
  const sources = {
    resources: path.join(root, 'src', 'video-workspace', 'runtime'),
    font: path.join(root, 'src', 'video-workspace', 'fonts', 'DroidSansFallback.ttf'),
  }
  const staged = (name: string) =>
    path.join(root, 'resources', name, `${process.platform}-${process.arch}`)
  const preview = staged('bundled-video-preview')
  if (hasManifest(preview)) return { ...validateVideoPreview(preview), ...sources }
  const full = staged('bundled-video-runtime')
  if (hasManifest(full)) return { ...validateVideoRuntime(full), ...sources }
  return { ...sources, modules: root, browserExecutable: localBrowsers().find(fs.existsSync) }
}

/** Checks a runtime that holds both halves, or the half for exports. */
export function validateVideoRuntime(
  folder: string,
  platform: string = process.platform,
  arch: string = process.arch,
): VideoRuntimeLayout {
  // The runtime's tools take such a path for another one than the file system does.
  const root = process.platform === 'win32' ? withoutLongPathPrefix(folder) : folder
  const manifest = readManifest(root)
  const isExportOnly = manifest.version === 2 && manifest.kind === 'export'
  const isKnown = manifest.version === 1 || isExportOnly
  if (!isKnown || !isFor(manifest, platform, arch) || !isBrowserPath(manifest.browser))
    throw new Error('视频运行时与客户端平台不匹配')
  const browser = manifest.browser as string
  const required = [browser, ...(isExportOnly ? [] : SOURCES), ...FULL_PACKAGES.map(packageFile)]
  requireFiles(root, required, '视频运行时资源不完整')
  const { resources, font, ...rest } = layoutOf(root)
  const browserExecutable = path.join(root, browser)
  return isExportOnly
    ? { ...rest, browserExecutable }
    : { resources, font, ...rest, browserExecutable }
}

export function validateVideoPreview(
  root: string,
  platform: string = process.platform,
  arch: string = process.arch,
): VideoRuntimeLayout {
  const manifest = readManifest(root)
  const isKnown =
    (manifest.version === 1 || manifest.version === 2) &&
    (manifest.kind === 'preview' || manifest.kind === 'common')
  if (!isKnown || !isFor(manifest, platform, arch))
    throw new Error('视频预览运行时与客户端平台不匹配')
  const required = [...SOURCES, ...PREVIEW_PACKAGES.map(packageFile)]
  requireFiles(root, required, '视频预览运行时资源不完整')
  return layoutOf(root)
}

/** The preview half with which a native half can work together. */
export function validateVideoCommon(
  root: string,
  platform: string = process.platform,
  arch: string = process.arch,
): VideoRuntimeLayout {
  const layout = validateVideoPreview(root, platform, arch)
  const { kind, version, sourceHash } = readManifest(root)
  if (kind !== 'common' || version !== 2 || !/^[0-9a-f]{64}$/.test(textOf(sourceHash)))
    throw new Error('视频公共运行时布局不匹配')
  for (const name of ['@lattice/renderer', '@lattice/bundler'])
    if (readJson(path.join(root, packageFile(name))).version !== LATTICE_VERSION)
      throw new Error('视频模块版本不匹配')
  for (const { scope } of [COMPOSITOR, BINDING])
    if (namesIn(path.join(root, STORE, scope)).some(name => /^(compositor|binding)-/.test(name)))
      throw new Error('视频公共运行时包含重复平台资源')
  return layout
}

/** Joins the halves for an export. A runtime from before the split stays usable alone. */
export function resolveSplitVideoRuntime(
  commonFolder: string,
  nativeFolder: string,
  platform: string = process.platform,
  arch: string = process.arch,
): VideoRuntimeLayout {
  const native = withoutLongPathPrefix(path.resolve(nativeFolder))
  if (isFull(readManifest(commonFolder))) return validateVideoRuntime(commonFolder, platform, arch)
  const manifest = readManifest(native)
  if (isFull(manifest)) return validateVideoRuntime(native, platform, arch)

  const layout = validateVideoCommon(commonFolder, platform, arch)
  const isNative = manifest.version === 2 && manifest.kind === 'native'
  if (!isNative || !isFor(manifest, platform, arch) || !isBrowserPath(manifest.browser))
    throw new Error('视频原生运行时不匹配')
  const halves = { native, common: commonFolder, platform, arch }
  const binariesDirectory = validateNativePackage(COMPOSITOR, halves)
  validateNativePackage(BINDING, halves)
  const browser = manifest.browser as string
  requireFiles(native, [browser], '视频浏览器缺失')
  return {
    ...layout,
    browserExecutable: path.join(native, browser),
    binariesDirectory,
    nativeModules: path.join(native, STORE),
  }
}

function validateNativePackage(
  { scope, prefix, wrapper, filesOf }: NativePackage,
  { native, common, platform, arch }: Record<'native' | 'common' | 'platform' | 'arch', string>,
): string {
  const names = fs
    .readdirSync(path.join(native, STORE, scope))
    .filter(entry => entry.startsWith(prefix))
  if (names.length !== 1) throw new Error('视频原生模块缺失或不唯一')
  const name = `${scope}/${names[0]}`
  const metadata = readJson(path.join(native, packageFile(name)))
  const { optionalDependencies } = readJson(path.join(common, packageFile(wrapper)))
  const pin = fieldsOf(optionalDependencies)[name]
  const isPinned = pin !== undefined && metadata.name === name && metadata.version === pin
  if (!isPinned || !lists(metadata.os, platform) || !lists(metadata.cpu, arch))
    throw new Error('视频原生模块版本或平台不匹配')

  const folder = path.join(native, STORE, name)
  const files = filesOf(metadata, platform).map(textOf)
  if (!files.every(file => /^[-a-zA-Z0-9_.]+$/.test(file) && file !== '.' && file !== '..'))
    throw new Error('视频原生模块入口不匹配')
  requireFiles(folder, files, '视频原生模块资源不完整')
  return folder
}

function layoutOf(root: string) {
  return {
    resources: path.join(root, 'runtime'),
    modules: path.join(root, 'dependencies'),
    font: path.join(root, FONT),
    packaged: true as const,
  }
}

/** Whether the runtime is one from before it was split into parts. */
const isFull = ({ version, kind }: Fields) => version === 1 && kind === undefined

const isFor = (manifest: Fields, platform: string, arch: string) =>
  manifest.platform === platform && manifest.arch === arch && manifest.lattice === LATTICE_VERSION

function isBrowserPath(value: unknown): value is string {
  const text = textOf(value)
  return (
    /^browser\/[a-zA-Z0-9_./-]+$/.test(text) &&
    text.split('/').every(part => part !== '' && part !== '.' && part !== '..')
  )
}

function requireFiles(root: string, files: string[], refusal: string) {
  for (const file of files) {
    const found = fs.statSync(path.join(root, file))
    if (!found.isFile() || found.size === 0) throw new Error(refusal)
  }
}

const hasManifest = (root: string) => fs.existsSync(path.join(root, 'runtime-manifest.json'))
const readManifest = (root: string) => readJson(path.join(root, 'runtime-manifest.json'))
const readJson = (file: string) => fieldsOf(JSON.parse(fs.readFileSync(file, 'utf8')))
const lists = (value: unknown, wanted: string) => Array.isArray(value) && value.includes(wanted)
const namesIn = (folder: string) => (fs.existsSync(folder) ? fs.readdirSync(folder) : [])
const withoutLongPathPrefix = (folder: string) => folder.replace(/^\\\\\?\\(?=[a-zA-Z]:)/, '')

function localBrowsers(): string[] {
  if (process.platform === 'darwin')
    return [
      '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
      '/Applications/Chromium.app/Contents/MacOS/Chromium',
    ]
  if (process.platform !== 'win32')
    return ['/usr/bin/google-chrome', '/usr/bin/chromium', '/usr/bin/chromium-browser']
  const { PROGRAMFILES, 'PROGRAMFILES(X86)': programsX86, LOCALAPPDATA } = process.env
  return [PROGRAMFILES, programsX86, LOCALAPPDATA].flatMap(folder =>
    folder ? [path.join(folder, 'Google', 'Chrome', 'Application', 'chrome.exe')] : [],
  )
}
