/**
 * Serves the editor of one project to any browser of this computer, for agents that work without the desktop client. The
 * editor and the project's own code have an origin each, so that the code reaches neither the page's capability nor the
 * editing interface.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { lstat, mkdtemp, readFile, realpath, rm } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import { VideoAgentEdit } from '../engine/agent/VideoAgentEdit'
import {
  type BundleWorker,
  type BundleWorkerOptions,
  createBundleWorker,
} from '../engine/bundle-worker-host'
import { PROJECT_FOLDER, videoPath } from '../engine/entry'
import { createVideoRequests } from '../engine/requests'
import { VideoRuntime } from '../engine/VideoRuntime'
import { VideoService } from '../engine/VideoService'
import type { VideoRuntimeLayout } from '../runtime-layout'
import { type CopyItem, createAnnotationCopies } from './annotation-copies'
import { explainBrowserFailure } from './browser-failure'
import { ENTRIES_PATH, PAGE_HEADER, SESSION, TAKE_PATH } from './editor-entries'
import { createEditorStorage, MOST_ENTRY_BYTES } from './editor-storage'
import { createFrameCapture } from './frame-capture'
import { createHttpServer, readJsonBody, refuse, sendValue } from './http-answers'
import { startIdleTimer } from './idle-timer'
import { sendPageFile } from './page-files'
import { createPreviewServer, previewAddress } from './preview-server'
import { withProjectLock } from './project-lock'

const ENTRY = '流光视频编辑器.workbench'
const LOCK_FILE = '.video-project.lock'
const IDLE_MS = 15 * 60_000
/** A paused film in an open tab never reads its answer to the end, so that its connection has to be cut. */
const PREVIEW_GRACE_MS = 2000

export interface StandaloneOptions {
  /** The task's work folder. */
  workspace: string
  layout: VideoRuntimeLayout
  python: string
  lockHelper: string
  idleMs?: number
}

export type StandaloneHost = Awaited<ReturnType<typeof createStandaloneHost>>

export async function createStandaloneHost(options: StandaloneOptions) {
  const { layout, python, lockHelper, idleMs = IDLE_MS } = options
  if (!path.isAbsolute(options.workspace ?? '') || !path.isAbsolute(lockHelper ?? '') || !python)
    throw new Error('独立编辑器启动参数无效')
  const workspace = await realpath(options.workspace)
  const projectFolder = path.join(workspace, PROJECT_FOLDER)
  await checkWorkspace()
  const cache = await mkdtemp(path.join(os.tmpdir(), 'orvo-video-standalone-'))

  const service = VideoService({
    resolveWorkspace: checkWorkspace,
    canWrite: async () => Boolean(await checkWorkspace()),
  })
  const { exclusive } = service
  service.exclusive = async (id, operation) =>
    withProjectLock(python, lockHelper, path.join(await checkWorkspace(), LOCK_FILE), () =>
      exclusive(id, operation),
    )
  const frames = createFrameCapture(
    layout.browserExecutable,
    () => previewOrigin,
    layout.modules,
    layout.withoutSandbox,
  )
  const runtime = VideoRuntime(service, {
    ...layout,
    cache,
    capture: frames.capture,
    pageAddress: moveAddress,
    createWorker,
    prepareExport: async () => layout,
    async selectExportDestination() {
      const { fingerprint } = await runtime.build(SESSION)
      return videoPath(projectFolder, `exports/video-${fingerprint.slice(0, 20)}.mp4`)
    },
  })
  const agent = VideoAgentEdit(service, runtime, {
    sessionId: SESSION,
    workspace,
    entryName: ENTRY,
    allowed: async () => Boolean(await checkWorkspace()) && !closing,
  })
  const copies = createAnnotationCopies(projectFolder)
  const storage = createEditorStorage(workspace)
  const requests = createVideoRequests({
    service,
    runtime,
    taskId: SESSION,
    transfer: async (_id, items) => copies.transfer(items as unknown as CopyItem[]),
  })

  const GET: Record<string, (body: Fields) => unknown> = {
    '/api/state': describeState,
    '/api/status': () => runtime.status(SESSION),
    '/api/ping': () => ({ ok: true }),
  }
  const POST: typeof GET = {
    '/api/workbench': answerPage,
    [TAKE_PATH]: storage.take,
    [ENTRIES_PATH]: storage.write,
    async '/api/edit'({ revision, elementId, patch }) {
      await service.edit(SESSION, revision, elementId, patch)
      return describeState()
    },
    async '/api/annotation'({ revision, sceneId, frame, note }) {
      const input = { sessionId: SESSION, revision, sceneId, frame, note, includeScreenshot: false }
      const { text, contextPath } = await runtime.annotate(input)
      const context = await readFile(contextPath, 'utf8')
      return { text: `${text}\n工程：${projectFolder}\n批注上下文：\n${context}` }
    },
    '/api/export': ({ revision }) => runtime.export(SESSION, revision),
    async '/api/cancel'() {
      await runtime.cancel(SESSION)
      return runtime.status(SESSION)
    },
    async '/api/agent/prepare'({ revision, frames }) {
      const copy = await agent.prepare(revision, frames)
      return { ...copy, projectPath: path.join(workspace, copy.projectPath) }
    },
    '/api/agent/commit': commit,
    '/api/close': () => ({ ok: true }),
  }

  const token = randomBytes(32).toString('hex')
  const capability = Buffer.from(`Bearer ${token}`)
  let closing: Promise<void> | undefined
  const previewServer = createPreviewServer(runtime)
  const editorServer = createHttpServer(answerEditor)
  let previewOrigin = ''
  let origin = ''
  try {
    previewOrigin = await previewServer.listen()
    origin = await editorServer.listen()
  } catch (error) {
    await Promise.all([previewServer.stop(), editorServer.stop()])
    await runtime.dispose()
    await rm(cache, { recursive: true, force: true })
    throw error
  }
  const idle = startIdleTimer({
    idleMs,
    isBusy: () => runtime.status(SESSION).status === 'rendering',
    onIdle: () => void close().catch(() => {}), // nobody is left to tell
  })

  service.prepareEditing(SESSION).catch(() => {}) // a selection asks again

  return {
    origin,
    previewOrigin,
    url: `${origin}/#${token}`,
    token,
    service,
    runtime,
    close,
  }

  /** A project that has been moved, or replaced by a link, is served no more. */
  async function checkWorkspace(): Promise<string> {
    const isSame =
      (await realpath(workspace)) === workspace &&
      (await realpath(projectFolder)) === projectFolder &&
      !(await lstat(projectFolder)).isSymbolicLink()
    if (!isSame) throw new Error('工程路径已变化，服务已拒绝访问')
    return workspace
  }

  async function answerEditor(request: IncomingMessage, response: ServerResponse, url: URL) {
    const { pathname } = url
    const { method = '' } = request
    if (!pathname.startsWith('/api/'))
      return sendPageFile(method, pathname, response, previewOrigin)
    checkCapability(request)
    idle.touch()
    if (method !== 'GET' && method !== 'POST') throw refuse(405, '请求方法不支持')
    const mostBytes = pathname === ENTRIES_PATH ? MOST_ENTRY_BYTES : undefined
    const body = method === 'POST' ? await readJsonBody(request, mostBytes) : {}
    const routes = method === 'POST' ? POST : GET
    if (!Object.hasOwn(routes, pathname)) throw refuse(404, '接口不存在')
    const page = textOf(request.headers[PAGE_HEADER]) || undefined
    // The skill's scripts are no page, and store no entries.
    if (page || pathname === ENTRIES_PATH) storage.check(page)
    sendValue(response, await routes[pathname]!(body))
    if (method === 'POST' && pathname === '/api/close') close().catch(() => {}) // it was answered
  }

  function checkCapability({ headers }: IncomingMessage) {
    const given = Buffer.from(headers.authorization ?? '')
    const isOwn = given.length === capability.length && timingSafeEqual(given, capability)
    if (!isOwn) throw refuse(401, '编辑会话已失效，请重新打开')
    // The skill's scripts send no Origin header.
    if (headers.origin !== undefined && headers.origin !== origin)
      throw refuse(403, '请求来源不匹配')
  }

  async function describeState() {
    const state = await requests.open()
    const preview = await runtime.preview(SESSION)
    if (preview.revision !== state.revision) throw refuse(409, '工程已变化，请刷新')
    return {
      ...state,
      preview: moveAddress(preview.url),
      export: runtime.status(SESSION),
      annotationMode: 'copy',
    }
  }

  /** The engine's address of a preview, as a browser reaches it here. */
  function moveAddress(url: string): string {
    return previewAddress(previewOrigin, url)
  }

  async function answerPage({ action, input }: Fields): Promise<unknown> {
    if (action === 'initialize') return { sessionId: SESSION, transferMode: 'copy' }
    const resolvedAnnotationIds = copies.resolvedIds()
    const answer = await requests.request(textOf(action), input)
    if (action === 'open') return { ...fieldsOf(answer), resolvedAnnotationIds }
    if (action !== 'preview') return answer
    const preview = fieldsOf(answer)
    return { ...preview, url: moveAddress(textOf(preview.url)) }
  }

  async function commit({ editingId, annotationPaths }: Fields) {
    const paths = copies.check(annotationPaths)
    const result = await agent.commit(textOf(editingId))
    return {
      ...result,
      publishedRevision: result.revision,
      previewReady: false,
      resolvedAnnotationIds: copies.resolve(paths, result.revision),
    }
  }

  function close(): Promise<void> {
    closing ??= endAll()
    return closing
  }

  /** Each step runs also when one before it has failed. */
  async function endAll() {
    const steps = [
      idle.stop,
      service.dispose, // rejects what waits for it, which would hold up the server
      () => editorServer.stop(),
      () => runtime.dispose(),
      () => previewServer.stop(PREVIEW_GRACE_MS),
      () => requests.clear(),
      () => copies.clear(),
      () => agent.dispose(),
      () => frames.close(),
      () => rm(cache, { recursive: true, force: true }),
    ]
    const failures: unknown[] = []
    for (const step of steps)
      try {
        await step()
      } catch (error) {
        failures.push(error)
      }
    if (failures.length) throw failures[0]
  }
}

function createWorker(options: BundleWorkerOptions): BundleWorker {
  const worker = createBundleWorker(options)
  return {
    ...worker,
    render: (film, run) => worker.render(film, run).catch(explainBrowserFailure),
  }
}
