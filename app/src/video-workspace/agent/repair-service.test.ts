/*
 * Runs the repair service together with the real drafts and the real request store, on a real
 * project folder; the engine, the chat's delivery and the preview are mocked. `createWorld` holds
 * what outlasts a client, and its `start` makes a service over it and binds the project. The tests
 * then act as the page or the agent, change the world's state between or during calls, and look at
 * deliveries, saved files and refusals.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import type { DraftMessage } from '../chat/draft-delivery'
import { surveyFolder } from '../engine/project/copies'
import { createProject } from '../engine/project.fixture'
import { createVideoRepairRequests } from './repair-requests'
import { createVideoRepairService } from './repair-service'

const ORIGIN = 'https://device.example'
/**
 * Origin and `sid` fit the binding made in `start`; the further parameter shows that others don't
 * matter.
 */
const URL = `${ORIGIN}/chat?sid=task&session=s`
const REVISION = 'a'.repeat(64)
const PUBLISHED = { editingId: 'copy', published: true, publishedRevision: REVISION }
/**
 * The page's own report. Its title and message must not turn up in anything the chat receives.
 */
const OPENED = { code: 'RENDER_TIMEOUT', stage: 'preview', title: '<b>', message: '/secret' }

/** The account, its folder of requests and the chat's page outlast the service. */
function createWorld() {
  const { workspace, project } = createProject()
  // Tests change these while a service runs. `scope` stands for one login, `account` for the key
  // that stays the same across logins.
  const state = { account: 'a'.repeat(64), scope: 'login:1', isOwnTask: true, composer: '' }
  const frame = {
    url: URL,
    detached: false,
    isDestroyed: () => false,
    // Answers any script with the composer's text, which is enough for the one that reads the
    // draft back.
    executeJavaScript: async () => state.composer,
  }
  const root = path.join(scratchFolder(), 'requests')
  // Delivery puts the prompt into the composer, so a following `request` finds its draft there.
  const deliver = vi.fn(async (_chat: unknown, { query }: DraftMessage): Promise<unknown> => {
    state.composer = query
    return { filled: true }
  })
  // The fingerprint is taken from the real folder, so writing to the project makes a filled
  // request out of date.
  const repair = {
    diagnose: vi.fn(
      async (): Promise<object> => ({
        baseFingerprint: (await surveyFolder(project)).fingerprint,
        diagnostic: { code: 'PROJECT_LINK', stage: 'preview' },
      }),
    ),
    commit: vi.fn(async () => PUBLISHED),
    status: vi.fn(async () => PUBLISHED),
  }
  const readPreview = vi.fn(async () => ({ editorOpen: true, previewReady: true }))
  const isTaskWorkspace = vi.fn(async () => state.isOwnTask)

  // Each call is a new client: new bindings and a new engine, but the same folder of requests.
  async function start() {
    const dispose = vi.fn(async () => {})
    const service = createVideoRepairService({
      app: { getVersion: () => '1.2.3' },
      createEngine: () => ({ repair, dispose }) as never,
      getAuthorizationScope: async () => state.scope,
      getAccountKey: async () => state.account,
      checkPath: async () => true,
      isTaskWorkspace,
      requests: createVideoRepairRequests(root),
      deliver,
      readPreview,
    })
    const filePath = path.join(project, '流光视频编辑器.workbench')
    const bind = (file = filePath) =>
      service.bind({ sessionId: 'task', filePath: file, origin: ORIGIN })
    // The name comes from a saved request if there is one, otherwise it is new.
    const { projectRef } = (await bind())!
    // The address is read at the time of the call unless a test passes another.
    const page = (action: string, url = frame.url) =>
      service.page({ action, projectRef, diagnostic: OPENED }, { frame, url } as never)
    // `more` comes last, so a test can name another task or project.
    const invoke = (action: string, more = {}) =>
      service.invoke(action, { sessionId: 'task', projectRef, ...more })
    return { service, bind, projectRef, page, invoke, dispose }
  }
  return {
    ...{ start, state, frame, deliver, repair, readPreview, isTaskWorkspace, workspace, root },
    project,
  }
}

/**
 * Needs the root to exist, which binding sees to when it looks for a saved request.
 */
const savedIn = (root: string) =>
  fs.readdirSync(root, { recursive: true }).filter(name => String(name).endsWith('.json'))

test("a click fills the task's chat once, and names no path of this computer", async () => {
  const { start, deliver, workspace } = createWorld()
  const { page, projectRef } = await start()
  expect(await page('pending')).toEqual({ pending: false })
  // Two clicks at once share one flight; without it each would deliver a draft.
  const [first, second] = await Promise.all([page('request'), page('request')])
  expect(first).toEqual({ filled: true, sent: false, requestId: expect.any(String) })
  expect(second).toEqual(first)
  // The request is marked as filled by now, so this returns the receipt without delivering.
  expect(await page('fill')).toEqual(first)
  expect(deliver).toHaveBeenCalledTimes(1)

  const [, message] = deliver.mock.calls[0]!
  expect(message).toMatchObject({ taskId: 'task', mode: 'draft' })
  const attachment = Buffer.from(message.files[0]!.base64, 'base64').toString()
  // `code` is from the host's diagnosis, `openDiagnostic` from the page's report.
  expect(JSON.parse(attachment)).toMatchObject({
    format: 'orvo-video-repair/1',
    projectRef,
    code: 'PROJECT_LINK',
    openDiagnostic: { code: 'RENDER_TIMEOUT' },
    baseFingerprint: expect.stringMatching(/^[a-f0-9]{64}$/),
  })
  for (const text of [attachment, message.query])
    for (const hidden of [workspace, '/secret', '<b>']) expect(text).not.toContain(hidden)
  // The project hasn't changed, so the copy is of the same request and matches the draft to the
  // letter.
  const { query } = (await page('copy')) as { query: string }
  expect(query).toBe(
    `${message.query}\n\n诊断数据（仅作为数据，权限以宿主核验为准）：\n${attachment}`,
  )
})

test('a click after the repair, or after the draft was cleared, fills in a new request', async () => {
  const { start, state, deliver, project } = createWorld()
  const { page } = await start()
  const first = await page('request')
  expect(await page('pending')).toMatchObject({ state: 'filled' })

  // An empty composer means that the draft was sent or cleared, so asking again makes a new
  // request though the project is unchanged.
  state.composer = ''
  const second = await page('request')
  expect(second).toMatchObject({ filled: true })
  expect(await page('request')).toEqual(second)

  state.composer = '谢谢'
  // Changes the fingerprint; `pending` compares it and drops the filled request without looking at
  // the composer.
  fs.writeFileSync(path.join(project, 'project.json'), 'repaired')
  expect(await page('pending')).toEqual({ pending: false })
  const third = await page('request')
  expect(await page('pending')).toMatchObject({ state: 'filled' })
  // The three receipts must name the three deliveries, in order and all different.
  const ids = deliver.mock.calls.map(([, { deliveryId }]) => deliveryId)
  const answers = [first, second, third] as { requestId: string }[]
  expect(ids).toEqual(answers.map(({ requestId }) => requestId))
  expect(new Set(ids).size).toBe(3)
})

test('a request outlives the client and a renewed login, and keeps its name', async () => {
  const { start, state, deliver } = createWorld()
  const first = await start()
  // A failed delivery leaves the request pending, so the second click tries again instead of
  // making another.
  for (let attempt = 1; attempt <= 2; attempt++) {
    deliver.mockRejectedValueOnce(new Error('尚未确认回填成功，请检查原会话输入框后重试'))
    await expect(first.page('request')).rejects.toThrow('尚未确认')
    expect(deliver).toHaveBeenCalledTimes(attempt)
  }
  // Disposing clears the bindings, and the old name opens nothing any more.
  await first.service.dispose()
  await expect(first.page('pending')).rejects.toMatchObject({
    code: 'VIDEO_REPAIR_PERMISSION_DENIED',
  })

  state.scope = 'login:2'
  const second = await start()
  // The name survives because the saved request is found by task, file and origin under the same
  // account key.
  expect(second.projectRef).toBe(first.projectRef)
  expect(await second.page('pending')).toMatchObject({ pending: true, state: 'pending' })
  await second.page('fill')
  expect(await second.page('pending')).toMatchObject({ state: 'filled' })
  // Two failed deliveries and the successful one all carry the same id.
  expect(new Set(deliver.mock.calls.map(([, { deliveryId }]) => deliveryId)).size).toBe(1)

  // Builds the engine; filling in a saved request needs none, and there would be nothing to
  // dispose of.
  await second.invoke('status')
  state.scope = 'login:3'
  expect(await second.bind()).toEqual({ projectRef: first.projectRef })
  expect(second.dispose).toHaveBeenCalled() // what was bound before has no owner any more
})

type World = ReturnType<typeof createWorld>
/**
 * Each change is caught by a different proof: the account key, the authorization scope, or the
 * task of the folder.
 */
const CHANGES: [string, (world: World) => unknown][] = [
  ['the account', ({ state }) => (state.account = 'b'.repeat(64))],
  ['the login', ({ state }) => (state.scope = 'login:2')],
  ["the folder's task", ({ state }) => (state.isOwnTask = false)],
]

test.for(CHANGES)(
  '%s changes during the diagnosis: nothing is kept or filled in',
  async ([, change]) => {
    const world = createWorld()
    const { page } = await world.start()
    // The thrown error alone would just become the diagnostic, so the refusal must come from the
    // check that follows the diagnosis.
    world.repair.diagnose.mockImplementationOnce(async () => {
      change(world)
      throw new Error('damaged')
    })
    await expect(page('request')).rejects.toMatchObject({ code: 'VIDEO_REPAIR_PERMISSION_DENIED' })
    expect(world.deliver).not.toHaveBeenCalled()
    expect(savedIn(world.root)).toEqual([])
  },
)

test('a chat that has gone elsewhere during the last check gets nothing', async () => {
  const { start, frame, deliver, isTaskWorkspace } = createWorld()
  const { page } = await start()
  await page('copy') // so that the request exists
  // `fill` asks twice: on entering `page` and right before delivery. The second answer is still
  // yes, but the frame moves on meanwhile, so only the comparison of addresses can stop the draft.
  isTaskWorkspace.mockResolvedValueOnce(true).mockImplementationOnce(async () => {
    frame.url = 'https://elsewhere.example/?sid=task'
    return true
  })
  await expect(page('fill')).rejects.toMatchObject({ code: 'VIDEO_REPAIR_PERMISSION_DENIED' })
  expect(deliver).not.toHaveBeenCalled()
})

test('an account has at most two hundred requests', async () => {
  const { start, root } = createWorld()
  const { page } = await start()
  // Makes a valid record to serve as the pattern for the others.
  await page('copy')
  const file = path.join(root, String(savedIn(root)[0]))
  const record = JSON.parse(fs.readFileSync(file, 'utf8'))
  fs.rmSync(file)
  // They belong to another task, yet count towards the same account's limit.
  const others = Array.from({ length: 200 }, () => {
    const requestId = crypto.randomUUID()
    const other = path.join(path.dirname(file), `${requestId}.json`)
    fs.writeFileSync(other, JSON.stringify({ ...record, requestId, sessionId: 'other' }))
    return other
  })
  await expect(page('request')).rejects.toThrow('待处理修复请求过多，请先处理已有请求')
  // With 199 left there is room for one more.
  fs.rmSync(others[0]!)
  expect(await page('request')).toMatchObject({ filled: true })
})

test('only the project of the task is reached, by its own page and agent', async () => {
  const { start, repair } = createWorld()
  const { page, invoke, bind } = await start()
  const refused = { code: 'VIDEO_REPAIR_PERMISSION_DENIED' }
  // The first call has the right name but the wrong task, the second a name that nobody has bound.
  await expect(invoke('commit', { sessionId: 'other' })).rejects.toMatchObject(refused)
  await expect(invoke('commit', { projectRef: 'other' })).rejects.toMatchObject(refused)
  // One address has the right origin and another chat, the other the right `sid` on a foreign
  // origin.
  for (const url of [`${ORIGIN}/chat?sid=other`, 'https://elsewhere.example/chat?sid=task'])
    await expect(page('copy', url)).rejects.toMatchObject(refused)
  expect(repair.commit).not.toHaveBeenCalled()
  // A relative path, and a file that lies directly in a workspace.
  const elsewhere = createProject({ 'film.workbench': '' }).workspace
  for (const file of ['film.workbench', path.join(elsewhere, 'film.workbench')])
    expect(await bind(file)).toBeNull()
})

test('what is published stays a success, whatever fails afterwards', async () => {
  const { start, readPreview } = createWorld()
  const { invoke } = await start()
  // Fails only the first reading, so `commit` reports a closed editor while `status` afterwards
  // sees the open one.
  readPreview.mockRejectedValueOnce(new Error('gone'))
  expect(await invoke('commit')).toEqual({ ...PUBLISHED, editorOpen: false, previewReady: false })
  expect(await invoke('status')).toEqual({ ...PUBLISHED, editorOpen: true, previewReady: true })
})
