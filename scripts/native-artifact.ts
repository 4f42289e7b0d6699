/** Checks a folder of the drag-noticing programs against its manifest before it is shipped. */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'

export const NATIVE_MANIFEST_FILENAME = 'manifest.json'
export const NATIVE_BINARY_FILENAMES = ['OrvoFileDropInjector.exe', 'OrvoFileDropHook.dll'] as const
const PE_MACHINE_BY_ARCH: Record<string, number> = { x64: 0x8664, arm64: 0xaa64 }

/** The fields of the manifest that the client relies on. */
export const NATIVE_CONTRACT = {
  schemaVersion: 1,
  protocolVersion: 1,
  platform: 'win32',
  receiverWindowClass: 'TarnOrvoDeskFileDropMessageClass',
}

interface Manifest extends Record<string, unknown> {
  source?: { revision?: unknown }
  files?: Record<string, { sha256?: unknown } | undefined>
}

/** Throws at the first fault. */
export function validateNativeArtifactDirectory(folder: string, arch: string): Manifest {
  if (!Object.hasOwn(PE_MACHINE_BY_ARCH, arch)) throw new Error(`不支持的原生产物架构: ${arch}`)
  const manifestPath = path.join(folder, NATIVE_MANIFEST_FILENAME)
  const manifest = readManifest(manifestPath)
  const revision = manifest?.source?.revision
  const keepsContract =
    typeof revision === 'string' &&
    revision.trim() &&
    Object.entries({ ...NATIVE_CONTRACT, arch }).every(([name, value]) => manifest[name] === value)
  if (!keepsContract) throw new Error(`原生产物 manifest 契约不匹配: ${manifestPath}`)

  for (const name of NATIVE_BINARY_FILENAMES) {
    const file = path.join(folder, name)
    const stats = fs.statSync(file)
    if (!stats.isFile() || stats.size === 0) throw new Error(`原生产物为空: ${file}`)
    if (String(manifest.files?.[name]?.sha256).toLowerCase() !== digestOf(file))
      throw new Error(`原生产物 SHA-256 不匹配: ${file}`)
    if (readPeMachine(file) !== PE_MACHINE_BY_ARCH[arch])
      throw new Error(`原生产物 PE 架构不匹配: ${file}`)
  }
  return manifest
}

/** After the programs were built or signed. */
export function refreshNativeArtifactHashes(folder: string, arch: string): Manifest {
  const manifestPath = path.join(folder, NATIVE_MANIFEST_FILENAME)
  const manifest = readManifest(manifestPath)
  for (const name of NATIVE_BINARY_FILENAMES) {
    const entry = manifest.files?.[name]
    if (!entry) throw new Error(`manifest 缺少文件: ${name}`)
    entry.sha256 = digestOf(path.join(folder, name))
  }
  const draft = `${manifestPath}.${process.pid}.tmp`
  try {
    fs.writeFileSync(draft, `${JSON.stringify(manifest, null, 2)}\n`)
    fs.renameSync(draft, manifestPath)
  } finally {
    fs.rmSync(draft, { force: true })
  }
  return validateNativeArtifactDirectory(folder, arch)
}

/** Returns the folder in which the client looks for them. */
export function stageNativeArtifacts(resources: string, arch: string, source: string): string {
  const target = path.join(resources, 'file-drop-native', `win32-${arch}`)
  validateNativeArtifactDirectory(source, arch)
  fs.mkdirSync(target, { recursive: true })
  for (const name of [NATIVE_MANIFEST_FILENAME, ...NATIVE_BINARY_FILENAMES])
    fs.copyFileSync(path.join(source, name), path.join(target, name))
  validateNativeArtifactDirectory(target, arch)
  return target
}

function readManifest(file: string): Manifest {
  try {
    return JSON.parse(fs.readFileSync(file, 'utf8'))
  } catch (error) {
    throw new Error(`原生产物 manifest 不可读: ${file}: ${(error as Error).message}`)
  }
}

function digestOf(file: string): string {
  return createHash('sha256').update(fs.readFileSync(file)).digest('hex')
}

function readPeMachine(file: string): number {
  const bytes = fs.readFileSync(file)
  if (bytes.length < 64 || bytes.readUInt16LE() !== 0x5a4d)
    throw new Error(`不是有效 PE 文件: ${file}`)
  const header = bytes.readUInt32LE(0x3c)
  if (header + 6 > bytes.length || bytes.readUInt32LE(header) !== 0x4550)
    throw new Error(`PE 头无效: ${file}`)
  return bytes.readUInt16LE(header + 4)
}
