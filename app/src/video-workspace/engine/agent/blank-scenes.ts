/**
 * Finds the scenes that an agent has changed and that show nothing: a component may return nothing without an error, or
 * fail only when its scene is drawn.
 */
import { promisify } from 'node:util'
import { inflate } from 'node:zlib'
import type { FilmFolder } from '../project/snapshot'

/** Large enough to show a line of text, and drawn in no time. */
const SIZE = { width: 320, height: 180 }
const MOST = 1_000_000
/** By the colour type of a PNG picture: RGB, or with transparency. */
const BYTES_A_PIXEL: Record<number, number> = { 2: 3, 6: 4 }

export type DrawScene = (request: { frame: number; size: typeof SIZE }) => Promise<Uint8Array>

export interface BlankScene {
  name: string
  /** What the film's own code has thrown. */
  error?: string
}

/** The ids of the scenes that are new or changed, or use a file that is. `filesOf` names all that a module is made of. */
export async function changedScenes(
  film: FilmFolder,
  base: FilmFolder,
  filesOf: (module: string) => Promise<Iterable<string>>,
): Promise<Set<string>> {
  const known = new Set(base.project.scenes.map(scene => JSON.stringify(scene)))
  const ids = film.project.scenes.map(async scene => {
    const { id } = scene
    const module = film.modules[id]
    if (!known.has(JSON.stringify(scene)) || module !== base.modules[id]) return id
    const files = module === undefined ? [] : [...(await filesOf(module))]
    return files.some(file => film.hashes.get(file) !== base.hashes.get(file)) ? id : []
  })
  return new Set((await Promise.all(ids)).flat())
}

export async function blankScenes(
  film: FilmFolder,
  among: Set<string>,
  draw: DrawScene,
): Promise<BlankScene[]> {
  let start = 0
  const scenes = film.project.scenes.map(scene => {
    const middle = start + (scene.durationFrames >> 1)
    start += scene.durationFrames
    return { scene, middle }
  })
  const found = scenes
    .filter(({ scene }) => among.has(scene.id))
    .map(async ({ scene, middle }) => {
      const name = scene.name || scene.id
      try {
        return (await isPlain(await draw({ frame: middle, size: SIZE }))) ? [{ name }] : []
      } catch (failure) {
        const error = ownErrorOf(failure)
        return error ? [{ name, error }] : []
      }
    })
  return (await Promise.all(found)).flat()
}

/** Whoever draws a frame gives the film's own error as the cause. Without one, the machine may only have been busy. */
function ownErrorOf(failure: unknown): string | undefined {
  const { cause } = failure as Error
  return typeof cause === 'string' ? cause : undefined
}

/** Whether a PNG picture has a single colour. */
async function isPlain(png: Uint8Array): Promise<boolean> {
  const picture = Buffer.from(png)
  const bytes = BYTES_A_PIXEL[picture[25]!]
  if (!bytes || picture[24] !== 8) return false
  const lines = await promisify(inflate)(Buffer.concat(dataOf(picture)), { maxOutputLength: MOST })
  const length = 1 + picture.readUInt32BE(16) * bytes
  const colour = lines.subarray(1, 1 + bytes)
  // Each line begins with how its bytes are told from their neighbours, which have had that colour until here.
  for (let at = 0; at < lines.length; at++) {
    const column = (at % length) - 1
    if (column < 0) continue
    const value = colour[column % bytes]!
    const [left, above] = [column < bytes ? 0 : value, at < length ? 0 : value]
    const neighbours = [0, left, above, (left + above) >> 1, Math.max(left, above)]
    const neighbour = neighbours[lines[at - 1 - column]!]!
    if (lines[at] !== ((value - neighbour) & 255)) return false
  }
  return true
}

function dataOf(picture: Buffer): Buffer[] {
  const data: Buffer[] = []
  for (let at = 8; at + 8 < picture.length; ) {
    const length = picture.readUInt32BE(at)
    if (picture.toString('latin1', at + 4, at + 8) === 'IDAT')
      data.push(picture.subarray(at + 8, at + 8 + length))
    at += length + 12
  }
  return data
}
