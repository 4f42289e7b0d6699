/** The editor of films. Everything behind it loads with the first film that is opened. */
import { dialog, WebContentsView } from 'electron'
import type { ManagerOptions } from '../../src/documents/office-preview/manager/manager'
import type { VideoTaskOptions } from '../../src/documents/office-preview/manager/video-views'
import { createViewSlot } from '../../src/documents/office-preview/view-slot'
import { lazy } from '../../src/lib/lazy'
import { makeView } from '../../src/window/view-layers'
import type { Needs } from '../bootstrap'
import type { VideoAgents } from './video-agents'

type DeliveryModule = typeof import('../../src/video-workspace/chat/draft-delivery')
type HostModule = typeof import('../../src/video-workspace/host')
type OpenerModule = typeof import('../../src/video-workspace/open-project')
type SchemeModule = typeof import('../../src/video-workspace/preview-scheme')

export function makeVideoEditors(
  { handlers, resolvePath }: Needs<'handlers' | 'resolvePath'>,
  videoAgents: VideoAgents,
): Pick<ManagerOptions, 'createVideoEditor' | keyof VideoTaskOptions> {
  const createVideoPreviewHost = lazy(() => {
    const opener: OpenerModule = require('../../src/video-workspace/open-project')
    const scheme: SchemeModule = require('../../src/video-workspace/preview-scheme')
    const host: HostModule = require('../../src/video-workspace/host')
    return host.createVideoEditors({
      createView: options => makeView(WebContentsView, options),
      createViewSlot,
      handlers,
      openProject: opener.createProjectOpener({
        createRuntime: videoAgents.createRuntime(),
        dialog,
        renders: videoAgents.renders(),
        servePreview: scheme.createPreviewScheme(),
      }),
      resolvePath,
    })
  })

  return {
    createVideoEditor: (win, hooks) => createVideoPreviewHost()(win, hooks),
    canWriteVideoTask: (taskId, project) => videoAgents.guards().isVideoTaskIdle(taskId, project),
    async appendVideoDraft(draft) {
      const module: DeliveryModule = require('../../src/video-workspace/chat/draft-delivery')
      return module.appendVideoDraftToOwner(draft)
    },
    videoEdits: videoAgents.edits,
    videoRepairs: videoAgents.repairs,
  }
}
