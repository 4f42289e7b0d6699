/** Lets a task's agent repair a project that doesn't open, without touching it before the repair is checked. */
import { codedError } from '../../../lib/coded-error'
import { PROJECT_FOLDER } from '../entry'
import { type VideoOpenDiagnostic, type VideoOpenError, videoOpenFailure } from '../open-failure'
import { surveyFolder } from '../project/copies'
import { FILM_FILE, hashFile, readRevision } from '../project/files'
import type { FilmFolder } from '../project/snapshot'
import { newOutput, type Output, recordOutput, removeOutput } from '../render/outputs'
import type { VideoRuntime } from '../VideoRuntime'
import { readOnlyReasonOf, type VideoService } from '../VideoService'
import {
  type AgentCall,
  type CheckedCopy,
  createCandidates,
  parseReview,
  type VideoAgentOptions,
} from './candidates'

interface Repair {
  fingerprint: string
  /** Of the project, when its files could be read. */
  revision?: string
  work: AbortController
  checked?: { copy: CheckedCopy; frames: number[]; film?: Output }
  /** Set while and after it is published, so that a call that is repeated gets the same answer. */
  publication?: Promise<unknown>
  publishedRevision?: string
}

export type VideoRepair = ReturnType<typeof VideoRepair>

const UNKNOWN = '修复副本不存在或已取消，请重新诊断'
const MAX_FRAMES = 100

export function VideoRepair(
  service: VideoService,
  runtime: VideoRuntime,
  options: VideoAgentOptions,
) {
  const { sessionId, workspace } = options
  const project = `${workspace}/${PROJECT_FOLDER}`
  const candidates = createCandidates(service, runtime, options)
  const repairs = new Map<string, Repair>()

  return {
    /** Without a diagnostic when nothing is wrong. The detail is for whoever repairs the project. */
    async diagnose({ signal }: AgentCall = {}) {
      await candidates.authorize(signal)
      const { fingerprint } = await surveyFolder(project)
      const revision = await revisionOf()
      const found = await findFault()
      return { baseFingerprint: fingerprint, revision, ...found }
    },

    async prepare(baseFingerprint: string, { signal }: AgentCall = {}) {
      const { editingId, projectPath } = await candidates.copyDamaged(baseFingerprint, signal)
      const revision = await revisionOf()
      repairs.set(editingId, {
        fingerprint: baseFingerprint,
        revision,
        work: new AbortController(),
      })
      return { projectPath, editingId }
    },

    /** Names the frames to look at, and makes a film of them unless the pictures are those of the project. */
    async validate(editingId: string, { signal }: AgentCall = {}) {
      const repair = find(editingId)
      const both = signal ? AbortSignal.any([signal, repair.work.signal]) : repair.work.signal
      await drop(repair)
      const copy = await candidates.check(editingId, [0], both)
      try {
        const frames = framesToCheck(copy.film)
        const film = copy.film.revision === repair.revision ? undefined : await render(copy, both)
        find(editingId)
        repair.checked = { copy, frames, film }
        return {
          editingId,
          revision: copy.film.revision,
          frames,
          ...(film && { path: film.file, sha256: film.sha256 }),
        }
      } catch (error) {
        await candidates.discard(copy)
        throw both.aborted ? codedError('OPEN_CANCELLED', UNKNOWN) : error
      }
    },

    async commit(editingId: string, review: unknown, { signal }: AgentCall = {}) {
      const repair = find(editingId)
      repair.publication ??= publish(editingId, repair, review, signal).catch(error => {
        repair.publication = undefined
        throw error
      })
      await repair.publication
      return describe(editingId, repair)
    },

    async status(editingId: string) {
      return describe(editingId, find(editingId))
    },

    /** Ends what is rendered of it and lets it never be published; the copy stays. */
    async cancel(editingId: string) {
      const repair = find(editingId)
      await end(editingId, repair)
      await repair.publication?.catch(() => {}) // it may have been too late to stop it
      return { editingId, published: repair.publishedRevision !== undefined }
    },

    async dispose() {
      for (const [editingId, repair] of repairs) await end(editingId, repair)
    },
  }

  async function publish(editingId: string, repair: Repair, review: unknown, signal?: AbortSignal) {
    const { checked, work } = repair
    if (!checked) throw codedError('NOT_VALIDATED', '修复副本尚未通过验证，请先验证')
    const { copy, frames, film } = checked
    const seen = parseReview(review)
    if (film && (seen.sha256 !== film.sha256 || (await hashFile(film.file)) !== film.sha256))
      throw codedError('REVIEW_MISMATCH', '检查的视频与修复副本不一致，请重新验证并检查')
    if (!frames.every(frame => seen.frames.includes(frame)))
      throw codedError('REVIEW_MISMATCH', '尚未检查全部必查帧')
    await candidates.confirmUnchanged(editingId, copy)
    const both = signal ? AbortSignal.any([signal, work.signal]) : work.signal
    if (both.aborted) throw codedError('OPEN_CANCELLED', UNKNOWN)
    repair.checked = undefined // from here on a cancellation leaves the copy to us, or half of it would be published
    try {
      // No project has this revision until it is published, so nobody is offered the film before.
      if (film) await recordOutput(workspace, film)
      const isBase = async () => (await surveyFolder(project)).fingerprint === repair.fingerprint
      repair.publishedRevision = await candidates.publish(editingId, copy, isBase, both)
    } catch (error) {
      repair.checked ??= checked // unless a newer copy was checked meanwhile
      if (work.signal.aborted) await drop(repair)
      throw error
    }
  }

  function find(editingId: string): Repair {
    const repair = repairs.get(editingId)
    if (!repair) throw codedError('REPAIR_UNAVAILABLE', UNKNOWN)
    return repair
  }

  async function end(editingId: string, repair: Repair) {
    repairs.delete(editingId)
    repair.work.abort()
    await drop(repair)
  }

  async function drop(repair: Repair) {
    const { checked } = repair
    repair.checked = undefined
    await candidates.discard(checked?.copy)
    await removeOutput(checked?.film)
  }

  /** Compiles the project, but runs nothing of it. */
  async function findFault(): Promise<{ diagnostic?: VideoOpenDiagnostic; detail?: string }> {
    let stage = 'project-validation'
    try {
      const film = await service.snapshot(sessionId)
      if (readOnlyReasonOf(film))
        return { diagnostic: videoOpenFailure({ code: 'HISTORY_INVALID' }, { stage }) }
      stage = 'preview'
      await runtime.compile(film)
      return {}
    } catch (error) {
      const { message } = error as VideoOpenError
      return { diagnostic: videoOpenFailure(error, { stage }), detail: message }
    }
  }

  function revisionOf(): Promise<string | undefined> {
    return readRevision(project).then(
      ({ revision, hashes }) => (hashes.has(FILM_FILE) ? revision : undefined),
      () => undefined, // links, too many files or no folder
    )
  }

  async function render({ film }: CheckedCopy, signal: AbortSignal): Promise<Output> {
    const { outputId, file } = await newOutput(workspace)
    const sha256 = await runtime.render(film, file, { signal })
    return { outputId, file, sha256, revision: film.revision }
  }
}

function describe(editingId: string, { publishedRevision }: Repair) {
  return {
    editingId,
    published: publishedRevision !== undefined,
    ...(publishedRevision && { publishedRevision }),
  }
}

/** The beginning, middle and end of each scene, as far as the limit allows. */
function framesToCheck({ project }: FilmFolder): number[] {
  const frames = new Set<number>()
  let start = 0
  for (const { durationFrames } of project.scenes) {
    for (const frame of [0, durationFrames >> 1, durationFrames - 1]) frames.add(start + frame)
    start += durationFrames
  }
  const all = [...frames]
  const step = Math.ceil(all.length / MAX_FRAMES)
  return all.filter((_, index) => index % step === 0)
}
