/**
 * Lets a task's agent change, generate and publish the task's film. The right to do so is the task's, not an editor
 * view's, and is proved again before and after every wait; nothing that is stored grants it.
 */
import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import type { VideoPreviewStatus } from '../../documents/office-preview/contracts'
import { EditorToolError } from '../../editor-service/tool'
import { publicErrorCode } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import { isVideoEntry, PROJECT_FOLDER } from '../engine/entry'
import { isLinked } from '../engine/project/history'
import { withVideoEntry, withVideoProject } from '../engine/project-lock'
import type { CreateEngine, TaskEngine } from './task-engine'

export const TASK_ID = /^[A-Za-z0-9_-]{1,128}$/
const REVISION = /^[a-f0-9]{64}$/
const GENERATING = new Set(['submitting', 'submitted', 'editing', 'rendering', 'reviewing'])
const GENERATION_RUNS = '本轮生成请使用 video_workspace_generation_complete 发布已检查的同一视频'
const NO_EDITOR: VideoPreviewStatus = { editorOpen: false, previewReady: false }

/** Names the account and what it has authorized; undefined or empty for a page that may touch no project. */
export type GetAuthorizationScope = (origin: string) => Promise<string | null | undefined>
export type ReadPreview = (film: {
  sessionId: string
  workspace: string
  revision: string
  isCopied?: boolean
}) => Promise<VideoPreviewStatus>

export interface AgentContext {
  signal?: AbortSignal
  selectExportDestination?: unknown
}

export interface EditServiceOptions {
  createEngine: CreateEngine
  getAuthorizationScope: GetAuthorizationScope
  readPreview?: ReadPreview
}

interface Binding {
  sessionId: string
  workspace: string
  entryPath: string
  scope: string
  origin: string
  engine?: Promise<TaskEngine>
}

export type VideoAgentEditService = ReturnType<typeof createVideoAgentEditService>

export function createVideoAgentEditService({
  createEngine,
  getAuthorizationScope,
  readPreview = async () => NO_EDITOR,
}: EditServiceOptions) {
  const bindings = new Map<string, Binding>()
  let isDisposed = false

  async function authorize(binding: Binding, { recovering = false } = {}): Promise<boolean> {
    const isBound = () => !isDisposed && bindings.get(binding.sessionId) === binding
    const { scope, origin, workspace } = binding
    try {
      return (
        isBound() &&
        scope !== '' &&
        (await getAuthorizationScope(origin)) === scope &&
        (await realpath(workspace)) === workspace &&
        (await withVideoProject(workspace, () => isEntryThere(binding, recovering))) &&
        isBound()
      )
    } catch {
      return false
    }
  }

  /** The binding's engine, for a call that is allowed before and after it was built. */
  async function openEngine(binding: Binding, signal?: AbortSignal): Promise<TaskEngine> {
    await demand(binding)
    if (signal?.aborted) throw new Error('本轮视频修改已取消，副本已保留')
    binding.engine ??= Promise.resolve().then(() => {
      const { sessionId, workspace, entryPath } = binding
      const entryName = path.basename(entryPath)
      const allowed = (options?: { recovering?: boolean }) => authorize(binding, options)
      return createEngine({ sessionId, workspace, entryName, allowed })
    })
    const building = binding.engine
    building.catch(() => {
      if (binding.engine === building) binding.engine = undefined // the next call tries again
    })
    const engine = await building
    await demand(binding)
    return engine
  }

  async function demand(binding: Binding) {
    if (await authorize(binding)) return
    throw new EditorToolError(
      'VIDEO_EDIT_PERMISSION_DENIED',
      '视频编辑授权已失效，原工程和修改副本已保留',
    )
  }

  async function acknowledge({ service }: TaskEngine, binding: Binding, revision: string) {
    const { sessionId, workspace } = binding
    const current = await service.snapshot(sessionId)
    const preview = await readPreview({ sessionId, workspace, revision }).catch(() => NO_EDITOR)
    return {
      revision: current.revision,
      editorOpen: preview.editorOpen === true,
      previewReady: current.revision === revision && preview.previewReady === true,
      ...(Number.isInteger(preview.frame) && { frame: preview.frame }),
    }
  }

  /**
   * The user's changes are written first. The agent knows only of the film before them, and works on them too, also when he asks
   * once more.
   */
  async function revisionToCopy(
    { service }: TaskEngine,
    { sessionId, workspace }: Binding,
    input: Fields,
  ): Promise<unknown> {
    const { revision, history } = await service.snapshot(sessionId)
    const isOwn = history !== undefined && isLinked(history, revision, input.revision)
    if (input.revision !== revision && !isOwn) return input.revision
    await readPreview({ sessionId, workspace, revision, isCopied: true }).catch(() => {})
    return (await service.snapshot(sessionId)).revision
  }

  /** Once the copy is published the call no longer fails: the agent would take that as a reason to publish again. */
  async function commit(
    engine: TaskEngine,
    binding: Binding,
    editingId: string,
    signal?: AbortSignal,
  ) {
    const { agent, generation } = engine
    const isCandidate = [...generation.requests.values()].some(
      request => request.editingId === editingId,
    )
    if (isCandidate) throw new Error(GENERATION_RUNS)
    // The user may have handed over notes during the check. They are about the old project, which then has to stay.
    const confirm = async () => {
      const status = await generation.status()
      if (GENERATING.has(status?.status ?? '')) throw new Error(GENERATION_RUNS)
    }
    const result = await agent.commit(editingId, { signal, confirm })
    const { revision } = result
    const unseen = { revision, ...NO_EDITOR, statusAvailable: false }
    const seen = await acknowledge(engine, binding, revision).catch(() => unseen)
    return { ...result, publishedRevision: revision, ...seen }
  }

  async function dispatch(
    engine: TaskEngine,
    binding: Binding,
    action: string,
    input: Fields,
    context: AgentContext,
  ): Promise<unknown> {
    const { agent, generation, runtime } = engine
    const { signal } = context
    const requestId = textOf(input.requestId)
    const editingId = textOf(input.editingId)
    switch (action) {
      case 'generation-status':
        return (await generation.status(requestId || undefined)) ?? { status: 'idle', progress: 0 }
      case 'generation-begin':
        return generation.begin(input)
      case 'generation-accepted':
        return generation.accepted(requestId)
      case 'generation-delivery-failed':
        return generation.deliveryFailed(requestId, input.error)
      case 'generation-prepare':
        return generation.prepare(requestId, { signal })
      case 'generation-render':
        return generation.render(requestId, editingId)
      case 'generation-complete':
        return generation.complete(requestId, editingId, input.review, { signal })
      case 'generation-cancel':
        return generation.cancel(requestId)
      case 'generation-save-output': {
        const select = context.selectExportDestination
        if (typeof select !== 'function') throw new Error('视频保存窗口不可用')
        const { revision, outputId } = input
        return runtime.saveOutput(
          binding.sessionId,
          textOf(revision),
          textOf(outputId),
          select as never,
        )
      }
      case 'prepare':
        return agent.prepare(await revisionToCopy(engine, binding, input), input.frames, { signal })
      case 'commit':
        return commit(engine, binding, editingId, signal)
      case 'status':
        if (REVISION.test(textOf(input.revision)))
          return acknowledge(engine, binding, textOf(input.revision))
    }
    throw new Error('视频修改操作无效')
  }

  async function revokeAll() {
    const revoked = [...bindings.values()]
    bindings.clear()
    await Promise.all(revoked.map(release))
  }

  return {
    /** For the task whose page has opened the project for editing. */
    bind: ({
      sessionId,
      filePath,
      origin,
    }: {
      sessionId: string
      filePath: string
      origin: string
    }) =>
      withVideoEntry(filePath, async () => {
        if (isDisposed) return
        if (!TASK_ID.test(sessionId) || !isVideoEntry(filePath))
          throw new Error('视频任务授权入口无效')
        const scope = await getAuthorizationScope(origin)
        if (!scope) throw new Error('视频任务账号授权不可用')
        const entryPath = await realpath(filePath)
        const workspace = await realpath(path.dirname(path.dirname(entryPath)))
        const next: Binding = { sessionId, workspace, entryPath, scope, origin }
        if (isSameBinding(bindings.get(sessionId), next)) return
        if ((await getAuthorizationScope(origin)) !== scope || isDisposed)
          throw new Error('视频任务账号授权已变化')
        const known = bindings.get(sessionId)
        if (isSameBinding(known, next)) return
        bindings.set(sessionId, next)
        if (known) release(known)
      }),

    async invoke(action: string, input: Fields, context: AgentContext = {}): Promise<unknown> {
      const binding = bindings.get(textOf(input.sessionId))
      if (!binding)
        throw new EditorToolError(
          'VIDEO_EDIT_SESSION_UNAVAILABLE',
          // Nothing that is stored grants the right, so after a restart only the user can give it again.
          '本轮视频编辑授权不可用，原工程和修改副本已保留。请让用户在本任务中打开流光视频编辑器，再重试',
        )
      const engine = await openEngine(binding, context.signal)
      return dispatch(engine, binding, action, input, context)
    },

    revokeAll,

    dispose() {
      isDisposed = true
      return revokeAll()
    },
  }
}

function isSameBinding(known: Binding | undefined, next: Binding): boolean {
  const keys = ['workspace', 'entryPath', 'scope', 'origin'] as const
  return known !== undefined && keys.every(key => known[key] === next[key])
}

/** Whether the project's `.workbench` file is there. A rollback may do without it, when the whole folder is gone. */
async function isEntryThere({ entryPath, workspace }: Binding, recovering: boolean) {
  try {
    return (await realpath(entryPath)) === entryPath && isVideoEntry(entryPath)
  } catch (error) {
    return recovering && isMissing(error) && !(await exists(path.join(workspace, PROJECT_FOLDER)))
  }
}

const isMissing = (error: unknown) => publicErrorCode(error, '') === 'ENOENT'

async function exists(file: string): Promise<boolean> {
  try {
    await lstat(file)
    return true
  } catch (error) {
    return !isMissing(error)
  }
}

async function release({ engine }: Binding) {
  await engine?.then(built => built.dispose()).catch(() => {}) // nobody is left to tell
}
