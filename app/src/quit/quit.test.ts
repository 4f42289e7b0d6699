/*
 * Checks createQuit against a fake app that can end in two ways: by a quit that no listener
 * prevents, or by exit, which asks nobody. beforeEach connects a new `quit` to a new app, and a
 * test then adds releases or drafts to it and starts the quit by request, by app.quit or by the
 * end of the Windows session. Steps are logged in `done`; an ordinary end logs nothing, so an
 * empty log with `ended` set means that nothing was forced.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { createQuit, type Drafts, type Quit, type QuitOptions } from './quit'

/** Quits as Electron does: `before-quit` comes first, and the client ends unless a listener prevents it. */
class FakeApp extends EventEmitter {
  ended = false
  /**
   * Without options the text is trimmed to 'relaunch'; the arguments ['a', 'b'] give 'relaunch
   * a,b'.
   */
  relaunch(options?: { args: string[] }) {
    done.push(`relaunch ${options?.args ?? ''}`.trim())
  }
  /**
   * Emits no `before-quit`, as in Electron, so no listener can hold it. The log entry tells this
   * forced end from an ordinary one.
   */
  exit() {
    done.push('exit')
    this.ended = true
    this.emit('quit')
  }
  quit = () => {
    let held = false
    this.emit('before-quit', { preventDefault: () => (held = true) })
    this.ended = !held
  }
}

let app: FakeApp
let quit: Quit
let done: string[]
let awaitsFiles: boolean

beforeEach(() => {
  app = new FakeApp()
  done = []
  awaitsFiles = false
  connect()
})

function connect(ask: QuitOptions['ask'] = answering(0)) {
  // beforeEach has connected once already. A test that connects again with its own `ask` would
  // otherwise leave the earlier listener in place, and two quits would answer each `before-quit`.
  app.removeAllListeners()
  quit = createQuit({
    app,
    ask,
    flushCookies: async () => done.push('cookies'),
    awaitsFiles: () => awaitsFiles,
    killProcess: () => done.push('killed'),
  })
  app.on('before-quit', quit.onBeforeQuit)
}

const answering = (response: number) => vi.fn(async () => ({ response }))

/**
 * Registers with whatever `quit` is current, so a test that calls connect itself has to do so
 * first. The defaults have nothing to save and agree at once; a test names only what differs.
 */
const guard = (guards: Partial<Drafts>) =>
  quit.guardDrafts({
    cloudResourceIds: () => [],
    saveCloudEdits: async () => true,
    saveDocuments: async () => {},
    closeDocuments: async () => true,
    areDocumentsAgreed: () => true,
    forgetAgreements: () => {},
    mayBeUnsaved: () => false,
    ...guards,
  })

const ended = () => vi.waitFor(() => expect(app.ended).toBe(true))

test('releases everything in order, also after one that fails, and then ends', async () => {
  const { releases } = quit
  releases.add('core lifecycle', async () => done.push('host'))
  releases.add('computer use', async () => Promise.reject(new Error('stuck')))
  releases.add('share open', () => done.push('queue'))
  releases.add('toast', () => {
    throw new Error('no')
  })
  // Reads the flag from within a release, which shows that the client already counts as quitting
  // while releases run.
  releases.add('timers', () => done.push(`timers, quitting: ${quit.isQuitting()}`))
  quit.request()
  quit.request()
  expect(app.ended).toBe(false)
  await ended()
  expect(done).toEqual(['timers, quitting: true', 'queue', 'host'])
})

test('a quit is asked for again only once the shell has seen that it was held', async () => {
  let isDeciding = false
  let isNested = false
  // Electron lets its listeners' promises continue before it checks whether the quit was prevented.
  app.on('before-quit', () => {
    isNested ||= isDeciding
    isDeciding = true
    setImmediate(() => (isDeciding = false))
  })
  app.quit()
  await ended()
  expect(isNested).toBe(false)
})

// At 9,999 ms nothing has been logged; two milliseconds later the client has been forced to end. A
// restart adds steps around the exit, and relaunch has to come before it, since Electron starts
// the new instance only when the current one exits.
test.each([
  [{}, ['exit']],
  [{ restarts: true }, ['relaunch', 'cookies', 'exit', 'killed']],
])('a release that never ends is waited for ten seconds, also with %o', async (wishes, steps) => {
  vi.useFakeTimers()
  quit.releases.add('core lifecycle', () => new Promise(() => {}))
  quit.request(wishes)
  await vi.advanceTimersByTimeAsync(9999)
  expect(done).toEqual([])
  await vi.advanceTimersByTimeAsync(2)
  expect(done).toEqual(steps)
  vi.useRealTimers()
})

// A plain quit ends normally even if the file call never does. A restart waits for the call: one
// that ends after 500 ms leaves just 'relaunch', while one that never ends leads to the forced
// steps.
test.each([
  [{}, Infinity, []],
  [{ restarts: true }, 500, ['relaunch']],
  [{ restarts: true }, Infinity, ['relaunch', 'cookies', 'exit', 'killed']],
])('with %o, a file call that ends after %d ms', async (wishes, afterMs, steps) => {
  awaitsFiles = true
  // Infinity must not reach setTimeout: Node turns a delay that is too large into 1 ms, and the
  // call that never ends would end at once.
  if (afterMs < Infinity) setTimeout(() => (awaitsFiles = false), afterMs)
  quit.request(wishes)
  await vi.waitFor(() => expect(app.ended).toBe(true), 3000)
  expect(done).toEqual(steps)
})

test.each<[string, () => Promise<boolean>, number, boolean]>([
  ['saved edits', async () => true, 0, true],
  ['unsaved edits and "仍然退出"', async () => false, 1, true],
  ['a failed save and "返回编辑"', async () => Promise.reject(new Error('disk')), 0, false],
])('%s decide whether the client ends', async (_, saveCloudEdits, response, ends) => {
  const ask = answering(response)
  connect(ask)
  guard({ cloudResourceIds: () => ['a'], saveCloudEdits })
  quit.request({ onAccepted: () => done.push('tray quit') })
  // Until the edits are safe, the window's close button must only hide the window, or the edits would be lost.
  expect(quit.isQuitting()).toBe(false)
  if (ends) await ended()
  else await vi.waitFor(() => expect(ask).toHaveBeenCalled())
  expect([app.ended, quit.isQuitting(), done]).toEqual([ends, ends, ends ? ['tray quit'] : []])
})

test('a restart and a report that are cancelled do not come back at the next quit', async () => {
  const closeDocuments = vi.fn(async () => true).mockResolvedValueOnce(false)
  guard({ closeDocuments })
  const onCancelled = () => done.push('cancelled')
  quit.request({ restarts: true, onAccepted: () => done.push('tray quit'), onCancelled })
  await vi.waitFor(() => expect(closeDocuments).toHaveBeenCalled())
  // Lets the promise callbacks that follow the refusal run before the log is read.
  await new Promise(setImmediate)
  expect(done).toEqual(['cancelled'])
  app.quit()
  await ended()
  expect(done).toEqual(['cancelled'])
})

test('a document that refuses cancels the quit, and the next one saves and asks again', async () => {
  const saveCloudEdits = vi.fn(async () => true)
  const closeDocuments = vi
    .fn(async () => true)
    .mockImplementationOnce(() => {
      throw new Error('crashed')
    })
  guard({ cloudResourceIds: () => ['a'], saveCloudEdits, closeDocuments })
  app.quit()
  await vi.waitFor(() => expect(closeDocuments).toHaveBeenCalledTimes(1))
  await new Promise(setImmediate)
  app.quit()
  await ended()
  expect([saveCloudEdits.mock.calls.length, closeDocuments.mock.calls.length]).toEqual([2, 2])
})

test('a quit that was agreed on before does not ask again, unless the user has worked on', async () => {
  const saveCloudEdits = vi.fn(async () => true)
  const closeDocuments = vi.fn(async () => true).mockResolvedValueOnce(false)
  const areDocumentsAgreed = vi.fn(() => true)
  guard({ cloudResourceIds: () => ['a'], saveCloudEdits, closeDocuments, areDocumentsAgreed })
  // The array is evaluated from left to right, so the second question starts after the first was
  // refused. Both save and ask, and neither ends the client, which makes two calls of each so far.
  expect([await quit.askFirst(), await quit.askFirst(), app.ended]).toEqual([false, true, false])
  expect(quit.isQuitting()).toBe(false)

  // One answer of false stands for work done since the agreement; the quit then saves and asks a
  // third time.
  areDocumentsAgreed.mockReturnValueOnce(false)
  app.quit()
  await ended()
  expect([saveCloudEdits.mock.calls.length, closeDocuments.mock.calls.length]).toEqual([3, 3])
})

test('an agreement that came to nothing does not hold for the next quit', async () => {
  const closeDocuments = vi.fn(async () => true)
  guard({ closeDocuments, forgetAgreements: () => done.push('forgotten') })
  expect([await quit.askFirst(), done]).toEqual([true, []])
  // areDocumentsAgreed still returns true by default here, so the second call of closeDocuments is
  // due to the withdrawal alone.
  quit.withdraw()
  expect(done).toEqual(['forgotten'])
  app.quit()
  await ended()
  expect(closeDocuments).toHaveBeenCalledTimes(2)
})

test('quits that come while the edits are saved or the documents asked begin nothing anew', async () => {
  const withImpatientUser = async () => {
    for (let clicks = 0; clicks < 5; clicks++) app.quit()
    return true
  }
  const saveCloudEdits = vi.fn(withImpatientUser)
  const closeDocuments = vi.fn(withImpatientUser)
  guard({ cloudResourceIds: () => ['a'], saveCloudEdits, closeDocuments })
  app.quit()
  await ended()
  expect([saveCloudEdits.mock.calls.length, closeDocuments.mock.calls.length]).toEqual([1, 1])
})

test('edits that begin while the documents are asked are saved too, or the client stays', async () => {
  const ids: string[] = []
  const ask = answering(0)
  connect(ask)
  const saveCloudEdits = vi.fn(async () => true).mockResolvedValueOnce(false)
  // Agrees, but leaves an id that was not there before. The agreement alone must not end the
  // client: the save fails, answer 0 keeps it open, and the next quit asks the documents again.
  const closeDocuments = vi.fn(async () => {
    ids.push('edited meanwhile')
    return true
  })
  guard({ cloudResourceIds: () => ids, saveCloudEdits, closeDocuments })
  app.quit()
  await vi.waitFor(() => expect(ask).toHaveBeenCalled())
  await new Promise(setImmediate)
  app.quit()
  await ended()
  expect(closeDocuments).toHaveBeenCalledTimes(2)
})

test('a service that is made after the quit has begun is released, and waited for', async () => {
  const first = Promise.withResolvers<void>()
  // Resolves when the first release starts, so the service added below surely comes during the
  // release and not before it.
  const isReleasing = new Promise<void>(resolve =>
    quit.releases.add('tray', () => {
      resolve()
      return first.promise
    }),
  )
  quit.request()
  await isReleasing
  quit.releases.add('core lifecycle', async () => {
    await new Promise(resolve => setTimeout(resolve))
    done.push(`core stopped, client ended: ${app.ended}`)
  })
  first.resolve()
  await ended()
  expect(done).toEqual(['core stopped, client ended: false'])
})

test.each([
  { mayBeUnsaved: false, expected: [] },
  { mayBeUnsaved: true, expected: ['held', 'saved', 'closed', 'ended'] },
])('the end of the Windows session waits only for drafts: $mayBeUnsaved', async draft => {
  guard({
    mayBeUnsaved: () => draft.mayBeUnsaved,
    saveDocuments: async () => done.push('saved'),
    // push returns the new length, which is at least 1, so this logs the step and agrees.
    closeDocuments: async () => done.push('closed') > 0,
  })
  // Windows asks every window.
  const event = { preventDefault: () => done.includes('held') || done.push('held') }
  for (let window = 0; window < 3; window++) quit.onQuerySessionEnd(event as never)
  expect(done).toEqual(draft.expected.slice(0, 1))
  if (!draft.mayBeUnsaved) return
  await ended()
  // 'saved' and 'closed' appear once each although three windows were asked. 'ended' is appended
  // by hand, after the wait above has proved it.
  expect([...done, 'ended']).toEqual(draft.expected)
  quit.onQuerySessionEnd({ preventDefault: () => done.push('held again') } as never)
  expect(done).not.toContain('held again')
})

test('the end of the Windows session saves the drafts also while a quit asks about them', async () => {
  guard({
    mayBeUnsaved: () => true,
    saveDocuments: async () => done.push('saved'),
    // Its promise never resolves, so the quit stays at its question for the rest of the test.
    closeDocuments: () => new Promise(() => done.push('asked')),
  })
  app.quit()
  await vi.waitFor(() => expect(done).toEqual(['asked']))
  quit.onQuerySessionEnd({ preventDefault: () => done.push('held') } as never)
  // There is no await after the query, so the save must have begun by the time the call returns;
  // waiting for the open question would mean never saving.
  expect(done).toEqual(['asked', 'held', 'saved'])
})

test('a late launch starts the next client, unless the install helper does', () => {
  quit.leaveToNextProcess(['a', 'b'])
  quit.leave({ isForUpdate: true })
  // Comes after leaving for an update and must add no second relaunch: 'c' is missing from the
  // log, while 'a,b' from before is there.
  quit.leaveToNextProcess(['c'])
  expect([app.ended, done]).toEqual([true, ['relaunch a,b']])
})
