/** What tasks' agents may do with films. The right to it ends with the login, and everything loads with the first film. */
import path from 'node:path'
import { app, BrowserWindow, screen } from 'electron'
import { lazy } from '../../src/lib/lazy'
import type {
  GetAuthorizationScope,
  ReadPreview,
} from '../../src/video-workspace/agent/edit-service'
import type { CoreSockets } from '../agent/core-sockets'
import type { Needs } from '../bootstrap'
import { getCloudAccountHash } from './cloud-edits'

type AccessModule = typeof import('../../src/video-workspace/agent/repair-access')
type CaptureModule = typeof import('../../src/video-workspace/frame-capture')
type DeliveryModule = typeof import('../../src/video-workspace/chat/draft-delivery')
type EditModule = typeof import('../../src/video-workspace/agent/edit-service')
type EngineModule = typeof import('../../src/video-workspace/agent/task-engine')
type GuardsModule = typeof import('../../src/video-workspace/task-guards')
type RepairModule = typeof import('../../src/video-workspace/agent/repair-service')
type RequestsModule = typeof import('../../src/video-workspace/agent/repair-requests')
type RendersModule = typeof import('../../src/video-workspace/engine/render/exports')
type RuntimeModule = typeof import('../../src/video-workspace/client-runtime')

interface Neighbours {
  coreSockets: Pick<CoreSockets, 'open'>
  getAuthorizationScope: GetAuthorizationScope
  readPreview: ReadPreview
}

export type VideoAgents = ReturnType<typeof wireVideoAgents>

export function wireVideoAgents(
  { grants, releases }: Needs<'grants' | 'releases'>,
  { coreSockets, getAuthorizationScope, readPreview }: Neighbours,
) {
  const guards = lazy(() => {
    const module: GuardsModule = require('../../src/video-workspace/task-guards')
    return module.createVideoTaskGuards({ openCoreSocket: coreSockets.open })
  })
  const createRuntime = lazy(() => {
    const capture: CaptureModule = require('../../src/video-workspace/frame-capture')
    const module: RuntimeModule = require('../../src/video-workspace/client-runtime')
    const captureVideoFrame = capture.createFrameCapture(
      window => new BrowserWindow(window),
      () => screen.getPrimaryDisplay().scaleFactor,
    )
    return module.createRuntimeMaker({ app, captureVideoFrame })
  })
  const renders = lazy(() => {
    const module: RendersModule = require('../../src/video-workspace/engine/render/exports')
    return module.createFilmRenders()
  })
  const engines = lazy(() => {
    const module: EngineModule = require('../../src/video-workspace/agent/task-engine')
    const createEngine = module.createEngineMaker(createRuntime(), (...task) =>
      guards().isVideoTaskBusy(...task),
    )
    return { createEngine, createRepairEngine: module.createRepairEngineMaker(createEngine) }
  })
  const edits = lazy(() => {
    const module: EditModule = require('../../src/video-workspace/agent/edit-service')
    const service = module.createVideoAgentEditService({
      createEngine: engines().createEngine,
      getAuthorizationScope,
      readPreview,
    })
    releases.add('video agents', service.dispose)
    return service
  })
  const repairs = lazy(() => {
    const access: AccessModule = require('../../src/video-workspace/agent/repair-access')
    const delivery: DeliveryModule = require('../../src/video-workspace/chat/draft-delivery')
    const requests: RequestsModule = require('../../src/video-workspace/agent/repair-requests')
    const module: RepairModule = require('../../src/video-workspace/agent/repair-service')
    const requestsFolder = path.join(app.getPath('userData'), 'video-repair-requests')
    const service = module.createVideoRepairService({
      app,
      checkPath: file =>
        access.hasVideoRepairPathAccess(file, { trustedDirectoryRoots: grants.listDirectories() }),
      createEngine: engines().createRepairEngine,
      deliver: delivery.appendToFrame,
      getAccountKey: getCloudAccountHash,
      getAuthorizationScope,
      isTaskWorkspace: (...task) => guards().isVideoTaskWorkspace(...task),
      readPreview,
      requests: requests.createVideoRepairRequests(requestsFolder),
    })
    releases.add('video agents', service.dispose)
    return service
  })

  return {
    createRuntime,
    edits,
    guards,
    renders,
    repairs,
    revokeAll() {
      renders.ifMade()?.cancelAll()
      edits.ifMade()?.revokeAll()
      repairs.ifMade()?.revokeAll()
    },
  }
}
