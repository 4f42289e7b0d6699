/*
 * Feeds parseUpgradeResponse with answers in their different shapes, always as a win32 x64 client.
 * The first table holds answers that are accepted, with the artifacts they offer, and the last one
 * holds refusals by error code. Most cases change a single field of one valid entry, so that the
 * change alone explains the outcome.
 */
import { expect, test } from 'vitest'
import { parseUpgradeResponse } from './offers'

const MD5 = 'ab'.repeat(16)
/**
 * It names no artifact, so the app name decides: 'skills' stands for 'builtin_skills'.
 */
const ENTRY = { version: '1.2.3', md5: MD5, size: 10, url: 'https://a.test/file' }

const parse = (payload: unknown, appName = 'skills') =>
  parseUpgradeResponse(payload, { appName, platform: 'win32', arch: 'x64' })
const catalog = (...resources: unknown[]) => ({ data: { schemaVersion: 1, resources } })
/**
 * The change is spread last and so overrides the valid field, even with undefined or null.
 */
const single = (change: object) => ({ code: 0, data: { ...ENTRY, ...change } })

test.each<[unknown, string[]]>([
  [single({ exists: false }), []],
  [null, []],
  [catalog(), []],
  [catalog({ version: 'unchecked without an address' }), []],
  [ENTRY, ['builtin_skills']],
  [single({ component: 'skills', platform: 'all', arch: 'all' }), ['builtin_skills']],
  [
    { schemaVersion: 1, resources: [{ ...ENTRY, artifact: 'builtin_claude_plugins' }, ENTRY] },
    ['builtin_claude_plugins', 'builtin_skills'],
  ],
])('%j offers %j', (payload, artifacts) => {
  expect(parse(payload).map(offer => offer.artifact)).toEqual(artifacts)
})

test('an entry may use the other names of its fields', () => {
  // The uppercase hash must come out in lower case, and the size as a number. The address is taken
  // from pkg because url is empty, and parsing it lowers the host and shortens '/b/../core' to
  // '/core'.
  const entry = { vude_version: '2.0.0', version: 'x', hash: MD5.toUpperCase(), size: '1048576' }
  expect(parse({ ...entry, url: '', pkg: 'HTTPS://A.test/b/../core' }, 'ovcore')).toMatchObject([
    { version: '2.0.0', md5: MD5, size: 1048576, url: 'https://a.test/core', platform: 'win32' },
  ])
})

// The third column replaces the default app where a rule depends on the artifact. For the core,
// 268435457 bytes are one more than its limit, and 'all' as a platform is refused for a runtime
// such as node.
test.each<[string, unknown, string?]>([
  ['UPDATE_SERVER_ERROR', { code: '0', data: ENTRY }],
  ['UPDATE_CATALOG_INVALID', { data: { resources: [] } }],
  ['UPDATE_CATALOG_DUPLICATE', catalog(ENTRY, { ...ENTRY, component: 'skills' })],
  ['UPDATE_URL_INVALID', catalog(ENTRY, { ...ENTRY, url: undefined })],
  ['UPDATE_URL_INVALID', single({ url: 'http://a.test/file' })],
  ['UPDATE_ARTIFACT_INVALID', single({ artifact: 'git' })],
  ['UPDATE_ARTIFACT_INVALID', single({ artifact: 'constructor' })],
  ['UPDATE_ARTIFACT_INVALID', single({ artifact: null, component: 'skills' })],
  ['UPDATE_ARTIFACT_INVALID', single({ artifact: 'builtin_agents' })],
  ['UPDATE_VERSION_INVALID', single({ version: '1.02.3' })],
  ['UPDATE_VERSION_INVALID', single({ version: '1.2.3/../../elsewhere' })],
  ['UPDATE_VERSION_INVALID', single({ vude_version: 2 })],
  ['UPDATE_HASH_INVALID', single({ md5: `${MD5}0` })],
  ['UPDATE_SIZE_INVALID', single({ size: '1e6' })],
  ['UPDATE_SIZE_INVALID', single({ size: 0 })],
  ['UPDATE_SIZE_INVALID', single({ size: 256 * 1024 * 1024 + 1 }), 'ovcore'],
  ['UPDATE_PLATFORM_MISMATCH', single({ arch: 'arm64' })],
  ['UPDATE_PLATFORM_MISMATCH', single({ platform: 'all' }), 'node'],
])('%s refuses %j', (code, payload, appName) => {
  // Only the code is compared, so the wording of the messages may change freely.
  expect(() => parse(payload, appName)).toThrow(expect.objectContaining({ code }))
})
