import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createStandaloneHost } from './host'

async function startHost() {
  const workspace = scratchFolder()
  const project = path.join(workspace, 'video-project')
  fs.mkdirSync(project)
  const tools = { python: process.execPath, lockHelper: path.join(workspace, 'lock') }
  const host = await createStandaloneHost({ workspace, layout: { modules: workspace }, ...tools })
  onTestFinished(host.close)

  /** The headers stand as they are given, also the host's name. */
  async function ask(method: string, address: string, headers = {}, body?: string) {
    const url = new URL(address, host.origin)
    // A connection that was kept could be closed just when it is used again.
    const request = http.request(url, { method, headers, agent: false }).end(body)
    const [response] = await once(request, 'response')
    return { status: response.statusCode, headers: response.headers, body: await text(response) }
  }
  return { ...host, ask, project }
}

test('an exchange that breaks a rule is refused with its reason', async () => {
  const { ask, origin, previewOrigin, token } = await startHost()
  const own = { Authorization: `Bearer ${token}` }
  const json = { ...own, 'Content-Type': 'application/json' }
  const localhost = { Host: new URL(origin).host.replace('127.0.0.1', 'localhost') }
  const body = (length: number) => `{"a":"${'x'.repeat(length - 8)}"}`
  const cases: [Parameters<typeof ask>, status: number, error: string][] = [
    [['GET', '/', localhost], 403, '请求地址不匹配'],
    [['GET', `${previewOrigin}/preview/`, localhost], 403, '请求地址不匹配'],
    [['GET', '/index.html'], 404, '文件不存在'],
    [['POST', '/'], 405, '请求方法不支持'],
    [['GET', '/api/ping'], 401, '编辑会话已失效，请重新打开'],
    [
      ['GET', '/api/ping', { Authorization: `Bearer ${token.toUpperCase()}` }],
      401,
      '编辑会话已失效，请重新打开',
    ],
    [['GET', '/api/ping', { ...own, Origin: previewOrigin }], 403, '请求来源不匹配'],
    [['PUT', '/api/ping', own], 405, '请求方法不支持'],
    [['GET', '/api/toString', own], 404, '接口不存在'],
    [['POST', '/api/none', json, '{}'], 404, '接口不存在'],
    [
      ['POST', '/api/none', { ...own, 'Content-Type': 'application/json; charset=utf-8' }, '{}'],
      415,
      '请发送 JSON 请求',
    ],
    [['POST', '/api/none', json, body(524_288)], 404, '接口不存在'],
    [['POST', '/api/none', json, body(524_289)], 413, '请求过大'],
    [['POST', '/api/none', json, body(20_000_000)], 413, '请求过大'],
    [['POST', '/api/none', json, 'null'], 400, '请求 JSON 无效'],
    [['POST', '/api/none', json, '[]'], 400, '请求 JSON 无效'],
    [['POST', '/api/workbench', json, '{"action":"none"}'], 400, '不支持的视频操作'],
    [['GET', `${previewOrigin}/preview/${'a'.repeat(35)}/`], 404, '预览资源不存在'],
    [['POST', `${previewOrigin}/preview/${'a'.repeat(36)}/`], 405, '请求方法不支持'],
  ]
  for (const [request, status, error] of cases) {
    const answer = await ask(...request)
    expect([request, answer.status, JSON.parse(answer.body)]).toEqual([request, status, { error }])
  }
  expect((await ask('GET', '/api/ping', { ...own, Origin: origin })).body).toBe('{"ok":true}')
  const page = await ask('HEAD', '/')
  expect(page).toMatchObject({ status: 200, body: '' })
  expect(page.headers['content-security-policy']).toContain(`frame-src ${previewOrigin};`)
})

test('a project folder that was replaced by a link is served no more', async () => {
  const { ask, token, project } = await startHost()
  fs.renameSync(project, `${project}-moved`)
  fs.symlinkSync(`${project}-moved`, project, 'junction')
  const { status, body } = await ask('GET', '/api/state', { Authorization: `Bearer ${token}` })
  expect([status, JSON.parse(body)]).toEqual([409, { error: '工程路径已变化，服务已拒绝访问' }])
})
