/*
 * Drives the pet bridge through a fake ipcMain, with a real status store behind a fake controller.
 * Each test calls setUp, which registers a bridge and returns helpers that send a message to the
 * registered handler as a page would. Outcomes come back as short strings, and merged reports are
 * read from the store as cards. The fake controller and the focus check read one mutable world
 * record, so a test can change the account, sign-in or focus between two calls or while one is
 * pending.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { refusal } from '../../floating-ball/records'
import { codedError } from '../../lib/coded-error'
import { createMessageHandlers } from '../../lib/message-handlers'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createPetStateStore } from '../status/state-store'
import { registerPetBridge } from './pet-bridge'

/**
 * publish spreads this shape too, with an empty taskId and the state idle, as the top level of a
 * whole status report.
 */
const task = (taskId: string, state = 'running') => ({
  state,
  taskId,
  turnId: '',
  title: '',
  message: '',
})

function setUp() {
  const store = createPetStateStore({ onChanged() {} })
  onTestFinished(store.dispose)
  const world = { contextEpoch: 1, isFocused: false, isSignedIn: true, failure: '' }
  // The code is read at the time of the call, so a test can set world.failure after setUp has
  // returned.
  const fail = () => Promise.reject(codedError(world.failure))
  const controller = {
    getDesktopPetState: () => world,
    getPetState: store.getState,
    updatePetStatus: (status: unknown) =>
      world.isSignedIn ? store.apply(status) : refusal('DISABLED'),
    deletePetTasks: ({ taskIds }: { taskIds: unknown }) => store.deleteTasks(taskIds),
    installPet: vi.fn(() => ({ ok: true })),
    selectPet: fail,
    selectDesktopPet: fail,
  }
  const ipcMain = { handle: vi.fn(), removeHandler() {} }
  const dialog = { showOpenDialog: vi.fn() }
  const bridge = registerPetBridge({
    handlers: createMessageHandlers(ipcMain as never),
    controller: controller as never,
    // Senders 1 to 8 pass; the tests use 9 as the page that is refused.
    isAllowedSender: ({ contents }) => contents.id < 9,
    isFocusedSender: () => world.isFocused,
    dialog,
    getWindow: () => null,
  })

  /** Returns "ok", or the code of the failure. */
  async function invoke(method: string, value?: unknown, [id, routingId] = [1, 1]) {
    // The process id is 7 for every sender, which is why a test releases the frame [2, 1] with
    // releaseFrame(2, 7, 1).
    const event = {
      sender: { id },
      senderFrame: { isDestroyed: () => false, processId: 7, routingId },
    }
    // Older methods carry the code at the top of the reply, settings methods inside error. The
    // prefix "settings" lets a test tell the two forms apart.
    const reply = await ipcMain.handle.mock.calls[0]![1](event, { method, value })
    return reply.ok ? 'ok' : (reply.code ?? `settings ${reply.error.code}`)
  }
  // One counter serves all frames, so each report is newer than those before it unless a test
  // overrides eventSeq through more, which is spread last.
  let eventSeq = 0
  const publish = (frame: [number, number], tasks: object[], more = {}) =>
    invoke(
      'status',
      { ...task('', 'idle'), tasks, eventSeq: ++eventSeq, viewGeneration: 0, ...more },
      frame,
    )
  const cards = () => store.getState().cards.map(card => `${card.taskId} ${card.state}`)
  return { bridge, store, world, controller, dialog, invoke, publish, cards }
}

const TOO_LARGE = new Uint8Array(20 * 1024 * 1024 + 1)

// The columns are method, controller failure, outcome and a maker of the value. "constructor" is
// inherited by every plain object, so it must not be found as a method. The epoch '1' is stale
// against 1 because the comparison is strict. E2BIG contains a digit and is therefore replaced by
// UNAVAILABLE.
test.each([
  ['constructor', '', 'INVALID_ARGUMENT', undefined],
  ['install', '', 'PACKAGE_TOO_LARGE', () => TOO_LARGE],
  ['preview', '', 'PACKAGE_TOO_LARGE', () => [80, 75]],
  ['InstallPresetDesktopPet', '', 'settings ASSET_LOAD_FAILED', () => ({ bytes: TOO_LARGE })],
  [
    'ApplyChannelDefaultDesktopPet',
    '',
    'settings ASSET_LOAD_FAILED',
    () => ({ bytes: new Uint8Array() }),
  ],
  ['deleteTasks', '', 'STALE', () => ({ contextEpoch: '1', taskIds: ['a'] })],
  ['status', '', 'STALE', () => ({ contextEpoch: 0 })],
  ['select', 'ENOENT', 'ENOENT', undefined],
  ['select', 'E2BIG', 'UNAVAILABLE', undefined],
  ['SelectDesktopPet', 'ENOENT', 'settings NOT_AVAILABLE', undefined],
  ['SelectDesktopPet', 'OPAQUE_BACKGROUND', 'settings ASSET_LOAD_FAILED', undefined],
  ['SelectDesktopPet', 'INVALID_PROFILE', 'settings UNKNOWN', undefined],
])('%s %s answers %s', async (method, failure, outcome, value) => {
  const { invoke, world } = setUp()
  world.failure = failure
  expect(await invoke(method, value?.())).toBe(outcome)
  // The sender is judged before anything else: even the unknown method gets PERMISSION_DENIED
  // here.
  expect(await invoke(method, value?.(), [9, 1])).toBe('PERMISSION_DENIED')
})

test('merges the frames: the newest report wins, and a released frame takes its tasks along', async () => {
  const { bridge, world, publish, cards } = setUp()
  await publish([1, 1], [task('a'), task('b')])
  await publish([2, 1], [task('b', 'needs_input')])
  expect(cards()).toEqual(['b needs_input', 'a running'])
  // This frame has already reported with number 1, so the same number again is stale.
  expect(await publish([1, 1], [], { eventSeq: 1 })).toBe('STALE')

  // Contents 1 already has a reporting frame, so its second frame is refused until it reports once
  // with focus. After that it may report without focus.
  expect(await publish([1, 2], [task('c')])).toBe('STALE')
  world.isFocused = true
  await publish([1, 2], [task('c')])
  world.isFocused = false
  expect(await publish([1, 2], [task('c', 'ready')])).toBe('ok')

  // A report that the controller refuses must leave no trace: the frame's earlier tasks a and b
  // are still there below, and "refused" is not.
  world.isSignedIn = false
  expect(await publish([1, 1], [task('refused')])).toBe('DISABLED')
  world.isSignedIn = true
  // With the frame [2, 1] gone, the older report of b from [1, 1] shows again, as running.
  bridge.releaseFrame(2, 7, 1)
  expect(cards()).toEqual(['c ready', 'a running', 'b running'])
  bridge.releaseSender(1)
  expect(cards()).toEqual([])
})

test('keeps the 50 most urgent tasks, and a deletion makes room at once', async () => {
  const { invoke, publish, cards } = setUp()
  await publish(
    [1, 1],
    Array.from({ length: 49 }, (_, index) => task(`r${index}`)),
  )
  // That makes 51 tasks, one too many. The ready task is dropped although it would be listed
  // before the running ones, and it returns once r0 is deleted.
  await publish([2, 1], [task('rested', 'ready'), task('done', 'success')])
  expect(cards().slice(0, 2)).toEqual(['done success', 'r0 running'])
  await invoke('deleteTasks', { contextEpoch: 1, taskIds: ['r0'] })
  expect(cards().slice(0, 3)).toEqual(['done success', 'rested ready', 'r1 running'])
})

test('hears other programs only while no page reports, and numbers their turns', async () => {
  const { bridge, store, publish } = setUp()
  // A report without tasks still makes the page an active publisher, until reset.
  await publish([1, 1], [])
  expect(bridge.publishExternal({ state: 'idle' })).toEqual(refusal('ACTIVE_PUBLISHER'))
  bridge.reset()
  expect(bridge.publishExternal({ state: 'idle', tasks: [] })).toEqual(refusal('INVALID_STATUS'))
  // Success belongs to the turn that was running and keeps its id; running again after it begins a
  // new turn.
  const turns = ['running', 'success', 'running'].map(state => {
    bridge.publishExternal({ state, taskId: 'a' })
    return store.getState().cards[0]?.turnId
  })
  expect(turns).toEqual(['bridge-2', 'bridge-2', 'bridge-3'])
})

test('imports the picked file, unless it is too large or the account has changed', async () => {
  const { invoke, dialog, world, controller } = setUp()
  const file = path.join(scratchFolder(), 'cat.zip')
  fs.writeFileSync(file, 'PK')
  dialog.showOpenDialog.mockResolvedValue({ filePaths: [file] })
  dialog.showOpenDialog.mockResolvedValueOnce({ canceled: true, filePaths: [] })
  expect(await invoke('import')).toBe('CANCELLED')
  const importing = invoke('import')
  // The dialog's answer is still pending here, so the import began in epoch 1 and finds 2 when it
  // goes on.
  world.contextEpoch++
  expect(await importing).toBe('STALE')
  await invoke('import', { expectedRevision: 5 })
  // Truncating to a greater length extends the file, here to one byte over 20 MiB.
  fs.truncateSync(file, TOO_LARGE.length)
  expect(await invoke('import')).toBe('PACKAGE_TOO_LARGE')
  // Of the five imports only the one with a revision got as far as the controller.
  expect(controller.installPet.mock.calls).toEqual([
    [Buffer.from('PK'), { legacy: true, expectedRevision: 5 }],
  ])
})
