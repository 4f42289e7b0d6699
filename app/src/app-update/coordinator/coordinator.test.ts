/*
 * Runs the real coordinator, with its real downloads and candidates, against two played chains
 * that touch neither disk nor network. A test sets what a chain offers or has on disk, starts
 * checks and installs, and ends each download by hand, which makes every moment in between
 * observable. The chains write what they are asked to do into one shared event list, and the
 * coordinator's status changes go into another. Most tests then compare one of these lists as a
 * whole, so an extra or missing step fails them too.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { codedError } from '../../lib/coded-error'
import { appUpdateCommands } from '../commands'
import type { Reconciliation } from '../install/controller'
import { createAppUpdateCoordinator } from './coordinator'

/** Two chains whose downloads end when the test says so. */
function setUp() {
  // Shared by both chains, so the order of steps across them can be checked as well.
  const events: string[] = []
  const pushed: string[] = []
  const [full, shell] = [playChain('orvodesk', 'full'), playChain('ovdesktop', 'shell')]
  const coordinator = createAppUpdateCoordinator({
    full: full.controller as never,
    shell: shell.controller as never,
    getCurrentVersion: () => '1.0.0',
    onStatusChange: ({ status }) => void pushed.push(status),
    log() {},
  })
  // The default here is "manual", unlike that of the coordinator itself, which is "automatic".
  const check = (mode: 'manual' | 'automatic' = 'manual') => coordinator.checkForUpdates({ mode })
  return { coordinator, check, full, shell, events, pushed }

  function playChain(appName: string, packageType: string) {
    // The version doubles as the hash, so an offer and an installer of the same version get the
    // same key, such as orvodesk:1.1.0:1.1.0:1. The coordinator relies on that match to recognise
    // a finished download.
    const file = (version: string) => ({ md5: version, size: 1, force: chain.force })
    const pending = () => chain.ready && { targetVersion: chain.ready, ...file(chain.ready) }
    // Replaced at the start of each download, so `finish` settles the latest one.
    let download = Promise.withResolvers<void>()
    const chain = {
      offer: null as string | Error | null,
      ready: null as string | null,
      force: false,
      installError: null as Error | null,
      // A placeholder until `installNow` puts the coordinator's own callback here; calling it then
      // plays a quit that was called off.
      cancelQuit() {},
      userAnswer: 'installing' as string | Promise<string>,
      outcome: { state: 'none' } as Reconciliation,
      async finish(error?: Error) {
        error ? download.reject(error) : download.resolve()
        // One turn of the event loop lets everything that follows the download run, including an
        // install that was waiting for it.
        await nextTurn()
      },
      controller: {
        appName,
        packageType,
        // The empty string is in the type only because `&&` on a string may yield it.
        getReadyUpdate: (): object | null | '' => pending(),
        getPendingUpdate: (): object | null | '' => pending(),
        discardReadyUpdate: () => events.push(`discard ${packageType}`),
        reconcileStartup: async (): Promise<Reconciliation> => chain.outcome,
        async checkForUpdate(): Promise<object | null | ''> {
          if (chain.offer instanceof Error) throw chain.offer
          return chain.offer && { version: chain.offer, ...file(chain.offer) }
        },
        async downloadUpdate({ version }: { version: string }): Promise<object> {
          events.push(`download ${packageType} ${version}`)
          download = Promise.withResolvers()
          await download.promise
          // The installer appears on disk only once the download has ended well. The offer stays
          // in place, as it would on a server.
          chain.ready = version
          return { pending: pending() }
        },
        async installNow(chosen: { targetVersion: string }, cancel: () => void): Promise<object> {
          events.push(`install ${packageType} ${chosen.targetVersion}`)
          chain.cancelQuit = cancel
          if (chain.installError) throw chain.installError
          // Falls back on the update that was handed in, because a test may empty `ready` while
          // the install is under way.
          return { state: await chain.userAnswer, pending: pending() || chosen }
        },
      },
    }
    return chain
  }
}

// With equal versions the shell wins, as in the second row, and a fresh offer wins over the same
// version on disk, so the third row says "downloading". The fourth row shows that 1.10.0 ranks
// above 1.9.0, which a comparison as text would reverse. In the last row one chain fails, and the
// other's update is still found.
test.each([
  [{}, {}, { state: 'none' }],
  [{ offer: '1.2.0' }, { ready: '1.2.0' }, { state: 'ready', packageType: 'shell' }],
  [{}, { offer: '1.2.0', ready: '1.2.0' }, { state: 'downloading', packageType: 'shell' }],
  [{ ready: '1.10.0' }, { offer: '1.9.0' }, { state: 'ready', packageType: 'full' }],
  [
    { offer: new Error('offline') },
    { offer: '1.2.0' },
    { state: 'downloading', errors: [{ appName: 'orvodesk', code: 'APP_UPDATE_CHECK_FAILED' }] },
  ],
])('full %j and shell %j give %j', async (ofFull, ofShell, summary) => {
  const { check, full, shell } = setUp()
  Object.assign(full, ofFull)
  Object.assign(shell, ofShell)
  expect(await check()).toMatchObject(summary)
})

// The second check changes nothing that pages see, so it adds no entry. The failed install goes
// back to "ready" because the installer is still on disk.
test('each change of the status is pushed once, and a failed install falls back to ready', async () => {
  const { coordinator, check, full, pushed } = setUp()
  expect(await coordinator.installAppUpdateNow()).toEqual({ state: 'none' })
  full.offer = '1.1.0'
  // Two calls in the same mode share one promise, and the next line awaits that same check.
  expect(check()).toBe(check())
  await check()
  await check('automatic')
  await full.finish()
  full.installError = new Error('no runner')
  await expect(coordinator.installAppUpdateNow()).rejects.toThrow('no runner')
  full.installError = null
  expect(coordinator.installAppUpdateNow()).toBe(coordinator.installAppUpdateNow())
  expect(pushed).toEqual(['checking', 'downloading', 'ready', 'installing', 'ready', 'installing'])
})

// The status depends on whether any check is still running, so the automatic one may end without a
// push while the manual one is open.
test('of two checks at once, the first to end does not end the status "checking"', async () => {
  const { check, full, pushed } = setUp()
  const slow = Promise.withResolvers<null>()
  full.controller.checkForUpdate = () => slow.promise
  const manual = check()
  // The manual check has already called the slow version, as a check asks the chains before its
  // first await. Only the automatic one gets this quick answer.
  full.controller.checkForUpdate = async () => null
  await check('automatic')
  expect(pushed).toEqual(['checking'])
  slow.resolve(null)
  await manual
  expect(pushed).toEqual(['checking', 'idle'])
})

// A manual check puts off the download of a forced update by one turn, so its answer still says
// "available". An automatic one starts it before it answers.
test.each([
  ['manual', 'available'],
  ['automatic', 'downloading'],
] as const)('a %s check calls a forced update %s, and fetches it', async (mode, state) => {
  const { check, full, events } = setUp()
  Object.assign(full, { offer: '1.1.0', force: true })
  expect(await check(mode)).toMatchObject({ state, force: true })
  // The postponed download was queued earlier than this wait, so it has started by the time the
  // wait ends.
  await nextTurn()
  expect(events).toEqual(['download full 1.1.0'])
})

// The user asks for the install once, during the first download. That fails, the manual check only
// reports it, and the automatic check fetches the file again. When it arrives, the install starts
// without a second request.
test('a failed download is reported by one check and restarted by the next; the wish to install outlives it', async () => {
  const { coordinator, check, full, events } = setUp()
  full.offer = '1.1.0'
  await check()
  expect((await coordinator.installAppUpdateNow()).state).toBe('install-when-ready')
  await full.finish(codedError('CUT'))
  expect(coordinator.getStatus()).toMatchObject({ status: 'failed', errorCode: 'CUT' })
  expect(await check()).toMatchObject({ state: 'download-failed', errors: [{ code: 'CUT' }] })
  expect(await check('automatic')).toMatchObject({ state: 'downloading', errors: [] })
  await full.finish()
  expect(events).toEqual(['download full 1.1.0', 'download full 1.1.0', 'install full 1.1.0'])
})

// The full package 1.1.0 is being downloaded, so shell 1.2.0 has to queue. A newer offer takes its
// place in the queue, an older one does not, and a newer installer on disk makes the download
// needless. The wish to install carries over to whichever update replaces the queued one.
test.each([
  ['nothing', {}, ['download shell 1.2.0', 'install shell 1.2.0']],
  ['a newer offer', { offer: '1.3.0' }, ['download shell 1.3.0', 'install shell 1.3.0']],
  ['an older offer', { offer: '1.1.5' }, ['download shell 1.2.0', 'install shell 1.2.0']],
  ['a newer installer on disk', { ready: '1.4.0' }, ['install shell 1.4.0']],
])('a queued update that is to be installed, then %s', async (_, change, expected) => {
  const { coordinator, check, full, shell, events } = setUp()
  full.offer = '1.1.0'
  await check()
  shell.offer = '1.2.0'
  // "available" rather than "downloading" shows that one download runs at a time.
  expect((await check()).state).toBe('available')
  await coordinator.installAppUpdateNow()
  Object.assign(shell, change)
  await check('automatic')
  await full.finish()
  // In the last row no shell download has begun, so this settles a promise that nobody awaits.
  await shell.finish()
  expect(events).toEqual(['download full 1.1.0', ...expected])
})

// No download starts while an install is open. Cancelling it frees the way for the queued shell
// update; accepting it means the client is about to quit, so the update stays queued.
test.each([
  ['cancelled', 'deferred', ['install full 1.1.0', 'download shell 1.2.0']],
  ['accepted', 'installing', ['install full 1.1.0']],
])('an update that came during an install waits, until that is %s', async (_, answer, expected) => {
  const { coordinator, check, full, shell, events } = setUp()
  full.offer = '1.1.0'
  await check()
  await coordinator.installAppUpdateNow()
  // Keeps the user's answer open, so the check below falls into the middle of the install.
  const asked = Promise.withResolvers<string>()
  full.userAnswer = asked.promise
  await full.finish()
  shell.offer = '1.2.0'
  await check('automatic')
  asked.resolve(answer)
  await nextTurn()
  expect(events).toEqual(['download full 1.1.0', ...expected])
})

test('an update whose install the user has cancelled waits until he asks for it again', async () => {
  const { coordinator, check, full, events } = setUp()
  full.offer = '1.1.0'
  full.userAnswer = 'deferred'
  await check()
  await coordinator.installAppUpdateNow()
  await full.finish()
  // The offer still stands, so this check and the end of a download are the points at which a
  // leftover wish would install again unasked.
  await check('automatic')
  await full.finish()
  expect(events.filter(event => event.startsWith('install'))).toEqual(['install full 1.1.0'])
  await coordinator.installAppUpdateNow()
  expect(events.at(-1)).toBe('install full 1.1.0')
})

test('after a quit that was cancelled, a check does not fetch the installer again', async () => {
  const { coordinator, check, full, events } = setUp()
  full.ready = '1.1.0'
  await coordinator.installAppUpdateNow()
  // Plays a chain that no longer reports its installer during the quit while the server still
  // offers that version. Only the open install then keeps the check from downloading it again.
  Object.assign(full, { ready: null, offer: '1.1.0' })
  await check('automatic')
  expect(events).toEqual(['install full 1.1.0'])

  full.ready = '1.1.0'
  // The answer "installing" has long been given, yet the install stays open until this callback
  // ends it. Without that, the second request would merely get the old answer back.
  full.cancelQuit()
  expect(coordinator.getStatus().status).toBe('ready')
  await coordinator.installAppUpdateNow()
  expect(events.filter(event => event.startsWith('install'))).toHaveLength(2)
})

// When the full package has completed 1.5.0, a shell installer of 1.5.0 is stale and goes, while
// 1.5.1 is newer and stays. In the third row the shell's outcome does not count, since an install
// in progress on the full chain decides at once. In the fourth, the shell's running install
// outranks the failure of the full package.
test.each([
  ['completed', 'none', '1.5.0', 'completed', ['discard shell']],
  ['completed', 'none', '1.5.1', 'completed', []],
  ['installing', 'completed', null, 'installing', []],
  ['failed', 'installing', null, 'installing', []],
  ['none', 'disabled', null, 'disabled', []],
])(
  'reconciled as %s and %s, with shell %s ready: %s',
  async (ofFull, ofShell, ready, state, done) => {
    const { coordinator, full, shell, events } = setUp()
    Object.assign(full, { outcome: { state: ofFull, version: '1.5.0' } })
    Object.assign(shell, { outcome: { state: ofShell, version: '1.5.0' }, ready })
    expect([(await coordinator.reconcileStartup()).state, events]).toEqual([state, done])
  },
)

test("the page's check lists both kinds of update, and turns every failure into an entry", async () => {
  const { coordinator, full, shell } = setUp()
  const ask = (name: string, services: Parameters<typeof appUpdateCommands>[0]) =>
    appUpdateCommands(services)[name]!({} as never)
  // An error without a code must show up as the fallback code, whereas the shell's coded error
  // below keeps its own.
  Object.assign(full, { ready: '1.1.0', installError: new Error('no code') })
  shell.offer = codedError('OFFLINE')
  const services = {
    coordinator: () => coordinator,
    checkResourceUpdates: async () => [
      { artifact: 'node', state: 'pending' as const, pending: { version: '2.0.0' } as never },
      { artifact: 'python', state: 'up-to-date' as const },
      { appName: 'skills', state: 'check-failed' as const },
    ],
  }
  expect(await ask('CheckUpdates', services)).toEqual({
    succ: true,
    updates: [
      { kind: 'component', name: 'node', version: '2.0.0', status: 'pending' },
      { kind: 'app', appName: 'orvodesk', packageType: 'full', version: '1.1.0', status: 'ready' },
    ],
    errors: [
      { kind: 'component', name: 'skills', code: 'RESOURCE_UPDATE_FAILED' },
      { kind: 'app', appName: 'ovdesktop', code: 'OFFLINE' },
    ],
  })
  const refusal = { succ: false, error: { code: 'APP_UPDATE_INSTALL_FAILED' } }
  expect(await ask('InstallAppUpdateNow', services)).toEqual(refusal)

  const fail = () => Promise.reject(new Error('broken'))
  // Copying the coordinator works because its methods use variables of their closure and not
  // `this`.
  const broken = { ...coordinator, checkForUpdates: fail }
  expect(
    await ask('CheckUpdates', { coordinator: () => broken, checkResourceUpdates: fail }),
  ).toEqual({
    succ: true,
    updates: [],
    errors: [
      { kind: 'component', code: 'RESOURCE_UPDATE_FAILED' },
      { kind: 'app', code: 'APP_UPDATE_CHECK_FAILED' },
    ],
  })
})
