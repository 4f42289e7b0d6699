/**
 * What the client has to know of a video project before the engine is loaded: which file opens one, and which paths
 * belong to it.
 */
import fs from 'node:fs'
import path from 'node:path'
import { publicErrorCode } from '../../lib/coded-error'
import { isRecord, parseJson } from '../../lib/values'
import { videoOpenError } from './open-failure'

/** The editor's page; its query says `mode=tab` or `mode=preview`. */
export const VIDEO_RENDERER = path.join(__dirname, '..', 'dist', 'index.html')

/** Whether a page runs a film's code: the editor, or a hidden page in which a picture of a film is drawn. */
export const isFilmPage = (url: string) =>
  /^orvo-video:|^file:.*\/video-workspace\/dist\/index\.html\?/.test(url)

/** The project's folder inside the task's work folder. */
export const PROJECT_FOLDER = 'video-project'
/** History, copies, notes and films. They lie beside the project, and so survive when it is replaced. */
export const STORE_FOLDER = '.video-workspace'

const MAX_ENTRY_BYTES = 65_536
/** Limits for each folder of the store, and for the store itself. The client leaves far fewer files there. */
const MAX_STORED = 10_000
const MAX_IN_STORE = 200
const OUTSIDE = '路径不在视频工程范围内'

/** Whether the path is that of a project's `.workbench` file. */
export function isVideoEntry(filePath: string): boolean {
  if (typeof filePath !== 'string') return false
  const folder = path.dirname(filePath)
  return path.basename(folder) === PROJECT_FOLDER && isVideoEntryIn(folder, path.basename(filePath))
}

/** Whether this file opens the project in the folder, which may also be a copy of a project. */
export function isVideoEntryIn(folder: string, name: string): boolean {
  if (path.extname(name).toLowerCase() !== '.workbench') return false
  try {
    if (!fs.lstatSync(path.join(folder, 'orvo-video.json')).isFile()) return false
    const file = path.join(folder, name)
    const entry = fs.lstatSync(file)
    if (!entry.isFile() || entry.size > MAX_ENTRY_BYTES) return false
    const content = parseJson(fs.readFileSync(file, 'utf8'))
    return isRecord(content) && content.type === 'orvo-video-workbench' && content.version === 1
  } catch {
    return false // a file that can't be read opens no project
  }
}

/**
 * The real path of something inside the folder, which need not exist yet. Rejects for a path that leads out of it, also
 * through a link.
 */
export const videoPath = (root: string, relative: string) => pathWithin(root, relative, realPathOf)

/** The same for a file that a film asks for. It may ask for thousands that don't exist, so each is looked up only once. */
export const existingVideoPath = (root: string, relative: string) =>
  pathWithin(root, relative, target => fs.promises.realpath(target))

async function pathWithin(
  root: string,
  relative: string,
  lookUp: (target: string, folder: string) => Promise<string>,
): Promise<string> {
  const parts = typeof relative === 'string' ? relative.split(/[\\/]/) : []
  if (!parts.length || relative.includes('\0') || path.isAbsolute(relative))
    throw new Error(OUTSIDE)
  if (parts.some(part => part === '' || part === '.' || part === '..')) throw new Error(OUTSIDE)
  const folder = await fs.promises.realpath(root)
  const real = await lookUp(path.join(folder, ...parts), folder)
  const inside = path.relative(folder, real)
  if (!inside || inside.startsWith('..') || path.isAbsolute(inside)) throw new Error(OUTSIDE)
  return real
}

/** The real path of the nearest existing folder, with the missing rest added. A link to nothing is refused. */
async function realPathOf(target: string, folder: string): Promise<string> {
  try {
    return await fs.promises.realpath(target)
  } catch (error) {
    if (publicErrorCode(error, '') !== 'ENOENT' || target === folder) throw error
    if (fs.lstatSync(target, { throwIfNoEntry: false })) throw new Error(OUTSIDE)
    return path.join(await realPathOf(path.dirname(target), folder), path.basename(target))
  }
}

/** The journals of writes that are under way, or whose process died. */
export function journalsIn(workspace: string): string[] {
  try {
    return namesInStore(workspace).filter(name => /^journal\.\d+\.json$/.test(name))
  } catch {
    return [] // such a store can't be read, and the client writes nothing to it
  }
}

/**
 * The names in the store, or in one of its folders. The store belongs to a project that may come from a stranger. So
 * this throws for links, through which the client would change files elsewhere.
 */
export function namesInStore(workspace: string, area = ''): string[] {
  const place = path.join(STORE_FOLDER, area)
  const folder = openFolder(path.join(workspace, place))
  if (!folder) return []
  const names: string[] = []
  try {
    if (!isInPlace(workspace, place)) throw linkAt(place)
    for (let entry = folder.readSync(); entry; entry = folder.readSync()) {
      if (!entry.isFile() && !entry.isDirectory()) throw linkAt(path.join(place, entry.name))
      if (names.push(entry.name) > (area ? MAX_STORED : MAX_IN_STORE))
        throw videoOpenError('PROJECT_TOO_MANY_FILES', new Error(`Too many files in ${place}`))
    }
  } finally {
    folder.closeSync()
  }
  return names
}

/** False when a link leads there. Only the real path tells of every kind of junction that Windows knows. */
export function isInPlace(workspace: string, place: string): boolean {
  const expected = path.join(fs.realpathSync.native(workspace), place)
  return path.relative(fs.realpathSync.native(expected), expected) === ''
}

const linkAt = (place: string) => videoOpenError('PROJECT_LINK', new Error(`${OUTSIDE}：${place}`))

/** Returns undefined if the folder doesn't exist. */
function openFolder(folder: string): fs.Dir | undefined {
  try {
    return fs.opendirSync(folder, { bufferSize: 100 })
  } catch (error) {
    if (/^(ENOENT|ENOTDIR)$/.test(publicErrorCode(error, ''))) return
    throw error
  }
}
