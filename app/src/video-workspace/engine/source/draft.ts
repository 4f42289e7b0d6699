/** A project's texts as they are changed in memory, before anything is written. */
import { isDeepStrictEqual } from 'node:util'
import type { Fields } from '../../../lib/values'
import type {
  VideoDesignPatch,
  VideoReplacedEdit,
  VideoScene,
  VideoWriteTarget,
} from '../../shared/videoEdit'
import { FILM_FILE } from '../project/files'
import { type Film, readFilmRecord } from '../project/film'
import type { Sources } from './sources'

export interface Draft {
  /** The content of `project.json`, also what the engine doesn't know of. */
  film: Fields & { scenes: VideoScene[] }
  sources: Sources
  /** The module of a scene, by the scene's id. */
  modules: Record<string, string>
}

/** What the editor knows of a text. */
export interface KnownText {
  /** The values that the text has in the project now. */
  original?: VideoDesignPatch
  replaces?: VideoReplacedEdit
}

export interface Design extends VideoWriteTarget, KnownText {
  patch: VideoDesignPatch
  isOnlyText?: boolean
}

/** New contents by path. */
export type Texts = Record<string, string>

export function draftOf(
  { text, modules }: Pick<Film, 'text' | 'modules'>,
  sources: Sources = new Map(),
): Draft {
  return { film: readFilmRecord(text) as Draft['film'], sources, modules }
}

export function withScene(draft: Draft, scene: VideoScene): Draft {
  const scenes = draft.film.scenes.map(other => (other.id === scene.id ? scene : other))
  return { ...draft, film: { ...draft.film, scenes } }
}

export function textsOf(before: Draft, after: Draft): Texts {
  const texts: Texts = {}
  if (!isDeepStrictEqual(after.film, before.film))
    texts[FILM_FILE] = `${JSON.stringify(after.film, null, 2)}\n`
  for (const [name, source] of after.sources)
    if (source !== before.sources.get(name)) texts[name] = source.text
  return texts
}
