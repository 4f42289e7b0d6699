/*
 * Checks the link built for a task: missing fields leave no parameter, a project adds its source,
 * and 'a:b c' is encoded as 'a%3Ab+c'.
 */
import { expect, test, vi } from 'vitest'
import { buildHistoryDeeplink } from './task-links'

vi.mock('electron', () => ({ default: {} }))
vi.mock('../index', () => ({}))

test.each([
  [undefined, ''],
  [{ projectId: 'p' }, '?projectId=p&source=project'],
  [
    { sessionKey: 'a:b c', agentId: 'g', sessionId: 's' },
    '?sessionId=s&agentId=g&session_key=a%3Ab+c',
  ],
])('the workspace finds the task %j by its link', (task, query) => {
  expect(buildHistoryDeeplink(task)).toBe(`orvodesk://router/vude/history${query}`)
})
