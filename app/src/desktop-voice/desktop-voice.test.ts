/*
 * Follows voice requests from key press to hand-off, with windows, key and clock all played by
 * `startVoice`. A test brings a request to some stage with `press`, `record` or `speak`, then lets
 * time pass, sends page commands or changes the surroundings. The results are read from the page's
 * snapshot, the window's state and the notices given to the host. Time moves when a test advances
 * it, so limits can be checked to the millisecond.
 */
import { expect, test, vi } from 'vitest'
import { refusal } from '../floating-ball/records'
import { type PlayedWindow, startVoice } from './desktop-voice.fixture'

const STALE = refusal('STALE_REQUEST')
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms)

// Each `begin` leaves the page at the stage whose time limit is tested and returns its window. The
// second column is that limit in milliseconds.
test.each<[string, number, (played: ReturnType<typeof startVoice>) => Promise<PlayedWindow>]>([
  [
    'START_TIMEOUT',
    15_000,
    async ({ press, windows }) => {
      // Pressed with no warm window at hand, so the request must create its own, which then never
      // reports.
      press()
      return windows[0]!
    },
  ],
  ['RECORDING_TIMEOUT', 600_000, ({ record }) => record()],
  ['FINAL_TIMEOUT', 15_000, ({ record, release }) => record().finally(release)],
  ['WINDOW_FAILED', 15_000, ({ speak }) => speak('hi')],
])('a page that goes silent is replaced by the local card: %s', async (error, ms, begin) => {
  const page = await begin(startVoice())
  // One millisecond short of the limit nothing may have changed. The next one has to bring the
  // card, which pins the limit from both sides.
  await wait(ms - 1)
  expect(page.showsLocalCard()).toBe(false)
  await wait(1)
  expect(await page.read()).toMatchObject({ phase: 'failed', error })
  expect([page.showsLocalCard(), page.state.visible]).toEqual([true, true])
  // The local card now stands in the same window, and it may not claim the request as the
  // workspace page would.
  expect(await page.ask('claim')).toEqual(refusal('NOT_READY'))
})

test.each([
  [-3, true, []],
  [-6, false, [['WINDOW_FAILED']]],
])('a local card whose load ends with %i is shown: %s', async (errno, visible, notices) => {
  const { press, windows, onUnavailable } = startVoice()
  press()
  // Replaced after the press, so the rejection meets the local card, whose load the start limit
  // sets off 15 seconds later.
  windows[0]!.loadURL = () => Promise.reject({ errno })
  await wait(15_000)
  expect([windows[0]!.state.visible, onUnavailable.mock.calls]).toEqual([visible, notices])
})

test('a warm page that never reports goes without a card or a notice', async () => {
  const { windows, onUnavailable } = startVoice()
  await wait(750)
  // The page has not claimed its window yet, so even a cancel is refused.
  expect(await windows[0]!.ask('cancel')).toEqual(refusal('NOT_READY'))
  await wait(60_000)
  // The list must hold exactly this one window: no replacement is warmed in the following minute
  // either.
  expect(windows.map(({ state }) => state)).toMatchObject([{ destroyed: true, visible: false }])
  expect(onUnavailable).not.toHaveBeenCalled()
})

// The third column changes the sending frame. The `resize` rows fail one condition each: an
// outdated revision, a width that doesn't fit the phase, a height above the maximum. `constructor`
// makes sure that a name inherited by every object is not taken for a command.
test.each<[string, object, object, string]>([
  ['get', { requestId: 'other' }, {}, 'PERMISSION_DENIED'],
  ['get', {}, { url: 'https://evil.test/' }, 'PERMISSION_DENIED'],
  ['claim', {}, { routingId: 2 }, 'SOURCE_GONE'],
  ['resize', { width: 480, height: 100, revision: 1 }, {}, 'STALE_REQUEST'],
  ['resize', { width: 440, height: 100, revision: 2 }, {}, 'STALE_REQUEST'],
  ['resize', { width: 480, height: 401, revision: 2 }, {}, 'INVALID_ARGUMENT'],
  ['openMain', { target: { sessionId: 'orvo:1', sessionKey: 'orvo:2' } }, {}, 'INVALID_ARGUMENT'],
  ['openChat', {}, {}, 'STALE_REQUEST'],
  ['final', { text: 'early' }, {}, 'STALE_REQUEST'],
  ['release', {}, {}, 'INVALID_ARGUMENT'],
  ['constructor', {}, {}, 'INVALID_ARGUMENT'],
])('during a recording, %s %j from %j is refused with %s', async (type, fields, from, code) => {
  const page = await startVoice().record()
  expect(await page.ask(type, fields, from)).toEqual(refusal(code))
  // A refused command may leave no trace, so phase and revision are still those of the running
  // recording.
  expect(await page.read()).toMatchObject({ phase: 'listening', revision: 2 })
})

test('after a fast failure only a release of the key allows the next request', async () => {
  const { record, press, release, windows } = startVoice()
  const page = await record()
  // The code from the page is not passed through unchecked: an unknown one turns into
  // `UNAVAILABLE`.
  expect(await page.ask('error', { code: 'odd' })).toMatchObject({
    value: { error: 'UNAVAILABLE' },
  })
  // The key still counts as held from the recording, so this press has to be ignored and the
  // failed card stays.
  press()
  expect([windows.length, page.state.destroyed]).toEqual([1, false])
  release()
  press()
  expect([windows.length, page.state.destroyed]).toEqual([3, true])
})

test('a failed transcript waits hidden behind the next request, and returns when that is cancelled', async () => {
  const { speak, record, key } = startVoice()
  const failed = await speak('keep me')
  await failed.ask('error', { code: 'ASR_FAILED' })
  // Recording again advances the clock by the warm-up delay, and so works with a new window while
  // the failed one is kept.
  await record()
  expect(failed.state).toMatchObject({ visible: false, destroyed: false })
  expect(await failed.ask('openChat')).toEqual(STALE)
  // Cancels the recording in progress, not the hidden failure, which then comes back.
  key.tell('cancel')
  expect(failed.state).toMatchObject({ visible: true, destroyed: false })
})

// The flag says whether Escape may end the request while another program has the focus. It is true
// while recording or awaiting the text, and false once there is a text to lose.
test.each<[string, boolean, (played: ReturnType<typeof startVoice>) => Promise<PlayedWindow>]>([
  ['a recording', true, ({ record }) => record()],
  ['a recording whose text is awaited', true, ({ record, release }) => record().finally(release)],
  ['a final text', false, ({ speak }) => speak('hi')],
  [
    'a failed card',
    false,
    async ({ speak }) => {
      const page = await speak('hi')
      await page.ask('error', { code: 'ASR_FAILED' })
      return page
    },
  ],
])('Escape in another program ends %s: %s', async (_what, ends, begin) => {
  const setCancelEnabled = vi.fn()
  const played = startVoice({}, { setCancelEnabled })
  const page = await begin(played)
  // The key adapter has to be told the same, so that Escape is left to other programs when it
  // would do nothing here.
  expect(setCancelEnabled).toHaveBeenLastCalledWith(ends)
  played.key.tell('cancel')
  expect(page.state.destroyed).toBe(ends)
  // With the focus on the card Escape closes it at every one of these stages. For the first two
  // rows the window is already gone and the key changes nothing.
  page.pressKey('Escape') // with the card in focus
  await wait(0)
  expect(page.state.destroyed).toBe(true)
})

// A transcript of blanks counts as empty. `speak` doesn't move the clock after the final text, so
// the three seconds start there.
test('an empty transcript shows a small card for three seconds', async () => {
  const { state } = await startVoice().speak(' ')
  await wait(2999)
  expect(state).toMatchObject({ destroyed: false, bounds: { width: 440, height: 144 } })
  await wait(1)
  expect(state.destroyed).toBe(true)
})

test('a chat that opens after its request has failed may not send, and until then nothing more is recorded', async () => {
  const { speak, voice, openVoiceEntry, onVoiceFailure, onUnavailable, press } = startVoice()
  // A hand-off that never settles. The command that waits for it is therefore not awaited below.
  openVoiceEntry.mockReturnValue(new Promise(() => {}))
  const page = await speak('hi')
  void page.ask('openChat')
  press()
  expect(onUnavailable.mock.calls).toEqual([['STILL_SENDING']])
  await wait(15_000)
  expect(onVoiceFailure).toHaveBeenCalledWith(page.requestId)
  // The request failed at the 15-second limit, so a chat that turns up late must not send its
  // text.
  expect(voice.entryCommand(page.requestId, 'submit')).toEqual(STALE)
})

test("a refused hand-off returns the chat's code and keeps the text", async () => {
  const { speak, openVoiceEntry } = startVoice()
  openVoiceEntry.mockResolvedValue(refusal('DISABLED'))
  const page = await speak('hi')
  expect(await page.ask('openChat')).toEqual(refusal('DISABLED'))
  // The chat's own code goes back to the caller, while the card shows the general failure and
  // still holds the transcript.
  expect(await page.read()).toMatchObject({ error: 'WINDOW_FAILED', text: 'hi' })
})

test('a message is submitted once, and a late receipt still counts', async () => {
  const { speak, voice, key } = startVoice()
  const page = await speak('hi')
  const report = (type: string) => voice.entryCommand(page.requestId, type)
  // Nothing may be submitted before the page has handed its text to a chat.
  expect(report('submit')).toEqual(refusal('SOURCE_GONE'))
  await page.ask('openChat')
  expect([report('submit'), report('submit')]).toEqual([{ ok: true }, STALE])
  // Neither 30 seconds without a receipt nor the cancel after it may drop the request. It stands
  // as `unknown`, so the late `accepted` still finds it and closes the window.
  await wait(30_000)
  key.tell('cancel')
  expect(await page.read()).toMatchObject({ phase: 'unknown', error: 'SEND_UNKNOWN' })
  expect(report('accepted')).toEqual({ ok: true, recovered: true })
  expect(page.state.destroyed).toBe(true)
})

test('without quick chat the window becomes the chat, which closing only hides', async () => {
  // Without `openVoiceEntry` there is no quick chat to hand over to, so the page itself goes
  // through the chat's steps.
  const page = await startVoice({ openVoiceEntry: undefined }).speak('hi')
  for (const type of ['openChat', 'chatReady', 'submit', 'answerStopped']) await page.ask(type)
  // Longer than the limits that replace a silent page, none of which may touch a window that has
  // become the chat.
  await wait(60_000)
  expect(page.state).toMatchObject({ visible: true, bounds: { width: 510, height: 680 } })
  page.emit('close', { preventDefault() {} })
  expect([page.state.visible, (await page.read()).phase]).toEqual([false, 'sending'])
})

test('a computer that wakes to its lock screen does not listen', async () => {
  const { powerMonitor, press, release, windows } = startVoice()
  // The resume ends the pause for sleep but not the one for the lock, so the press below must open
  // no window.
  for (const event of ['lock-screen', 'suspend', 'resume']) powerMonitor.emit(event)
  press()
  release()
  await wait(1000)
  expect(windows).toEqual([])
  powerMonitor.emit('unlock-screen')
  await wait(750)
  expect(windows).toHaveLength(1)
})

test("losing the cloud fails a request, and another user's sign-in removes it", async () => {
  const { record, account, voice, release, press, onUnavailable } = startVoice()
  const page = await record()
  account.context = { userId: 'ann', cloudAvailable: false }
  voice.contextChanged()
  expect(await page.read()).toMatchObject({ phase: 'failed', error: 'AUTH_REQUIRED' })
  // A failure blocks the key until it is released. Without this the press would be ignored and
  // give no notice.
  release()
  press()
  expect(onUnavailable).toHaveBeenCalledWith('AUTH_REQUIRED')
  // Another user's id removes the request entirely, whereas losing the cloud kept the card of the
  // same user.
  account.context = { userId: 'bob', cloudAvailable: true }
  voice.contextChanged()
  expect(page.state.destroyed).toBe(true)
})
