/** Lets a task's agent change its project: on a copy, which is checked and then published. May be called with `new`. */
import { codedError } from '../../../lib/coded-error'
import { createSharedWork } from '../../../lib/shared-work'
import { isSha256 } from '../project/store'
import type { VideoRuntime } from '../VideoRuntime'
import type { VideoService } from '../VideoService'
import {
  type AgentCall,
  BASE_CHANGED,
  createCandidates,
  NO_COPY,
  parseFrames,
  type VideoAgentOptions,
} from './candidates'

interface Edit {
  revision: string
  frames: number[]
  publish: ReturnType<typeof createSharedWork<Published>>
  /** Whether the agent knows that his copy has the words again that the user has replaced. */
  isTold?: boolean
}

interface Published {
  editingId: string
  /** The project's revision after the publication. */
  revision: string
  frames: number[]
  warnings?: string[]
}

interface CommitCall extends AgentCall {
  /** Rejects when nothing may be published now. Asked before the work begins, and as the last thing before the publication. */
  confirm?(): Promise<void>
}

export type VideoAgentEdit = ReturnType<typeof VideoAgentEdit>

export function VideoAgentEdit(
  service: VideoService,
  runtime: VideoRuntime,
  options: VideoAgentOptions,
) {
  const candidates = createCandidates(service, runtime, options)
  const edits = new Map<string, Edit>()
  let isDisposed = false

  return {
    /** Exposed for `VideoGeneration`, which uses the same copies and checks. */
    candidates,

    async prepare(revision: unknown, frames: unknown, { signal }: AgentCall = {}) {
      const checked = parseFrames(frames)
      if (!isSha256(revision)) throw new Error(BASE_CHANGED)
      const { editingId, projectPath } = await candidates.copyRevision(revision, signal)
      assertOpen()
      edits.set(editingId, { revision, frames: checked, publish: createSharedWork() })
      return { projectPath, editingId, revision, frames: checked }
    },

    async commit(editingId: string, call: CommitCall = {}): Promise<Published> {
      assertOpen()
      const edit = edits.get(editingId)
      if (!edit) throw new Error(NO_COPY)
      let isRepeated = true
      const published = await edit.publish(() => {
        isRepeated = false
        return publish(editingId, edit, call)
      }, call.signal)
      if (isRepeated) await candidates.demandNothingNew(editingId, published.revision)
      return published
    },

    dispose() {
      isDisposed = true
      edits.clear()
    },
  }

  async function publish(editingId: string, edit: Edit, { signal, confirm }: CommitCall) {
    const { revision, frames } = edit
    await candidates.authorize(signal)
    await confirm?.()
    const base = await service.snapshot(options.sessionId)
    if (base.revision !== revision) throw codedError('BASE_CHANGED', BASE_CHANGED)
    const copy = await candidates.check(editingId, frames, { signal, base })
    try {
      assertOpen()
      if (copy.takenBack && !edit.isTold) {
        edit.isTold = true
        throw codedError('WORDS_TAKEN_BACK', copy.takenBack)
      }
      const isRevision = candidates.isRevision(revision)
      const isBase = async () => {
        await confirm?.()
        return isRevision()
      }
      const published = await candidates.publish(editingId, copy, isBase, signal)
      return { editingId, revision: published, frames, warnings: copy.warnings }
    } catch (error) {
      await candidates.discard(copy)
      throw error
    }
  }

  function assertOpen() {
    if (isDisposed) throw new Error(NO_COPY)
  }
}
