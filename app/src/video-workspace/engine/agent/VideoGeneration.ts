/**
 * Follows what the editor has asked the task's agent to make: from the message that takes the request there, over the
 * agent's copy and its film, to the publication of exactly what the agent has looked at. May be called with `new`.
 */
import { errorMessage, publicErrorCode } from '../../../lib/coded-error'
import { fieldsOf } from '../../../lib/values'
import type { VideoSubmission } from '../../shared/videoEdit'
import { hashFile } from '../project/files'
import { isSha256, isUuid } from '../project/store'
import { newOutput, type Output, recordOutput, removeOutput } from '../render/outputs'
import type { VideoRuntime } from '../VideoRuntime'
import type { VideoService } from '../VideoService'
import { type AgentCall, type CheckedCopy, parseReview, type VideoAgentOptions } from './candidates'
import type { VideoAgentEdit } from './VideoAgentEdit'

interface GenerationRequest {
  requestId: string
  /** Of the project that the editor has sent. */
  revision: string
  instruction?: string
  state: VideoSubmission
  changedAt: number
  editingId?: string
  copy?: ReturnType<VideoAgentEdit['candidates']['copyRevision']>
  film?: Output & { copy: CheckedCopy }
  work: AbortController
}

export type VideoGeneration = ReturnType<typeof VideoGeneration>

const ACTIVE = new Set(['submitting', 'submitted', 'editing', 'rendering', 'reviewing'])
const UNKNOWN = '本批生成要求不存在或已结束'
const BUSY = '已有一批修改正在生成，请等待完成'
const SILENT = 'Agent 长时间没有进展，可以继续编辑，或重新提交修改要求'
const OTHER_FILM = '检查的视频与本批候选不一致，请重新合成并检查'
/** The editor is locked while a request is active, and an agent that was stopped never says so. */
const SILENT_AFTER_MS = 1_800_000
const MAX_KNOWN = 20
const MAX_INSTRUCTION = 20_000

export function VideoGeneration(
  _service: VideoService,
  runtime: VideoRuntime,
  { candidates }: Pick<VideoAgentEdit, 'candidates'>,
  { workspace }: VideoAgentOptions,
) {
  /** Those that the agent may still finish. */
  const requests = new Map<string, GenerationRequest>()
  /** Those and the last finished ones, oldest first. */
  const known = new Map<string, GenerationRequest>()

  return {
    requests,

    async status(requestId?: string): Promise<VideoSubmission | undefined> {
      const request = requestId ? known.get(requestId) : [...known.values()].at(-1)
      return request && describe(request)
    },

    /** Before the message is sent. The same request may come again after a failed delivery. */
    async begin(input: unknown): Promise<VideoSubmission & { instruction?: string }> {
      const { requestId, revision, preserve } = fieldsOf(input)
      if (!isUuid(requestId) || !isSha256(revision)) throw new Error('视频生成任务身份无效')
      await candidates.authorize()
      const existing = requests.get(requestId)
      if (existing?.revision === revision) {
        if (existing.state.status === 'error') change(existing, { status: 'submitting' })
        return { ...describe(existing), instruction: existing.instruction }
      }
      for (const request of requests.values()) {
        if (ACTIVE.has(describe(request).status)) throw new Error(BUSY)
        await end(request, { status: 'cancelled' })
      }
      const request: GenerationRequest = {
        requestId,
        revision,
        instruction: instructionOf(preserve),
        state: { status: 'submitting' },
        changedAt: Date.now(),
        work: new AbortController(),
      }
      requests.set(requestId, request)
      known.delete(requestId)
      known.set(requestId, request)
      if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!)
      return { ...describe(request), instruction: request.instruction }
    },

    async accepted(requestId: string): Promise<VideoSubmission> {
      const request = find(requestId)
      // The agent may have been faster than this report.
      if (request.state.status === 'submitting') change(request, { status: 'submitted' })
      return describe(request)
    },

    async deliveryFailed(requestId: string, message: unknown): Promise<VideoSubmission> {
      const request = find(requestId)
      // The message may have arrived all the same: an agent that works on the request, now or later, has got it.
      if (!request.editingId) change(request, { status: 'error', error: errorMessage(message) })
      return describe(request)
    },

    async cancel(requestId: string): Promise<VideoSubmission> {
      const request = find(requestId)
      await end(request, { status: request.editingId ? 'cancel_requested' : 'cancelled' })
      return describe(request)
    },

    /** The copy for the agent to change; always the same one. */
    async prepare(requestId: string, { signal }: AgentCall = {}) {
      const request = find(requestId)
      const { revision } = request
      request.copy ??= candidates.copyRevision(revision, signal)
      const copy = await request.copy.catch(async error => {
        request.copy = undefined
        throw await failed(request, error)
      })
      find(requestId)
      if (!request.editingId) change(request, { status: 'editing' })
      request.editingId = copy.editingId
      return { projectPath: copy.projectPath, editingId: copy.editingId, revision }
    },

    async render(requestId: string, editingId: unknown) {
      const request = find(requestId, editingId)
      if (request.state.status === 'rendering') throw new Error('本批视频正在合成，请稍候')
      const { signal } = request.work
      change(request, { status: 'rendering', progress: 0 })
      let copy: CheckedCopy | undefined
      try {
        await dropFilm(request)
        copy = await candidates.check(request.editingId!, [], signal)
        const { outputId, file } = await newOutput(workspace)
        const onProgress = (progress: number) => change(request, { status: 'rendering', progress })
        const sha256 = await runtime.render(copy.film, file, { signal, onProgress })
        const film = { outputId, file, sha256, revision: copy.film.revision }
        if (signal.aborted) await removeOutput(film)
        signal.throwIfAborted()
        request.film = { ...film, copy }
        change(request, { status: 'reviewing' })
        return { path: file, sha256, revision: copy.film.revision }
      } catch (error) {
        await candidates.discard(copy)
        if (!signal.aborted) change(request, { status: 'editing' })
        throw signal.aborted ? new Error(UNKNOWN) : error
      }
    },

    /** Publishes what the film was made from, when the review is about that film. */
    async complete(
      requestId: string,
      editingId: unknown,
      review: unknown,
      { signal }: AgentCall = {},
    ) {
      const request = find(requestId, editingId)
      const { film } = request
      if (!film || parseReview(review).sha256 !== film.sha256) throw new Error(OTHER_FILM)
      await candidates.confirmUnchanged(request.editingId!, film.copy)
      if ((await hashFile(film.file)) !== film.sha256) throw new Error(OTHER_FILM)
      const { copy, ...output } = film
      const { signal: cancelled } = request.work
      const both = signal ? AbortSignal.any([signal, cancelled]) : cancelled
      request.film = undefined // from here on a cancellation leaves it to us
      try {
        // No project has this revision until it is published, so nobody is offered the film before.
        await recordOutput(workspace, output)
        const isBase = candidates.isRevision(request.revision)
        const revision = await candidates.publish(request.editingId!, copy, isBase, both)
        const { outputId } = output
        await end(request, { status: 'done', progress: 1, revision, outputId })
        return describe(request)
      } catch (error) {
        request.film = film
        if (cancelled.aborted) await dropFilm(request)
        throw await failed(request, error)
      }
    },

    async dispose() {
      for (const request of requests.values()) await end(request, { status: 'cancelled' })
    },
  }

  function find(requestId: string, editingId?: unknown): GenerationRequest {
    const request = requests.get(requestId)
    if (!request || (editingId !== undefined && editingId !== request.editingId))
      throw new Error(UNKNOWN)
    return request
  }

  /** A project that was changed meanwhile never takes this request's result, and its editor must not stay locked. */
  async function failed(request: GenerationRequest, error: unknown): Promise<unknown> {
    const isLost = publicErrorCode(error, '') === 'BASE_CHANGED' && requests.has(request.requestId)
    if (isLost) await end(request, { status: 'error', error: errorMessage(error) })
    return error
  }

  function change(request: GenerationRequest, state: VideoSubmission) {
    request.state = state
    request.changedAt = Date.now()
  }

  async function end(request: GenerationRequest, state: VideoSubmission) {
    requests.delete(request.requestId)
    change(request, state)
    request.work.abort()
    await dropFilm(request)
  }

  async function dropFilm(request: GenerationRequest) {
    const { film } = request
    request.film = undefined
    await candidates.discard(film?.copy)
    await removeOutput(film)
  }
}

function describe({ requestId, state, changedAt }: GenerationRequest): VideoSubmission {
  const isSilent = ACTIVE.has(state.status) && Date.now() - changedAt > SILENT_AFTER_MS
  return { requestId, ...(isSilent ? { status: 'error', error: SILENT } : state) }
}

/** Tells the agent which changes the user has made himself. */
function instructionOf(preserve: unknown): string | undefined {
  if (!Array.isArray(preserve) || !preserve.length) return
  const changes = preserve.map(entry => {
    const { sceneId, sourceId, elementId, patch } = fieldsOf(entry)
    return JSON.stringify({ sceneId, sourceId, elementId, patch })
  })
  return `请保留用户已直接提交的文字和样式：\n${changes.join('\n')}`.slice(0, MAX_INSTRUCTION)
}
