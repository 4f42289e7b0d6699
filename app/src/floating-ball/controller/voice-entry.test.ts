/*
 * Tries out spoken messages against a fake ball, fake windows and a fake voice side, with the
 * serial queue left real so that openings wait their turn as in use. The tests hand over
 * transcripts, then feed failures and page reports back in, and look at the calls that reach the
 * windows.
 */
import { expect, test, vi } from 'vitest'
import { createSerialQueue } from '../../lib/serial-queue'
import type { VoiceEntryReply, VoiceSide } from '../contracts'
import { OK, refusal } from '../records'
import type { Ball } from './ball'
import { hostVoiceEntry } from './voice-entry'

function signedInBall() {
  const windows = { openEntry: vi.fn(() => OK), hideEntry: vi.fn(), getEntryWindow: () => ({}) }
  const entryCommand = vi.fn((): VoiceEntryReply => OK)
  const ball = {
    state: { context: { userId: 'ann' }, latestVoiceRequestId: null },
    rules: { contextAvailable: () => true },
    transitions: createSerialQueue(),
    // Both getters give the same object, so a call is counted whichever way the code reaches the
    // windows.
    windows: () => windows,
    ensureWindows: () => windows,
  } as unknown as Ball
  const entry = hostVoiceEntry(ball, { entryCommand } as unknown as VoiceSide)
  const handOver = (requestId: string, userId = 'ann') =>
    entry.host.openVoiceEntry({ requestId, userId, text: 'hi' })
  return { ...entry, ball, windows, entryCommand, handOver }
}

test("only the signed-in user's latest transcript opens the chat, and no later opening repeats it", async () => {
  const { ball, handOver, host, windows, entryCommand } = signedInBall()
  // Ann is signed in, so Bob's transcript is refused. The calls for b and c are both made before
  // either is awaited, so c has replaced b by the time b's turn comes.
  const replies = [
    await handOver('a', 'bob'),
    ...(await Promise.all([handOver('b'), handOver('c')])),
  ]
  expect(replies).toEqual([refusal('DISABLED'), refusal('DISABLED'), OK])
  expect(entryCommand).toHaveBeenLastCalledWith('b', 'supersede')
  expect(ball.state.launchContext).toEqual({ type: 'open' })
  // By now c is the latest request, so a failure of b must not close its chat.
  host.onVoiceFailure('b')
  expect(windows.hideEntry).not.toHaveBeenCalled()
})

test('a late receipt brings back the chat that its absence had hidden, without the transcript', async () => {
  const { handOver, host, onVoiceCommand, windows, entryCommand } = signedInBall()
  await handOver('a')
  host.onVoiceFailure('a')
  entryCommand.mockReturnValue({ ok: true, recovered: true })
  onVoiceCommand('a', 'accepted', null)
  expect(windows.hideEntry).toHaveBeenCalledOnce()
  expect(windows.openEntry).toHaveBeenLastCalledWith(
    expect.objectContaining({ launchContextOverride: { type: 'open' } }),
  )
})
