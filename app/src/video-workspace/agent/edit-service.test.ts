import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createProject } from '../engine/project.fixture'
import { createVideoAgentEditService } from './edit-service'

const ENTRY = '流光视频编辑器.workbench'
const ORIGIN = 'https://device.example'
const PUBLISHED = 'a'.repeat(64)
const NEWER = 'b'.repeat(64)
const COMMIT = { sessionId: 'task', editingId: 'copy' }

/** All but the engine is real. */
async function bindProject({ whileStarting = () => {} }: { whileStarting?: () => unknown } = {}) {
  const { workspace, project } = createProject()
  const filePath = path.join(project, ENTRY)
  const account = { scope: 'account:1' }
  const readPreview = vi.fn(async () => ({ editorOpen: true, previewReady: true, frame: 3 }))
  const engines = [makeEngine(), makeEngine()] as const
  const createEngine = vi.fn(async (_task: { allowed: Allowed }) => {
    const engine = engines[createEngine.mock.calls.length - 1]
    await whileStarting()
    return engine
  })
  const service = createVideoAgentEditService({
    createEngine: createEngine as never,
    getAuthorizationScope: async () => account.scope,
    readPreview,
  })
  const bind = (file = filePath) =>
    service.bind({ sessionId: 'task', filePath: file, origin: ORIGIN })
  await bind()
  return {
    service,
    account,
    workspace,
    project,
    filePath,
    bind,
    engines,
    createEngine,
    readPreview,
  }
}

type Allowed = (options?: { recovering: boolean }) => Promise<boolean>

const makeEngine = () => ({
  service: { snapshot: vi.fn(async () => ({ revision: PUBLISHED })) },
  agent: {
    commit: vi.fn(async (_editingId: string, { confirm }: { confirm(): Promise<void> }) => {
      await confirm()
      return { editingId: 'copy', revision: PUBLISHED, frames: [0] }
    }),
  },
  generation: {
    requests: new Map<string, object>(),
    status: vi.fn(async () => ({ status: 'done' })),
  },
  dispose: vi.fn(async () => {}),
})

type Bound = Awaited<ReturnType<typeof bindProject>>

/** The test doesn't await a revocation, which itself waits for the engine. */
const ENDS: [string, (bound: Bound) => unknown][] = [
  ['another account', ({ account }) => (account.scope = 'account:2')],
  ['a sign-out', ({ account }) => (account.scope = '')],
  [
    'a work folder that was moved',
    ({ workspace }) => fs.renameSync(workspace, path.join(scratchFolder(), 'moved')),
  ],
  [
    'an entry that became a link',
    ({ filePath }) => {
      const elsewhere = path.join(scratchFolder(), ENTRY)
      fs.renameSync(filePath, elsewhere)
      fs.symlinkSync(elsewhere, filePath)
    },
  ],
  ['a newer binding of the task', ({ bind }) => bind(path.join(createProject().project, ENTRY))],
  ['a revocation', ({ service }) => void service.revokeAll()],
  ['the end of the service', ({ service }) => void service.dispose()],
]

test.for(ENDS)('%s ends the right to the project', async ([, end]) => {
  const bound = await bindProject()
  await bound.service.invoke('status', { sessionId: 'task', revision: PUBLISHED })
  await end(bound)
  await bound.service.invoke('commit', COMMIT).catch(() => {}) // a newer binding has an engine of its own
  expect(bound.engines[0].agent.commit).not.toHaveBeenCalled()
})

test.for(ENDS)('%s ends it also while the engine starts', async ([, end]) => {
  const bound: Bound = await bindProject({ whileStarting: () => end(bound) })
  await expect(bound.service.invoke('commit', COMMIT)).rejects.toMatchObject({
    code: 'VIDEO_EDIT_PERMISSION_DENIED',
  })
  expect(bound.engines[0].agent.commit).not.toHaveBeenCalled()
})

test('the same project keeps its engine, and an engine that could not start is tried again', async () => {
  const { service, bind, createEngine, engines, filePath } = await bindProject()
  createEngine.mockRejectedValueOnce(new Error('no runtime'))
  const ask = () => service.invoke('status', { sessionId: 'task', revision: PUBLISHED })
  await expect(ask()).rejects.toThrow('no runtime')
  await ask()
  await bind()
  await ask()
  expect(createEngine).toHaveBeenCalledTimes(2)
  await bind(path.join(createProject().project, ENTRY))
  await vi.waitFor(() => expect(engines[1].dispose).toHaveBeenCalled())
  await expect(bind(path.join(path.dirname(filePath), 'project.json'))).rejects.toThrow('入口无效')
  await expect(service.invoke('status', { sessionId: 'other' })).rejects.toMatchObject({
    code: 'VIDEO_EDIT_SESSION_UNAVAILABLE',
  })
})

test('a rollback may put back a project that is gone, and nothing goes without its entry', async () => {
  const { service, createEngine, project, filePath } = await bindProject()
  await service.invoke('status', { sessionId: 'task', revision: PUBLISHED })
  const { allowed } = createEngine.mock.calls[0]![0]
  expect(await allowed()).toBe(true)
  fs.rmSync(filePath)
  expect(await allowed({ recovering: true })).toBe(false)
  fs.rmSync(project, { recursive: true })
  expect(await allowed()).toBe(false)
  expect(await allowed({ recovering: true })).toBe(true)
})

test('what is published stays a success, whatever fails afterwards', async () => {
  const { service, engines, readPreview } = await bindProject()
  const [{ service: project }] = engines
  const result = { editingId: 'copy', frames: [0], publishedRevision: PUBLISHED }
  const unseen = { editorOpen: false, previewReady: false }
  const commit = () => service.invoke('commit', COMMIT)

  const shown = { revision: PUBLISHED, editorOpen: true, previewReady: true, frame: 3 }
  expect(await commit()).toEqual({ ...result, ...shown })
  // Somebody else has published since, so the editor can't show this revision any more.
  project.snapshot.mockResolvedValueOnce({ revision: NEWER })
  expect(await commit()).toMatchObject({ ...result, revision: NEWER, previewReady: false })
  readPreview.mockRejectedValueOnce(new Error('gone'))
  expect(await commit()).toEqual({ ...result, revision: PUBLISHED, ...unseen })
  project.snapshot.mockRejectedValueOnce(new Error('disk'))
  const unknown = { revision: PUBLISHED, ...unseen, statusAvailable: false }
  expect(await commit()).toEqual({ ...result, ...unknown })
})

test('a generation is published only by its own last step', async () => {
  const { service, engines } = await bindProject()
  const [{ generation, agent }] = engines
  const refusal = /video_workspace_generation_complete/
  generation.status.mockResolvedValueOnce({ status: 'rendering' })
  await expect(service.invoke('commit', COMMIT)).rejects.toThrow(refusal)
  agent.commit.mockClear()
  generation.requests.set('request', { editingId: 'copy' })
  await expect(service.invoke('commit', COMMIT)).rejects.toThrow(refusal)
  expect(agent.commit).not.toHaveBeenCalled()
})
