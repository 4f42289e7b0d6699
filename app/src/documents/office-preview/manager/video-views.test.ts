import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { videoOpenError } from '../../../video-workspace/engine/open-failure'
import type { OfficeOpenInput } from '../contracts'
import { createViews } from './views.fixture'

const FILM = 'video-project/film.workbench'
const REVISION = 'a'.repeat(64)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The page of a task opens its film, as it would a text file. */
function createFilm(input: Partial<OfficeOpenInput> = {}) {
  const views = createViews()
  const { root, owner, start } = views
  for (const target of [owner, owner.frame])
    Object.assign(target, { url: 'https://a.test/?sid=t1' })
  fs.mkdirSync(path.join(root, 'video-project'))
  fs.writeFileSync(path.join(root, 'video-project', 'orvo-video.json'), '{}')
  fs.writeFileSync(path.join(root, FILM), '{"type":"orvo-video-workbench","version":1}')
  return { ...views, ...start(FILM, { kind: 'text', requestId: 'r1', ...input }) }
}

test('a film that fails tells its page the step, and how long each took', async () => {
  const { hooks, told, manager, viewId, owner } = createFilm()
  hooks.onStage!('runtime')
  await vi.advanceTimersByTimeAsync(100)
  hooks.onStage!('project-validation')
  await vi.advanceTimersByTimeAsync(50)
  hooks.onError!(videoOpenError('PROJECT_LINK', new Error('/home/me/secret')))
  const diagnostic = {
    diagnosticId: 'r1',
    stage: 'project-validation',
    code: 'PROJECT_LINK',
    elapsedMs: 150,
    stageDurations: { view: 0, runtime: 100, 'project-validation': 50 },
  }
  expect(told).toMatchObject([{ error: { code: 'RENDER_INIT_FAILED', diagnostic } }])
  expect(manager.status(viewId, owner)).toEqual({ succ: true, status: told[0] })
  expect(JSON.stringify(told)).not.toContain('secret')
})

test("the editor's page can give a film up", async () => {
  const { answers, told, host } = createFilm()
  answers.probe = 'failed'
  await vi.advanceTimersByTimeAsync(120)
  expect(told).toMatchObject([{ state: 'error', error: { code: 'RENDER_INIT_FAILED' } }])
  expect(host.dispose).toHaveBeenCalled()
})

test('an editor belongs to the task that its page shows', async () => {
  const { hooks, owner } = createFilm()
  expect([hooks.taskId, hooks.isOwnerActive!()]).toEqual(['t1', true])
  expect(await hooks.canWrite!('/work')).toBe(false) // there is nobody to ask
  Object.assign(owner.frame, { url: 'https://a.test/?sid=t2' })
  expect(hooks.isOwnerActive!()).toBe(false)
})

test("an agent reads what its own task's editor shows", async () => {
  vi.useRealTimers() // for the disk
  const read = async (mode: string, sessionId: string) => {
    const { host, manager, root } = createFilm({ mode })
    const shown = { editorOpen: true, previewReady: true }
    const previewStatus = async (revision: string) => revision === REVISION && shown
    Object.assign(host, { taskId: 't1', workspace: root, active: true, previewStatus })
    const workspace = fs.realpathSync(root)
    const status = await manager.readVideoPreview({ sessionId, workspace, revision: REVISION })
    manager.dispose()
    return status.editorOpen
  }
  expect([await read('edit', 't1'), await read('edit', 't2'), await read('preview', 't1')]).toEqual(
    [true, false, false],
  )
})
