/** Lets a task's agent change its project: on a copy, which is checked and then published. May be called with `new`. */
import { isSha256 } from '../project/store'
import type { VideoRuntime } from '../VideoRuntime'
import { STALE, type VideoService } from '../VideoService'
import { type AgentCall, createCandidates, parseFrames, type VideoAgentOptions } from './candidates'

interface Edit {
  revision: string
  frames: number[]
  /** Set while and after it is published, so that a call that is repeated gets the same answer. */
  publication?: Promise<Published>
}

interface Published {
  editingId: string
  /** Of the project from now on. */
  revision: string
  frames: number[]
}

export type VideoAgentEdit = ReturnType<typeof VideoAgentEdit>

const UNKNOWN_COPY = '修改副本不存在或已失效，请重新准备'

export function VideoAgentEdit(
  service: VideoService,
  runtime: VideoRuntime,
  options: VideoAgentOptions,
) {
  const candidates = createCandidates(service, runtime, options)
  const edits = new Map<string, Edit>()
  let isDisposed = false

  return {
    /** For a generation, which goes the same way with a film in between. */
    candidates,

    async prepare(revision: unknown, frames: unknown, { signal }: AgentCall = {}) {
      const checked = parseFrames(frames)
      if (!isSha256(revision)) throw new Error(STALE)
      const { editingId, projectPath } = await candidates.copyRevision(revision, signal)
      assertOpen()
      edits.set(editingId, { revision, frames: checked })
      return { projectPath, editingId, revision, frames: checked }
    },

    async commit(editingId: string, { signal }: AgentCall = {}): Promise<Published> {
      assertOpen()
      const edit = edits.get(editingId)
      if (!edit) throw new Error(UNKNOWN_COPY)
      edit.publication ??= publish(editingId, edit, signal).catch(error => {
        edit.publication = undefined
        throw error
      })
      return edit.publication
    },

    dispose() {
      isDisposed = true
      edits.clear()
    },
  }

  async function publish(editingId: string, { revision, frames }: Edit, signal?: AbortSignal) {
    const copy = await candidates.check(editingId, frames, signal)
    try {
      assertOpen()
      const isBase = candidates.isRevision(revision)
      const published = await candidates.publish(editingId, copy, isBase, signal)
      return { editingId, revision: published, frames }
    } catch (error) {
      await candidates.discard(copy)
      throw error
    }
  }

  function assertOpen() {
    if (isDisposed) throw new Error(UNKNOWN_COPY)
  }
}
