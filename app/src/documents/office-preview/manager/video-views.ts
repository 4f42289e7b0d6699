/** What sets a film's editor apart from other views: its tie to the task that owns it. */
import fs from 'node:fs/promises'
import { PACKAGE_VERSION } from '../../../foundation/version'
import { errorMessage } from '../../../lib/coded-error'
import { readFrameSnapshot } from '../../../lib/frames'
import type { VideoAgentEditService } from '../../../video-workspace/agent/edit-service'
import type { VideoRepairService } from '../../../video-workspace/agent/repair-service'
import type { OwnerDraft } from '../../../video-workspace/chat/draft-delivery'
import type { VideoHostHooks } from '../../../video-workspace/contracts'
import type { VideoSubmission } from '../../../video-workspace/shared/videoEdit'
import type { HostHooks, VideoPreviewQuery, VideoPreviewStatus, ViewOwner } from '../contracts'
import type { Stage } from './stage'
import { failPreview } from './view-life'

/** What a film's editor gets from the task that owns the film. Without an option its editor lacks that function. */
export interface VideoTaskOptions {
  /** Whether no agent works on the task now. Without it no film can be changed. */
  canWriteVideoTask?: (taskId: string, project: { workspace: string }) => Promise<boolean>
  /** Puts notes into the task's chat. */
  appendVideoDraft?: (draft: OwnerDraft) => Promise<VideoSubmission>
  /** What the task's agent may do with the film. */
  videoEdits?: () => Pick<VideoAgentEditService, 'bind' | 'invoke'>
  videoRepairs?: () => Pick<VideoRepairService, 'bind' | 'page'>
}

export function videoHooks(
  stage: Stage,
  { viewId, owner, filePath, ...common }: HostHooks & OpenedFilm,
  { canWriteVideoTask, appendVideoDraft, videoEdits, videoRepairs }: VideoTaskOptions,
): VideoHostHooks {
  const taskId = taskOf(owner.url)
  const originOf = ({ url }: { url: string }) => new URL(url).origin

  return {
    ...common,
    taskId,

    /** Only a dialog closes on it, not an editor beside the task. */
    onEscape() {
      if (stage.mounted.get(viewId)?.surface === 'preview-modal') common.onEscape()
    },

    onStage(name) {
      const view = stage.mounted.get(viewId)
      if (!view) return
      const elapsedMs = view.videoOpening?.enter(name)
      const { requestId } = view
      const clientVersion = PACKAGE_VERSION
      const fields = { requestId, viewId, stage: name, elapsedMs, clientVersion }
      stage.log(`video open stage ${JSON.stringify(fields)}`)
    },

    onError(error) {
      stage.log(`video initialization failed: ${errorMessage(error)}`)
      const view = stage.mounted.get(viewId)
      if (view) failPreview(stage, view, 'RENDER_INIT_FAILED', error)
    },

    /** A page shows another task before it closes the film of this one, whose last words are still written. */
    isOwnerActive() {
      const frame = readFrameSnapshot(owner.frame)
      if (owner.win.isDestroyed() || frame?.detached !== false) return false
      return taskOf(frame.url) === taskId || stage.mounted.get(viewId)?.life === 'leaving'
    },

    canWrite: async workspace =>
      !!taskId && (await canWriteVideoTask?.(taskId, { workspace })) === true,

    bindAgentEdit:
      videoEdits && (project => videoEdits().bind({ ...project, origin: originOf(owner) })),
    videoAgentEdit: videoEdits && ((...request) => videoEdits().invoke(...request)),

    async requestRepair(diagnostic) {
      const frame = readFrameSnapshot(owner.frame)
      const project = frame && { sessionId: taskId ?? '', filePath, origin: originOf(frame) }
      const binding = project && (await videoRepairs?.().bind(project))
      if (!binding) throw new Error('无法核实工程目录归属，请返回原任务后重试')
      const request = { action: 'request', projectRef: binding.projectRef, diagnostic }
      const chat = { ...frame, contents: owner.contents }
      return videoRepairs!().page(request, chat) as Promise<{ filled: boolean; sent: false }>
    },

    async appendDraft(taskId, items, batchId, generation) {
      if (!appendVideoDraft) throw new Error('当前会话暂未就绪，修改意见已保留')
      return appendVideoDraft({ owner, taskId, items, batchId, generation })
    },
  }
}

interface OpenedFilm {
  viewId: string
  owner: ViewOwner
  filePath: string
}

export async function readVideoPreview(
  stage: Stage,
  { sessionId, workspace, revision, isCopied }: VideoPreviewQuery,
): Promise<VideoPreviewStatus> {
  for (const { host, mode } of stage.views()) {
    if (mode !== 'edit' || !('previewStatus' in host)) continue
    if (host.taskId !== sessionId || !host.active) continue
    const folder = await fs.realpath(host.workspace).catch(() => undefined)
    if (folder !== workspace) continue
    if (isCopied) await host.writeForAgent()
    return host.previewStatus(revision)
  }
  return { editorOpen: false, previewReady: false }
}

/** The page of a task names it in its address. */
function taskOf(url: string): string | undefined {
  return URL.parse(url)?.searchParams.get('sid') ?? undefined
}
