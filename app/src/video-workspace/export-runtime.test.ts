import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import lattice from '../../../lattice/core/package.json'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import { requestRuntime, videoExportContext, waitForRuntime } from './export-runtime'

const ROOT = '/runtimes/video'
const READY = { executionContext: { env: { ORVO_VIDEO_RUNTIME_ROOT: ROOT } } }
const state = (status: string, fields: object = {}) => ({
  dependencies: [
    { id: 'another', status: 'ready' },
    { id: 'video-export', status, ...fields },
  ],
  ...(status === 'ready' && READY),
})

type Answer = (response: http.ServerResponse) => void
const say =
  (value: unknown): Answer =>
  response =>
    response.end(JSON.stringify(value))

/** A core that gives these answers, one a request, and the last one from then on. */
async function startCore(...answers: Answer[]) {
  const requests: unknown[] = []
  const server = http.createServer(async (request, response) => {
    const { url, headers } = request
    requests.push([path.basename(url!), headers['x-orvo-desktop-token'], await json(request)])
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!
    answer(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
    vi.unstubAllEnvs()
  })
  const folder = scratchFolder()
  fs.mkdirSync(path.join(folder, 'runtime'))
  fs.writeFileSync(path.join(folder, 'runtime/desktop-capability-token'), 'secret\n')
  vi.stubEnv('ORVODESK_STATE_DIR', folder)
  vi.stubEnv('ORVODESK_CORE_ADDR', `127.0.0.1:${(server.address() as AddressInfo).port}`)
  return requests
}

test('an export waits until the core has the runtime, and hears how far it is', async () => {
  const loading = state('downloading', { downloadedBytes: 5, totalBytes: 9 })
  const requests = await startCore(
    say(loading),
    say({ snapshot: state('verifying') }),
    say({ snapshot: state('ready') }),
  )
  const onProgress = vi.fn()
  await expect(waitForRuntime({ onProgress })).resolves.toBe(ROOT)
  expect(onProgress.mock.calls.flat()).toEqual([loading, state('verifying'), state('ready')])
  const what = { capability: 'video-export', version: `${lattice.version}-v1` }
  expect(requests).toEqual([
    ['prepare', 'secret', { ...what, retry: true }],
    ['wait', 'secret', { ...what, timeoutSeconds: 2 }],
    ['wait', 'secret', { ...what, timeoutSeconds: 2 }],
  ])
})

test.each<[string, Answer, string]>([
  ['unsupported', say(state('unsupported')), '当前平台的视频导出资源尚未发布'],
  ['failed', say(state('failed')), '视频依赖准备失败，请重试（unknown）'],
  [
    'failed with a code',
    say(state('failed', { errorCode: 'DISK' })),
    '视频依赖准备失败，请重试（DISK）',
  ],
  ['in a state of its own', say(state('sleeping')), '视频依赖尚未调度'],
  ['without the dependency', say({ dependencies: [] }), '视频依赖尚未调度'],
  ['ready nowhere', say({ ...state('ready'), executionContext: {} }), '视频依赖路径无效'],
  [
    'ready somewhere',
    say({ ...state('ready'), executionContext: { env: { ORVO_VIDEO_RUNTIME_ROOT: 'runtimes' } } }),
    '视频依赖路径无效',
  ],
  ['refusing', response => response.writeHead(401).end(), '视频依赖服务暂不可用，请稍后重试'],
  ['no JSON', response => response.end('{'), '视频依赖响应无效'],
  ['endless', response => response.end(Buffer.alloc(1_048_577, ' ')), '视频依赖响应过大'],
  ['cut off', response => response.write('{', () => response.destroy()), 'aborted'],
])('a core that is %s', async (_name, answer, message) => {
  await startCore(answer)
  await expect(waitForRuntime()).rejects.toThrow(message)
})

test('a stopped export no longer waits', async () => {
  const stop = new AbortController()
  await startCore(say(state('queued')), () => stop.abort())
  await expect(waitForRuntime({ signal: stop.signal })).rejects.toThrow('aborted')
})

test('the token stays on this computer', async () => {
  const requests = await startCore(say({}))
  vi.stubEnv('ORVODESK_CORE_ADDR', '0.0.0.0:1')
  await expect(requestRuntime('get')).rejects.toThrow('视频依赖只允许本机连接')
  await expect(requestRuntime('delete')).rejects.toThrow('视频依赖操作无效')
  expect(requests).toEqual([])
})

test('an agent is told where the engine and its runtime lie', async () => {
  const folder = scratchFolder()
  const application = { isPackaged: true, getAppPath: () => path.join(folder, 'app.asar') }
  const engineRoot = path.join(folder, 'app.asar.unpacked/src/video-workspace/engine')
  const layout = { modules: '/preview/dependencies' }
  const split = vi.fn(() => layout)
  const ask = (action: string, reply: unknown) =>
    videoExportContext(application, action, {
      request: async () => reply,
      paths: () => layout,
      split,
    })

  expect(await ask('get', state('downloading'))).toEqual({ status: 'downloading' })
  expect(await ask('get', state('failed', { errorCode: 'DISK' }))).toEqual({
    status: 'failed',
    errorCode: 'DISK',
  })
  await expect(ask('wait', {})).rejects.toThrow('视频导出准备操作无效')
  await expect(ask('get', {})).rejects.toThrow('视频导出依赖尚未调度')
  await expect(ask('get', { ...state('ready'), executionContext: {} })).rejects.toThrow(
    '视频导出运行时路径无效',
  )

  for (const name of [
    'VideoService.js',
    'VideoRuntime.js',
    'VideoPreviewDrag.ts',
    'bundle-worker.js',
  ])
    fs.mkdirSync(path.join(engineRoot, name), { recursive: true })
  await expect(ask('get', state('ready'))).rejects.toThrow(
    '客户端缺少 Agent 视频导出模块，请更新客户端',
  )
  for (const name of fs.readdirSync(engineRoot)) {
    fs.rmdirSync(path.join(engineRoot, name))
    fs.writeFileSync(path.join(engineRoot, name), '')
  }
  expect(await ask('prepare', state('ready'))).toEqual({ status: 'ready', engineRoot, layout })
  expect(split).toHaveBeenCalledWith('/preview', ROOT)
})
