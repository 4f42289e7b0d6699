/*
 * Drives the pet's state store through its public methods and checks the action, the cards and the
 * change callbacks that come out. Each test builds its own store under fake timers, so the four
 * seconds of a finished task pass at once. Reports are numbered in rising order by the helper
 * unless a test sets the numbers itself, because the store refuses any report that is not newer
 * than the last.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createPetStateStore } from './state-store'

const task = (state: string, taskId = 't1', more = {}) => ({
  ...{ state, taskId, turnId: 'u1', title: '', message: '' },
  ...more,
})

function setUp() {
  vi.useFakeTimers()
  // Real timers come back even when the test fails.
  onTestFinished(() => void vi.useRealTimers())
  const onChanged = vi.fn()
  const store = createPetStateStore({ onChanged })
  let eventSeq = 0
  // The status is spread last, so a test can override the two order numbers.
  const report = (status: object) =>
    store.apply({ eventSeq: eventSeq++, viewGeneration: 0, ...status })
  // The outer task is idle with an empty id, so the cards come from the list alone.
  const list = (...tasks: object[]) => report({ ...task('idle', ''), tasks })
  const cards = () =>
    store.getState().cards.map(card => `${card.taskId} ${card.state} ${card.slot}`)
  return { store, onChanged, report, list, cards }
}

const target = { sessionId: 't1', sessionKey: 'k' }

// The first row is wrong in two ways, its state and a target for another task, and shows that
// targets are checked first. `constructor` is a name that every plain object inherits, and `new
// Array(1)` is a list with a hole.
test.each([
  ['INVALID_TARGET', task('wrong', 't2', { target })],
  ['INVALID_TARGET', task('running', 't1', { target: { ...target, url: 'https://a.test' } })],
  ['INVALID_TARGET', task('idle', '', { tasks: [task('running', 't1', { target: null })] })],
  ['INVALID_STATUS', task('constructor')],
  ['INVALID_STATUS', task('running', '')],
  ['INVALID_STATUS', task('running', 't1', { message: 'x'.repeat(161) })],
  ['INVALID_STATUS', task('running', 't1', { eventSeq: -1 })],
  ['INVALID_STATUS', task('running', 't1', { steps: new Array(1) })],
  ['INVALID_STATUS', task('idle', '', { tasks: [task('idle', '')] })],
  ['INVALID_STATUS', task('idle', '', { tasks: [task('running'), task('ready')] })],
])('answers %s to %j', (code, status) => {
  const { report, onChanged } = setUp()
  expect(report(status)).toEqual({ ok: false, code })
  expect(onChanged).not.toHaveBeenCalled()
})

test('takes only reports that are newer', () => {
  const { report } = setUp()
  // Pairs of view generation and event number. The repeat of [0, 0] is stale, and so is [0, 9],
  // because generation 1 has been seen by then.
  const orders = [
    [0, 0],
    [0, 0],
    [1, 0],
    [0, 9],
    [1, 1],
  ]
  const accepted = orders.map(
    ([viewGeneration, eventSeq]) => report(task('running', 't1', { viewGeneration, eventSeq })).ok,
  )
  expect(accepted).toEqual([true, false, true, false, true])
})

test('a finished turn jumps for four seconds from its first report, and never waves', () => {
  const { store, onChanged, list, cards } = setUp()
  list(task('running', 't2'), task('success'))
  expect(cards()).toEqual(['t2 running current', 't1 success completed'])
  vi.advanceTimersByTime(3999)
  vi.setSystemTime(0) // the clock is set back
  // Neither the repeated success nor the ready report starts the four seconds anew: the one
  // millisecond left below ends the jump.
  list(task('success'))
  list(task('ready'))
  expect(store.getState()).toMatchObject({ action: 'jumping', actionKey: '["t1","u1"]' })
  expect(cards()).toEqual(['t1 ready current'])
  vi.advanceTimersByTime(1)
  expect(onChanged.mock.lastCall).toMatchObject([{ action: 'idle' }, { transient: false }])

  // Turn u2 has no recorded ending, so ready waves, and waving outranks running. Then needs_input
  // outranks the new success.
  list(task('running', 't2'), task('ready', 't1', { turnId: 'u2' }))
  expect(store.getState().action).toBe('waving')
  list(task('success', 't2'), task('needs_input', 't3'))
  expect(store.getState().action).toBe('waiting')
})

test('single reports keep the last success as a card, and only that survives a restart', () => {
  const { store, report, cards } = setUp()
  report(task('success', 't1', { target }))
  expect(cards()).toEqual(['t1 success current'])
  // The success of t2 comes after its failure, so it is not that turn's first ending and does not
  // replace t1 as the last success.
  for (const state of ['failed', 'success', 'running']) report(task(state, 't2'))
  expect(cards()).toEqual(['t2 running current', 't1 success completed'])

  // The trip through JSON stands for saving and loading, which the snapshot must survive.
  store.restore(JSON.parse(JSON.stringify(store.snapshot())))
  expect(store.getState()).toMatchObject({ action: 'idle', cards: [{ taskId: 't1', target }] })
  store.restore({ lastCompleted: task('failed') })
  expect(cards()).toEqual([])
})

test('a dismissal hides one turn; a deletion hides the task until a reset', () => {
  const { store, list, cards } = setUp()
  const identity = { taskId: 't1', turnId: 'u1' }
  list(task('needs_input'))
  const unknown = { taskId: 't9', turnId: 'u1' }
  // One unknown card refuses the whole batch, so the known one stays. The next line exceeds the
  // limit of 50.
  expect(store.dismissMany([identity, unknown])).toMatchObject({ code: 'NOT_FOUND' })
  expect(store.dismissMany(Array(51).fill(identity))).toMatchObject({ code: 'INVALID_STATUS' })
  expect(cards()).toHaveLength(1)
  store.dismiss(identity)
  expect(store.getState()).toMatchObject({ action: 'waiting', cards: [] })
  // A dismissal is kept by task and turn, so turn u2 of the same task shows again.
  list(task('success', 't1', { turnId: 'u2' }))
  expect(cards()).toHaveLength(1)

  expect(store.deleteTasks([' t1'])).toMatchObject({ code: 'INVALID_ARGUMENT' })
  store.deleteTasks(['t1'])
  list(task('success', 't1', { turnId: 'u3' }))
  // The zero timers show that the deleted task's pending deadline was cancelled too.
  expect([cards(), store.snapshot().lastCompleted, vi.getTimerCount()]).toEqual([[], null, 0])
  store.reset()
  list(task('running'))
  expect(cards()).toHaveLength(1)
})

test('only a real change of the activity mode is reported, as transient', () => {
  const { store, onChanged } = setUp()
  // Collapsed is the initial mode, so setting it succeeds without a call, and `open` is refused.
  // Only `expanded` raises the revision.
  const results = ['collapsed', 'open', 'expanded'].map(mode => store.setActivityMode(mode).ok)
  expect(results).toEqual([true, false, true])
  expect(onChanged.mock.calls).toMatchObject([[{ activityRevision: 1 }, { transient: true }]])
})
