/*
 * Checks the round trip from buildLaunchData to launchArguments, and the cases where the list that
 * Electron delivered must serve instead.
 */
import { expect, test } from 'vitest'
import { buildLaunchData, launchArguments } from './launch-data'

test('a later launch is read as it was typed, whatever order Electron delivers', () => {
  const typed = ['client', '--import-qt', 'PAYLOAD']
  const delivered = ['client', '--import-qt', '--original-process-start-time=1', 'PAYLOAD']
  expect(launchArguments(delivered, buildLaunchData(typed))).toEqual(typed)
})

// Each row breaks one condition of a sound list; 129 arguments are one more than the limit of 128.
test.each([
  ['no data', undefined],
  ['another shape', { launchArgv: 'client' }],
  ['something else than text', { launchArgv: ['client', 1] }],
  ['too many arguments', { launchArgv: Array(129).fill('x') }],
])('the delivered list serves when the launch sent %s', (_, data) => {
  expect(launchArguments(['client', '--x'], data)).toEqual(['client', '--x'])
})

test('an endless list sends nothing', () => {
  expect(buildLaunchData(Array(129).fill('x'))).toBeUndefined()
})
