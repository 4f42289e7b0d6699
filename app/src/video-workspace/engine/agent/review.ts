/**
 * The way of an agent's copy to its publication: it is checked and filmed, the agent looks at the film, and exactly
 * that is published. Agents stop waiting for a long call and repeat it. So a repeated call joins a step that is still
 * running, and gets the result of one that has ended.
 */
import fs from 'node:fs'
import { codedError } from '../../../lib/coded-error'
import { createSharedWork } from '../../../lib/shared-work'
import { hashFile } from '../project/files'
import { framesOf } from '../project/film'
import type { FilmFolder } from '../project/snapshot'
import { newOutput, type Output, recordOutput, removeOutput } from '../render/outputs'
import type { VideoRuntime } from '../VideoRuntime'
import {
  assertFramesExist,
  type Candidates,
  CHANGED,
  type CheckedCopy,
  parseReview,
} from './candidates'

export interface ReviewOptions {
  workspace: string
  runtime: VideoRuntime
  candidates: Candidates
  editingId: string
  /** Whether the project is still what the copy was made from. */
  isBase(): Promise<boolean>
  /** The film that the copy was made from, whose faults are accepted. Absent for a project that doesn't open. */
  readBase?(): Promise<FilmFolder>
  /** Ends everything that runs for this copy. */
  signal: AbortSignal
  /** Drawn before the film is rendered. */
  firstFrames?: number[]
  /** If the copy has this revision, no film is made, since the project already shows the same. */
  shownRevision?: string
  /** The frames that the agent has to look at. */
  framesToSee?(film: FilmFolder): number[]
  /** Called with 0 first. */
  onProgress?(progress: number): void
}

export interface CheckedFilm {
  copy: CheckedCopy
  frames: number[]
  output?: Output
}

interface Published {
  /** The project's revision after the publication. */
  revision: string
  outputId?: string
  warnings?: string[]
}

/** The check and the film of the copy at one revision. */
interface Attempt {
  revision: string
  stop: AbortController
  result: Promise<CheckedFilm>
  film?: CheckedFilm
}

export type CopyReview = ReturnType<typeof createCopyReview>

const NOT_SEEN = '检查的视频与修改副本不一致，请重新合成并检查'

export function createCopyReview(options: ReviewOptions) {
  const { workspace, runtime, candidates, editingId, isBase, readBase, signal: ended } = options
  const { firstFrames = [], shownRevision, framesToSee = () => [], onProgress } = options
  const share = createSharedWork<Published>()
  let attempt: Attempt | undefined
  let removal: Promise<void> | undefined
  let publication: Promise<unknown> | undefined
  let published: Published | undefined

  return {
    publishedRevision: () => published?.revision,

    /** Returns the film of the copy as it is now, and makes it if needed. */
    async film(): Promise<CheckedFilm> {
      if (published) await candidates.demandNothingNew(editingId, published.revision)
      const revision = await candidates.revisionOf(editingId)
      const before = attempt
      const isCurrent =
        before?.revision === revision && (!before.film || (await isIntact(before.film)))
      if (attempt === before && !isCurrent) abandon()
      ended.throwIfAborted()
      attempt ??= begin(revision)
      return attempt.result
    },

    /** Rejects unless the agent has seen the very film that was made last. */
    async publish(review: unknown, signal?: AbortSignal) {
      const film = attempt?.film
      if (!film) throw codedError('NOT_VALIDATED', '修改副本还没有可供检查的视频，请先合成或验证')
      const seen = parseReview(review)
      assertFramesExist(seen.frames, framesOf(film.copy.film.project.scenes))
      if (film.output && seen.sha256 !== film.output.sha256)
        throw codedError('REVIEW_MISMATCH', NOT_SEEN)
      if (!film.frames.every(frame => seen.frames.includes(frame)))
        throw codedError('REVIEW_MISMATCH', '尚未检查全部必查帧')
      const both = signal ? AbortSignal.any([signal, ended]) : ended
      let isRepeated = true
      const result = share(() => {
        isRepeated = false
        return publishFilm(film, both)
      }, signal)
      publication = result.catch(() => {})
      const done = await result
      if (isRepeated) await candidates.demandNothingNew(editingId, done.revision)
      return done
    },

    /** Ends the work on this copy, and removes what was not published. */
    async drop() {
      await publication // stopping now would publish only half of it
      if (published) return
      const isMade = attempt?.film !== undefined
      abandon()
      if (isMade) await removal // what is still being made is removed when it ends
    },
  }

  function begin(revision: string): Attempt {
    const stop = new AbortController()
    const signal = AbortSignal.any([stop.signal, ended])
    const begun: Attempt = { revision, stop, result: make(signal) }
    begun.result.then(
      film => {
        begun.film = film
        begun.revision = film.copy.film.revision // the agent may have been writing when it was copied
      },
      () => {
        if (attempt === begun) attempt = undefined
      },
    )
    return begun
  }

  async function make(signal: AbortSignal): Promise<CheckedFilm> {
    await removal
    signal.throwIfAborted()
    onProgress?.(0)
    let copy: CheckedCopy | undefined
    try {
      const base = await readBase?.()
      copy = await candidates.check(editingId, firstFrames, { signal, base })
      const { film } = copy
      const output = film.revision === shownRevision ? undefined : await render(film, signal)
      return { copy, frames: framesToSee(film), output }
    } catch (error) {
      await candidates.discard(copy)
      throw signal.aborted && !ended.aborted ? codedError('CANDIDATE_CHANGED', CHANGED) : error
    }
  }

  async function render(film: FilmFolder, signal: AbortSignal): Promise<Output> {
    const { outputId, file } = await newOutput(workspace)
    const sha256 = await runtime.render(film, file, { signal, onProgress })
    const output = { outputId, file, sha256, revision: film.revision }
    if (signal.aborted) await removeOutput(output)
    signal.throwIfAborted()
    return output
  }

  async function publishFilm({ copy, output }: CheckedFilm, signal: AbortSignal) {
    if (!(await isUntouched(output))) throw codedError('REVIEW_MISMATCH', NOT_SEEN)
    // The film is recorded first. Nobody is offered it yet, since no project has this revision.
    if (output) await recordOutput(workspace, output)
    const revision = await candidates.publish(editingId, copy, isBase, signal)
    published = { revision, outputId: output?.outputId, warnings: copy.warnings }
    return published
  }

  function abandon() {
    const left = attempt
    attempt = undefined
    if (left) removal = remove(left)
  }

  async function remove({ stop, result }: Attempt) {
    stop.abort()
    const film = await result.catch(() => undefined)
    await publication
    if (published) return
    await candidates.discard(film?.copy)
    await removeOutput(film?.output).catch(() => {}) // a file in use goes with the next tidying
  }
}

/** Whether film and copy are still intact. The agent can reach the film; a failed publication removes the copy. */
async function isIntact({ copy, output }: CheckedFilm): Promise<boolean> {
  return fs.existsSync(copy.film.folder) && isUntouched(output)
}

async function isUntouched(output: Output | undefined): Promise<boolean> {
  return !output || (await hashFile(output.file).catch(() => '')) === output.sha256
}
