/** Checks what a project says about its film: `project.json`, and the scenes' modules in `orvo-video.json`. */
import path from 'node:path'
import { type Fields, isRecord } from '../../../lib/values'
import {
  parseVideoDesignPatch,
  parseVideoSourceInstance,
  parseVideoTarget,
  VIDEO_DESIGN_KEYS,
  VIDEO_MAX_FRAMES,
  type VideoProject,
} from '../../shared/videoEdit'
import { videoOpenError } from '../open-failure'
import { FILM_FILE, type FileHashes, isCode, MARKER_FILE } from './files'
import { parseForeignJson } from './foreign-json'

export interface Film {
  project: VideoProject
  /** What `project.json` says, also what the engine doesn't know of. */
  text: string
  /** The module that draws a scene, by the scene's id. The others are drawn from their elements. */
  modules: Record<string, string>
}

const ID = /^[a-zA-Z0-9_-]{1,128}$/
const MAX_SIDE = 8192
const MAX_FPS = 240
/** An export needs 1.4 GB for the sound of each hour. */
const MAX_SECONDS = 3 * 3600

export function parseFilm(filmText: string, markerText: string, files: FileHashes): Film {
  const film = readFilmRecord(filmText)
  const marker = parseProjectFile(markerText)
  if (!isRecord(film)) throw invalid('PROJECT_FILE_INVALID', `${FILM_FILE} is no valid JSON object`)
  if (!isRecord(marker) || marker.format !== 'lattice')
    throw invalid('PROJECT_FILE_INVALID', `${MARKER_FILE} is no JSON object with format "lattice"`)
  if (film.version !== 1 && film.version !== 2)
    throw invalid('PROJECT_FILE_INVALID', `${FILM_FILE}: version must be 1 or 2`)
  for (const key of ['width', 'height', 'fps'])
    if (typeof film[key] !== 'number')
      throw invalid('PROJECT_FILE_INVALID', `${FILM_FILE}: ${key} must be a number`)
  if (!Array.isArray(film.scenes))
    throw invalid('PROJECT_FILE_INVALID', `${FILM_FILE}: scenes must be a list`)
  const project = { ...film, scenes: scenesOf(film.scenes) } as unknown as VideoProject
  checkSize(project)
  const modules = isRecord(marker.scenes) ? marker.scenes : {}
  return { project, text: filmText, modules: modulesOf(modules, project, files) }
}

/** Some editors begin a file with a byte order mark. */
const parseProjectFile = (text: string) => parseForeignJson(text.replace(/^\uFEFF/, ''))

/** What `project.json` says. Whatever may be absent counts as absent when it is of a wrong type. */
export function readFilmRecord(text: string): unknown {
  const film = parseProjectFile(text)
  if (!isRecord(film)) return
  removeWrong(film, { title: isText })
  for (const scene of recordsIn(film.scenes)) {
    removeWrong(scene, {
      name: isText,
      background: isText,
      transforms: isListOfRecords,
      instanceEdits: isListOfRecords,
    })
    for (const element of recordsIn(scene.elements)) removeWrong(element, STYLES)
  }
  return film
}

const isText = (value: unknown) => typeof value === 'string'
const isListOfRecords = (value: unknown) => Array.isArray(value) && value.every(isRecord)
const isStyle = (value: unknown) => isText(value) || typeof value === 'number'
const STYLES = Object.fromEntries(VIDEO_DESIGN_KEYS.map(key => [key, isStyle]))

function removeWrong(record: Fields, rules: Record<string, (value: unknown) => boolean>) {
  for (const key in record)
    if (Object.hasOwn(rules, key) && !rules[key]!(record[key])) delete record[key]
}

const recordsIn = (value: unknown): Fields[] => (Array.isArray(value) ? value.filter(isRecord) : [])

function scenesOf(value: unknown[]): Fields[] {
  if (!value.length)
    throw invalid('PROJECT_SCENES_INVALID', `${FILM_FILE}: scenes must list at least one scene`)
  checkIds(value, 'scenes')
  return recordsIn(value).map(scene => {
    const { id, name, durationFrames, elements = [] } = scene
    const where = `scene ${id}`
    if (!Number.isInteger(durationFrames) || Number(durationFrames) < 1)
      throw invalid('PROJECT_SCENES_INVALID', `${where}: durationFrames`)
    checkElements(elements, where)
    try {
      for (const move of recordsIn(scene.transforms)) parseVideoTarget(move.target)
      for (const edit of recordsIn(scene.instanceEdits)) {
        parseVideoSourceInstance(edit.instance)
        parseVideoDesignPatch(edit.patch)
        if (edit.original !== undefined && !isRecord(edit.original)) throw new Error('original')
      }
    } catch (error) {
      throw invalid('PROJECT_SCENES_INVALID', `${where}: ${(error as Error).message}`)
    }
    return { ...scene, name: name ?? id, elements }
  })
}

function checkElements(elements: unknown, where: string) {
  if (!Array.isArray(elements)) throw invalid('PROJECT_SCENES_INVALID', `${where}: elements`)
  checkIds(elements, `${where}: elements`)
  for (const { id, text, x, y, fontSize, color } of elements) {
    const isDrawable =
      typeof text === 'string' &&
      typeof color === 'string' &&
      [x, y, fontSize].every(value => Number.isFinite(value))
    if (!isDrawable) throw invalid('PROJECT_SCENES_INVALID', `${where}: element ${id}`)
  }
}

function checkIds(items: unknown[], where: string) {
  const ids = items.map(item => (isRecord(item) ? item.id : undefined))
  const isValid = ids.every(id => typeof id === 'string' && ID.test(id))
  if (!isValid || new Set(ids).size < ids.length)
    throw invalid('PROJECT_SCENES_INVALID', `${where}: ids are missing, invalid or repeated`)
}

/** H.264 halves the colours' resolution, so that both sides have to be even. */
function checkSize({ width, height, fps, scenes }: VideoProject) {
  const isSide = (value: unknown) =>
    Number.isInteger(value) && Number(value) >= 16 && Number(value) <= MAX_SIDE
  if (!isSide(width) || !isSide(height) || width % 2 || height % 2)
    throw invalid('PROJECT_SIZE_INVALID', `${width} x ${height}`)
  if (!Number.isFinite(fps) || fps <= 0 || fps > MAX_FPS)
    throw invalid('PROJECT_SIZE_INVALID', `fps ${fps}`)
  const frames = framesOf(scenes)
  if (frames > VIDEO_MAX_FRAMES) throw invalid('PROJECT_SIZE_INVALID', `${frames} frames`)
  if (frames / fps > MAX_SECONDS)
    throw invalid('PROJECT_SIZE_INVALID', `${frames} frames at ${fps} fps`)
}

export function framesOf(scenes: VideoProject['scenes']): number {
  return scenes.reduce((sum, { durationFrames }) => sum + durationFrames, 0)
}

function modulesOf(modules: Fields, { scenes }: VideoProject, files: FileHashes) {
  const entries = scenes.flatMap(({ id }) => {
    if (!Object.hasOwn(modules, id)) return []
    const module = modules[id]
    const file = typeof module === 'string' ? path.posix.normalize(module) : ''
    if (!files.has(file) || !isCode(file))
      throw invalid('PROJECT_MODULE_MISSING', `scene ${id}: ${module}`)
    return [[id, file]]
  })
  return Object.fromEntries(entries)
}

const invalid = (code: string, detail: string) => videoOpenError(code, new Error(detail))
