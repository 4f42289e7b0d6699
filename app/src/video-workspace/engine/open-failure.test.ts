import { expect, it } from 'vitest'
import { videoOpenError, videoOpenFailure } from './open-failure'

it('tells of a failure by its code and counts, and of nothing else that it was given', () => {
  const cause = new Error('/home/somebody/secret')
  const error = videoOpenError('PROJECT_TOO_LARGE', cause, { bytes: 9, limitBytes: 8 })
  const context = {
    stage: 'project-validation',
    diagnosticId: 'video-open-1',
    elapsedMs: 5,
    retries: 'many',
    stageDurations: { view: 3, secret: 4, runtime: '5' },
    clientVersion: '/home',
  }
  const record = videoOpenFailure(error, context)
  expect(record).toEqual({
    format: 'orvo-video-open/1',
    diagnosticId: 'video-open-1',
    stage: 'project-validation',
    code: 'PROJECT_TOO_LARGE',
    title: expect.any(String),
    message: expect.any(String),
    retryable: false,
    repairable: true,
    observations: { bytes: 9, limitBytes: 8 },
    elapsedMs: 5,
    stageDurations: { view: 3 },
  })
  expect(JSON.stringify(record)).not.toMatch(/secret|home/)
})

it.each([
  ['RENDER_TIMEOUT', 'RENDER_TIMEOUT', true, true],
  ['RUNTIME_INVALID', 'RUNTIME_INVALID', false, false],
  ['SOMETHING_NEW', 'SOMETHING_NEW', false, true],
  ['constructor', 'UNKNOWN', true, true],
  [undefined, 'UNKNOWN', true, true],
])('%s', (code, expected, retryable, repairable) => {
  const record = videoOpenFailure({ code }, { stage: 'view' })
  expect(record).toMatchObject({ code: expected, retryable, repairable })
})
