/**
 * Checks a script override in full before any of it is used. The modules of this folder are loaded
 * ahead of the replaced ones, so they import nothing that may itself be replaced.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'

export const MANIFEST_NAME = 'orvodesk.override.json'

const MAX_MANIFEST_BYTES = 256 * 1024
const MAX_FILES = 128
const MAX_FILE_BYTES = 8 * 1024 * 1024
const MAX_TOTAL_BYTES = 32 * 1024 * 1024
const KINDS = ['main', 'preload', 'renderer'] as const
const ALLOWED_EXTENSION = /\.(js|cjs|mjs|json|map)$/i
/** The modules that decide about overrides cannot themselves be overridden. */
const PROTECTED =
  /^(index\.js|package\.json|src\/foundation\/build-metadata\.js|src\/js-override\/.*)$/s

export interface OverrideFile {
  readonly kind: (typeof KINDS)[number]
  readonly target: string
  readonly source: string
  readonly targetPath: string
  readonly sourcePath: string
  readonly sha256: string
  /** The bytes that were checked. Only they may run: the file may have changed since. */
  readonly content: Uint8Array
}

export interface ScriptOverride {
  readonly id: string
  readonly description: string
  readonly root: string
  readonly files: readonly OverrideFile[]
}

export interface ManifestCheckOptions {
  overrideDirectory: unknown
  appRoot: string
  desktopVersion: unknown
  kilnBuildId?: unknown
}

export function readAndValidateManifest({
  overrideDirectory,
  appRoot,
  desktopVersion,
  kilnBuildId = '',
}: ManifestCheckOptions): ScriptOverride {
  const root = validateOverrideDirectory(overrideDirectory)
  const manifest = readManifest(root)
  insist(manifest?.schemaVersion === 1, '仅支持 schemaVersion=1')
  const { id, description, sourceKilnBuildId, files } = manifest
  insist(typeof id === 'string' && /^[a-z\d][a-z\d._-]{0,63}$/i.test(id), '覆盖包 id 格式无效')
  insist(typeof description === 'string' && description.trim(), 'description 不能为空')
  checkVersionRange(manifest.desktopVersion, desktopVersion)
  insist(
    sourceKilnBuildId == null || isSameBuild(sourceKilnBuildId, kilnBuildId),
    '覆盖包 sourceKilnBuildId 与当前安装包不匹配',
  )
  insist(
    Array.isArray(files) && files.length >= 1 && files.length <= MAX_FILES,
    `files 数量必须为 1-${MAX_FILES}`,
  )
  return Object.freeze({
    id,
    description: description.trim(),
    root,
    files: Object.freeze(checkFiles(files, root, appRoot)),
  })
}

/** The folder's real path, when it is an ordinary folder of this computer. */
export function validateOverrideDirectory(directory: unknown): string {
  insist(typeof directory === 'string' && directory, '覆盖目录为空')
  insist(!isUrl(directory) || path.win32.isAbsolute(directory), '覆盖目录不能是 URL')
  insist(!/^[\\/]{2}/.test(directory), '覆盖目录不能是 UNC/网络路径')
  const folder = path.resolve(directory)
  // A link is not a directory either: lstat looks at the link itself.
  insist(fs.lstatSync(folder).isDirectory(), '覆盖目录必须是本地普通目录')
  return fs.realpathSync(folder)
}

/** Returns the path with "/" between its parts, none of which is "." or "..". */
export function normalizeRelativePath(value: unknown, label: string): string {
  insist(
    typeof value === 'string' && value && !value.includes('\0'),
    `${label} 必须是非空本地相对路径`,
  )
  const normalized = value.replaceAll('\\', '/')
  insist(
    !normalized.startsWith('/') && !path.win32.isAbsolute(value) && !isUrl(value),
    `${label} 不能是绝对路径或 URL`,
  )
  insist(
    normalized.split('/').every(segment => !['', '.', '..'].includes(segment)),
    `${label} 包含空段或路径穿越`,
  )
  return normalized
}

/** Two paths name the same file when these agree. */
export function pathKey(filePath: string): string {
  return process.platform === 'win32' ? filePath.toLowerCase() : filePath
}

// biome-ignore lint/suspicious/noExplicitAny: each field is checked where it is read
function readManifest(root: string): any {
  const status = statWithoutLinks(root, MANIFEST_NAME, '清单')
  insist(status.isFile() && status.size <= MAX_MANIFEST_BYTES, '覆盖清单缺失或过大')
  return JSON.parse(fs.readFileSync(path.join(root, MANIFEST_NAME), 'utf8'))
}

function checkVersionRange(range: unknown, desktopVersion: unknown) {
  insist(isPlainObject(range), 'desktopVersion 必须包含 min/max')
  const current = parseVersion(desktopVersion, '当前 Desktop 版本')
  const min = parseVersion(range.min, 'desktopVersion.min')
  const max = parseVersion(range.max, 'desktopVersion.max')
  insist(compareVersions(min, max) <= 0, 'desktopVersion.min 不能大于 max')
  insist(
    compareVersions(min, current) <= 0 && compareVersions(current, max) <= 0,
    `覆盖包不适用于 Desktop ${desktopVersion}`,
  )
}

function parseVersion(value: unknown, label: string): number[] {
  insist(
    typeof value === 'string' && /^\d+\.\d+\.\d+$/.test(value),
    `${label} 必须是 major.minor.patch`,
  )
  return value.split('.').map(Number)
}

function compareVersions(a: number[], b: number[]): number {
  const differing = a.findIndex((part, index) => part !== b[index])
  return differing < 0 ? 0 : a[differing]! - b[differing]!
}

function isSameBuild(wanted: unknown, packaged: unknown): boolean {
  const id = String(wanted).trim()
  return /^\d+$/.test(id) && id === String(packaged).trim()
}

function checkFiles(entries: unknown[], root: string, appRoot: string): OverrideFile[] {
  const targets = new Set<string>()
  let totalBytes = 0

  return entries.map((entry, index) => {
    const label = `files[${index}]`
    insist(isPlainObject(entry), `${label} 无效`)
    const kind = KINDS.find(known => known === entry.kind)
    insist(kind, `${label}.kind 无效`)
    const target = normalizeRelativePath(entry.target, `${label}.target`)
    const source = normalizeRelativePath(entry.source, `${label}.source`)

    const key = pathKey(target)
    insist(!targets.has(key), `重复覆盖目标: ${target}`)
    targets.add(key)
    insist(!PROTECTED.test(key), `禁止覆盖可信引导文件: ${target}`)
    insist(
      ALLOWED_EXTENSION.test(target) && ALLOWED_EXTENSION.test(source),
      `仅允许纯 JS/JSON/map 文件: ${target}`,
    )
    const targetPath = path.resolve(appRoot, target)
    const sourcePath = path.resolve(root, source)
    insist(isInside(appRoot, targetPath) && isInside(root, sourcePath), `路径逃逸: ${target}`)

    const status = statWithoutLinks(root, source, '覆盖文件')
    insist(status.isFile() && status.size <= MAX_FILE_BYTES, `覆盖文件无效或过大: ${source}`)
    totalBytes += status.size
    insist(totalBytes <= MAX_TOTAL_BYTES, '覆盖文件总大小超过限制')
    const content = fs.readFileSync(sourcePath)
    const sha256 = createHash('sha256').update(content).digest('hex')
    insist(
      typeof entry.sha256 === 'string' && entry.sha256.toLowerCase() === sha256,
      `SHA-256 不匹配: ${source}`,
    )
    insist(fs.lstatSync(targetPath).isFile(), `安装包目标文件不存在: ${target}`)
    return Object.freeze({ kind, target, source, targetPath, sourcePath, sha256, content })
  })
}

/** A link anywhere below the root could lead out of the folder. */
function statWithoutLinks(root: string, relativePath: string, label: string): fs.Stats {
  const segments = relativePath.split('/')
  const statuses = segments.map((_, index) => {
    const status = fs.lstatSync(path.join(root, ...segments.slice(0, index + 1)))
    insist(!status.isSymbolicLink(), `${label} 不允许符号链接: ${relativePath}`)
    return status
  })
  return statuses.at(-1)!
}

function isInside(folder: string, filePath: string): boolean {
  const relative = path.relative(folder, filePath)
  return relative !== '' && relative.split(path.sep)[0] !== '..' && !path.isAbsolute(relative)
}

function isUrl(text: string): boolean {
  return /^[a-z][a-z\d+.-]*:/i.test(text)
}

function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

function insist(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message)
}
