/*
 * Checks how a quit passes through saving, asking and releasing, with the real gate and releases
 * around a fake app. A test calls connect, sets up what can hold the quit, asks for it and then
 * polls with vi.waitFor, because a held quit is asked for again from setImmediate. Effects are
 * logged in `done`, so one comparison covers their order, their number and what must not happen.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { createOrderedQuit, type OrderedQuitOptions } from './ordered-quit'
import { createAppQuitGate } from './quit-gate'
import { createReleases } from './releases'

/** As Electron does it: a quit asks first, and ends the client unless somebody holds it. */
class FakeApp extends EventEmitter {
  ended = false
  relaunch() {
    done.push('relaunch')
  }
  quit() {
    // Listeners run synchronously inside emit, so only a preventDefault before a listener's first
    // await counts.
    let held = false
    this.emit('before-quit', { preventDefault: () => (held = true) })
    this.ended = !held
  }
}

let app: FakeApp
let gate: ReturnType<typeof createAppQuitGate>
let releases: ReturnType<typeof createReleases>
let done: string[]
const reportTrayQuit = () => done.push('tray quit')

beforeEach(() => {
  app = new FakeApp()
  gate = createAppQuitGate(app as never)
  releases = createReleases()
  done = []
})

/**
 * Must run before a test's first quit: without its listener nothing holds the fake app, and it
 * ends at once. The default answer, 0, is the button that goes back to editing.
 */
function connect(options: Partial<OrderedQuitOptions> = {}) {
  const quit = createOrderedQuit({
    app,
    gate,
    dialog: { showMessageBox: vi.fn(async () => ({ response: 0, checkboxChecked: false })) },
    stopTimers: () => {},
    releaseAll: releases.releaseAll,
    ...options,
  })
  gate.onBeforeQuit(quit.onBeforeQuit)
  return quit
}

const answering = (response: number) => ({
  showMessageBox: vi.fn(async () => ({ response, checkboxChecked: false })),
})

test('releases everything in order, also after one that fails, and then ends', async () => {
  const stopTimers = vi.fn()
  const quit = connect({ stopTimers })
  releases.add('core lifecycle', async () => done.push('host'))
  releases.add('computer use', async () => Promise.reject(new Error('stuck')))
  releases.add('share open', () => done.push('queue'))
  // One release throws at once and another rejects; each sits between two that log, so `done`
  // shows that the sequence goes on past both.
  releases.add('toast', () => {
    throw new Error('no')
  })
  releases.add('tray', () => done.push('tray'))
  gate.requestQuit()
  gate.requestQuit()
  expect([app.ended, quit.isCleaningUp()]).toEqual([false, true])
  expect(stopTimers).toHaveBeenCalled()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect(done).toEqual(['tray', 'queue', 'host'])
})

test('a quit is asked for again only once the shell has seen that it was held', async () => {
  let isDeciding = false
  let isNested = false
  // Electron lets the promises of its listeners go on before it looks at their answer.
  app.on('before-quit', () => {
    // The flag falls only in setImmediate, after pending promise callbacks, so a quit from such a
    // callback would still find it true. With the options below three passes are held, and the
    // fourth ends the client.
    isNested ||= isDeciding
    isDeciding = true
    setImmediate(() => (isDeciding = false))
  })
  const cloudEdits = { resourceIds: () => ['a'], save: async () => true }
  connect({ closeDocuments: async () => true, cloudEdits })
  app.quit()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect(isNested).toBe(false)
})

test('a release that never ends holds the client for ten seconds at most', async () => {
  vi.useFakeTimers()
  connect()
  releases.add('core lifecycle', () => new Promise(() => {}))
  gate.requestQuit()
  // The limit is 10,000 ms: at 9,999 the quit is still held, and the step to 10,001 leaves room
  // for the quit that setImmediate queues.
  await vi.advanceTimersByTimeAsync(9999)
  expect(app.ended).toBe(false)
  await vi.advanceTimersByTimeAsync(2)
  expect(app.ended).toBe(true)
  vi.useRealTimers()
})

test.each<[string, () => Promise<boolean>, number, boolean]>([
  ['saved edits', async () => true, 0, true],
  ['unsaved edits and "仍然退出"', async () => false, 1, true],
  ['a failed save and "返回编辑"', async () => Promise.reject(new Error('disk')), 0, false],
])('%s decide whether the client ends', async (_, save, response, ends) => {
  const dialog = answering(response)
  let ids = ['a']
  releases.add('cloud edits', () => (ids = []))
  const quit = connect({ dialog, cloudEdits: { resourceIds: () => ids, save } })
  quit.markTrayQuit(reportTrayQuit)
  // The gate's listener opens the gate, and hold() closes it again before the first await, so the
  // flag is already false when this call returns.
  app.quit()
  // Until the edits are safe, the window's close button must not destroy them.
  expect(gate.isQuitAllowed()).toBe(false)
  if (ends) await vi.waitFor(() => expect(app.ended).toBe(true))
  else await vi.waitFor(() => expect(dialog.showMessageBox).toHaveBeenCalled())
  expect([app.ended, gate.isQuitAllowed(), done]).toEqual([ends, ends, ends ? ['tray quit'] : []])
})

test.each([
  ['restart', 'requestRestart'],
  ['quit from the tray', 'markTrayQuit'],
] as const)('a %s that is cancelled does not come back at the next quit', async (_, wish) => {
  const closeDocuments = vi.fn(async () => true).mockResolvedValueOnce(false)
  const quit = connect({ closeDocuments })
  // requestRestart asks for a quit itself, so the quit on the next line finds the documents being
  // asked and is merely held. The refusal clears both wishes in stay().
  quit[wish](reportTrayQuit)
  app.quit()
  await vi.waitFor(() => expect(closeDocuments).toHaveBeenCalled())
  await vi.waitFor(() => expect(gate.isQuitAllowed()).toBe(false))
  app.quit()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect(done).toEqual([])
})

test('a document that refuses cancels the quit, and the next one saves and asks again', async () => {
  const save = vi.fn(async () => true)
  const closeDocuments = vi
    .fn(async () => true)
    .mockImplementationOnce(() => {
      throw new Error('crashed')
    })
  connect({ cloudEdits: { resourceIds: () => ['a'], save }, closeDocuments })
  app.quit()
  await vi.waitFor(() => expect(closeDocuments).toHaveBeenCalledTimes(1))
  await vi.waitFor(() => expect(gate.isQuitAllowed()).toBe(false))
  app.quit()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect([save.mock.calls.length, closeDocuments.mock.calls.length]).toEqual([2, 2])
})

test('quits that come while the edits are saved or the documents asked begin nothing anew', async () => {
  // Each call uses up one click, so two are spent when the phases hold. The limit ends the
  // recursion should a nested quit start a phase again.
  let clicks = 10
  const withImpatientUser = async () => {
    if (clicks-- > 0) app.quit()
    return true
  }
  const save = vi.fn(withImpatientUser)
  const closeDocuments = vi.fn(withImpatientUser)
  connect({ cloudEdits: { resourceIds: () => ['a'], save }, closeDocuments })
  app.quit()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect([save.mock.calls.length, closeDocuments.mock.calls.length]).toEqual([1, 1])
})

test('documents that have agreed are asked again after the user went back to editing', async () => {
  const ids: string[] = []
  const dialog = answering(0)
  const save = vi.fn(async () => true).mockResolvedValueOnce(false)
  // The first quit has no ids and goes straight to the documents. Their agreement comes with a new
  // id, so the next pass saves, fails, and answer 0 sets the documents back to 'open'.
  const closeDocuments = vi.fn(async () => {
    ids.push('edited meanwhile')
    return true
  })
  connect({ dialog, cloudEdits: { resourceIds: () => ids, save }, closeDocuments })
  app.quit()
  await vi.waitFor(() => expect(dialog.showMessageBox).toHaveBeenCalled())
  app.quit()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect(closeDocuments).toHaveBeenCalledTimes(2)
})

test('a service that is made after the quit has begun is released, and waited for', async () => {
  const first = Promise.withResolvers<void>()
  connect()
  releases.add('tray', () => first.promise)
  gate.requestQuit()
  releases.add('core lifecycle', async () => {
    // The timer ends this release in a later turn. If it were started but not waited for, the
    // client would end first and the log would say true.
    await new Promise(resolve => setTimeout(resolve))
    done.push(`core stopped, client ended: ${app.ended}`)
  })
  first.resolve()
  await vi.waitFor(() => expect(app.ended).toBe(true))
  expect(done).toEqual(['core stopped, client ended: false'])
})
