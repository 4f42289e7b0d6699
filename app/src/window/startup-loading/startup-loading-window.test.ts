/*
 * Checks how a loosely typed progress report is filled up and clamped before the page gets it.
 */
import { expect, test } from 'vitest'
import { normaliseProgress } from './startup-loading-window'

const STARTING = {
  phase: 'starting',
  artifact: null,
  progress: 0,
  errorCode: null,
  retryable: false,
}

// Each row names only what differs from the starting state, so an empty object means that nothing
// usable was reported.
test.each([
  [undefined, {}],
  [{ phase: '', artifact: '', progress: 'soon', errorCode: '', retryable: 'true' }, {}],
  [{ progress: -5 }, {}],
  [{ progress: '250' }, { progress: 100 }],
  [
    { phase: 'repair-failed', artifact: 7, progress: 99.5, errorCode: 'X', retryable: true },
    { phase: 'repair-failed', artifact: '7', progress: 99.5, errorCode: 'X', retryable: true },
  ],
])('the page gets the report %j in its full form', (report, expected) => {
  expect(normaliseProgress(report)).toEqual({ ...STARTING, ...expected })
})
