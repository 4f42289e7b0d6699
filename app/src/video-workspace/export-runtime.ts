/**
 * The native half of the video runtime. The local core downloads, checks and deploys it on request; it alone knows the
 * state, which is therefore asked for anew each time.
 */
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { parseCoreAddr, resolveOrvodeskStateDir } from '../foundation/core/core-paths'
import { isLoopbackHost } from '../lib/addresses'
import { type Fields, fieldsOf, parseJson, textOf } from '../lib/values'
import {
  LATTICE_VERSION,
  resolveSplitVideoRuntime,
  resolveVideoRuntimePaths,
  type VideoApplication,
  type VideoRuntimeLayout,
} from './runtime-layout'

export interface VideoDependency {
  id: string
  status: string
  errorCode?: string
  downloadedBytes?: number
  totalBytes?: number
}

export interface VideoDependencySnapshot {
  dependencies: VideoDependency[]
  executionContext?: { env?: Record<string, string> }
}

export type RuntimeRequest = typeof requestRuntime

export interface WaitOptions {
  signal?: AbortSignal
  onProgress?(snapshot: VideoDependencySnapshot): void
  request?: RuntimeRequest
}

export type VideoExportContext =
  | { status: 'ready'; engineRoot: string; layout: VideoRuntimeLayout }
  | { status: string; errorCode?: string }

const CAPABILITY = 'video-export'
const IDLE_LIMIT_MS = 10_000
const WAIT_IDLE_LIMIT_MS = 330_000
const MAX_REPLY_BYTES = 1_048_576
const WORKING = ['queued', 'resolving', 'downloading', 'installing', 'verifying']
/** What an agent's own process loads from the engine's folder. */
const ENGINE_MODULES = [
  'VideoService.js',
  'VideoRuntime.js',
  'VideoPreviewDrag.ts',
  'bundle-worker.js',
]

/** One question to the core; resolves to its parsed reply. */
export async function requestRuntime(
  action: string,
  input: Fields = {},
  { signal }: { signal?: AbortSignal } = {},
): Promise<unknown> {
  if (!['prepare', 'get', 'wait'].includes(action)) throw new Error('视频依赖操作无效')
  const { host, port } = parseCoreAddr()
  if (!isLoopbackHost(host)) throw new Error('视频依赖只允许本机连接')
  const tokenFile = path.join(resolveOrvodeskStateDir(), 'runtime', 'desktop-capability-token')
  const token = fs.readFileSync(tokenFile, 'utf8').trim()
  const body = JSON.stringify({
    capability: CAPABILITY,
    version: `${LATTICE_VERSION}-v1`,
    ...input,
  })
  const request = http.request({
    host,
    port,
    method: 'POST',
    path: `/desktop/runtime-dependencies/${action}`,
    headers: {
      'content-type': 'application/json',
      'content-length': Buffer.byteLength(body),
      'x-orvo-desktop-token': token,
    },
    timeout: action === 'wait' ? WAIT_IDLE_LIMIT_MS : IDLE_LIMIT_MS,
    signal,
  })
  request.on('timeout', () => request.destroy(new Error('视频依赖服务响应超时')))
  return new Promise((resolve, reject) => {
    request.on('error', reject)
    request.on('response', response => {
      const chunks: Buffer[] = []
      let size = 0
      response.on('error', reject) // the core ended, or the request was destroyed
      response.on('data', (chunk: Buffer) => {
        size += chunk.length
        if (size > MAX_REPLY_BYTES) response.destroy(new Error('视频依赖响应过大'))
        else chunks.push(chunk)
      })
      response.on('end', () => {
        if (response.statusCode !== 200)
          return reject(new Error('视频依赖服务暂不可用，请稍后重试'))
        const reply = parseJson(Buffer.concat(chunks).toString())
        if (reply === undefined) reject(new Error('视频依赖响应无效'))
        else resolve(reply)
      })
    })
    request.end(body)
  })
}

/** Has the core prepare the native half and resolves to its folder. */
export async function waitForRuntime(options: WaitOptions = {}): Promise<string> {
  const { signal, onProgress = () => {}, request = requestRuntime } = options
  let snapshot = await request('prepare', { retry: true }, { signal })
  for (;;) {
    onProgress(snapshot as VideoDependencySnapshot)
    const { status, errorCode } = dependencyOf(snapshot)
    if (status === 'ready') return rootOf(snapshot, '视频依赖路径无效')
    if (status === 'unsupported') throw new Error('当前平台的视频导出资源尚未发布')
    if (status === 'failed')
      throw new Error(`视频依赖准备失败，请重试（${textOf(errorCode) || 'unknown'}）`)
    if (!WORKING.includes(textOf(status))) throw new Error('视频依赖尚未调度')
    // Returns at the next change, or after two seconds.
    snapshot = fieldsOf(await request('wait', { timeoutSeconds: 2 }, { signal })).snapshot
  }
}

/** Tells an agent where it finds the engine and the runtime for a render in a process of its own. */
export async function videoExportContext(
  application: VideoApplication,
  action: string,
  {
    request = requestRuntime,
    paths = resolveVideoRuntimePaths,
    split = resolveSplitVideoRuntime,
  }: {
    request?: RuntimeRequest
    paths?: typeof resolveVideoRuntimePaths
    split?: typeof resolveSplitVideoRuntime
  } = {},
): Promise<VideoExportContext> {
  if (action !== 'prepare' && action !== 'get') throw new Error('视频导出准备操作无效')
  const snapshot = await request(action, action === 'prepare' ? { retry: true } : {})
  const dependency = dependencyOf(snapshot)
  if (!dependency.id) throw new Error('视频导出依赖尚未调度，请先用 prepare 准备')
  const status = textOf(dependency.status)
  if (status !== 'ready') return { status, errorCode: textOf(dependency.errorCode) || undefined }

  const nativeRoot = rootOf(snapshot, '视频导出运行时路径无效')
  const layout = split(path.dirname(paths(application).modules), nativeRoot)
  const engineRoot = engineFolder(application)
  if (!ENGINE_MODULES.every(name => fs.statSync(path.join(engineRoot, name)).isFile()))
    throw new Error('客户端缺少 Agent 视频导出模块，请更新客户端')
  return { status, engineRoot, layout }
}

/** An installed client is one archive; other processes read the files that lie unpacked beside it. */
function engineFolder({ isPackaged, getAppPath }: VideoApplication): string {
  const root = isPackaged ? getAppPath().replace(/\.asar$/, '.asar.unpacked') : getAppPath()
  return path.join(root, 'src', 'video-workspace', 'engine')
}

function dependencyOf(snapshot: unknown): Fields {
  const { dependencies } = fieldsOf(snapshot)
  const found =
    Array.isArray(dependencies) && dependencies.find(entry => fieldsOf(entry).id === CAPABILITY)
  return fieldsOf(found)
}

function rootOf(snapshot: unknown, refusal: string): string {
  const { env } = fieldsOf(fieldsOf(snapshot).executionContext)
  const root = textOf(fieldsOf(env).ORVO_VIDEO_RUNTIME_ROOT)
  if (!path.isAbsolute(root)) throw new Error(refusal)
  return root
}
