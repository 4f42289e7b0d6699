/*
 * Checks how the agent tools report failures and what they offer while a guard is missing. The
 * services behind the tools are mocks that succeed by default, and a test makes a single one fail
 * or say no. Tools are called by their short name through the same handlers that an agent would
 * reach.
 */
import { expect, test, vi } from 'vitest'
import { codedError } from '../../lib/coded-error'
import { createVideoWorkspaceTools } from './tools'

const CONTEXT = { signal: new AbortController().signal }

function makeTools() {
  const answers = {
    edit: vi.fn(async (): Promise<object> => ({})),
    repair: vi.fn(async (): Promise<object> => ({})),
    hasGuard: vi.fn(async () => true),
    hasRepairGuard: vi.fn(async () => true),
    exportContext: vi.fn(async () => ({ status: 'ready' })),
  }
  // The tools only hand app on to exportContext, which is mocked here, so an empty object is
  // enough.
  const tools = createVideoWorkspaceTools({ app: {} as never, ...answers })
  const call = async (name: string, args = {}) =>
    tools.find(tool => tool.name === `video_workspace_${name}`)!.handler(args, CONTEXT as never)
  return { ...answers, call }
}

test('an agent learns what went wrong, by code and in words', async () => {
  const { call, edit, repair, exportContext } = makeTools()
  // An edit's own code gives way to VIDEO_EDIT_FAILED, whereas a repair keeps BASE_CHANGED, as the
  // next case shows.
  edit.mockRejectedValueOnce(codedError('BASE_CHANGED', '工程已变化'))
  const failed = { code: 'VIDEO_EDIT_FAILED', message: '工程已变化' }
  await expect(call('commit_edit')).rejects.toMatchObject(failed)
  repair.mockRejectedValueOnce(codedError('BASE_CHANGED', '工程已变化'))
  await expect(call('repair_commit')).rejects.toMatchObject({ ...failed, code: 'BASE_CHANGED' })
  repair.mockRejectedValueOnce(new Error('工程已变化'))
  const unnamed = { ...failed, code: 'VIDEO_REPAIR_FAILED' }
  await expect(call('repair_commit')).rejects.toMatchObject(unnamed)
  exportContext.mockRejectedValueOnce(new Error('尚未调度'))
  const unprepared = { code: 'VIDEO_EXPORT_UNAVAILABLE', message: '尚未调度' }
  await expect(call('export_context', { action: 'get' })).rejects.toMatchObject(unprepared)
})

test('nothing is promised that the core does not guard', async () => {
  const { call, hasGuard, hasRepairGuard, exportContext } = makeTools()
  // Holds for one call only: the first capabilities call lacks the repair entry, the second sees
  // the default true.
  hasRepairGuard.mockResolvedValueOnce(false)
  const repairs = ['project-repair-v1']
  const supports = expect.not.arrayContaining(repairs)
  expect(await call('capabilities')).toMatchObject({ supports })
  expect(await call('capabilities')).toMatchObject({ supports: expect.arrayContaining(repairs) })
  // No action, an unknown action and a surplus key.
  for (const args of [{}, { action: 'start' }, { action: 'get', path: '/' }])
    await expect(call('export_context', args)).rejects.toThrow('视频导出准备参数无效')
  hasGuard.mockResolvedValue(false)
  await expect(call('capabilities')).rejects.toThrow('尚未就绪')
  await expect(call('export_context', { action: 'get' })).rejects.toThrow('尚未就绪')
  // Covers the whole test: neither the bad arguments nor the missing guard let a call through.
  expect(exportContext).not.toHaveBeenCalled()
})
