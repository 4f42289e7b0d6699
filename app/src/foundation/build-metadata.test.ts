/*
 * Checks how `resolveBuildMetadata` tidies package data and what it falls back to.
 */
import { expect, test } from 'vitest'
import { resolveBuildMetadata } from './build-metadata'

// Text is trimmed, so ' 0042 ' keeps its leading zeros as '0042', while '47a' is refused whole and
// not cut to '47'.
test.each([
  [
    { buildEnv: ' TEST ', kilnBuildId: 4711 },
    { buildEnv: 'test', kilnBuildId: '4711' },
  ],
  [
    { buildEnv: 'staging', kilnBuildId: ' 0042 ' },
    { buildEnv: 'prod', kilnBuildId: '0042' },
  ],
  [
    { buildEnv: '', kilnBuildId: '47a' },
    { buildEnv: 'prod', kilnBuildId: '' },
  ],
  [
    { buildEnv: null, kilnBuildId: { id: 1 } },
    { buildEnv: 'prod', kilnBuildId: '' },
  ],
  [undefined, { buildEnv: 'prod', kilnBuildId: '' }],
])('reads %j', (packageData, expected) => {
  expect(resolveBuildMetadata(packageData)).toEqual(expected)
})
