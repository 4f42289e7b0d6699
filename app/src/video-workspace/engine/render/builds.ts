/**
 * Compiled films, in the client's cache. A build is made from a copy that nobody writes to, and the copies of all builds
 * share their unchanged files.
 */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { errorMessage, publicErrorCode } from '../../../lib/coded-error'
import type { BundleWorker, FilmSource } from '../bundle-worker-protocol'
import { videoOpenError } from '../open-failure'
import { hashFile } from '../project/files'
import type { FilmFolder } from '../project/snapshot'
import { isSha256 } from '../project/store'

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
  font: string
  compile: BundleWorker['compilePreview']
}

/** Part of every fingerprint: another version of the framework draws other pictures. */
const FRAMEWORK = '4.0.537'
const MIN_KEPT = 12
const KEPT_FOR_MS = 3_600_000

/** Folders that a page of this process may still read from. */
const inUse = new Map<string, number>()

export function createBuilds({ cache, resources, font, compile }: BuildOptions) {
  const folders = { builds: path.join(cache, 'builds'), files: path.join(cache, 'files') }
  const running = new Map<string, Promise<Build>>()
  const mine = new Set<string>()
  let templates: Promise<string> | undefined

  return {
    fingerprintOf,

    /** Rejects with the compiler's message, or with PROJECT_CHANGING when a file isn't the film's any more. */
    async build(film: FilmFolder): Promise<Build> {
      const fingerprint = await fingerprintOf(film)
      const task = running.get(fingerprint) ?? make(fingerprint, film)
      running.set(fingerprint, task)
      return task.finally(() => running.delete(fingerprint))
    },

    release() {
      for (const folder of mine) count(folder, -1)
      mine.clear()
    },
  }

  async function fingerprintOf({ revision }: FilmFolder): Promise<string> {
    templates ??= hashFolders([resources, path.join(resources, '..', 'shared')])
    const parts = [revision, await templates, FRAMEWORK]
    return createHash('sha256').update(parts.join('\n')).digest('hex')
  }

  async function make(fingerprint: string, film: FilmFolder): Promise<Build> {
    const folder = path.join(folders.builds, fingerprint)
    if (!mine.has(folder)) count(folder, 1)
    mine.add(folder)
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
        if (!fs.existsSync(folder)) throw error // else another process was faster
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
          await keepFile(from, shared, hash)
          await link().catch(() => copy(shared, to))
        } else await copy(shared, to) // this disk knows no links
      })
    }
  }

  async function keepFile(from: string, shared: string, hash: string) {
    const temporary = `${shared}.${randomUUID()}.tmp`
    try {
      await copy(from, temporary)
      if ((await hashFile(temporary)) !== hash) throw videoOpenError('PROJECT_CHANGING')
      await fs.promises.rename(temporary, shared)
    } catch (error) {
      if (publicErrorCode(error, '') === 'ENOENT') throw videoOpenError('PROJECT_CHANGING')
      throw error
    } finally {
      await fs.promises.rm(temporary, { force: true })
    }
  }

  /** A file that no build links to any more has one name left. */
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

async function hashFolders(folders: string[]): Promise<string> {
  const hash = createHash('sha256')
  for (const folder of folders) {
    const entries = await fs.promises.readdir(folder, { recursive: true, withFileTypes: true })
    const files = entries.filter(entry => entry.isFile())
    for (const file of files.map(({ parentPath, name }) => path.join(parentPath, name)).sort())
      hash.update(`${path.relative(folder, file)}\0${await hashFile(file)}\n`)
  }
  return hash.digest('hex')
}
