/** Lets a task's agent repair a project that doesn't open, without touching it before the repair is checked. */
import { codedError, publicErrorCode } from '../../../lib/coded-error'
import { PROJECT_FOLDER } from '../entry'
import { type VideoOpenDiagnostic, type VideoOpenError, videoOpenFailure } from '../open-failure'
import { surveyFolder } from '../project/copies'
import { FILM_FILE, readRevision } from '../project/files'
import type { FilmFolder } from '../project/snapshot'
import type { VideoRuntime } from '../VideoRuntime'
import { readOnlyReasonOf, type VideoService } from '../VideoService'
import { type AgentCall, createCandidates, type VideoAgentOptions } from './candidates'
import { type CopyReview, createCopyReview } from './review'

interface Repair {
  work: AbortController
  review: CopyReview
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
      const work = new AbortController()
      const review = createCopyReview({
        ...{ workspace, runtime, candidates, editingId },
        isBase: async () => (await surveyFolder(project)).fingerprint === baseFingerprint,
        signal: work.signal,
        firstFrames: [0],
        shownRevision: await revisionOf(),
        framesToSee: framesToCheck,
      })
      repairs.set(editingId, { work, review })
      return { projectPath, editingId }
    },

    /** Returns the frames that the agent must look at. Films them, unless the project already shows the same. */
    async validate(editingId: string) {
      const { review, work } = find(editingId)
      const { copy, frames, output } = await review.film().catch(async error => {
        if (work.signal.aborted) throw codedError('OPEN_CANCELLED', UNKNOWN)
        // A frame that lacks a picture only says that it can't be drawn.
        if (publicErrorCode(error, '') === '') await candidates.demandFiles(editingId)
        throw error
      })
      find(editingId)
      return {
        editingId,
        revision: copy.film.revision,
        frames,
        ...(output && { path: output.file, sha256: output.sha256 }),
      }
    },

    async commit(editingId: string, review: unknown, { signal }: AgentCall = {}) {
      const repair = find(editingId)
      await repair.review.publish(review, signal)
      return describe(editingId, repair)
    },

    async status(editingId: string) {
      return describe(editingId, find(editingId))
    },

    /** Stops its rendering, and makes sure that it is never published. The agent's copy stays. */
    async cancel(editingId: string) {
      const repair = find(editingId)
      await end(editingId, repair) // the repair may have been published before this
      return { editingId, published: repair.review.publishedRevision() !== undefined }
    },

    async dispose() {
      for (const [editingId, repair] of repairs) await end(editingId, repair)
    },
  }

  function find(editingId: string): Repair {
    const repair = repairs.get(editingId)
    if (!repair) throw codedError('REPAIR_UNAVAILABLE', UNKNOWN)
    return repair
  }

  async function end(editingId: string, repair: Repair) {
    repairs.delete(editingId)
    repair.work.abort()
    await repair.review.drop()
  }

  /** Compiles the project without running any of its code. */
  async function findFault(): Promise<{ diagnostic?: VideoOpenDiagnostic; detail?: string }> {
    let stage = 'project-validation'
    try {
      const film = await service.snapshot(sessionId)
      if (readOnlyReasonOf(film))
        return { diagnostic: videoOpenFailure({ code: 'HISTORY_INVALID' }, { stage }) }
      stage = 'preview'
      await runtime.compile(film)
      await candidates.demandFiles(film)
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
}

function describe(editingId: string, { review }: Repair) {
  const publishedRevision = review.publishedRevision()
  return {
    editingId,
    published: publishedRevision !== undefined,
    ...(publishedRevision && { publishedRevision }),
  }
}

/** The first, middle and last frame of each scene, up to the limit. */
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
