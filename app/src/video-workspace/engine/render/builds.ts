/**
 * Compiled films, in the client's cache. A build is made from a copy that nobody writes to, and the copies of all builds
 * share their unchanged files.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage, publicErrorCode } from '../../../lib/coded-error'
import { IMAGE_START, type ImageHeader, isImage, readImageHeader } from '../../shared/imageHeader'
import {
  type BundleWorker,
  type FilmSource,
  IMPORTS_FILE,
  SCENES_FILE,
} from '../bundle-worker-host'
import { videoOpenError } from '../open-failure'
import { hashFile, hashOf } from '../project/files'
import type { FilmFolder } from '../project/snapshot'
import { isSha256 } from '../project/store'
import { filesOfModule, type Imports } from '../source/made-of'
import type { MissingEdit } from '../source/missing-edits'

export interface Build {
  fingerprint: string
  revision: string
  /** The page and its script. */
  page: string
  /** What the film was compiled from. */
  source: FilmSource
}

export interface BuildOptions {
  cache: string
  resources: string
  modules: string
  font: string
  compile: BundleWorker['compilePreview']
}

/** The engine's own scripts prepare a film's sources and make its page. */
const ENGINE = path.join(__dirname, '..')
const PACKAGES = ['lattice', '@lattice/player', '@lattice/bundler']
const MIN_KEPT = 12
const KEPT_FOR_MS = 3_600_000
const MOST_PIXELS = 200_000_000

/** Folders that this process still reads from. */
const inUse = new Map<string, number>()

export function createBuilds({ cache, resources, modules, font, compile }: BuildOptions) {
  const folders = { builds: path.join(cache, 'builds'), files: path.join(cache, 'files') }
  const running = new Map<string, Promise<Build>>()
  let tools: Promise<string> | undefined

  return {
    fingerprintOf,

    /** Rejects with the compiler's message, or with PROJECT_CHANGING when a file isn't the film's any more. */
    async build(film: FilmFolder): Promise<Build> {
      const fingerprint = await fingerprintOf(film)
      const task = running.get(fingerprint) ?? make(fingerprint, film)
      running.set(fingerprint, task)
      return task.finally(() => running.delete(fingerprint))
    },

    /** Keeps what was built until the returned function is called; otherwise it stays for an hour. */
    hold({ project }: FilmSource): () => void {
      const folder = path.dirname(project)
      count(folder, 1)
      return () => count(folder, -1)
    },
  }

  async function fingerprintOf({ revision }: FilmFolder): Promise<string> {
    tools ??= hashTools()
    return hashOf(`${revision}\n${await tools}`)
  }

  /** One hash of the templates, packages, font and engine, as a new version of any of them may draw other pictures. */
  async function hashTools(): Promise<string> {
    const packages = PACKAGES.map(name => path.join(modules, 'node_modules', name))
    const folders = [resources, path.join(resources, '..', 'shared'), ENGINE, ...packages]
    const hashes = await Promise.all([hashFile(font), ...folders.map(hashFolder)])
    return hashOf(hashes.join('\n'))
  }

  async function make(fingerprint: string, film: FilmFolder): Promise<Build> {
    const folder = path.join(folders.builds, fingerprint)
    const build = describe(fingerprint, folder, film)
    const now = new Date()
    const isThere = await fs.promises.utimes(folder, now, now).then(
      () => true,
      () => false,
    )
    if (isThere) return build

    const temporary = path.join(cache, `${randomUUID()}.tmp`)
    const { page, source } = describe(fingerprint, temporary, film)
    try {
      await copyFilm(film, source.project)
      await fs.promises.mkdir(page, { recursive: true })
      await compile({ ...source, output: page }).catch(error => {
        throw videoOpenError('PROJECT_COMPILE_FAILED', new Error(errorMessage(error)))
      })
      await fs.promises.copyFile(font, path.join(page, 'font.ttf'), fs.constants.COPYFILE_FICLONE)
      await fs.promises.mkdir(folders.builds, { recursive: true })
      await fs.promises.rename(temporary, folder).catch(error => {
        if (!fs.existsSync(folder)) throw error // otherwise another process was faster
      })
    } finally {
      await fs.promises.rm(temporary, { recursive: true, force: true })
    }
    removeOld().catch(() => {}) // the next build tries again
    return build
  }

  async function copyFilm({ folder, hashes }: FilmFolder, target: string) {
    await fs.promises.mkdir(folders.files, { recursive: true })
    const parents = new Set([...hashes.keys()].map(name => path.dirname(path.join(target, name))))
    for (const parent of [target, ...parents]) await fs.promises.mkdir(parent, { recursive: true })
    for (const [name, hash] of hashes) {
      const [from, to] = [path.join(folder, name), path.join(target, name)]
      const shared = path.join(folders.files, hash)
      const link = () => fs.promises.link(shared, to)
      await link().catch(async error => {
        if (publicErrorCode(error, '') === 'ENOENT') {
          await keepFile(from, shared, hash, name)
          await link().catch(() => copy(shared, to))
        } else await copy(shared, to) // this disk has no hard links
      })
    }
  }

  async function keepFile(from: string, shared: string, hash: string, name: string) {
    const temporary = `${shared}.${randomUUID()}.tmp`
    try {
      await copy(from, temporary)
      if ((await hashFile(temporary)) !== hash) throw videoOpenError('PROJECT_CHANGING')
      await refuseHugePicture(temporary, name)
      await fs.promises.rename(temporary, shared)
    } catch (error) {
      if (publicErrorCode(error, '') === 'ENOENT') throw videoOpenError('PROJECT_CHANGING')
      throw error
    } finally {
      await fs.promises.rm(temporary, { force: true })
    }
  }

  /** Shared files are hard links: one that no build uses any more has a single name left. */
  async function removeOld() {
    const builds = await describeAll(folders.builds)
    builds.sort((a, b) => b.mtimeMs - a.mtimeMs)
    for (const { file, mtimeMs } of builds.slice(MIN_KEPT))
      if (!inUse.has(file) && isOld(mtimeMs))
        await fs.promises.rm(file, { recursive: true, force: true })
    for (const { file, nlink, ctimeMs } of await describeAll(folders.files))
      if (nlink === 1 && isOld(ctimeMs)) await fs.promises.rm(file, { force: true })
  }
}

const copy = (from: string, to: string) =>
  fs.promises.copyFile(from, to, fs.constants.COPYFILE_FICLONE)

/** A file of a few kilobytes can be a picture that takes all memory once it is shown. */
async function refuseHugePicture(file: string, name: string) {
  if (!isImage(await readStart(file))) return
  const content = await fs.promises.readFile(file)
  const refusal = (reason: string) => videoOpenError('PROJECT_COMPILE_FAILED', new Error(reason))
  let header: ImageHeader | undefined
  try {
    header = readImageHeader(content)
  } catch {
    throw refusal(`图片无法读取：${name}`)
  }
  const { width, height } = header ?? {}
  if (!width || !height || width * height <= MOST_PIXELS) return
  throw refusal(`图片过大，无法使用：${name}（${width} × ${height} 像素，最多 2 亿像素）`)
}

async function readStart(file: string): Promise<Uint8Array> {
  const handle = await fs.promises.open(file)
  try {
    const { buffer, bytesRead } = await handle.read(new Uint8Array(IMAGE_START), 0, IMAGE_START, 0)
    return buffer.subarray(0, bytesRead)
  } finally {
    await handle.close()
  }
}

const isOld = (timeMs: number) => Date.now() - timeMs > KEPT_FOR_MS

function count(folder: string, change: number) {
  const users = (inUse.get(folder) ?? 0) + change
  if (users) inUse.set(folder, users)
  else inUse.delete(folder)
}

function describe(
  fingerprint: string,
  folder: string,
  { revision, project, modules }: FilmFolder,
): Build {
  const source = { project: path.join(folder, 'source'), revision, film: project, scenes: modules }
  return { fingerprint, revision, page: path.join(folder, 'page'), source }
}

/** The project's changes that the picture doesn't show. The built page holds this list, for its preview. */
export async function missingIn({ page }: Build): Promise<MissingEdit[]> {
  const html = await fs.promises.readFile(path.join(page, 'index.html'), 'utf8')
  const [, list = '%5B%5D'] = /data-missing-edits="([^"]*)"/.exec(html) ?? []
  return JSON.parse(decodeURIComponent(list))
}

/** The project's files that the module is made of, itself included. */
export async function filesOf({ page }: Build, module: string): Promise<Set<string>> {
  return filesOfModule(await readList<Imports>(page, IMPORTS_FILE), module)
}

/** A hash for each scene, see `made-of.ts`. */
export const scenesOf = ({ page }: Build) => readList<Record<string, string>>(page, SCENES_FILE)

const readList = async <List>(page: string, name: string): Promise<List> =>
  JSON.parse(await fs.promises.readFile(path.join(page, name), 'utf8'))

async function describeAll(folder: string) {
  const names = (await fs.promises.readdir(folder)).filter(name => isSha256(name.slice(0, 64)))
  return Promise.all(
    names.map(async name => {
      const file = path.join(folder, name)
      const { mtimeMs, ctimeMs, nlink } = await fs.promises.lstat(file)
      return { file, mtimeMs, ctimeMs, nlink }
    }),
  )
}

/** Leaves out packages that lie inside a package. */
async function hashFolder(folder: string): Promise<string> {
  const entries = await fs.promises.readdir(folder, { withFileTypes: true })
  const lines = entries.map(async entry => {
    if (entry.name === 'node_modules') return ''
    const file = path.join(folder, entry.name)
    const isFolder = entry.isDirectory()
    const hash = isFolder ? await hashFolder(file) : hashOf(await fs.promises.readFile(file))
    return `${entry.name}\0${hash}`
  })
  return hashOf((await Promise.all(lines)).sort().join('\n'))
}
