import { expect, test } from 'vitest'
import { parseFileAttachLaunchIntent } from './file-attach-intent'

const DIRECT = { actionKey: 'direct_zento_work_query', query: '', autoSend: false }
const FILES = { actionKey: 'file_zento_work_query', paths: ['C:\\a.txt'] }
const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64')
const withPayload = (encoded: string, intent = 'file-attach') =>
  parseFileAttachLaunchIntent([
    'app',
    `--launch-intent=${intent}`,
    '--file-attach-payload',
    encoded,
  ])
const sendTo = (...rest: string[]) =>
  parseFileAttachLaunchIntent([
    'app',
    '--launch-intent=file-attach',
    '--file-attach-paths',
    ...rest,
  ])

test('the Send To menu attaches its paths in order', () => {
  const paths = ['C:\\报告 1.txt', 'd:/b', '\\\\server\\share\\c']
  expect(sendTo('--', ...paths)).toEqual({ ok: true, payload: { ...DIRECT, paths } })
})

test.each<[string[]]>([
  [['C:\\a']],
  [['--']],
  [['--', ...Array(21).fill('C:\\a')]],
  [['--', `C:\\${'a'.repeat(32_760)}`]],
  ...[
    '\\\\server\\share',
    'C:a',
    '\\a',
    '\\\\.\\pipe\\a',
    'C:\\a:stream',
    'C:\\a|b',
    '--file-attach-paths',
  ].map((path): [string[]] => [['--', path]]),
])('shared paths are refused, case %$', rest => {
  expect(sendTo(...rest)).toEqual({
    ok: false,
    error: 'INVALID_SHARED_PATHS',
    ...(rest.length > 21 && { hasTooManyFiles: true }),
  })
})

test('a payload may come with a window; a window alone attaches nothing', () => {
  const skills = [{ id: ' a ', name: ' b ', other: 1 }]
  const given = { ...DIRECT, query: `${'文'.repeat(2730)}ab`, transmissionParams: { a: [1] } }
  expect(withPayload(encode({ ...given, skills }), 'invoke_client_small')).toEqual({
    ok: true,
    payload: { ...given, paths: [], skills: [{ id: 'a', name: 'b' }] },
  })
  expect(withPayload('', 'invoke_client_small')).toBeUndefined()
})

test.each([
  ['INVALID_PAYLOAD_ARGUMENT', ''],
  ['PAYLOAD_TOO_LARGE', 'A'.repeat(32_769)],
  ['INVALID_BASE64', 'e30'],
  ['INVALID_BASE64', 'e31='],
  ['INVALID_BASE64', 'e3\n0='],
  ['INVALID_UTF8', '/w=='],
  ['INVALID_JSON', 'ew=='],
  ['INVALID_PAYLOAD', encode([])],
  ['INVALID_ACTION_KEY', encode({ other: 1 })],
  ['UNSUPPORTED_PAYLOAD_FIELD', encode({ ...FILES, query: '' })],
  ['INVALID_PATHS', encode({ ...FILES, paths: undefined })],
  ['TOO_MANY_FILES', encode({ ...FILES, paths: Array(21).fill('') })],
  ['INVALID_FILE_PATH', encode({ ...FILES, paths: ['C:a'] })],
  ['INVALID_TRANSMISSION_PARAMS', encode({ ...DIRECT, query: 1, transmissionParams: null })],
  ['INVALID_DIRECT_QUERY', encode({ ...DIRECT, query: 1 })],
  ['QUERY_TOO_LARGE', encode({ ...DIRECT, query: '文'.repeat(2731) })],
  ['INVALID_DIRECT_AUTO_SEND', encode({ ...DIRECT, autoSend: 'true' })],
  ['INVALID_DIRECT_SKILLS', encode({ ...DIRECT, skills: [{ id: 'a', name: ' ' }] })],
])('a payload is refused with %s', (error, encoded) => {
  expect(withPayload(encoded)).toEqual({ ok: false, error })
})
