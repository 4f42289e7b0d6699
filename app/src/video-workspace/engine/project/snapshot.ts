/** Reads a project as it is at one moment, without holding up whoever writes to it. */
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../../lib/coded-error'
import { journalsIn, PROJECT_FOLDER } from '../entry'
import { videoOpenError } from '../open-failure'
import { FILM_FILE, type FileHashes, hashOf, MARKER_FILE, readRevision } from './files'
import { type Film, parseFilm } from './film'
import { type History, historyFile, readHistory } from './history'
import { settleAll } from './unfinished-writes'

/** A film in a folder: the project, or a copy of it. */
export interface FilmFolder extends Film {
  folder: string
  revision: string
  hashes: FileHashes
}

export interface ProjectSnapshot extends FilmFolder {
  /** Every write of the engine changes this: it leaves a new history file, or puts another folder in the project's place. */
  mark: string
  /** Absent when it is damaged. */
  history?: History
}

const MAX_ATTEMPTS = 5
const MAX_KNOWN_FILMS = 16
const films = new Map<string, Film>()

/** Undefined when a write of the engine overlapped; then it has to be read again inside the lock. */
export async function readSnapshot(workspace: string): Promise<ProjectSnapshot | undefined> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const mark = markOf(workspace)
    const isOverlapped = () => journalsIn(workspace).length > 0 || markOf(workspace) !== mark
    try {
      const snapshot = await readOnce(workspace)
      if (isOverlapped()) return
      if (snapshot) return { ...snapshot, mark }
    } catch (error) {
      if (isOverlapped()) return
      if (publicErrorCode(error, '') !== 'ENOENT') throw error
    }
    // The agent, or another program, is writing.
  }
  throw videoOpenError('PROJECT_CHANGING')
}

/** The caller must hold the project's lock. Only another process can still be writing then, and it is soon done. */
export async function readLockedSnapshot(workspace: string): Promise<ProjectSnapshot> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const snapshot = await readSnapshot(workspace)
    if (snapshot) return snapshot
    await settleAll(workspace)
  }
  throw videoOpenError('PROJECT_CHANGING')
}

export function markOf(workspace: string): string {
  const project = fs.lstatSync(path.join(workspace, PROJECT_FOLDER), { throwIfNoEntry: false })
  return `${project?.ino} ${markOfFile(historyFile(workspace))}`
}

/** Changes as soon as the file is written or replaced. */
export function markOfFile(file: string): string {
  const status = fs.lstatSync(file, { throwIfNoEntry: false })
  return [status?.ino, status?.size, status?.mtimeMs, status?.ctimeMs].join()
}

async function readOnce(workspace: string): Promise<Omit<ProjectSnapshot, 'mark'> | undefined> {
  const [film, history] = await Promise.all([
    readFilmFolder(path.join(workspace, PROJECT_FOLDER)),
    readHistory(workspace),
  ])
  return film && { ...film, history }
}

/** Undefined when it was changed meanwhile. */
export async function readFilmFolder(folder: string): Promise<FilmFolder | undefined> {
  const status = fs.lstatSync(folder, { throwIfNoEntry: false })
  if (!status) throw videoOpenError('PROJECT_MISSING')
  if (!status.isDirectory()) throw videoOpenError('PROJECT_LINK')
  const { revision, hashes } = await readRevision(folder)
  const film = films.get(revision) ?? (await readFilm(folder, hashes))
  return film && { folder, revision, hashes, ...rememberFilm(revision, film) }
}

/** Keeps the film, so that it isn't read again while the revision stays. */
export function rememberFilm(revision: string, film: Film): Film {
  films.delete(revision)
  films.set(revision, film)
  if (films.size > MAX_KNOWN_FILMS) films.delete(films.keys().next().value!)
  return film
}

/** Undefined when a file has changed since its hash was taken. */
async function readFilm(folder: string, hashes: FileHashes): Promise<Film | undefined> {
  const texts: string[] = []
  for (const name of [FILM_FILE, MARKER_FILE]) {
    if (!hashes.has(name)) throw videoOpenError('PROJECT_FILE_INVALID', new Error(`no ${name}`))
    const text = await readContent(folder, name, hashes)
    if (text === undefined) return
    texts.push(text.toString())
  }
  return parseFilm(texts[0]!, texts[1]!, hashes)
}

/** Undefined when the file isn't the one of the hash any more. */
async function readContent(folder: string, name: string, hashes: FileHashes) {
  const content = await fs.promises.readFile(path.join(folder, name))
  return hashOf(content) === hashes.get(name) ? content : undefined
}
