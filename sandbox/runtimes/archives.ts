/**
 * Small sample archives of everything in the client's registry, with manifests and the catalog.
 * It reads the registry from the built client, so build first. On its own:
 * `node sandbox/runtimes/archives.ts RESOURCES_FOLDER [PLATFORM [ARCH]]`.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import { createRequire } from 'node:module'
import os from 'node:os'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import yazl from 'yazl'
import type { CatalogEntry } from '../../app/src/runtimes/archives/catalog-entry.ts'
import type { ResourceSpec } from '../../app/src/runtimes/registry.ts'
import { BUILD_FOLDER } from '../../scripts/build-folder.ts'
import { copySevenZip, makeLauncher, type ProgramOptions } from './launcher.ts'

export const SAMPLE_VERSIONS: Record<string, string> = { node: '22.0.0', python: '3.13.0' }
const DEFAULT_VERSION = '1.0.0'

interface SampleTarget extends ProgramOptions {
  platform?: string
  arch?: string
}

interface SampleArchive extends SampleTarget {
  version?: string
  revision?: number
  /** Added to the sample's own files, or in their place; null leaves one out. Paths are below the root. */
  files?: Record<string, string | Buffer | null>
}

/**
 * Fills an installation's `bundled-ovcore` as the packaging step would: with .7z archives and 7-Zip
 * for Windows. A second call with the same target changes nothing, so that the client finds its index.
 */
export async function installSampleRuntimes(resourcesFolder: string, target: SampleTarget = {}) {
  const { platform = process.platform, arch = process.arch } = target
  const bundleRoot = path.join(resourcesFolder, 'bundled-ovcore')
  const platformDir = path.join(bundleRoot, `${platform}-${arch}`)
  const { buildCatalog, writeCatalog } = catalogBuilder()
  if (platform === 'win32') copySevenZip(path.join(platformDir, '7zip', '7z.exe'), target)

  const entries: Record<string, CatalogEntry> = {}
  for (const { artifact, kind, archiveCandidates } of specsOf(target)) {
    const name = archiveCandidates[0]!
    const file = path.join(kind === 'builtin' ? bundleRoot : platformDir, name)
    if (!isArchive(file)) await writeSampleArchive(file, artifact, target)
    if (kind === 'builtin') continue
    const identity = { artifact, version: versionOf(artifact), revision: 1 }
    entries[artifact] = { identity, files: [{ name, size: fs.statSync(file).size }] }
  }
  writeCatalog(platformDir, buildCatalog({ platform, arch, generator: 'sandbox', entries }))
  return { bundleRoot, platformDir }
}

/** One archive, in the format of the file's extension; also for the updates of the sample service. */
export async function writeSampleArchive(
  file: string,
  artifact: string,
  sample: SampleArchive = {},
) {
  const spec = specsOf(sample).find(spec => spec.artifact === artifact)
  if (!spec) throw new Error(`no archive of ${artifact} on this target`)
  const members = Object.entries({ ...sampleFiles(spec, sample), ...sample.files }).flatMap(
    ([name, content]) =>
      content === null ? [] : [[`${spec.archiveRoot}/${name}`, Buffer.from(content)] as const],
  )
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.rmSync(file, { force: true })
  if (file.endsWith('.7z')) writeSevenZip(file, spec.archiveRoot, members)
  else await writeZip(file, members)
}

type Members = (readonly [name: string, content: Buffer])[]

function sampleFiles(spec: ResourceSpec, sample: SampleArchive): Record<string, string | Buffer> {
  const { artifact, contentDir, requiredFiles, versionProbe } = spec
  const { version = versionOf(artifact), revision = 1 } = sample
  const manifest = JSON.stringify({ schemaVersion: 1, artifact, version, revision }, null, 2)
  if (contentDir) return { 'manifest.json': manifest, [`${contentDir}/README.md`]: '# 示例\n' }
  const programs = [...requiredFiles, versionProbe![0]!].map(name => [name, makeLauncher(sample)])
  return { ...Object.fromEntries(programs), 'manifest.json': manifest }
}

async function writeZip(file: string, members: Members) {
  const zip = new yazl.ZipFile()
  for (const [name, content] of members) zip.addBuffer(content, name, { mode: 0o100755 })
  zip.end()
  await pipeline(zip.outputStream, fs.createWriteStream(file))
}

function writeSevenZip(file: string, root: string, members: Members) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sample-archive-'))
  try {
    for (const [name, content] of members) {
      fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
      fs.writeFileSync(path.join(folder, name), content, { mode: 0o755 })
    }
    const sevenZip = copySevenZip(path.join(folder, '7z.exe'))
    execFileSync(sevenZip, ['a', '-t7z', '-mx=1', path.resolve(file), root], { cwd: folder })
  } finally {
    fs.rmSync(folder, { recursive: true, force: true })
  }
}

/** The sample core leaves text files as placeholders for the builtin packages. */
function isArchive(file: string): boolean {
  return fs.existsSync(file) && /^(PK|7z)/.test(fs.readFileSync(file).toString('latin1', 0, 2))
}

function versionOf(artifact: string): string {
  return SAMPLE_VERSIONS[artifact] ?? DEFAULT_VERSION
}

function specsOf({ platform, arch }: SampleTarget): ResourceSpec[] {
  const registry: typeof import('../../app/src/runtimes/registry.ts') = built('registry')
  return [
    ...registry.createBuiltinResources(platform),
    ...registry.createRuntimeResources(platform, arch),
  ]
}

function catalogBuilder(): typeof import('../../app/src/runtimes/archives/catalog-builder.ts') {
  return built('archives/catalog-builder')
}

function built(module: string) {
  return createRequire(import.meta.url)(path.join(BUILD_FOLDER, 'src', 'runtimes', module))
}

if (import.meta.main) {
  const [resourcesFolder = '.', platform, arch] = process.argv.slice(2)
  console.log((await installSampleRuntimes(resourcesFolder, { platform, arch })).platformDir)
}
