/** Starts the engine for one editor, opens its project and serves the preview. The engine loads with the first project. */
import fs from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import type { BrowserWindow, Dialog, Session } from 'electron'
import { errorMessage, publicErrorCode } from '../lib/coded-error'
import type { Fields } from '../lib/values'
import { type CreateRuntime, refuseRuntime } from './client-runtime'
import type { VideoHostHooks } from './contracts'
import { VIDEO_RENDERER } from './engine/entry'
import type { FilmRenders } from './engine/render/exports'
import type { SelectDestination } from './engine/VideoRuntime'
import type { ServePreview } from './preview-scheme'

type RequestsModule = typeof import('./engine/requests')
type ServiceModule = typeof import('./engine/VideoService')

/** How long to wait after a failed build: by then an agent that was in the middle of its changes has written more. */
const SETTLED_MS = 5000
const MAX_NAME_LENGTH = 100
// biome-ignore lint/suspicious/noControlCharactersInRegex: Windows refuses them in names
const FORBIDDEN_IN_NAMES = /[\\/:*?"<>|\u0000-\u001f]/g

export interface VideoTask {
  taskId: string
  /** The task's work folder, which holds the project's. */
  workspace: string
  /** The project's entry. */
  filePath: string
  mode: 'edit' | 'preview'
}

export interface ProjectOpenerOptions {
  createRuntime: CreateRuntime
  renders: Pick<FilmRenders, 'jobsOf'>
  dialog: Pick<Dialog, 'showSaveDialog'>
  servePreview: ServePreview
}

export interface OpenInput {
  task: VideoTask
  hooks: VideoHostHooks
  win: BrowserWindow
  session: Session
  /** Whether the editor is still open and its owner still there. */
  isAlive: () => boolean
  /** The film can't be compiled, and nobody is mending it. */
  onBroken: (error: unknown) => void
}

export type OpenProject = ReturnType<typeof createProjectOpener>

export function createProjectOpener(options: ProjectOpenerOptions) {
  const { createRuntime, renders, servePreview } = options

  return function openProject(input: OpenInput) {
    const releases: (() => unknown)[] = []
    return {
      ready: start(input, releases),
      close() {
        for (const release of releases.splice(0)) release()
      },
    }
  }

  async function start(input: OpenInput, releases: (() => unknown)[]) {
    const { task, hooks, session, isAlive } = input
    await fs.access(VIDEO_RENDERER).catch(refuseRuntime)
    if (!isAlive()) throw new Error('流光视频编辑器已关闭')
    const { VideoService }: ServiceModule = require('./engine/VideoService')
    const { createVideoRequests }: RequestsModule = require('./engine/requests')

    const isOwn = (id: string) => isAlive() && id === task.taskId
    const service = VideoService({
      resolveWorkspace: async id => (isOwn(id) ? task.workspace : null),
      async canWrite(id) {
        const mayEdit = () => isOwn(id) && task.mode === 'edit' && !requests.readOnlyReason
        return mayEdit() && (await hooks.canWrite?.(task.workspace)) === true && mayEdit()
      },
    })
    hooks.onStage?.('runtime')
    const selectDestination: SelectDestination = (title, { saveOutput = false } = {}) =>
      askForDestination(input.win, title, saveOutput)
    const runtime = createRuntime(service, selectDestination, renders.jobsOf(task.workspace))
    const requests = createVideoRequests({
      service,
      runtime,
      taskId: task.taskId,
      generation: adaptGeneration(input, selectDestination),
      requestRepair: hooks.requestRepair,
      transfer: hooks.appendDraft,
    })
    releases.push(
      requests.clear,
      service.dispose,
      servePreview(session, { source: runtime, isActive: isAlive }),
      () => runtime.retire().catch(() => {}), // nobody is left to tell
    )

    hooks.onStage?.('project-validation')
    const { revision } = await requests.open()
    void build(revision) // while the page loads
    if (task.mode === 'edit') service.prepareEditing(task.taskId).catch(() => {}) // a selection asks again
    hooks.onStage?.('binding')
    if (task.mode === 'edit' && isAlive()) await bindAgent(input)
    hooks.onStage?.('preview')
    return requests

    /** Compiles the film. When that fails, and the film is still the same a while later, the opening fails too. */
    async function build(revision: string | undefined) {
      try {
        await runtime.build(task.taskId)
      } catch (error) {
        await delay(SETTLED_MS, undefined, { ref: false })
        if (!isAlive()) return
        const next = await service.snapshot(task.taskId).then(
          film => film.revision,
          () => undefined, // an agent has written only half of it
        )
        if (next && next === revision) input.onBroken(error)
        else await build(next)
      }
    }
  }

  async function askForDestination(win: BrowserWindow, title: string, savesOutput: boolean) {
    const name = title.replace(FORBIDDEN_IN_NAMES, '_').slice(0, MAX_NAME_LENGTH) || '视频'
    const { canceled, filePath } = await options.dialog.showSaveDialog(win, {
      title: savesOutput ? '保存视频' : '导出视频',
      defaultPath: `${name}.mp4`,
      filters: [{ name: 'MP4 视频', extensions: ['mp4'] }],
    })
    return canceled ? undefined : filePath
  }
}

const bindAgent = async ({ hooks, task }: OpenInput) =>
  hooks.bindAgentEdit?.({ sessionId: task.taskId, filePath: task.filePath })

/** What the engine asks of the task's agent. Its state belongs to the task and outlives this editor. */
function adaptGeneration(opened: OpenInput, selectExportDestination: SelectDestination) {
  const { task, hooks } = opened
  const ask = async (action: string, input: object, context?: object) => {
    if (task.mode !== 'edit' || !hooks.videoAgentEdit)
      throw new Error('本机安全生成服务不可用，修改意见已保留')
    const request = { ...input, sessionId: task.taskId } as Fields
    try {
      return await hooks.videoAgentEdit(action, request, context)
    } catch (error) {
      // The agent's right to edit has ended while the editor is open: give it again.
      if (publicErrorCode(error, '') !== 'VIDEO_EDIT_SESSION_UNAVAILABLE') throw error
      await bindAgent(opened)
      return hooks.videoAgentEdit(action, request, context)
    }
  }
  const isOffered = task.mode === 'edit' && hooks.videoAgentEdit

  return {
    status: async (requestId: string) =>
      isOffered ? ask('generation-status', { requestId }) : { status: 'idle', progress: 0 },
    begin: (input: object) => ask('generation-begin', input),
    accepted: (requestId: string) => ask('generation-accepted', { requestId }),
    deliveryFailed: (requestId: string, error: unknown) =>
      ask('generation-delivery-failed', { requestId, error: errorMessage(error) }),
    cancel: (requestId: string) => ask('generation-cancel', { requestId }),
    saveOutput: (input: object) =>
      ask('generation-save-output', input, { selectExportDestination }),
  }
}
