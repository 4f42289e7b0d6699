/** Serves what the editor's page asks for. The page is untrusted: each input is checked before it is used. */
import { type Fields, fieldsOf } from '../../lib/values'
import type { VideoPrepared, VideoState, VideoSubmission } from '../shared/videoEdit'
import { videoPath } from './entry'
import { type VideoOpenDiagnostic, videoOpenFailure } from './open-failure'
import { isSha256, isUuid } from './project/store'
import type { PreparedNote } from './render/notes'
import type { VideoRuntime } from './VideoRuntime'
import type { VideoService } from './VideoService'

/** The state of what the editor has handed to the task's agent. It belongs to the task and outlives the editor. */
export interface GenerationSteps {
  status(requestId?: string): Promise<unknown>
  begin(input: GenerationInput): Promise<unknown>
  accepted(requestId: string): Promise<unknown>
  deliveryFailed(requestId: string, error: unknown): Promise<unknown>
  cancel(requestId: string): Promise<unknown>
}

export interface GenerationInput {
  requestId: string
  revision: string
  /** The user's own changes, which the agent has to keep. */
  preserve: unknown
}

/** Names the generation in the message to the agent. */
export interface GenerationTask {
  requestId: string
  revision: string
  instruction?: string
}

export interface VideoRequestsOptions {
  service: VideoService
  runtime: VideoRuntime
  /** The only session that is served. */
  taskId: string
  generation?: GenerationSteps
  requestRepair?(diagnostic: VideoOpenDiagnostic): Promise<{ filled: boolean; sent: false }>
  /** Brings prepared notes to the agent. */
  transfer?(
    taskId: string,
    items: VideoPrepared[],
    batchId: string,
    generation?: GenerationTask,
  ): Promise<VideoSubmission>
}

export type VideoRequests = ReturnType<typeof createVideoRequests>

const MAX_NOTES = 50
const BAD_NOTES = '批注无效或已过期，请重新生成'

export function createVideoRequests(options: VideoRequestsOptions) {
  const { service, runtime, taskId, generation, requestRepair, transfer } = options
  /** The notes written for this page, by their ids. Nothing else is handed to the agent. */
  const notes = new Map<string, PreparedNote>()
  let readOnlyReason: string | undefined
  let isTidied = false

  const actions: Record<string, (input: Fields) => unknown> = {
    enabled: () => true,
    open,
    preview: () => runtime.preview(taskId),
    inspect: input => service.inspect(taskId, input.revision, input),
    edit: ({ revision, elementId, patch }) => service.edit(taskId, revision, elementId, patch),
    move: input => service.move(taskId, input.revision, input),
    design: input => service.applyDesigns(taskId, input.revision, [input]),
    applyDesigns: ({ revision, designs, recordSteps }) =>
      service.applyDesigns(taskId, revision, designs, recordSteps),
    history: ({ revision, direction }) => service.history(taskId, revision, direction),
    discardLegacy: ({ revision }) => service.discardLegacy(taskId, revision),
    thumbnail: input => runtime.thumbnail(taskId, input),
    annotate,
    generate: ({ revision, changes }) => runtime.generate(taskId, revision, changes),
    export: ({ revision }) => runtime.export(taskId, revision),
    exportStatus: () => runtime.exportStatus(taskId),
    cancelExport: () => runtime.cancel(taskId),
    saveOutput: ({ revision, outputId }) => runtime.saveOutput(taskId, revision, outputId),
    close: () => notes.clear(),
    async editability() {
      const { readOnlyReason } = await open()
      return { allowed: !readOnlyReason && (await service.options.canWrite(taskId)) === true }
    },
    transfer: transferNotes,
    generationStatus: async () => (await generation?.status()) ?? { status: 'idle', progress: 0 },
    cancelGeneration: ({ requestId }) => {
      if (!generation || !isUuid(requestId)) throw new Error('没有可以取消的生成')
      return generation.cancel(requestId)
    },
    repairRequest() {
      if (!requestRepair) throw new Error('当前客户端暂不支持修复请求')
      const cause = { code: 'HISTORY_INVALID' }
      return requestRepair(videoOpenFailure(cause, { stage: 'initialization' }))
    },
  }

  return {
    /** Why nothing may be written, as of the last opening. */
    get readOnlyReason() {
      return readOnlyReason
    },

    open,

    async request(action: string, input: unknown): Promise<unknown> {
      if (!Object.hasOwn(actions, action)) throw new Error('不支持的视频操作')
      const fields = fieldsOf(input)
      if (fields.sessionId !== undefined && fields.sessionId !== taskId)
        throw new Error('编辑会话已变化，请重新打开流光视频编辑器')
      return actions[action]!(fields)
    },

    clear() {
      notes.clear()
    },
  }

  async function open(): Promise<VideoState> {
    if (!isTidied) {
      isTidied = true
      await service.tidy(taskId)
    }
    const state = await service.open(taskId)
    readOnlyReason = state.readOnlyReason
    return state
  }

  async function annotate(input: Fields): Promise<VideoPrepared> {
    const note = await runtime.annotate({ ...input, sessionId: taskId })
    notes.set(note.annotation.id, note)
    const { text, ...prepared } = note
    return prepared
  }

  async function transferNotes(input: Fields) {
    const { batchId, revision, preserve } = input
    if (!transfer) throw new Error('当前客户端暂不支持提交修改意见')
    if (!isUuid(batchId) || !isSha256(revision)) throw new Error(BAD_NOTES)
    const items = await knownNotes(input.items)
    if (!generation) return transfer(taskId, items, batchId)

    const begun = fieldsOf(await generation.begin({ requestId: batchId, revision, preserve }))
    const instruction = typeof begun.instruction === 'string' ? begun.instruction : undefined
    try {
      await transfer(taskId, items, batchId, { requestId: batchId, revision, instruction })
    } catch (error) {
      await generation.deliveryFailed(batchId, error)
      throw error
    }
    return generation.accepted(batchId)
  }

  /** The page sends back what it was given. Paths and texts are taken from here, so that it can name no other file. */
  async function knownNotes(items: unknown): Promise<VideoPrepared[]> {
    if (!Array.isArray(items) || !items.length || items.length > MAX_NOTES)
      throw new Error(BAD_NOTES)
    const workspace = await service.workspaceOf(taskId)
    return Promise.all(
      items.map(async (item): Promise<VideoPrepared> => {
        const { annotation, contextPath, imagePath, number } = fieldsOf(item)
        const note = notes.get(String(fieldsOf(annotation).id))
        if (!note || note.contextPath !== contextPath || note.imagePath !== imagePath)
          throw new Error(BAD_NOTES)
        for (const file of [note.contextPath, note.imagePath]) await checkPlace(workspace, file)
        const { text, ...prepared } = note
        return Number.isInteger(number) ? { ...prepared, number: Number(number) } : prepared
      }),
    )
  }
}

/** Somebody may have put a link in the file's place. */
async function checkPlace(workspace: string, file: string | undefined) {
  if (!file) return
  const name = file.split(/[\\/]/).slice(-3).join('/')
  if ((await videoPath(workspace, name)) !== file) throw new Error(BAD_NOTES)
}
