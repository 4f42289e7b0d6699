/**
 * The content of a project folder as one revision. Only files whose status has changed are read again: a project is
 * looked at every few seconds while its editor is open.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { codedError, publicErrorCode } from '../../../lib/coded-error'
import { videoOpenError } from '../open-failure'

export const MAX_FILES = 5000
export const MAX_BYTES = 2 ** 30
/** The film's description is parsed in the client's main process, and may take twenty times as much memory. */
const MAX_FILM_BYTES = 2 ** 22
export const MAX_SOURCE_BYTES = 2 ** 26

export const FILM_FILE = 'project.json'
export const MARKER_FILE = 'orvo-video.json'

/** Content hashes by path inside the project, with "/", in the order of the paths. */
export type FileHashes = ReadonlyMap<string, string>

interface Status {
  size: number
  mtimeMs: number
  ctimeMs: number
  ino: number
}

interface Known<Content> extends Status {
  content: Content
  /** False if it was read right after a write: a second one in the same tick of the clock might go unnoticed. */
  isSettled: boolean
}

/** All paths are inside the project, with "/". That of a folder ends with one; the project's own is empty. */
interface KnownProject {
  /** With the names of what lies in it. */
  folders: Map<string, Known<string[]>>
  /** With the hash. */
  files: Map<string, Known<string>>
  hashes: FileHashes
  revision: string
}

const SETTLED_AFTER_MS = 2000
const STREAMED_FROM_BYTES = 2 ** 20
const READERS = 8
const MAX_KNOWN_PROJECTS = 16

const knownProjects = new Map<string, KnownProject>()

export const isCode = (name: string) => /\.[jt]sx?$/.test(name)
/** Code, and the data that code can import. */
export const isSource = (name: string) =>
  (isCode(name) || name.endsWith('.json')) && !name.startsWith('public/')

/** Finished films, installed packages and hidden files are no part of the project's content. */
export function isContent(name: string, isTopLevel: boolean): boolean {
  return !name.startsWith('.') && name !== 'node_modules' && !(isTopLevel && name === 'exports')
}

export async function readRevision(
  folder: string,
  /** The folder's path when it was last read, if it has been moved since. */
  before = folder,
): Promise<Pick<KnownProject, 'hashes' | 'revision'>> {
  const known = knownProjects.get(before)
  const paths = known ? [...known.folders.keys(), ...known.files.keys()] : ['']
  const read = createReader(folder, known)
  // Mostly nothing has changed, so the status of all that was there is asked for at once.
  await Promise.all(paths.map(read.status))
  await read.folder('')
  const project = await read.finish()
  knownProjects.delete(before)
  knownProjects.delete(folder)
  knownProjects.set(folder, project)
  if (knownProjects.size > MAX_KNOWN_PROJECTS)
    knownProjects.delete(knownProjects.keys().next().value!)
  return project
}

function createReader(root: string, known: KnownProject | undefined) {
  const statuses = new Map<string, Status | undefined>()
  const folders: KnownProject['folders'] = new Map()
  const names: string[] = []
  const count = { files: 0, folders: 0 }
  let isSame = known !== undefined

  return { status, folder, finish }

  /** Notes the status; undefined for what is gone. */
  async function status(name: string): Promise<void> {
    try {
      statuses.set(name, await fs.promises.lstat(root + path.sep + name))
    } catch (error) {
      const isGone = /^(ENOENT|ENOTDIR)$/.test(publicErrorCode(error, ''))
      if (!isGone || !known) throw error
      statuses.set(name, undefined)
    }
  }

  async function folder(name: string): Promise<void> {
    if (!statuses.has(name)) await status(name)
    const now = statuses.get(name)
    if (!now) throw codedError('ENOENT')
    const before = known?.folders.get(name)
    const isUnchanged = before !== undefined && isUntouched(before, now)
    const content: string[] = []
    // Counted on the way: a folder can hold more than fits into the memory.
    for await (const entry of isUnchanged ? before.content : listFolder(root, name)) {
      if (++count[entry.endsWith('/') ? 'folders' : 'files'] > MAX_FILES)
        throw videoOpenError('PROJECT_TOO_MANY_FILES', undefined, {
          files: count.files + count.folders,
          limitFiles: MAX_FILES,
        })
      content.push(entry)
    }
    folders.set(name, isUnchanged ? before : knownAs(now, content))
    isSame &&= isUnchanged
    const inner: Promise<void>[] = []
    for (const entry of content) {
      if (entry.endsWith('/')) inner.push(folder(name + entry))
      else names.push(name + entry)
    }
    await Promise.all(inner)
  }

  async function finish(): Promise<KnownProject> {
    await Promise.all(names.filter(name => !statuses.has(name)).map(status))
    const changed = names.filter(name => {
      const [before, now] = [known?.files.get(name), statuses.get(name)]
      return !before || !now || !isUntouched(before, now)
    })
    if (isSame && !changed.length) return known!
    limitSize(names, MAX_BYTES)
    limitSize([FILM_FILE, MARKER_FILE], MAX_FILM_BYTES)
    limitSize(names.filter(isSource), MAX_SOURCE_BYTES)

    const fresh = new Map<string, Known<string>>()
    const rest = changed.values()
    await Promise.all(
      Array.from({ length: READERS }, async () => {
        for (const name of rest) {
          const now = statuses.get(name)
          if (!now) throw codedError('ENOENT')
          fresh.set(name, knownAs(now, await hashFile(path.join(root, name), now.size)))
        }
      }),
    )
    const files = new Map(
      names.sort().map(name => [name, fresh.get(name) ?? known!.files.get(name)!]),
    )
    const hashes = new Map([...files].map(([name, { content }]) => [name, content]))
    return { folders, files, hashes, revision: revisionOf(hashes) }
  }

  function limitSize(of: string[], limitBytes: number) {
    const bytes = of.reduce((sum, name) => sum + (statuses.get(name)?.size ?? 0), 0)
    if (bytes > limitBytes)
      throw videoOpenError('PROJECT_TOO_LARGE', undefined, { bytes, limitBytes })
  }
}

/** Equal revisions mean equal files. */
export function revisionOf(hashes: FileHashes): string {
  const hash = createHash('sha256')
  for (const [file, content] of hashes) hash.update(`${file}\0${content}\n`)
  return hash.digest('hex')
}

export function hashOf(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

export async function hashFile(file: string, size = Infinity): Promise<string> {
  if (size < STREAMED_FROM_BYTES) return hashOf(await fs.promises.readFile(file))
  const hash = createHash('sha256')
  for await (const piece of fs.createReadStream(file, { highWaterMark: STREAMED_FROM_BYTES }))
    hash.update(piece)
  return hash.digest('hex')
}

async function* listFolder(root: string, name: string): AsyncGenerator<string> {
  for await (const entry of await fs.promises.opendir(path.join(root, name), { bufferSize: 100 })) {
    if (!isContent(entry.name, name === '')) continue
    if (entry.isDirectory()) yield `${entry.name}/`
    else if (entry.isFile()) yield entry.name
    else throw videoOpenError('PROJECT_LINK', new Error(`${name}${entry.name} is no regular file`))
  }
}

function knownAs<Content>(status: Status, content: Content): Known<Content> {
  const { size, mtimeMs, ctimeMs, ino } = status
  const isSettled = Date.now() - Math.max(mtimeMs, ctimeMs) > SETTLED_AFTER_MS
  return { size, mtimeMs, ctimeMs, ino, content, isSettled }
}

function isUntouched(known: Known<unknown>, now: Status): boolean {
  return (
    known.isSettled &&
    known.size === now.size &&
    known.mtimeMs === now.mtimeMs &&
    known.ctimeMs === now.ctimeMs &&
    known.ino === now.ino
  )
}
