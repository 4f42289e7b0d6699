import { expect, test } from 'vitest'
import { isRefusedLaunch, needsRunningClient, readLaunch, wantsMainWindow } from './launch'
import {
  createQuitLaunchRecovery,
  createSecondInstanceHandler,
  type SecondInstanceHandlerOptions,
} from './second-instance'

const BIG = '--launch-intent invoke_client_big'
const SMALL = '--launch-intent invoke_client_small'
const FILES = `--file-attach-payload=${btoa('{"actionKey":"file_zento_work_query","paths":["C:/a"]}')}`
const DOCUMENT = '--launch-intent=document-open -- C:/a.txt'
const GRANT = '--launch-intent=grant-local-files'
const EDIT = '--launch-intent image-edit -- C:/a.png'
const CARD = 'orvodesk://router/vude/share'
const SHARE = 'orvodesk://router/system-share?v=1&text=a'
const argvOf = (line: string) => ['app', ...line.split(' ').filter(Boolean)]

/** The names of the callbacks in the order of their calls; "+" marks a login that content waits for. */
function route(
  line: string,
  { platform = 'win32' as NodeJS.Platform, isQuitting = false, data = {} } = {},
) {
  const calls: string[] = []
  const given = {
    platform,
    deferLaunchWhileQuitting: createQuitLaunchRecovery({
      isQuitting: () => isQuitting,
      leaveToNextProcess: () => calls.push('relaunch'),
    }),
  }
  const note = (name: string) => (_intent: unknown, options?: { returnCompletion?: true }) =>
    void calls.push(
      name.replace(/^on|Intent$|Launch$/g, '') + (options?.returnCompletion ? '+' : ''),
    )
  const options = new Proxy(given, {
    get: (_target, name: keyof typeof given) => given[name] ?? note(name),
  })
  createSecondInstanceHandler(options as SecondInstanceHandlerOptions)({}, argvOf(line), '', data)
  return calls.join(' ')
}

test.each([
  ['', 'Default focus'],
  [BIG, 'Default focus BigWindow'],
  [SMALL, 'SmallWindow'],
  [`${SMALL} --image-handoff-request a`, 'WorkWindow'],
  [`${SMALL} --image-handoff-request a --image-handoff-cancel b`, 'ImageHandoffCancel'],
  [`--import-qt=a ${GRANT} ${CARD} ${EDIT}`, 'ImageEdit Default focus'],
  ['--import-qt=a', 'ExternalLogin'],
  [`--import-qt= ${SMALL}`, 'ExternalLogin SmallWindow'],
  [`--import-qt=a --import-qt=b ${SMALL}`, 'ExternalLogin'],
  [`--import-qt=a ${BIG} ${FILES}`, 'ExternalLogin+ FileAttach Default focus'],
  [`--import-qt=a --background ${BIG} ${FILES}`, 'ExternalLogin FileAttach Default focus'],
  [`${SMALL} ${FILES}`, 'FileAttach SmallWindow'],
  [`${SMALL} --file-attach-payload=x`, 'FileAttach'],
  [`${GRANT} --import-qt=a`, 'GrantFiles ExternalLogin'],
  [`${SHARE} ${CARD} ${SMALL}`, 'SystemShare focus SystemShareWindowFocused'],
  ['--launch-intent=system-share', 'SystemShare'],
  [`${CARD} ${SMALL}`, 'ShareOpen focus'],
  [`${CARD} --import-qt=a`, 'ExternalLogin'],
])('a later launch "%s" is recorded and goes to: %s', (line, calls) => {
  expect(route(line)).toBe(`CliInvocation ${calls}`)
})

test.each([
  [`${GRANT} ${DOCUMENT}`, 'win32', 'DocumentOpen Default focus'],
  [`--import-qt=a ${DOCUMENT}`, 'win32', 'ExternalLogin+ DocumentOpen Default focus'],
  [`--import-qt=a --background ${DOCUMENT}`, 'win32', 'DocumentOpen Default focus'],
  [`--import-qt=a ${DOCUMENT}`, 'darwin', ''],
] as const)('a document launch "%s" on %s goes unrecorded to: %s', (line, platform, calls) => {
  expect(route(line, { platform })).toBe(calls)
})

test('a strict import host only ever hands over a valid session', () => {
  const strictImportSession = { version: 1, id: crypto.randomUUID(), token: 'a'.repeat(64) }
  expect(route('--import-qt-strict-host', { data: { strictImportSession } })).toBe(
    'StrictImportSession',
  )
  expect(route('--import-qt-strict-host --import-qt=a')).toBe('')
})

test('a launch is read as it was typed, not as Electron re-sorted it', () => {
  const data = { launchArgv: argvOf(SMALL) }
  expect(route('--launch-intent --no-sandbox invoke_client_small', { data })).toBe(
    'CliInvocation SmallWindow',
  )
})

test.each([
  [BIG, 'win32', true],
  [`--launch-intent=file-attach ${FILES}`, 'win32', true],
  [DOCUMENT, 'win32', true],
  ['--launch-intent=document-open --', 'win32', false],
  [EDIT, 'win32', true],
  [BIG, 'darwin', false],
  ['', 'win32', true],
  [CARD, 'win32', true],
  [SHARE, 'win32', true],
  [GRANT, 'win32', false],
  ['--import-qt=a', 'win32', false],
  [SMALL, 'win32', false],
  [`${SMALL} ${FILES}`, 'win32', false],
  [`${BIG} --file-attach-payload=x`, 'win32', false],
] as const)(
  'during the quit, launch %$ on %s is left to the next process: %s',
  (line, platform, isDeferred) => {
    expect(route(line, { platform, isQuitting: true }) === 'relaunch').toBe(isDeferred)
  },
)

test.each([
  ['', 'darwin', 'shown'],
  ['--background', 'darwin', 'refused'],
  [SMALL, 'darwin', 'refused'],
  ['--import-qt', 'win32', 'refused'],
  [`--import-qt ${BIG} ${FILES}`, 'win32', 'shown'],
  ['--import-qt=a', 'win32', 'ends'],
  [`--import-qt=a ${EDIT}`, 'win32', 'shown'],
  [`--background ${EDIT}`, 'darwin', 'shown'],
  [`--import-qt=a ${DOCUMENT}`, 'win32', 'shown'],
  ['--import-qt=a --background', 'win32', 'hidden'],
  [`--background ${CARD}`, 'win32', 'shown'],
  [`--background ${BIG} ${FILES}`, 'win32', 'shown'],
  [`--import-qt=a ${SMALL}`, 'win32', 'hidden'],
  [`--import-qt=a ${GRANT}`, 'darwin', 'hidden'],
] as const)('first start %$ on %s: %s', (line, platform, expected) => {
  const launch = readLaunch(argvOf(line), platform)
  const running = wantsMainWindow(launch) ? 'shown' : 'hidden'
  const withLock = needsRunningClient(launch) ? 'ends' : running
  expect(isRefusedLaunch(launch) ? 'refused' : withLock).toBe(expected)
})
